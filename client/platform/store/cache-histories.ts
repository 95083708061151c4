/**
 * The histories in the phone's cache. They lie in a file of their own: a page starts with their ends alone, and reading
 * all of them may take a phone seconds.
 */
import { partKey, type Parts } from '../../../common/parts.ts';
import { OPEN_CONVERSATION_KEY } from '../../../common/protocol/store-keys.ts';
import type { PartTree } from '../../../common/protocol/store.ts';
import { CONVERSATIONS_KEY } from '../../../common/record-lists.ts';
import { inSlices } from '../../base/in-slices.ts';
import { parseJson } from '../../base/json.ts';
import type { OstrelFilesPlugin } from '../phone/shell.ts';
import { readText, writeText } from '../phone/text-files.ts';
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

/** Writes histories below the id of the file that they belong to. */
export const writeHistories = (files: OstrelFilesPlugin, path: string, id: string, histories: readonly History[]) =>
  writeText(files, path, linesOf(id, histories));

function* linesOf(id: string, histories: readonly History[]): Generator<string> {
  yield id;
  for (const { list, texts } of histories) {
    for (let at = 0; at < texts.length; at += PIECE)
      yield `\n${JSON.stringify(list)}\n${JSON.stringify(Object.fromEntries(texts.slice(at, at + PIECE)))}`;
  }
}

/** Reads the histories that belong to a file; null when they are gone. */
export async function readHistories(
  files: OstrelFilesPlugin,
  path: string,
  id: string,
): Promise<readonly HistoryPiece[] | null> {
  const [owner, ...lines] = (await readText(files, path)).split('\n');
  if (owner !== id) return null;
  return Array.from({ length: lines.length / 2 }, (_, at) => [JSON.parse(lines[at * 2]!), lines[at * 2 + 1]!]);
}

/** Answers a question for histories as the server does. */
export async function historiesIn(
  pieces: readonly HistoryPiece[],
  question: HistoryQuestion,
): Promise<{ parts: PartTree; next?: string }> {
  const isAsked = (list: string) => ('history' in question ? list === question.history : list > question.after);
  const limit = ('limit' in question && question.limit) || Infinity;
  const parts: PartTree = {};
  let length = 0;
  let last = '';
  for await (const [list, json] of inSlices(pieces)) {
    if (!isAsked(list)) continue;
    if (list !== last && length >= limit) return { parts, next: last };
    parts[list] = Object.assign(parts[list] ?? {}, parseJson(json));
    length += json.length;
    last = list;
  }
  return { parts };
}
