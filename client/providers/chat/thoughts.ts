/**
 * Separates a reply from reasoning that the model writes into it, between tags such as <think>. The closing tag is
 * missing when the reply was cut off, the opening tag when the model's prompt template already contained it.
 */
import type { OnDelta } from '../../base/stream/consume.ts';

/** Tags that are only mentioned, in code or in quotation marks. */
const MENTIONED = /```[^]*?```|`[^`\n]+`|["'“‘「『][<[]\/?think(?:ing)?[>\]]["'”’」』]/;
const BLOCK = /(?<opening>[<[]think(?:ing)?\s*[>\]])[^]*?(?<closing>[<[]\/think(?:ing)?\s*[>\]]|$)/;
const LONE_CLOSING = /(?<loneClosing>[<[]\/think(?:ing)?\s*[>\]])/;
const TAGGED = new RegExp([MENTIONED, BLOCK, LONE_CLOSING].map(({ source }) => source).join('|'), 'gi');

/**
 * The end of an unfinished sentence. An unclosed tag behind it is only mentioned, since reasoning never begins there.
 */
const WITHIN_SENTENCE = /[\p{L}\p{N}，、,`“‘「『][ \t]*$/u;

/** The reply without its reasoning. Also works on a reply that is still streaming. */
export function stripThinkTags(text: string): string {
  let visible = '';
  let from = 0;
  for (const { 0: part, index, groups } of text.matchAll(TAGGED)) {
    const { opening, closing, loneClosing } = groups!;
    const before = text.slice(from, index);
    if (loneClosing) visible = '';
    else if (opening && (closing || !WITHIN_SENTENCE.test(before))) visible += before;
    else continue;
    from = index + part.length;
  }
  return (visible + text.slice(from)).trim();
}

/** The sources whose replies begin with reasoning but without an opening tag. A lone closing tag shows this. */
const lacksOpeningTag = new Map<string, boolean>();

/** Names of models whose replies are assumed to lack the opening tag, until the first one is complete. */
const PROBABLY_LACKS_IT = /\b(r1|qwq)\b|thinking|reasoner/i;

/**
 * Adds the missing opening tag to a complete reply, and remembers for the next ones whether it was missing.
 * `isCutOff`: the reply reached the output limit, perhaps before the closing tag.
 */
export function withOpeningTag(source: string, reply: string, isCutOff: boolean): string {
  const hasLoneClosing = [...reply.matchAll(TAGGED)].some(({ groups }) => groups!.loneClosing);
  if (isCutOff && !hasLoneClosing) {
    const isReasoning = lacksOpeningTag.get(source);
    // The missing tag is assumed only once: if that was wrong, the next reply is visible again.
    lacksOpeningTag.delete(source);
    return isReasoning ? `<think>${reply}` : reply;
  }
  if (reply) lacksOpeningTag.set(source, hasLoneClosing);
  return reply;
}

/** Adds the missing opening tag to a streaming reply, so that reasoning never appears as the reply. */
export function streamWithOpeningTag(source: string, model: string, onDelta: OnDelta): OnDelta {
  let isMissing = lacksOpeningTag.get(source) ?? PROBABLY_LACKS_IT.test(model);
  return (chunk) => {
    // Reasoning that arrives separately needs no tags.
    if (isMissing && chunk.kind === 'text') onDelta({ kind: 'text', text: '<think>' });
    isMissing = false;
    onDelta(chunk);
  };
}
