import { SETTINGS_KEY } from './store-keys.ts';

/** GET /api/server-info */
export interface ServerInfo {
  ok: true;
  /** Tells this server apart from any other program that answers on the port. */
  name: string;
  /** The port on which the same page can be opened over HTTPS; 0 when there is none. */
  httpsPort: number;
  /** The program's version. */
  version: string;
  /** The edition that runs; see `AppEdition`. */
  edition: string;
}

/** The phone app, the window of a desktop shell, or a browser. */
export type AppEdition = 'apk' | 'windows' | 'web';

/** GET /api/app/update: the newest release. With `code: 'NO_RELEASE_PAGE'` it isn't known where there would be one. */
export interface AppUpdateReply {
  ok: boolean;
  code?: string;
  /** Why no release can be named, for the user. */
  message?: string;
  release?: ReleaseRecord;
  /** The version that runs. */
  current?: string;
  edition?: string;
  /** Whether the server had to bypass the computer's own name resolution to ask. */
  viaBypass?: boolean;
}

/** What the user reads when nobody knows where releases are published. */
export const NO_RELEASE_PAGE = '这份程序没有自己的发布页，查不到有没有新版本。';

export interface ReleaseRecord {
  /** The release's name in version control, which is its version. */
  tag: string;
  name: string;
  /** The address of the release's page. */
  url: string;
  /** The time of the release, in ISO 8601. */
  publishedAt: string;
  /** What is new, in markdown. */
  notes: string;
  /** The address of the source code. */
  zipball_url: string;
  assets: { name: string; browser_download_url: string }[];
}

/** GET /api/auth/status */
export interface AuthStatus {
  ok: boolean;
  /** Whether the page runs on the server's own computer. */
  isAdmin: boolean;
  /** Whether no access password has been set. */
  isDefaultPassword: boolean;
  /** Whether the password is kept in the server's configuration file. */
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
  /** Whether nothing was lost. */
  complete: boolean;
}

/** GET /api/ping: whether the server inside the phone app is there, and what its own plug-ins serve. */
export interface NodePingInfo {
  ok: true;
  /** Whether these plug-ins have all loaded. Missing when the server has none, as ours. */
  modsLoaded?: boolean;
  /** The beginnings of the routes that they serve. */
  modRoutes?: string[];
  modStatic?: NodeStaticMount[];
}

/** A folder that the server inside the phone app serves. */
export interface NodeStaticMount {
  /** The path under which it is served, such as "/live2d/models". */
  url: string;
  /** The folder, relative to the app's own one. */
  relPath: string;
}

/**
 * The phone app's folders, relative to its own one. Page and server share them: the server keeps its data in `server`,
 * and the installed plug-ins lie in `mods`.
 */
export const APP_FOLDERS = { server: 'ostrel-data/main', mods: 'mods' } as const;

/**
 * The file in the server's folder with the key by which the phone app's page and the server know each other (see
 * `sealed-requests.ts`). No other app can read it. Earlier versions sent theirs, `app-key`, with each request, so others may
 * have heard that one.
 */
export const APP_KEY_FILE = 'page-key';

/** The setting with the recording whose voice is imitated. */
export const CLONE_SAMPLE = `${SETTINGS_KEY}/mimoTtsCloneSample`;
/** The same recording as a file of its own in the server's folder, without its ending. */
export const CLONE_SAMPLE_FILE = 'voice-samples/mimo-clone';
/** The file's endings, each with the type of the recording in it. */
export const CLONE_SAMPLE_TYPES = { '.wav': 'audio/wav', '.mp3': 'audio/mpeg', '.bin': 'audio/wav' } as const;
