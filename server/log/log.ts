import type { LogLevel, LogTailReply } from '../../common/protocol.ts';
import { openLogFile } from './file.ts';
import { atLeast } from './levels.ts';
import { formatEntry, plainText } from './line.ts';
import { openRing, type TailQuery } from './ring.ts';

type Write = (tag: string, message: string, loc?: string) => void;

/** The one log of server and page. Writing never fails. */
export interface Log {
  debug: Write;
  info: Write;
  warn: Write;
  error: Write;
  write(level: LogLevel, tag: string, message: string, loc?: string): void;
  tail(query: TailQuery): LogTailReply;
  close(): void;
}

export interface LogOptions {
  directory: string;
  /** Entries below it stay in memory. */
  level: LogLevel;
  console?: (line: string) => void;
}

/** Longer messages are cut: the cause stands at the beginning, and memory stays bounded. */
const MAX_MESSAGE = 2000;
const MAX_LABEL = 200;

export function openLog({ directory, level: minimum, console: show = console.log }: LogOptions): Log {
  const ring = openRing();
  const file = openLogFile(directory);
  const label = (text: string) => plainText(text.slice(0, MAX_LABEL)).replaceAll('\n', ' ');

  function write(level: LogLevel, tag: string, message: string, loc = '') {
    const entry = ring.add({
      level,
      tag: label(tag),
      loc: label(loc),
      message: plainText(message.slice(0, MAX_MESSAGE)),
    });
    if (!atLeast(level, minimum)) return;
    // In the ring times never go back; what is kept tells the true one.
    const line = formatEntry({ ...entry, ts: Date.now() });
    file.write(`${line}\n`);
    show(line);
  }

  return {
    debug: (...entry) => write('DEBUG', ...entry),
    info: (...entry) => write('INFO', ...entry),
    warn: (...entry) => write('WARN', ...entry),
    error: (...entry) => write('ERROR', ...entry),
    write,
    tail: ring.tail,
    close: file.close,
  };
}
