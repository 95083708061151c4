/*
 * Checks that unsuitable input is refused with the user's message before any picture is decoded.
 */
import { expect, test } from 'vitest';
import { profileFileToAvatar } from './picture.ts';

// The huge file is one byte over the limit, since exactly 8 MiB still passes the size check.
test.each([
  ['no file', null, '不是图片文件'],
  ['a text', new File(['a'], 'a.png', { type: 'text/plain' }), '不是图片文件'],
  [
    'a huge picture',
    new File([new Uint8Array(8 * 1024 * 1024 + 1)], 'a.png', { type: 'image/png' }),
    '图片太大（超过 8MB）',
  ],
])('%s makes no avatar', async (_, file, reason) => {
  await expect(profileFileToAvatar(file)).rejects.toThrow(reason);
});
