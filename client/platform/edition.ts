/**
 * What differs between the editions: the page in a browser or desktop window, whose server runs on a computer, and the
 * page in the phone shell. Other code asks these facts and never tests the platform itself.
 */
import { withLimit } from '../base/with-timeout.ts';
import type { PhonePlugins } from './phone/shell.ts';

/** Whether the page runs inside the phone shell. Whatever that changes has a name of its own below. */
const IS_NATIVE_APP = holds(() => globalThis.OstrelShell?.isNativePlatform());

/** The edition as releases name it. A server may know more exactly. */
export const EDITION = IS_NATIVE_APP ? 'apk' : 'web';

/**
 * Whether the page comes from a server, which relays requests to providers and knows of new releases. In the phone app
 * it doesn't.
 */
export const hasServer = () => !IS_NATIVE_APP && /^https?:$/.test(location.protocol);

/**
 * Whether the data lie on a computer: there the persona has files, commands and a browser, and the user can open
 * folders. In the phone app she operates the phone, and its folders are closed.
 */
export const HAS_COMPUTER = !IS_NATIVE_APP;

/** Whether she can operate the phone that the page runs on. */
export const OPERATES_PHONE = IS_NATIVE_APP;

/**
 * Whether the server runs inside the app. It then starts with the page, perhaps seconds later, at an address of its own,
 * and the page answers for plug-ins and models itself.
 */
export const HAS_EMBEDDED_SERVER = IS_NATIVE_APP;

/**
 * Whether the browser saves files that the page offers as downloads. The phone's web view doesn't, so the shell saves
 * them.
 */
export const HAS_DOWNLOADS = !IS_NATIVE_APP;

/** Whether the browser keeps what the page may use, such as the microphone. An app's permissions lie in the system. */
export const HAS_SITE_SETTINGS = !IS_NATIVE_APP;

/** How the user loads the page anew, in words for them. An app has no button for that. */
export const RELOAD = IS_NATIVE_APP ? '重启应用' : '刷新页面';

/** A plug-in of the phone shell. Null in a browser, and in a shell without this plug-in. */
const phonePlugin = <Name extends keyof PhonePlugins>(name: Name): NonNullable<PhonePlugins[Name]> | null =>
  (IS_NATIVE_APP && globalThis.OstrelShell?.plugins?.[name]) || null;

/** Sends requests to providers past the web view's cross-origin rules. */
export const getNativeByokHttpPlugin = () => phonePlugin('ByokHttp');

/** Whether a phone's key store may hold the user's keys. The shell may bring it a while after the page. */
export const MAY_HAVE_KEY_STORE = IS_NATIVE_APP;

/** The longest call to the key store: the page reads the keys before it shows anything. */
const KEY_STORE_MS = 4000;

/** Keeps the user's keys, which otherwise lie in the store. */
export function getNativeSecretsPlugin() {
  const keyStore = phonePlugin('ByokSecrets');
  return keyStore && withLimit(keyStore, KEY_STORE_MS, '手机的密钥库没有回应');
}

/** Saves a file where the user chooses. */
export const getNativeExportPlugin = () => phonePlugin('OstrelExport');

/** Reads and writes the phone's files. */
export const nativeFs = () => phonePlugin('OstrelFiles');

/** Starts the server inside the app. */
export const getNodePlugin = () => phonePlugin('OstrelNode');

/** Operates the phone. Its name on the global object is for plug-ins of the page. */
export const deviceBridge = () => (globalThis.OstrelDevice ??= phonePlugin('OstrelDevice') ?? undefined) ?? null;

/** Whether the device is a phone or a tablet, in its browser as in the shell, and however wide the window is. */
export const IS_MOBILE_DEVICE = IS_NATIVE_APP || holds(isPhoneClassBrowser);

declare global {
  interface Navigator {
    /** Set by Safari on pages that were opened from the home screen. */
    readonly standalone?: boolean;
  }
}

/**
 * Whether only the share sheet saves files: iPhones and iPads ignore the downloads of a page that was opened from the
 * home screen.
 */
export const SAVES_BY_SHARING = IS_MOBILE_DEVICE && navigator.standalone === true;

/** What plug-ins and other scripts can ask about the edition. */
export const OstrelRuntime = Object.freeze({
  isNativeShell: IS_NATIVE_APP,
  canInstallAsApp: !IS_NATIVE_APP,
});

function isPhoneClassBrowser(): boolean {
  const { userAgent, maxTouchPoints } = navigator;
  if (/android|iphone|ipad|ipod|windows phone|harmonyos|mobile/i.test(userAgent)) return true;
  // A tablet that presents itself as a desktop computer.
  return userAgent.includes('Macintosh') && maxTouchPoints > 1;
}

/** Whether a fact is true; false when it can't be found out. */
function holds(fact: () => boolean | undefined): boolean {
  try {
    return fact() === true;
  } catch {
    return false;
  }
}
