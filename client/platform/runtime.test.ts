import { afterEach, expect, test, vi } from 'vitest';
import { NO_PLUGINS } from '../../test/services.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.resetModules();
  vi.restoreAllMocks();
});

const DESKTOP = 'Mozilla/5.0 (Windows NT 10.0; Win64; x64) Chrome/150.0 Safari/537.36';
const MAC = 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Safari/605.1.15';

function loadIn(userAgent: string, maxTouchPoints = 0, shell?: object) {
  vi.stubGlobal('window', globalThis);
  vi.stubGlobal('navigator', { userAgent, maxTouchPoints });
  vi.stubGlobal('OstrelShell', shell);
  return import('./runtime.ts');
}

const broken = () => {
  throw new Error('bridge');
};

test.each<[place: string, facts: { native: boolean; mobile: boolean }, ...Parameters<typeof loadIn>]>([
  ['a desktop browser', { native: false, mobile: false }, DESKTOP],
  ['a desktop with a touch screen', { native: false, mobile: false }, DESKTOP, 10],
  ['a phone browser', { native: false, mobile: true }, `${DESKTOP} mobile`],
  ['a tablet that poses as a computer', { native: false, mobile: true }, MAC, 5],
  ['a Mac', { native: false, mobile: false }, MAC, 1],
  ['the phone shell', { native: true, mobile: true }, DESKTOP, 0, { isNativePlatform: () => true }],
  ['a bridge outside the shell', { native: false, mobile: false }, DESKTOP, 0, { isNativePlatform: () => false }],
  ['a bridge without an answer', { native: false, mobile: false }, DESKTOP, 0, {}],
  ['a broken bridge', { native: false, mobile: false }, DESKTOP, 0, { isNativePlatform: broken }],
])('%s is recognised', async (_place, { native, mobile }, ...place) => {
  const { IS_NATIVE_APP, IS_MOBILE_DEVICE, runtimeFacts } = await loadIn(...place);
  expect({ native: IS_NATIVE_APP, mobile: IS_MOBILE_DEVICE }).toEqual({ native, mobile });
  expect(runtimeFacts).toEqual({ isNativeShell: native, canInstallAsApp: !native });
});

test('the HTTP plug-in is found only in a native shell', async () => {
  const ByokHttp = { post: vi.fn() };
  const inShell = await loadIn(DESKTOP, 0, { isNativePlatform: () => true, plugins: { ByokHttp } });
  expect(inShell.getNativeByokHttpPlugin()).toBe(ByokHttp);
  vi.resetModules();
  const outside = await loadIn(DESKTOP, 0, { isNativePlatform: () => false, plugins: { ByokHttp } });
  expect(outside.getNativeByokHttpPlugin()).toBeNull();
});

test('the presentation plug-in is looked up, and a failing lookup gives null', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { live2dService, pluginHost } = await loadIn(DESKTOP);
  expect(live2dService()).toBeNull();
  pluginHost.provide({ ...NO_PLUGINS, service: broken });
  expect(live2dService()).toBeNull();
  const service = { isVoiceMuted: () => true };
  pluginHost.provide({ ...NO_PLUGINS, service: (name) => (name === 'live2d' ? service : null) });
  expect(live2dService()).toBe(service);
});
