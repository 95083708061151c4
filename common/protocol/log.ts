export type LogLevel = 'DEBUG' | 'INFO' | 'WARN' | 'ERROR' | 'CRITICAL';

/** One line that the page forwards to the server's log. */
export interface ClientLogItem {
  level: 'error' | 'warn' | 'debug' | 'info';
  text: string;
  page: string;
}

/** One entry of the server's log. */
export interface LogEntry {
  /** The time in milliseconds since 1970 UTC. */
  ts: number;
  /** The entry's number, which increases; orders the entries of one millisecond. */
  seq: number;
  level: LogLevel;
  /** The module that wrote the entry. */
  tag: string;
  loc: string;
  message: string;
}

/** GET /api/logs/tail */
export interface LogTailReply {
  ok: true;
  /** The entries, newest first. */
  entries: LogEntry[];
  tags: string[];
  total: number;
  dropped: number;
}
