/**
 * The histories in the phone's cache. They lie in a file of their own: a page starts with their ends alone, and reading
 * all of them may take a phone seconds.
 */
import { partKey, type Parts } from '../../../common/parts.ts';
import { OPEN_CONVERSATION_KEY } from '../../../common/protocol/store-keys.ts';
import type { PartTree } from '../../../common/protocol/store.ts';
import { CONVERSATIONS_KEY } from '../../../common/record-lists.ts';
import { inSlices } from '../../base/in-slices.ts';
import type { AppData } from '../phone/app-data.ts';
import type { HistoryQuestion } from './backend.ts';

/** How many messages a page gets at its start: of the open conversation enough to fill a screen, of others the last. */
const OPEN_END = 40;
const END = 2;

/** The most messages that are decoded in one task. */
const PIECE = 1000;

interface History {
  list: string;
  texts: readonly (readonly [name: string, text: string])[];
}

/** A part of a history, with its texts as JSON. */
type HistoryPiece = readonly [list: string, json: string];

/** The histories of which a start needs only the end, and the messages that it can do without. */
export function longHistories(parts: Parts): { histories: History[]; earlier: ReadonlySet<string> } {
  const open = partKey(CONVERSATIONS_KEY, parts.get(OPEN_CONVERSATION_KEY) ?? '');
  const histories: History[] = [];
  const earlier = new Set<string>();
  for (const conversation of parts.below(CONVERSATIONS_KEY)) {
    const list = partKey(conversation, 'messages');
    const before = parts.below(list).slice(0, conversation === open ? -OPEN_END : -END);
    if (before.length === 0) continue;
    for (const message of before) earlier.add(message);
    histories.push({ list, texts: [...parts.textsBelow(list)] });
  }
  // In the order in which a page asks for them.
  histories.sort((one, other) => (one.list < other.list ? -1 : 1));
  return { histories, earlier };
}

export const writeHistories = (data: AppData, path: string, histories: readonly History[]) =>
  blobOf(linesOf(histories)).then((lines) => data.write(path, lines));

/** Making the texts may take a while. */
export async function blobOf(texts: Iterable<string>): Promise<Blob> {
  const parts: string[] = [];
  for await (const text of inSlices(texts)) parts.push(text);
  return new Blob(parts);
}

function* linesOf(histories: readonly History[]): Generator<string> {
  for (const { list, texts } of histories) {
    for (let at = 0; at < texts.length; at += PIECE)
      yield `${JSON.stringify(list)}\n${JSON.stringify(Object.fromEntries(texts.slice(at, at + PIECE)))}\n`;
  }
}

/** Reads what was written of these histories. Rejects when something is missing: the page would take the rest for all. */
export async function readHistories(
  data: AppData,
  path: string,
  written: readonly string[],
): Promise<readonly HistoryPiece[]> {
  const lines = (await data.readText(path)).split('\n');
  const pieces = Array.from({ length: Math.floor(lines.length / 2) }, (_, at): HistoryPiece => [
    JSON.parse(lines[at * 2]!),
    lines[at * 2 + 1]!,
  ]);
  const found = new Set(pieces.map(([list]) => list));
  if (lines.at(-1) !== '' || !written.every((list) => found.has(list))) throw new Error(`${path} is damaged`);
  return pieces;
}

/** Answers a question for histories as the server does. Rejects when one can't be read. */
export async function historiesIn(
  pieces: readonly HistoryPiece[],
  question: HistoryQuestion,
): Promise<{ parts: PartTree; next?: string }> {
  const isAsked = (list: string) => {
    if ('history' in question) return question.history.includes(list);
    // The page takes of a history what it lacks.
    return 'before' in question ? Object.hasOwn(question.before, list) : list > question.after;
  };
  const limit = ('after' in question && question.limit) || Infinity;
  const parts: PartTree = {};
  let length = 0;
  let last = '';
  for await (const [list, json] of inSlices(pieces)) {
    if (!isAsked(list)) continue;
    if (list !== last && length >= limit) return { parts, next: last };
    parts[list] = Object.assign(parts[list] ?? {}, JSON.parse(json));
    length += json.length;
    last = list;
  }
  return { parts };
}
