/**
 * Some models write their thoughts into the reply, between tags such as <think>. The closing tag is missing
 * where the reply broke off, the opening one where the model's template had already written it.
 */
import type { OnDelta } from '../base/stream/consume.ts';

/** In code and between quotation marks, a tag is only spoken of. */
const SPOKEN_OF = /```[^]*?```|`[^`\n]+`|["'“‘「『][<[]\/?think(?:ing)?[>\]]["'”’」』]/;
const BLOCK = /(?<opening>[<[]think(?:ing)?\s*[>\]])[^]*?(?<closing>[<[]\/think(?:ing)?\s*[>\]]|$)/;
const LONE_CLOSING = /(?<loneClosing>[<[]\/think(?:ing)?\s*[>\]])/;
const TAGGED = new RegExp([SPOKEN_OF, BLOCK, LONE_CLOSING].map(({ source }) => source).join('|'), 'gi');

/** Nobody begins to think in the middle of a sentence: there, too, a tag that is never closed is only spoken of. */
const WITHIN_SENTENCE = /[\p{L}\p{N}，、,`“‘「『][ \t]*$/u;

/** What a reply says, without the thoughts. It may still be on its way. */
export function stripThinkTags(text: string): string {
  let said = '';
  let from = 0;
  for (const { 0: part, index, groups } of text.matchAll(TAGGED)) {
    const { opening, closing, loneClosing } = groups!;
    const before = text.slice(from, index);
    if (loneClosing) said = '';
    else if (opening && (closing || !WITHIN_SENTENCE.test(before))) said += before;
    else continue;
    from = index + part.length;
  }
  return (said + text.slice(from)).trim();
}

/** Whether replies from a source begin within the model's thoughts. A closing tag without an opening one tells. */
const beginsInThoughts = new Map<string, boolean>();

/** Until a first reply has told, a name like these keeps the reply out of sight while it streams in. */
const THINKS_ALOUD = /\b(r1|qwq)\b|thinking|reasoner/i;

/**
 * A reply with the opening tag that it lacks, as far as that is known; what it shows of its source counts for the next
 * ones. `mayBeThoughts`: it ended before it was whole, perhaps even before the closing tag.
 */
export function withOpeningTag(source: string, reply: string, mayBeThoughts: boolean): string {
  const hasLoneClosing = [...reply.matchAll(TAGGED)].some(({ groups }) => groups!.loneClosing);
  if (mayBeThoughts && !hasLoneClosing) {
    const isThought = beginsInThoughts.get(source);
    // Once only: if it was a mistake, the next reply is heard.
    beginsInThoughts.delete(source);
    return isThought ? `<think>${reply}` : reply;
  }
  if (reply) beginsInThoughts.set(source, hasLoneClosing);
  return reply;
}

/** The same for a reply that streams in, so that nobody reads thoughts as if they were said. */
export function streamWithOpeningTag(source: string, model: string, onDelta: OnDelta): OnDelta {
  let isMissing = beginsInThoughts.get(source) ?? THINKS_ALOUD.test(model);
  return (chunk) => {
    // Where thoughts come apart from the text, they need no tags.
    if (isMissing && chunk.kind === 'text') onDelta({ kind: 'text', text: '<think>' });
    isMissing = false;
    onDelta(chunk);
  };
}
