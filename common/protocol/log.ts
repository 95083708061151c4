export type LogLevel = 'DEBUG' | 'INFO' | 'WARN' | 'ERROR' | 'CRITICAL';

/** One line that the page forwards to the server's log. */
export interface ClientLogItem {
  level: 'error' | 'warn' | 'debug' | 'info';
  text: string;
  page: string;
}

/** One entry of the server's log. */
export interface LogEntry {
  /** Milliseconds since 1970 UTC. */
  ts: number;
  /** Increases with each entry; orders those of one millisecond. */
  seq: number;
  level: LogLevel;
  /** The module that wrote it. */
  tag: string;
  loc: string;
  message: string;
}

/** GET /api/logs/tail */
export interface LogTailReply {
  ok: true;
  /** Newest first. */
  entries: LogEntry[];
  tags: string[];
  total: number;
  dropped: number;
}
