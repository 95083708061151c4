/**
 * Finds the tags that the persona only quotes, for example from a file that she has read. Whoever wrote them there must
 * not act through her.
 */
import { ACTING_TAGS, findReplyTags, replaceTags } from '../chat/roleplay/reply-tags.ts';
import { AGENT_RESULT_HEADING, isAgentResult } from '../chat/turn/agent-results.ts';
import { findConversation } from '../state/app-state.ts';
import type { ChatMessage, ToolCall } from '../state/records.ts';
import { sentPicturesIn } from '../state/sent-pictures.ts';
import { type OperationResult, OstrelOps } from './ops.ts';
import { materialIn } from './results.ts';
import type { AgentRun } from './run.ts';
import { BROWSER_TAGS } from './tag-grammar.ts';

/** How many messages back the persona may quote what she has read. */
const RECENT = 50;

/** Tells the model that its tags counted as a quotation. Otherwise it would think that they were carried out. */
export const QUOTATION_NOTICE = '你写的操作或任务标签，和刚读到的资料里的一样，所以只算引用，没有执行。';

/** The result of a reply with nothing but such tags. The user may read it, too. */
export const ONLY_QUOTED: OperationResult = {
  ok: false,
  text: '这一步和刚读到的资料里写的一样。为了不让别人借资料指挥操作，没有执行。',
  foreign: false,
};

/** The reply without the quoted tags for operations and reminders. Other tags do no harm. */
export function withoutQuotations(run: AgentRun, taggedText: string): string {
  const tags = findReplyTags(taggedText).filter(({ name }) => ACTING_TAGS.includes(name));
  if (tags.length === 0) return taggedText;
  const isQuoted = quotationsOf(run);
  const quoted = tags.filter(({ name, content }) => isQuoted(`${name}:${content}`));
  return replaceTags(taggedText, quoted, () => '');
}

/** Whether a tool call is one that the persona has only written down as she has read it. */
export const isQuotedCall = (run: AgentRun, { written }: ToolCall): boolean =>
  written !== undefined && quotationsOf(run)(written);

/** Returns a function that recognises what the persona has read lately. */
function quotationsOf(run: AgentRun): (words: string) => boolean {
  const material = foreignTexts(run).join('\n');
  const numbers = /^[^\S\n]{0,99}\d+:?/gm;
  // She may quote a numbered listing without the numbers, and a page's source without the markup.
  const unnumbered = material.replace(numbers, '');
  const quotable = [material, unnumbered, unnumbered.replace(/<[^<>]*>/g, '')].map(essence);
  return (words) => quotable.some((text) => text.includes(essence(words)));
}

const ESCAPED = /\\u[\da-f]{4}|\\u\{[\da-f]{1,6}\}|\\x[\da-f]{2}|&#x[\da-f]{1,6};/gi;
/** Colour codes, as programs print them for a terminal. */
const COLOUR = /\p{Cc}\[[\d;]*m/gu;

/** What remains of a text when a reader copies it: no escapes, blanks, marks or invisible characters. */
const essence = (text: string) =>
  text
    .replace(COLOUR, '')
    .replace(ESCAPED, (escaped) => characterOf(parseInt(/[\da-f]+\W?$/i.exec(escaped)![0], 16)))
    .replace(/&#(\d{1,7});/g, (_, point) => characterOf(Number(point)))
    .replace(/&colon;/gi, ':')
    .replace(/\\[nrt]|&[a-z]+;/gi, '')
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[^\p{L}\p{N}:]/gu, '');

const characterOf = (point: number) => (point <= 0x10ffff ? String.fromCodePoint(point) : '');

/**
 * Texts by others that the persona has read lately: files, pages, what stands in pictures and the like, and the
 * descriptions of their tools and skills.
 */
function foreignTexts({ conversationId, progress }: AgentRun): string[] {
  const messages = findConversation(conversationId)?.messages ?? [];
  let said = 0;
  // All results of one reply count as one message, since the model sees them together.
  const start = messages.findLastIndex(({ role }) => role !== 'tool' && ++said === RECENT);
  const isOurs = wordsOfOurs();
  const recent = messages.slice(Math.max(start, 0));
  const results = recent.filter(
    (message) => (message.role === 'tool' || isAgentResult(message)) && (message.foreign ?? !isOurs(message)),
  );
  const inSight = [...sentPicturesIn(conversationId).values()].map(({ description = '' }) => description);
  const described = OstrelOps.list().filter(({ foreign }) => foreign);
  return [
    ...results.map(({ foreign, text }) => (foreign ? materialIn(text) : text)),
    ...described.flatMap(({ desc, schema }) => [desc, JSON.stringify(schema)]),
    ...inSight,
    ...recent.map(({ imageDescription = '' }) => imageDescription),
    progress.foreignFailure,
  ];
}

/**
 * Returns a function that recognises results in this program's own words. Older versions stored results without saying
 * who had written them.
 */
function wordsOfOurs(): (message: ChatMessage) => boolean {
  const ownOperations = OstrelOps.list().filter(({ foreign }) => !foreign);
  const ours = new Set([
    BROWSER_TAGS.failure + BROWSER_TAGS.advice,
    ...ownOperations.map(({ name }) => OstrelOps.manualFor(name)),
  ]);
  return ({ text }) => ours.has(text.replace(`${AGENT_RESULT_HEADING}\n`, ''));
}
