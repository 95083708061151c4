/**
 * Some models write their reasoning into the reply, between tags such as <think>. The closing tag is missing when the
 * reply was cut off, the opening tag when the model's prompt template already contained it.
 */
import type { OnDelta } from '../../base/stream/consume.ts';

/** Tags in code or in quotation marks are only mentioned. */
const MENTIONED = /```[^]*?```|`[^`\n]+`|["'“‘「『][<[]\/?think(?:ing)?[>\]]["'”’」』]/;
const BLOCK = /(?<opening>[<[]think(?:ing)?\s*[>\]])[^]*?(?<closing>[<[]\/think(?:ing)?\s*[>\]]|$)/;
const LONE_CLOSING = /(?<loneClosing>[<[]\/think(?:ing)?\s*[>\]])/;
const TAGGED = new RegExp([MENTIONED, BLOCK, LONE_CLOSING].map(({ source }) => source).join('|'), 'gi');

/** Reasoning never begins in the middle of a sentence, so an unclosed tag there is only mentioned, too. */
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

/** Whether a source's replies begin with reasoning but without an opening tag. Learnt from lone closing tags. */
const lacksOpeningTag = new Map<string, boolean>();

/** Models with such names are assumed to do so until their first reply is complete. */
const PROBABLY_LACKS_IT = /\b(r1|qwq)\b|thinking|reasoner/i;

/**
 * Adds the missing opening tag to a complete reply, and remembers for the next ones whether it was missing.
 * `isCutOff`: the reply reached the output limit, perhaps before the closing tag.
 */
export function withOpeningTag(source: string, reply: string, isCutOff: boolean): string {
  const hasLoneClosing = [...reply.matchAll(TAGGED)].some(({ groups }) => groups!.loneClosing);
  if (isCutOff && !hasLoneClosing) {
    const isReasoning = lacksOpeningTag.get(source);
    // Assume it only once: if it was wrong, the next reply is visible again.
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
