import { expect, test, vi } from 'vitest';
import { NO_PLUGINS } from '../../test/services.ts';
import { live2dService, pluginHost } from './services.ts';

test('the plug-in that shows the persona is looked up, and a failing lookup gives null', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(live2dService()).toBeNull();
  const broken = () => {
    throw new Error('host');
  };
  pluginHost.provide({ ...NO_PLUGINS, service: broken });
  expect(live2dService()).toBeNull();
  const service = { isVoiceMuted: () => true };
  pluginHost.provide({ ...NO_PLUGINS, service: (name) => (name === 'live2d' ? service : null) });
  expect(live2dService()).toBe(service);
});
