/*
 * Covers the branch of saveFile that hands a file to the share sheet, with navigator.share
 * replaced by a mock. Each case chooses the mock's answer, waits for the confirm dialog, presses
 * one of its buttons and compares the outcome. The last test covers a browser that turns the file
 * down before any dialog opens.
 */
import { expect, test, vi } from 'vitest';
import { control } from '../../test/controls.ts';
import { saveFile } from './save-file.ts';

// Vitest hoists this above the imports, so save-file.ts already sees the flag as true. The
// module's other exports stay real.
vi.mock('../platform/edition.ts', async (original) => ({ ...(await original<object>()), SAVES_BY_SHARING: true }));

const share = vi.fn<(data: ShareData) => Promise<void>>();
const isAsked = () => !control('customModal').classList.contains('hidden');
const failure = (name: string) => () => Promise.reject(new DOMException('', name));

// A string in `isSaved` is part of the expected rejection message; a boolean is the resolved
// value.
test.for<[what: string, button: string, answer: () => Promise<void>, isSaved: boolean | string]>([
  ['who saves the file has it', 'customModalConfirmBtn', async () => {}, true],
  ['who closes the share sheet has none', 'customModalConfirmBtn', failure('AbortError'), false],
  ['a refusal is none', 'customModalConfirmBtn', failure('DataError'), '系统没有接收这个文件'],
  ['who wants none isn’t asked where', 'customModalCancelBtn', failure('never'), false],
])('from an iPhone’s home screen, %s', async ([, button, answer, isSaved]) => {
  Object.assign(navigator, { canShare: () => true, share });
  share.mockReset().mockImplementation(answer);
  // Not awaited here, because it settles only after a button is pressed below.
  const outcome = saveFile(new Blob(['x'], { type: 'application/zip' }), 'a.zip').catch(({ message }) => message);
  await expect.poll(isAsked).toBe(true);
  expect(control('customModalMessage').textContent).toContain('a.zip');
  expect(share).not.toHaveBeenCalled();
  control(button).click();
  expect(await outcome).toEqual(typeof isSaved === 'string' ? expect.stringContaining(isSaved) : isSaved);
  await expect.poll(isAsked).toBe(false);
  // The size 1 is the single byte of 'x'.
  const shared = share.mock.calls.map(([{ files }]) => files!.map(({ name, type, size }) => [name, type, size]));
  expect(shared).toEqual(button === 'customModalConfirmBtn' ? [[['a.zip', 'application/zip', 1]]] : []);
});

test('a phone that shares no such files says where it works', async () => {
  Object.assign(navigator, { canShare: () => false });
  await expect(saveFile(new Blob(), 'a.zip')).rejects.toThrow('请用 Safari 打开');
});
