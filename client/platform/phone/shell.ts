/** The phone shell, as the page sees it. `edition.ts` says when it is there. */
import type { OstrelDevicePlugin } from './device.ts';

/** Requests without the web view's cross-origin rules. They can be neither streamed nor cancelled. */
interface ByokHttpPlugin {
  post?(request: {
    url: string;
    headers: Record<string, string>;
    body: string;
    timeoutMs: number;
  }): Promise<ByokHttpReply>;
  /** Fetches an address. With `asText` the reply's body is text, without it the bytes as base64. */
  get?(request: {
    url: string;
    headers?: Record<string, string>;
    asText?: true;
    timeoutMs: number;
  }): Promise<ByokHttpReply>;
}

export interface ByokHttpReply {
  ok?: boolean;
  status?: number;
  body?: string;
}

/** The phone's own key store. It accepts only the secret names of the settings. */
export interface ByokSecretsPlugin {
  /** Reads a key. Fails with the code "SECRET_UNREADABLE" when the value can no longer be decrypted. */
  getSecret(secret: { name: string }): Promise<{ value?: string }>;
  setSecret(secret: { name: string; value: string }): Promise<unknown>;
  clearSecrets(): Promise<unknown>;
}

/** Lets the user choose where a file is saved on the phone. `reason` is "cancelled" when they chose nowhere. */
export interface OstrelExportPlugin {
  saveText?(file: { data: string; fileName: string }): Promise<SaveReply>;
  beginBinary?(file: { fileName: string; mimeType: string }): Promise<SaveReply & { handle?: string }>;
  /** Adds a piece to the file. `data` is base64, padded at its end. */
  appendBinary(piece: { handle: string; data: string }): Promise<SaveReply | undefined>;
  finishBinary(file: { handle: string }): Promise<SaveReply | undefined>;
  abortBinary(file: { handle: string }): Promise<unknown>;
}

interface SaveReply {
  ok?: boolean;
  reason?: string;
  /** A text for the user. */
  text?: string;
}

export interface FilePlace {
  path: string;
  /** One of the phone's folders by its name, such as "DOCUMENTS". */
  directory: string;
}

/**
 * The phone's files. Content is base64, or text with the encoding "utf8", and a call takes at most 1,048,576 characters
 * of it.
 */
export interface OstrelFilesPlugin {
  Directory?: { Data?: string; Documents?: string; ExternalStorage?: string; Cache?: string };
  readdir(folder: FilePlace): Promise<{ files: { name: string; type?: string; size?: number }[] }>;
  stat(place: FilePlace): Promise<{ type?: string; size?: number }>;
  readFile(file: FilePlace & { encoding?: 'utf8' }): Promise<{ data?: string }>;
  /** Writes a file. With `recursive`, missing folders are made. */
  writeFile(file: FilePlace & { data: string; encoding?: 'utf8'; recursive?: boolean }): Promise<unknown>;
  appendFile(file: FilePlace & { data: string; encoding?: 'utf8' }): Promise<unknown>;
  mkdir(folder: FilePlace & { recursive?: boolean }): Promise<unknown>;
  /** Removes a folder, with `recursive` also all that is in it. */
  rmdir(folder: FilePlace & { recursive?: boolean }): Promise<unknown>;
  deleteFile(file: FilePlace): Promise<unknown>;
  /** Renames a file or folder. Fails if anything has the new name. */
  rename(names: { from: string; to: string; directory: string }): Promise<unknown>;
  getUri(place: FilePlace): Promise<{ uri: string }>;
}

/** Starts the server that runs inside the app. */
export interface OstrelNodePlugin {
  start?(): Promise<unknown>;
  /** The server answers once it is `ready` and has a `port`. With a `lastError`, `started: false` means that it can't. */
  status?(): Promise<{ ready?: boolean; port?: number; started?: boolean; lastError?: string } | undefined>;
}

/** What the phone shell puts on the global object of the page that it hosts. */
interface PhoneShell {
  isNativePlatform(): boolean;
  /** The address under which the page can load a file of the app. */
  toLoadableUrl?(uri: string): string;
  plugins?: PhonePlugins;
}

/** The shell's plug-ins. An older shell may lack some, and each may come a while after the page. */
export interface PhonePlugins {
  ByokHttp?: ByokHttpPlugin;
  ByokSecrets?: ByokSecretsPlugin;
  OstrelExport?: OstrelExportPlugin;
  OstrelFiles?: OstrelFilesPlugin;
  OstrelNode?: OstrelNodePlugin;
  OstrelDevice?: OstrelDevicePlugin;
}

declare global {
  var OstrelShell: PhoneShell | undefined;
  /** The plug-in that operates the phone, for plug-ins of the page. */
  var OstrelDevice: OstrelDevicePlugin | undefined;
}
