/*
 * Puts each sample reply through the check twice, first without a plug-in and then with one that
 * has `drivePresentation`.
 */
import { afterEach, expect, test } from 'vitest';
import { NO_PLUGINS } from '../../../test/services.ts';
import { pluginHost } from '../services.ts';
import { isEmptyReply } from './empty-reply.ts';

// Without this, the next row's first check would still find the plug-in of the last.
afterEach(() => pluginHost.provide(null));

test.each([
  ['[表情:微笑]', true, false],
  ['<voice_jp></voice_jp>', true, true],
  ['**“”**\n```', true, true],
  ['<scene>书房</scene>', true, true],
  ['【AI 操作结果】\n', true, true],
  ['[操作:]', true, true],
  ['[操作:列出文件]', false, false],
  ['[任务:明天 开会', false, false],
  ['……', false, false],
  ['😊', false, false],
  ['<voice_jp>はい。</voice_jp>', false, false],
])('whether %j leaves the user without an answer: %s, and where a plug-in shows the persona: %s', (...row) => {
  const [reply, isEmpty, isEmptyWithPlugin] = row;
  expect(isEmptyReply(reply, true)).toBe(isEmpty);
  // Now a tag with content is enough, even one that isn't acted on; `[操作:]` has none and stays
  // empty.
  pluginHost.provide({ ...NO_PLUGINS, service: () => ({ drivePresentation() {} }) });
  expect(isEmptyReply(reply, true)).toBe(isEmptyWithPlugin);
});
