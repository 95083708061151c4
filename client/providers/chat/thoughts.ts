/**
 * Separates a reply from reasoning that the model writes into it, between tags such as <think>. The closing tag is
 * missing when the reply was cut off, the opening tag when the model's prompt template already contained it.
 */
import type { OnDelta } from '../../base/stream/consume.ts';

const NAME = String.raw`(?:\w+:)?(?:think(?:ing)?|thought|reasoning)\s*`;
/** The address of a link, whose text may be the name of a tag: "[Reasoning](https://…)". */
const ADDRESS = String.raw`\([^\s()]*[:/.#]`;
const OPENING = String.raw`[<[]${NAME}[>\]](?!${ADDRESS})`;
const CLOSING = String.raw`[<[]\/${NAME}[>\]]`;
/** Tags that are only mentioned, in code or in quotation marks. */
const MENTIONED = '```[^]*?```|`[^`\\n]+`|' + `["'“‘「『](?:${OPENING}|${CLOSING})["'”’」』]`;
/** How gpt-oss, Gemma, Command and others set their thoughts apart. Where gpt-oss names a recipient, it calls a tool. */
const CHANNEL = String.raw`(?<channel><\|channel\|>\s*analysis(?!\s+to=)[^]*?(?=<\|(?:end|start|channel|return|call)\|>|$)|<\|channel>\s*thought[^]*?(?:<channel\|>|$)|<\|(?:start_thinking|begin_of_thought)\|>[^]*?(?:<\|end_(?:thinking|of_thought)\|>|$))`;
const BLOCK = `(?<opening>${OPENING})[^]*?(?<closing>${CLOSING}|$)`;
const TAGGED = new RegExp([MENTIONED, CHANNEL, BLOCK, `(?<loneClosing>${CLOSING})`].join('|'), 'gi');

/**
 * The end of an unfinished sentence. An unclosed tag behind it is only mentioned, since reasoning never begins there.
 */
export const WITHIN_SENTENCE = /[\p{L}\p{N}，、,`“‘「『][ \t]*$/u;

/** The reply without its reasoning. Also works on a reply that is still streaming. */
export function stripThinkTags(text: string): string {
  let visible = '';
  let from = 0;
  for (const { start, end, isLoneClosing } of thoughtsIn(text)) {
    visible = isLoneClosing ? '' : visible + text.slice(from, start);
    from = end;
  }
  return (visible + text.slice(from)).trim();
}

interface Thoughts {
  start: number;
  end: number;
  /** Whether this is only a closing tag: all that stands before it is reasoning. */
  isLoneClosing: boolean;
}

function thoughtsIn(text: string): Thoughts[] {
  const found: Thoughts[] = [];
  for (const { 0: part, index: start, groups } of text.matchAll(TAGGED)) {
    const { channel, opening, closing, loneClosing } = groups!;
    // In code or quotation marks
    if (!channel && !opening && !loneClosing) continue;
    const end = start + part.length;
    const before = text.slice(Math.max(found.at(-1)?.end ?? 0, start - 9), start);
    const isInSentence = WITHIN_SENTENCE.test(before);
    const isApart = /[ \t]$/.test(before);
    const goesOn = /^[ \t]*\S/.test(text.slice(end, end + 9));
    let isMentioned = isInSentence && !channel;
    if (closing) isMentioned &&= isApart && goesOn;
    // Reasoning ends with its sentence or its line, and behind a whole block, it has only mentioned that one's end.
    if (loneClosing) isMentioned &&= (isApart || goesOn) && found.length === 0 && !loneClosing.startsWith('[');
    if (!isMentioned) found.push({ start, end, isLoneClosing: Boolean(loneClosing) });
  }
  return found;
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
  const hasLoneClosing = thoughtsIn(reply).some(({ isLoneClosing }) => isLoneClosing);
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
