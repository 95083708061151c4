/*
 * Imports the edition module anew for each made-up device and compares what it exports. Its
 * constants are worked out during the import, so navigator and the shell have to be stubbed first.
 */
import { afterEach, expect, test, vi } from 'vitest';

afterEach(() => void vi.unstubAllGlobals());

const WINDOWS = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/150.0 Safari/537.36';
const MAC = 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Safari/605.1.15';

/** Loads the page on this device. */
function load({ shell, ...device }: Device) {
  // Without details of its own, a device is a Windows computer without touch; what a case gives
  // replaces these values.
  vi.stubGlobal('navigator', { userAgent: WINDOWS, maxTouchPoints: 0, ...device });
  vi.stubGlobal('OstrelShell', shell);
  // Otherwise the import would return the module already loaded, with the constants of the device
  // before.
  vi.resetModules();
  return import('./edition.ts');
}

interface Device {
  userAgent?: string;
  maxTouchPoints?: number;
  standalone?: boolean;
  shell?: object;
}

const plugins = { ByokHttp: {} };
/**
 * Throws when asked for the platform, which must count as a no and not stop the module from
 * loading.
 */
const broken = () => {
  throw new Error('bridge');
};

// The two Macs differ only in touch points: 1 is still a computer, 5 is a tablet. Two cases offer
// plug-ins while the shell denies being native or doesn't say, and must get none of them.
test.each<[place: string, device: Device, is: 'phone app' | 'phone' | 'computer']>([
  ['a computer', {}, 'computer'],
  ['a computer with a touch screen', { maxTouchPoints: 10 }, 'computer'],
  ['a Mac', { userAgent: MAC, maxTouchPoints: 1 }, 'computer'],
  ['a tablet that poses as a Mac', { userAgent: MAC, maxTouchPoints: 5 }, 'phone'],
  ['a phone’s browser', { userAgent: `${WINDOWS} mobile` }, 'phone'],
  ['the phone shell', { shell: { isNativePlatform: () => true, plugins } }, 'phone app'],
  ['a bridge outside the shell', { shell: { isNativePlatform: () => false, plugins } }, 'computer'],
  ['a bridge without an answer', { shell: { plugins } }, 'computer'],
  ['a broken bridge', { shell: { isNativePlatform: broken, plugins } }, 'computer'],
])('%s is recognised', async (_place, device, is) => {
  const edition = await load(device);
  const isApp = is === 'phone app';
  // A phone's browser is the mixed case: still the edition "web", but a mobile device.
  expect([edition.EDITION, edition.IS_MOBILE_DEVICE]).toEqual([isApp ? 'apk' : 'web', is !== 'computer']);
  expect(edition.OstrelRuntime).toEqual({ isNativeShell: isApp, canInstallAsApp: !isApp });
  expect(edition.getNativeByokHttpPlugin()).toBe(isApp ? plugins.ByokHttp : null);
});

// The Mac's dock sets standalone as well, but without touch points it is no mobile device, so
// downloads work as usual.
test.each([
  ['an iPad’s home screen', { userAgent: MAC, maxTouchPoints: 5, standalone: true }, true],
  ['an iPad’s Safari', { userAgent: MAC, maxTouchPoints: 5, standalone: false }, false],
  ['a Mac’s dock', { userAgent: MAC, standalone: true }, false],
])('opened from %s, the page saves by sharing: %o', async (_place, device, shares) => {
  expect((await load(device)).SAVES_BY_SHARING).toBe(shares);
});
