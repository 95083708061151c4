/** What the user wants to see of the log, and how the server is asked for it. */
import { isObservation } from '../../../common/agent-results.ts';
import { LEVELS } from '../../../common/log-lines.ts';
import type { LogEntry, LogLevel, LogTailReply } from '../../../common/protocol/log.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import type { LogWithoutTalk } from '../../../common/protocol/talks.ts';
import { askServer } from '../../platform/server/ask.ts';
import { unsavedMessages } from '../../state/conversation-records.ts';
import { searchedWords } from '../../ui/composition.ts';
import { byId } from '../../ui/elements.ts';

export interface LogFilter {
  /** The chosen levels, in the order of `LEVELS`. */
  levels: readonly LogLevel[];
  tag: string;
  search: string;
  hidesChat: boolean;
}

export const levelPills = byId('logLevelPills');
export const tagSelect = byId<HTMLSelectElement>('logTagSelect');
export const searchInput = byId<HTMLInputElement>('logSearchInput');
export const hideChatSwitch = byId<HTMLInputElement>('logHideChat');

export const chosenFilter = (): LogFilter => ({
  levels: LEVELS.filter((level) => levelPills.querySelector(`[data-level="${level}"]`)!.ariaPressed === 'true'),
  tag: tagSelect.value,
  search: searchedWords(searchInput).trim(),
  hidesChat: hideChatSwitch.checked,
});

/** The lowest of the chosen levels if all above it are chosen too, which is all that the server can filter by. */
export function minimumLevel({ levels }: LogFilter): LogLevel | undefined {
  const [lowest] = levels;
  return lowest && levels.length === LEVELS.length - LEVELS.indexOf(lowest) ? lowest : undefined;
}

/** Whether a line quotes the chat. */
const isChatLine = ({ tag, message }: LogEntry) => tag === 'Chat' && /^\s*(?:提问|回复)/.test(message);

/** Gives a test for what the server can't filter by: single levels, and lines that quote the chat. */
export const passes =
  ({ levels, hidesChat }: LogFilter) =>
  (entry: LogEntry): boolean =>
    levels.includes(entry.level) && !(hidesChat && isChatLine(entry));

/** What was said in messages that the server hasn't saved yet, without their pictures: an open log asks again and again. */
const unsavedWords = () =>
  unsavedMessages()
    .filter((message) => !isObservation(message))
    .map(({ id, text, voiceJp, imageDescription, remindedAt }) => ({
      id,
      text,
      voiceJp,
      imageDescription,
      remindedAt,
    }));

/** Asks the server for lines of the log. Rejects when nobody answers. */
export async function askLog(filter: LogFilter, range: { since?: number; sinceSeq?: number; limit?: number }) {
  const query = { level: minimumLevel(filter), tags: filter.tag, search: filter.search, ...range };
  const given = Object.entries(query).filter(([, value]) => value !== undefined && value !== '');
  const texts = given.map(([name, value]) => [name, String(value)]);
  const [route, request] = filter.hidesChat
    ? [ROUTES.talkLog, { json: { unsaved: unsavedWords() } satisfies LogWithoutTalk }]
    : [ROUTES.logTail, {}];
  return askServer<LogTailReply | { ok: false }>(`${route}?${new URLSearchParams(texts)}`, request);
}
