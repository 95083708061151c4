/*
 * Checks how a reference sample is chosen, converted, refused and loaded, and which of several
 * overlapping attempts wins. The browser's decoder and `fetch` are stubs. Decoding a known file
 * ends only when its promise is resolved, so a test can set the order of events itself. Modules
 * are loaded anew for each test, because the sample code remembers things between calls.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Settings } from '../../state/settings/defaults.ts';

/** The browser's decoded sound for each file, by the file's text. Any other file is no sound. */
let decoded: Record<string, PromiseWithResolvers<AudioBuffer>>;
let sample: typeof import('./sample.ts');
let state: { settings: Settings };

const stored = () => [state.settings.mimoTtsCloneSample, state.settings.mimoTtsCloneSampleName];
const soundOf = (...channels: number[][]) =>
  ({
    numberOfChannels: channels.length,
    getChannelData: (channel: number) => Float32Array.from(channels[channel]!),
  }) as AudioBuffer;

/** The levels in a stored sample. */
function levels([url = '']: string[]) {
  const [type, data = ''] = url.split(',');
  expect(type).toBe('data:audio/wav;base64');
  // The sound begins after a header of 44 bytes. `slice` copies, so the new buffer holds the
  // levels alone; a `subarray` would still share the buffer with the header, and its bytes would
  // be read as levels.
  return [...new Int16Array(Uint8Array.from(Buffer.from(data, 'base64')).slice(44).buffer)];
}

beforeEach(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {});
  decoded = Object.fromEntries(['slow', 'fast', 'builtin'].map((name) => [name, Promise.withResolvers()]));
  // Ready from the start, while `slow` and `fast` stay pending until a test resolves them.
  decoded.builtin!.resolve(soundOf([1]));
  vi.stubGlobal(
    'OfflineAudioContext',
    class {
      decodeAudioData = (file: ArrayBuffer) =>
        decoded[Buffer.from(file).toString()]?.promise ?? Promise.reject(new Error('no sound'));
    },
  );
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => new Response('builtin')),
  );
  // Both imports follow the reset, so that the test changes the same fresh state that `sample.ts`
  // uses.
  vi.resetModules();
  sample = await import('./sample.ts');
  ({ state } = await import('../../state/app-state.ts'));
});

const choose = (text: string) => sample.chooseCloneSample(new File([text], `${text}.mp3`));

test('a stereo file becomes one channel', async () => {
  decoded.fast!.resolve(soundOf([0.5, -1, 0], [0.5, 0, 1]));
  expect(await choose('fast')).toBeNull();
  // The channels are averaged: (0.5 + 0.5) / 2 is 0.5, and 0.5 × 32767 = 16383.5 loses its
  // fraction; (-1 + 0) / 2 is -0.5, and -0.5 × 32768 = -16384.
  expect(levels(stored())).toEqual([16383, -16384, 16383]);
  expect(stored()[1]).toBe('fast.mp3');
});

test('a file that can’t be the sample leaves the earlier one', async () => {
  Object.assign(state.settings, { mimoTtsCloneSample: 'mine', mimoTtsCloneSampleName: 'my voice' });
  decoded.slow!.resolve(soundOf(Array(70 * 24_000 + 1).fill(0)));
  // Stands for a file whose bytes can no longer be read when the user's choice is handled.
  const removed = Object.assign(new File(['fast'], ''), { arrayBuffer: () => Promise.reject(new Error('gone')) });
  expect(await choose('slow')).toBe('tooLong');
  expect(await choose('a text')).toBe('unreadable');
  expect(await choose('')).toBe('unreadable');
  // One byte above 5 MB. The decoder has no sound for this text either, so the size has to take
  // precedence over `unreadable`.
  expect(await choose('x'.repeat(5 * 2 ** 20 + 1))).toBe('tooLarge');
  expect(await sample.chooseCloneSample(removed)).toBe('unreadable');
  expect(stored()).toEqual(['mine', 'my voice']);
});

test.each([
  ['another file', () => choose('fast'), 'fast.mp3'],
  ['the built-in sample', () => sample.loadBuiltinMimoCloneSample(), '欧丝翠·日语参考（内置）'],
  ['none', async () => sample.clearMimoTtsCloneSample(), ''],
])('the last choice stays, however long the one before it takes: %s', async (_, chooseAgain, name) => {
  // Starts first but is decoded last, so its result arrives when a later choice is in place, and
  // has to be dropped.
  const first = choose('slow');
  decoded.fast!.resolve(soundOf([0.5]));
  await chooseAgain();
  decoded.slow!.resolve(soundOf([1]));
  await first;
  // After the sample has been cleared, this must not bring in the built-in one.
  await sample.ensureBuiltinMimoCloneSample();
  expect(stored()[1]).toBe(name);
});

test('a sample in another format is converted, unless the user has replaced it meanwhile', async () => {
  // The payload decodes to the text `slow`, the key under which the stub finds the sound.
  const old = `data:audio/mpeg;base64,${btoa('slow')}`;
  Object.assign(state.settings, { mimoTtsCloneSample: old, mimoTtsCloneSampleName: 'my voice' });
  // Not awaited yet: the sample is cleared while the conversion still waits for the decoder.
  const overtaken = sample.repairMimoTtsCloneSamplePrefix();
  sample.clearMimoTtsCloneSample();
  decoded.slow!.resolve(soundOf([1]));
  await overtaken;
  expect(stored()).toEqual(['', '']);

  Object.assign(state.settings, { mimoTtsCloneSample: old, mimoTtsCloneSampleName: 'my voice' });
  await sample.repairMimoTtsCloneSamplePrefix();
  expect(levels(stored())).toEqual([32767]);
  expect(stored()[1]).toBe('my voice');
});

test('the built-in sample comes by itself once, and not again after the user has cleared it', async () => {
  await Promise.all([sample.ensureBuiltinMimoCloneSample(), sample.ensureBuiltinMimoCloneSample()]);
  expect(levels(stored())).toEqual([32767]);
  sample.clearMimoTtsCloneSample();
  await sample.ensureBuiltinMimoCloneSample();
  expect(stored()).toEqual(['', '']);
  // One request for three calls: the two simultaneous ones share it, and the one after the
  // clearing makes none.
  expect(fetch).toHaveBeenCalledTimes(1);
});

test('without the server’s answer the user is told, and the next call tries again', async () => {
  // Only the first request gets the 404; the second falls back to the stub's usual answer.
  vi.mocked(fetch).mockResolvedValueOnce(new Response('', { status: 404 }));
  const told = vi.fn();
  sample.builtinSampleFailed.add(told);
  expect(await sample.ensureBuiltinMimoCloneSample()).toBe(false);
  expect(told).toHaveBeenCalledOnce();
  expect(await sample.ensureBuiltinMimoCloneSample()).toBe(true);
  expect(levels(stored())).toEqual([32767]);
});
