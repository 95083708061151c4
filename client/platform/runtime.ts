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

/** What the phone shell puts on the global object of the page that it hosts. */
interface NativeShell {
  isNativePlatform(): boolean;
  plugins?: { ByokHttp?: ByokHttpPlugin; ByokSecrets?: ByokSecretsPlugin };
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

/** Null outside the phone shell and in a shell without the plug-in. */
export function getNativeByokHttpPlugin(): ByokHttpPlugin | null {
  return (IS_NATIVE_APP && globalThis.OstrelShell?.plugins?.ByokHttp) || null;
}

/** Null outside the phone shell and in a shell without the plug-in. */
export function getNativeSecretsPlugin(): ByokSecretsPlugin | null {
  return (IS_NATIVE_APP && globalThis.OstrelShell?.plugins?.ByokSecrets) || null;
}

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
