/*
 * Checks that attachPicture keeps the picture chosen last when two readings overlap. Reading is
 * replaced by promises that a test settles by file name, so it decides which one ends first;
 * cutting and painting give fixed results and need no canvas.
 */
import { expect, test, vi } from 'vitest';
import { openUnsent } from '../../state/unsent.ts';
import { attachPicture, isProcessingPicture } from './picture.ts';

/** Ends the reading of a picture, by its name. */
const read = vi.hoisted(() => new Map<string, () => void>());
// The other exports of the module stay real, so the image type given in `attach` matters.
vi.mock('../../ui/picture.ts', async (original) => ({
  ...(await original<object>()),
  openPicture: ({ name }: File) =>
    new Promise((resolve, reject) => {
      const end = () => (name === 'broken' ? reject(new Error('无法解析这张图片')) : resolve({}));
      read.set(name, end);
    }),
  paintJpeg: () => 'data:image/jpeg;base64,AAAA',
}));
vi.mock('./picture-parts.ts', () => ({
  partsOf: () => ({ areas: [{ x: 0, y: 0, width: 1, height: 1 }], sizes: [{ side: 1, quality: 1 }] }),
  longestSide: () => 1,
}));

const attach = (name: string) => attachPicture(new File([], name, { type: 'image/png' }));

test.each(['long', 'broken'])(
  'the picture chosen last is attached, though the %s one before it takes longer',
  async (first) => {
    // Both calls reach openPicture before their first wait, so `read` already holds both names on
    // the next line.
    const [slow, fast] = [attach(first), attach('short')];
    read.get('short')!();
    await fast;
    expect([openUnsent().picture?.name, isProcessingPicture()]).toEqual(['short', false]);
    read.get(first)!();
    // This would throw for 'broken' if an overtaken reading still passed on its failure.
    await slow;
    expect(openUnsent().picture?.name).toBe('short');
  },
);

test('nothing is sent before the picture chosen last has been read', async () => {
  const [fast, slow] = [attach('short'), attach('long')];
  read.get('short')!();
  await fast;
  // The short picture is dropped here, because the long file has taken its place as the awaited
  // one.
  expect(isProcessingPicture()).toBe(true);
  read.get('long')!();
  await slow;
  expect([openUnsent().picture?.name, isProcessingPicture()]).toEqual(['long', false]);
});
