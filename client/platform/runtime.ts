/** Where the page runs. Decided once per page load; other code reads these facts and never tests the platform itself. */
import { service } from '../base/service.ts';

/** Requests without the web view's cross-origin rules. They can be neither streamed nor cancelled. */
export interface ByokHttpPlugin {
  post?(request: {
    url: string;
    headers: Record<string, string>;
    body: string;
    timeoutMs: number;
  }): Promise<ByokHttpReply>;
  /** With `asText` the reply's body is text, without it the bytes as base64. */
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
  /** Fails with the code "SECRET_UNREADABLE" when the value can no longer be decrypted. */
  getSecret(secret: { name: string }): Promise<{ value?: string }>;
  setSecret(secret: { name: string; value: string }): Promise<unknown>;
  clearSecrets(): Promise<unknown>;
}

/** Lets the user choose where a file is saved on the phone. `reason` is "cancelled" when they chose nowhere. */
export interface OstrelExportPlugin {
  saveText?(file: { data: string; fileName: string }): Promise<SaveReply>;
  beginBinary?(file: { fileName: string; mimeType: string }): Promise<SaveReply & { handle?: string }>;
  /** `data` is base64 that ends with itself. */
  appendBinary(piece: { handle: string; data: string }): Promise<SaveReply | undefined>;
  finishBinary(file: { handle: string }): Promise<SaveReply | undefined>;
  abortBinary(file: { handle: string }): Promise<unknown>;
}

interface SaveReply {
  ok?: boolean;
  reason?: string;
  /** For the user. */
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
  /** With `recursive`, missing folders are made. */
  writeFile(file: FilePlace & { data: string; encoding?: 'utf8'; recursive?: true }): Promise<unknown>;
  appendFile(file: FilePlace & { data: string }): Promise<unknown>;
}

/** What the phone shell puts on the global object of the page that it hosts. */
interface NativeShell {
  isNativePlatform(): boolean;
  plugins?: {
    ByokHttp?: ByokHttpPlugin;
    ByokSecrets?: ByokSecretsPlugin;
    OstrelExport?: OstrelExportPlugin;
    OstrelFiles?: OstrelFilesPlugin;
  };
}

/** The channel of a WebView2 window to the program around it. */
interface DesktopChannel {
  postMessage(message: object): void;
  addEventListener(type: 'message', listener: (event: { data: unknown }) => void): void;
  removeEventListener(type: 'message', listener: (event: { data: unknown }) => void): void;
}

declare global {
  var OstrelShell: NativeShell | undefined;
  var chrome: { webview?: DesktopChannel } | undefined;
}

/** The page runs inside the phone shell. */
export const IS_NATIVE_APP = holds(() => globalThis.OstrelShell?.isNativePlatform());

/** The device is a phone or a tablet, however wide the window is. */
export const IS_MOBILE_DEVICE = IS_NATIVE_APP || holds(isPhoneClassBrowser);

/** The same facts for plug-ins and other scripts. */
export const runtimeFacts = {
  get isNativeShell(): boolean {
    return IS_NATIVE_APP;
  },
  get canInstallAsApp(): boolean {
    return typeof window === 'object' && !IS_NATIVE_APP;
  },
};

type ShellPlugins = NonNullable<NativeShell['plugins']>;

/** Null outside the phone shell and in a shell without the plug-in. */
const shellPlugin = <Name extends keyof ShellPlugins>(name: Name): NonNullable<ShellPlugins[Name]> | null =>
  (IS_NATIVE_APP && globalThis.OstrelShell?.plugins?.[name]) || null;

export const getNativeByokHttpPlugin = () => shellPlugin('ByokHttp');
export const getNativeSecretsPlugin = () => shellPlugin('ByokSecrets');
export const nativeExport = () => shellPlugin('OstrelExport');
export const nativeFs = () => shellPlugin('OstrelFiles');

/** Messages to and from the desktop shell, plain records whose `type` says what they mean. Null in a browser. */
export function desktopShell() {
  const channel = globalThis.chrome?.webview;
  if (typeof channel?.postMessage !== 'function') return null;
  return {
    /** Whether it was sent. */
    post: (message: object): boolean =>
      holds(() => {
        channel.postMessage(message);
        return true;
      }),
    /** Returns a function that ends the subscription. */
    onMessage(listener: (message: unknown) => void): () => void {
      const listen = ({ data }: { data: unknown }) => listener(data);
      channel.addEventListener('message', listen);
      return () => channel.removeEventListener('message', listen);
    },
  };
}

/** The plug-in that shows the persona. Any member may be missing. */
export interface Live2dService {
  isOpen?(): boolean;
  isVoiceMuted?(): boolean;
  /** Begins and ends the video call. */
  open?(): void;
  close?(): void;
  setExpression?(name: string): void;
  /** Shows what the tags of a reply say. */
  drivePresentation?(taggedText: string): void;
  speakStart?(): void;
  speakEnd?(): void;
}

/** Everything that code below the plug-ins wants of them. */
export interface PluginHost {
  /** What a ready plug-in offers under this name. */
  service(name: string): object | null;
  /** Whether any plug-in listens to this event of the bus. */
  hasListeners(event: string): boolean;
  /** Never throws. */
  emit(event: string, detail: unknown): void;
  /** The texts that plug-ins add to every prompt. */
  promptHints(): string[];
}

export const pluginHost = service<PluginHost>();

/** Null when no ready plug-in shows the persona. */
export function live2dService(): Live2dService | null {
  try {
    return pluginHost.current?.service('live2d') ?? null;
  } catch (error) {
    console.warn('[Mod] 查找插件服务失败:', error);
    return null;
  }
}

function isPhoneClassBrowser(): boolean {
  const { userAgent, maxTouchPoints } = navigator;
  if (/android|iphone|ipad|ipod|windows phone|harmonyos|mobile/i.test(userAgent)) return true;
  // A tablet that presents itself as a desktop computer.
  return userAgent.includes('Macintosh') && maxTouchPoints > 1;
}

/** False when the test itself fails. */
function holds(fact: () => boolean | undefined): boolean {
  try {
    return fact() === true;
  } catch {
    return false;
  }
}
