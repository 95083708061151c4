/** GET /api/server-info */
export interface ServerInfo {
  ok: true;
  /** Tells this server apart from any other program that answers on the port. */
  name: string;
  /** Where the same page can be opened over HTTPS; 0 when it can't. */
  httpsPort: number;
  /** Of the program. */
  version: string;
  /** What it runs as; see `AppEdition`. */
  edition: string;
}

/** The phone app, the window of a desktop shell, or a browser. */
export type AppEdition = 'apk' | 'windows' | 'web';

/** GET /api/app/update: the newest release. With `code: 'NO_RELEASE_PAGE'` it isn't known where there would be one. */
export interface AppUpdateReply {
  ok: boolean;
  code?: string;
  /** Why there is none, for the user. */
  message?: string;
  release?: ReleaseRecord;
  /** The version that runs. */
  current?: string;
  edition?: string;
  /** The server had to bypass the computer's own name resolution to get there. */
  viaBypass?: boolean;
}

/** What the user reads then. */
export const NO_RELEASE_PAGE = '这份程序没有自己的发布页，查不到有没有新版本。';

export interface ReleaseRecord {
  /** The release's name in version control, which is its version. */
  tag: string;
  name: string;
  /** Its page. */
  url: string;
  /** ISO 8601. */
  publishedAt: string;
  /** What is new, in markdown. */
  notes: string;
  /** The source code. */
  zipball_url: string;
  assets: { name: string; browser_download_url: string }[];
}

/** GET /api/auth/status */
export interface AuthStatus {
  ok: boolean;
  /** The page runs on the server's own computer. */
  isAdmin: boolean;
  /** No access password has been set. */
  isDefaultPassword: boolean;
  /** The password is kept in the server's configuration file. */
  passwordManagedByConfig: boolean;
  /** URLs of the server for other devices. */
  addresses?: string[];
}

/** GET /api/rescue: how a damaged database was rescued, until DELETE says that the user has seen it. */
export interface RescueReply {
  ok: true;
  rescue: Rescue | null;
}

export interface Rescue {
  /** The folder that keeps the damaged file. */
  folder: string;
  /** The number of rows that could be read. */
  rows: number;
  /** Nothing was lost. */
  complete: boolean;
}
