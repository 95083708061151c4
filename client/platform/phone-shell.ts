/** The phone shell, as the page sees it. `edition.ts` says when it is there. */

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

interface FilePlace {
  path: string;
  /** One of the phone's folders by its name, such as "DOCUMENTS". */
  directory: string;
}

/** The phone's files. Without an encoding, their content is base64. */
export interface OstrelFilesPlugin {
  Directory?: { Documents?: string };
  readdir(folder: FilePlace): Promise<{ files: { name: string; type?: string; size?: number }[] }>;
  readFile(file: FilePlace): Promise<{ data?: string }>;
  /** Writes a file. With `recursive`, missing folders are made. */
  writeFile(file: FilePlace & { data: string; encoding?: 'utf8'; recursive?: true }): Promise<unknown>;
  appendFile(file: FilePlace & { data: string }): Promise<unknown>;
}

/** What the phone shell puts on the global object of the page that it hosts. */
interface PhoneShell {
  isNativePlatform(): boolean;
  plugins?: PhonePlugins;
}

/** The shell's plug-ins. An older shell may lack some. */
export interface PhonePlugins {
  ByokHttp?: ByokHttpPlugin;
  ByokSecrets?: ByokSecretsPlugin;
  OstrelExport?: OstrelExportPlugin;
  OstrelFiles?: OstrelFilesPlugin;
}

declare global {
  var OstrelShell: PhoneShell | undefined;
}
