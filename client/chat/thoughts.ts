/**
 * Some models write their thoughts into the reply, between marks of their own. The end mark is missing
 * where the reply broke off, the opening one where the model's template had already written it.
 */
import type { OnDelta } from '../base/stream/consume.ts';

/** In code and between quotation marks, a mark is only spoken of. */
const SPOKEN_OF = /```[^]*?```|`[^`\n]+`|["'“‘「『][<[]\/?think(?:ing)?[>\]]["'”’」』]/;
const BLOCK = /(?<begin>[<[](?<name>think|thinking)[>\]])[^]*?(?<end>[<[]\/\k<name>[>\]]|$)/;
const LONE_END = /(?<loneEnd>[<[]\/think(?:ing)?[>\]])/;
const MARKED = new RegExp([SPOKEN_OF, BLOCK, LONE_END].map(({ source }) => source).join('|'), 'gi');

/** Nobody begins to think in the middle of a sentence: there, too, a mark without its end is only spoken of. */
const WITHIN_SENTENCE = /[\p{L}\p{N}，、,`“‘「『][ \t]*$/u;

/** What a reply says, without the thoughts. It may still be on its way. */
export function stripThinkTags(text: string): string {
  let said = '';
  let from = 0;
  for (const { 0: part, index, groups } of text.matchAll(MARKED)) {
    const { begin, end, loneEnd } = groups!;
    const before = text.slice(from, index);
    if (loneEnd) said = '';
    else if (begin && (end || !WITHIN_SENTENCE.test(before))) said += before;
    else continue;
    from = index + part.length;
  }
  return (said + text.slice(from)).trim();
}

/** Whether a model's replies begin within its thoughts. An end mark without a beginning tells; until then, its name. */
const beginsInThoughts = new Map<string, boolean>();
const THINKS_ALOUD = /\b(r1|qwq)\b|thinking|reasoner/i;

/** A reply as its model wrote it. `mayBeThoughts`: it ended before it was whole, perhaps even before the end mark. */
export function withFirstMark(model: string, reply: string, mayBeThoughts: boolean): string {
  const hasLoneEnd = [...reply.matchAll(MARKED)].some(({ groups }) => groups!.loneEnd);
  if (mayBeThoughts && !hasLoneEnd) return beginsInThoughts.get(model) ? `<think>${reply}` : reply;
  if (reply) beginsInThoughts.set(model, hasLoneEnd);
  return reply;
}

/** Puts the missing mark before a reply that streams in, so that nobody reads thoughts as if they were said. */
export function hearWithFirstMark(model: string, onDelta: OnDelta): OnDelta {
  let isMissing = beginsInThoughts.get(model) ?? THINKS_ALOUD.test(model);
  return (chunk) => {
    // Where thoughts come apart from the text, they need no marks.
    if (isMissing && chunk.kind === 'text') onDelta({ kind: 'text', text: '<think>' });
    isMissing = false;
    onDelta(chunk);
  };
}
