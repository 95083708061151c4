import type { LogEntry, LogLevel, LogTailReply } from '../../common/protocol.ts';
import { atLeast } from './levels.ts';

const RING_SIZE = 3000;

export interface TailQuery {
  /** The lowest level wanted. */
  level?: LogLevel | undefined;
  tag?: string | undefined;
  search?: string | undefined;
  /** Only entries after this one: later, or of the same millisecond with a larger `seq`. */
  since?: number | undefined;
  sinceSeq?: number | undefined;
  limit?: number | undefined;
}

/** The newest entries, for the log viewer. */
export function openRing() {
  const entries: LogEntry[] = [];
  let written = 0;

  return {
    add(entry: Omit<LogEntry, 'ts' | 'seq'>): LogEntry {
      // A clock that is set back must not hide new entries from a viewer that asks for later ones.
      const ts = Math.max(Date.now(), entries.at(-1)?.ts ?? 0);
      const added = { ts, seq: written++, ...entry };
      entries.push(added);
      if (entries.length > RING_SIZE) entries.shift();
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
