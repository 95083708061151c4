import { stripVTControlCharacters } from 'node:util';
import { LEVELS, logLine, LOG_CAPACITY } from '../../common/log-lines.ts';
import type { LogEntry, LogLevel, LogTailReply } from '../../common/protocol/log.ts';
import { redactText } from '../../common/redaction.ts';
import { openLogFile } from './file.ts';

function atLeast(level: LogLevel, minimum: LogLevel): boolean {
  return LEVELS.indexOf(level) >= LEVELS.indexOf(minimum);
}

type Write = (tag: string, message: string, loc?: string) => void;

/** The log of server and page: in memory, in a file and on the console. Writing never throws. */
export interface Log {
  debug: Write;
  info: Write;
  warn: Write;
  error: Write;
  write(level: LogLevel, tag: string, message: string, loc?: string): void;
  tail(query: TailQuery): LogTailReply;
  /** Takes texts that the user has deleted out of the files, where lines quote them. */
  forget(texts: ReadonlySet<string>): void;
  close(): void;
}

interface LogOptions {
  directory: string;
  /** File and console leave out entries below this level; memory keeps them all. */
  level: LogLevel;
  /** Gives a pattern of what no line may show, whoever wrote it. */
  keys: () => RegExp | null;
}

/** The longest message. Longer ones are cut, which bounds memory. Their cause usually comes first. */
const MAX_MESSAGE = 2000;
const MAX_LABEL = 200;

export function openLog({ directory, level: minimum, keys }: LogOptions): Log {
  const ring = openRing();
  const file = openLogFile(directory);
  // A key is looked for beyond the cut, or half of it would stay.
  const readable = (text: string, max: number) => redactText(plainText(text.slice(0, 2 * max)), keys()).slice(0, max);
  const label = (text: string) => readable(text, MAX_LABEL).replaceAll('\n', ' ');

  function write(level: LogLevel, tag: string, message: string, loc = '') {
    const entry = ring.add({
      level,
      tag: label(tag),
      loc: label(loc),
      message: readable(message, MAX_MESSAGE),
    });
    if (!atLeast(level, minimum)) return;
    // The ring buffer's timestamps never go back; the file shows the real time.
    const line = formatEntry({ ...entry, ts: Date.now() });
    file.write(`${line}\n`);
    console.log(line);
  }

  return {
    debug: (...entry) => write('DEBUG', ...entry),
    info: (...entry) => write('INFO', ...entry),
    warn: (...entry) => write('WARN', ...entry),
    error: (...entry) => write('ERROR', ...entry),
    write,
    tail: ring.tail,
    forget: file.forget,
    close: file.close,
  };
}

interface TailQuery {
  /** The lowest level that is wanted. */
  level?: LogLevel | undefined;
  tag?: string | undefined;
  search?: string | undefined;
  /** Only entries after this one: later, or of the same millisecond with a larger `seq`. */
  since?: number | undefined;
  sinceSeq?: number | undefined;
  limit?: number | undefined;
}

/** A ring buffer of the newest entries, for the log viewer. */
function openRing() {
  const entries: LogEntry[] = [];
  let written = 0;

  return {
    add(entry: Omit<LogEntry, 'ts' | 'seq'>): LogEntry {
      // Viewers ask for entries after the last one they have, so a clock set back must not give new ones an earlier
      // time.
      const ts = Math.max(Date.now(), entries.at(-1)?.ts ?? 0);
      const added = { ts, seq: written++, ...entry };
      entries.push(added);
      if (entries.length > LOG_CAPACITY) entries.shift();
      return added;
    },

    tail({ level = 'DEBUG', tag, search = '', since = 0, sinceSeq = Infinity, limit = 500 }: TailQuery): LogTailReply {
      const wanted = search.toLowerCase();
      const matching = entries.filter(
        (entry) =>
          (entry.ts > since || (entry.ts === since && entry.seq > sinceSeq)) &&
          atLeast(entry.level, level) &&
          (!tag || entry.tag === tag) &&
          entry.message.toLowerCase().includes(wanted),
      );
      return {
        ok: true,
        entries: matching.slice(-limit).reverse(),
        tags: [...new Set(entries.map((entry) => entry.tag))].sort(),
        total: entries.length,
        dropped: written - entries.length,
      };
    },
  };
}

/** The entry's text in console and file. Further lines of a message are indented, so that none can be mistaken for an entry. */
const formatEntry = (entry: LogEntry): string =>
  logLine({ ...entry, message: entry.message.replaceAll('\n', '\n    ') });

/** Removes terminal escape sequences and control characters except line breaks and tabs. */
function plainText(text: string): string {
  return stripVTControlCharacters(text)
    .replace(/\r\n?|[\u0085\u2028\u2029]/g, '\n')
    .replace(/[^\P{Cc}\n\t]/gu, '');
}
