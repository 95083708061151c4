import { stripVTControlCharacters } from 'node:util';
import type { LogEntry } from '../../common/protocol.ts';
import { LEVEL_SHORT } from './levels.ts';

/** An entry as console and file show it. Further lines of a message are indented, so that none can pass for an entry. */
export function formatEntry({ ts, tag, level, loc, message }: LogEntry): string {
  const place = loc && ` [${loc}]:`;
  return `[${localTime(ts)}] [${tag}] [${LEVEL_SHORT[level]}]${place} ${message.replaceAll('\n', '\n    ')}`;
}

/** Text from anywhere, without what would steer a terminal; only line breaks and tabs stay. */
export function plainText(text: string): string {
  return stripVTControlCharacters(text)
    .replace(/\r\n?|[\u0085\u2028\u2029]/g, '\n')
    .replace(/[^\P{Cc}\n\t]/gu, '');
}

function localTime(ts: number): string {
  const shifted = new Date(ts - new Date(ts).getTimezoneOffset() * 60_000);
  return shifted.toISOString().slice(0, 23).replace('T', ' ');
}
