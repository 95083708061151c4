import { expect, test, vi } from 'vitest';
import { attachPicture, isProcessingPicture, pendingComposerImage } from './picture.ts';

const opened = vi.hoisted(() => new Map<string, (image: object) => void>());
vi.mock('../../ui/picture.ts', async (original) => ({
  ...(await original<object>()),
  openPicture: ({ name }: File) => new Promise((resolve) => opened.set(name, resolve)),
  paintJpeg: () => 'data:image/jpeg;base64,AA',
}));

test('the picture that was chosen last stays, however long an earlier one takes', async () => {
  const attached = ['large', 'small'].map((name) => attachPicture(new File(['x'], name, { type: 'image/png' })));
  const open = async (name: string, at: number) => {
    opened.get(name)!({ naturalWidth: 9, naturalHeight: 9 });
    await attached[at];
    return [pendingComposerImage()?.name, isProcessingPicture()];
  };
  expect([await open('small', 1), await open('large', 0)]).toEqual([
    ['small', false],
    ['small', false],
  ]);
});
