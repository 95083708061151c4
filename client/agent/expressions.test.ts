import { expect, test, vi } from 'vitest';
import { NO_PLUGINS } from '../../test/services.ts';
import { pluginHost } from '../chat/services.ts';
import { maybeAutoExpression } from './expressions.ts';

test.each([
  ['做个开心的表情', 'happy'],
  ['做出星星眼表情给我看', '星星眼'],
  ['来一个 鄙视的表情', '鄙视'],
  ['做个哭的表情', 'cry'],
  ['做个笑脸', 'happy'],
  ['做出一个笑脸', 'happy'],
  ['我今天有点难过', 'sad'],
  ['喜欢你的笑容', 'happy'],
  ['你会哪些表情？', null],
])('“%s” sets the expression %s', (text, expression) => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const setExpression = vi.fn();
  pluginHost.provide({ ...NO_PLUGINS, service: () => ({ setExpression }) });
  expect(maybeAutoExpression(text)).toBe(expression !== null);
  expect(setExpression.mock.calls).toEqual(expression ? [[expression]] : []);
  pluginHost.provide(null);
  expect(maybeAutoExpression(text)).toBe(false);
});
