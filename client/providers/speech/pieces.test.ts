/*
 * Checks how a long text is cut into pieces, spoken by several requests at once and joined into
 * one WAV file. `cutForSpeech` and `joinSounds` are tested directly, the rest through
 * `generateTtsAudio` against fake vendors. The vendors' record of requests shows what would have
 * been paid for, including after a stop, a refusal or a rate limit. Pieces may arrive in any
 * order, so texts are sorted before they are compared.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { json, silence, stream } from '../../../test/fake-provider.ts';
import { fakeVendors } from '../../../test/fake-vendors.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { state } from '../../state/app-state.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { generateTtsAudio } from './output.ts';
import { cutForSpeech } from './pieces.ts';
import { float32ToWavBase64, joinSounds } from './wav.ts';

vi.mock('../../base/pause.ts', () => import('../../../test/no-pauses.ts'));
vi.stubGlobal('location', new URL('file:///index.html'));
vi.spyOn(console, 'error').mockImplementation(() => {});
const vendors = fakeVendors();
beforeEach(() => {
  state.settings = { ...freshSettings(), chatProviderKeys: { p: 'sk' } };
});

// The limit of 18 isn't a plain count of characters: the 18 Latin ones up to the second number
// fit, but twelve Chinese ones are cut. Those twelve become 6 and 6, although another case keeps
// eight together, because pieces are made even.
test.each<[string, string, string[]]>([
  ['a short text stays whole', '好。走吧。', ['好。走吧。']],
  ['sentences, evenly', '一二三。四五六。七八九。十百千。', ['一二三。四五六。', '七八九。十百千。']],
  ['a closing quote stays with its sentence', '“一二三四。”“五六七八九十。”', ['“一二三四。”', '“五六七八九十。”']],
  ['a long sentence by its clauses', '一二三四五六，七八九十百千万。', ['一二三四五六，', '七八九十百千万。']],
  ['words, and no number', 'Pi is 3.14159 and e is 2.71828', ['Pi is 3.14159 and ', 'e is 2.71828']],
  ['no place at all', '一二三四五六七八九十百千', ['一二三四五六', '七八九十百千']],
  ['characters of several code points', '👩‍🚀👩‍🚀👩‍🚀', ['👩‍🚀', '👩‍🚀', '👩‍🚀']],
])('is cut where a speaker would pause: %s', (_, text, pieces) => {
  expect(cutForSpeech(text, 18)).toEqual(pieces);
});

const provider = { id: 'p', name: '', apiFormat: 'dashscope', baseUrl: '', model: '' };
/** Five pieces, each with its own number. */
const LONG = Array.from({ length: 5 }, (_, at) => `${`第${at}夜`.repeat(95)}。`).join('');
/**
 * Downloads of finished sounds carry no JSON body and are left out, so this counts requests for
 * speech alone.
 */
const asked = () => vendors.requests.filter(({ json: body }) => body?.input).map(({ json: body }) => body.input.text);
const speak = (signal?: AbortSignal) => generateTtsAudio(LONG, provider, signal);

test('a long text is one sound in its order, from a few requests at once', async () => {
  let running = 0;
  let most = 0;
  const levels = new Map<string, number>();
  vendors.answer(async (request, response) => {
    // The second request for a piece fetches its file. A piece counts as running from its first
    // request until then.
    const { host } = request.headers;
    if (!request.json) {
      const level = levels.get(request.path)!;
      // Each piece gets its own loudness, 0.3 for piece 3 for example, by which its place in the
      // joined sound is recognised.
      const file = float32ToWavBase64(new Float32Array(10).fill(level / 10), 24_000);
      running -= 1;
      return stream([Buffer.from(file, 'base64')], 'end', 'audio/wav')(request, response);
    }
    most = Math.max(most, (running += 1));
    // The text starts with 第 and the number, so the character at index 1 identifies the piece.
    const at = Number(request.json.input.text[1]);
    levels.set(`/${at}.wav`, at);
    // The first piece comes last.
    await new Promise((rested) => setTimeout(rested, at === 0 ? 100 : 5));
    return json({ output: { audio: { url: `http://${host}/${at}.wav` } } })(request, response);
  });
  // The header takes 44 bytes; 16-bit samples follow, ten for each of the five pieces.
  const samples = new Int16Array((await speak()).slice(44));
  expect([0, 1, 2, 3, 4].map((at) => Math.round((samples[10 * at]! / 32767) * 10))).toEqual([0, 1, 2, 3, 4]);
  expect([samples.length, asked().toSorted().join(''), most]).toEqual([50, LONG, 4]);
});

test.each<[string, number, (body: any) => string]>([
  ['mimo', 2000, ({ messages }) => messages.at(-1).content],
  ['openai-tts', 4096, ({ input }) => input],
  ['minimax', 10_000, ({ text }) => text],
])('%s is asked for no more than it takes', async (apiFormat, longest, textOf) => {
  // These are 7290 characters, fewer than MiniMax's 10,000, yet they need more than one piece
  // because of the weight of Chinese characters.
  const sentences = Array.from({ length: 1200 }, (_, at) => `第${at}夜。`);
  await generateTtsAudio(sentences.join(''), { ...provider, apiFormat, voice: 'v' });
  const pieces = vendors.requests.map(({ json: body }) => textOf(body));
  expect(pieces.length).toBeGreaterThan(1);
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThanOrEqual(longest);
  // Finding each sentence whole shows that none was lost, doubled or cut in the middle.
  expect(
    pieces
      .join('')
      .match(/第\d+夜。/g)!
      .toSorted(),
  ).toEqual(sentences.toSorted());
});

test('after a stop, no further piece is paid for', async () => {
  vendors.answer(silence);
  const playback = new AbortController();
  const audio = speak(playback.signal);
  // Four pieces are under way at most, so the fifth is still waiting when the stop comes.
  await vi.waitUntil(() => vendors.requests.length === 4);
  playback.abort();
  await expect(audio).rejects.toMatchObject({ name: 'AbortError' });
  // The vendors may notice a closed connection only after the caller has its error, hence the
  // wait.
  await vi.waitUntil(() => vendors.requests.every(({ abandoned }) => abandoned));
  expect(vendors.requests).toHaveLength(4);
});

test('a rate limit costs a pause, and only the refused piece is asked for again', async () => {
  vendors.answer(json({ code: 'Throttling.RateQuota', message: 'Requests rate limit exceeded' }, 429), speaks());
  await speak();
  // Five pieces and one repetition.
  expect(asked()).toHaveLength(6);

  // MiniMax says so with the status 200.
  vendors.answer(json({ base_resp: { status_code: 1002, status_msg: 'rate limit' } }), speaks());
  // The first answer is a refusal, so a sound can only come from a second request.
  await expect(generateTtsAudio('好', { ...provider, apiFormat: 'minimax', voice: 'v' })).resolves.toBeDefined();
});

test('when a piece is refused, the others are given up', async () => {
  vendors.answer(json({ code: 'DataInspectionFailed', message: 'inappropriate content' }, 400), silence);
  await expect(speak()).rejects.toThrow('inappropriate content');
  // The first request got the refusal; the others hang in silence until they are given up.
  await vi.waitUntil(() => vendors.requests.slice(1).every(({ abandoned }) => abandoned));
  expect(asked().length).toBeLessThan(5);
});

test('nothing is paid for a text without end', async () => {
  // The 7290 characters above are accepted; these 10,001 are refused before the first request.
  await expect(generateTtsAudio('好'.repeat(10_001), provider)).rejects.toThrow('这条回复太长');
  expect(vendors.requests).toHaveLength(0);
});

test('a run of closing quotes is cut without holding up the page', () => {
  const text = '」'.repeat(10_000);
  const start = process.cpuUsage();
  expect(cutForSpeech(text, 600).join('')).toBe(text);
  // `cpuUsage` counts microseconds, so this allows one second. Processor time, unlike the clock,
  // isn't stretched by other programs.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});

/** A WAV file with another part before its samples, and one behind them unless their size is unknown. */
function file(size: number | null, ...samples: number[]): ArrayBuffer {
  const plain = Buffer.from(float32ToWavBase64(new Float32Array(samples.length), 24_000), 'base64');
  // The part holds 3 bytes and a zero that pads it to an even length, 12 bytes in all. Put in at
  // 36, it moves the size of the samples from 40 to 52 and their start from 44 to 56.
  const note = Buffer.from('LIST\x03\0\0\0abc\0', 'latin1');
  const data = Buffer.from(Int16Array.from(samples).buffer);
  const whole = Buffer.concat([
    plain.subarray(0, 36),
    note,
    plain.subarray(36, 44),
    data,
    size === null ? note : data.subarray(0, 0),
  ]);
  if (size !== null) whole.writeUInt32LE(size, 52);
  // The copy gives a buffer that holds exactly this file, whereas a Buffer may be a window into a
  // larger one.
  return new Uint8Array(whole).buffer;
}

// With null the size is right and the part behind the samples must not be taken for sound. The
// other sizes are wrong, and the samples run to the end of the file.
test.each([null, 0, 0x7fffffff, 0xffffffff])('sounds are joined whatever size a stream has written: %s', (size) => {
  const joined = Buffer.from(joinSounds([file(size, 1, 2), file(size, 3)]));
  expect(joined.subarray(56).toString('hex')).toBe('010002000300');
  // The joined file has 56 + 6 = 62 bytes. Its first size leaves out the leading 8, which gives
  // 54, and the second counts three samples of 2 bytes.
  expect([joined.readUInt32LE(4), joined.readUInt32LE(52)]).toEqual([54, 6]);
});
