/*
 * Checks that picture data inside a model's reply gives way to PICTURE_NOTE, while text that only
 * mentions pictures keeps its form. The first tests go through callChatAPI to one fake provider
 * that the whole file shares, so each sets its answers before it asks. The later ones hand
 * finished replies to normalizeChatReply and growing ones to visibleSoFar. What shows while a
 * reply arrives has to be a beginning of the text it ends as.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { json, startFakeProvider, stream, type FakeProvider } from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { PICTURE_NOTE as NOTE } from '../../../common/pictures-in-text.ts';
import { callChatAPI } from '../call-chat.ts';
import { freshReplyInfo, type ChatCallOptions } from '../types.ts';
import { normalizeChatReply, visibleSoFar } from './reply.ts';

vi.stubGlobal('location', new URL('file:///index.html'));
vi.spyOn(console, 'info').mockImplementation(() => {});

let provider: FakeProvider;
beforeAll(async () => void (provider = await startFakeProvider()));
afterAll(() => provider.close());

const ask = (apiFormat: string, options: ChatCallOptions) =>
  callChatAPI([{ role: 'user', content: '画只猫' }], options, {
    apiFormat,
    baseUrl: provider.url,
    model: 'painter',
    apiKey: 'k',
  });

/**
 * The repeated piece has 16 letters, so pass a multiple of 16: repeat drops a fraction. With
 * 1_600_000 it makes 100,000 copies, with 160 only 10.
 */
const picture = (letters: number) => `data:image/png;base64,${'iVBORw0KGgo/+AAA'.repeat(letters / 16)}==`;

test.each(
  ['openai-compatible', 'anthropic', 'openai-responses'].flatMap((format) =>
    [true, false].map((streams) => ({ format, streams })),
  ),
)('a picture in the text becomes a note: $format, streamed: $streams', async ({ format, streams }) => {
  provider.answer(speaks({ text: `看：![image](${picture(1_600_000)})\n喜欢吗？`, chunks: 700 }));
  let written = '';
  const shown = new Set<string>();
  const onDelta = ({ text }: { text: string }) => {
    written += text;
    shown.add(visibleSoFar(written));
  };
  expect(await ask(format, { stream: streams, onDelta })).toBe(`看：${NOTE}\n喜欢吗？`);
  // None of the data may leak through onDelta either: 1,600,000 letters of picture went in, and
  // all pieces together must stay under 100.
  expect(written.length).toBeLessThan(100);
  for (const text of shown) expect(`看：${NOTE}\n喜欢吗？`.startsWith(text), text).toBe(true);
});

const part = { type: 'image_url', image_url: { url: picture(160) } };
// One note stands for several pictures in a row: two beside the text give a single NOTE, as does
// one in the text with another beside it.
test.each<[string, message: object, said: string]>([
  ['among the parts', { content: [{ type: 'text', text: '看：' }, part] }, `看：${NOTE}`],
  ['beside the text', { content: '看：', images: [part, part] }, `看：${NOTE}`],
  ['alone', { content: null, images: [part] }, NOTE],
  ['in the text and beside it', { content: `![](${picture(160)})`, images: [part] }, NOTE],
])('a picture %s of a message becomes a note', async (_, message, said) => {
  // The answers stand in the order of the two requests below: the JSON for the plain one, the
  // stream for the one without options.
  provider.answer(
    json({ choices: [{ message }] }),
    stream([`data: ${JSON.stringify({ choices: [{ delta: message, finish_reason: 'stop' }] })}\n\n`]),
  );
  expect(await ask('openai-compatible', { stream: false })).toBe(said);
  expect(await ask('openai-compatible', {})).toBe(said);
});

test('pictures that a model makes by a tool of its service become a note, too', async () => {
  const made = { type: 'image_generation_call', id: 'ig_1', status: 'completed', result: 'iVBORw0KGgo' };
  provider.answer(
    json({ output: [made] }),
    stream([`data: ${JSON.stringify({ type: 'response.output_item.done', item: made })}\n\n`]),
    json({ content: [{ type: 'image', source: { type: 'base64', data: 'iVBORw0KGgo' } }] }),
  );
  for (const [format, streams] of [
    ['openai-responses', false],
    ['openai-responses', true],
    ['anthropic', false],
  ] as const)
    expect(await ask(format, { stream: streams })).toBe(NOTE);
});

const small = picture(320);
test.each<[string, written: string, said: string]>([
  ['with a title', `![图](${small} "猫")。`, `${NOTE}。`],
  ['as HTML', `<img alt="猫" src="${small}">好看吧`, `${NOTE}好看吧`],
  ['without any markup', `好了\n${small}\n看`, `好了\n${NOTE}\n看`],
  ['as one of several', `![一](${small})\n\n![二](${small})\n走`, `${NOTE}\n走`],
  ['cut off', `看![图](${small.slice(0, 99)}`, `看${NOTE}`],
  [
    'long, in code',
    `\`\`\`html\n<img src="${picture(160_000)}">\n\`\`\``,
    '```html\n<img src="data:image/png;base64,…">\n```',
  ],
])('a picture %s', (_, written, said) => {
  expect(normalizeChatReply(written, freshReplyInfo())).toBe(said);
});

// Size matters within code: these 320 letters stay whole between backticks, while the 160,000
// letters in the block of code above shrink to an ellipsis.
test.each([
  ['that is only mentioned', '网址以 data:image/png;base64, 开头。'],
  ['in an example', `写 \`<img src="${small}">\` 就行。`],
  ['in a file that she saves', `好。[操作:保存文件 a.md|# 猫\n![猫](${small})]`],
  ['elsewhere', '![猫](https://example.com/cat.png)'],
])('a picture %s stays as it is', (_, written) => {
  expect(normalizeChatReply(written, freshReplyInfo())).toBe(written);
});

test('no letter of a picture appears and vanishes again', () => {
  const reply = `看!!![猫](${small})，[狗] <img src="${small}"> data:image/png;base64,${'A'.repeat(300)} 好`;
  // Array.from counts code points and slice counts UTF-16 units. Both agree here since no
  // character of the reply needs two units, so the last step sees the entire reply. Of the three
  // exclamation marks, two are text and the third opens the picture's markup.
  const steps = Array.from(reply, (_, end) => visibleSoFar(reply.slice(0, end + 1)));
  for (const [i, shown] of steps.entries()) expect(shown.startsWith(steps[i - 1] ?? ''), shown).toBe(true);
  expect(steps.at(-1)).toBe(`看!!${NOTE}，[狗] ${NOTE} 好`);
});

test('a reply that was cut off keeps its last letter', () => {
  expect(normalizeChatReply('Good! And', { ...freshReplyInfo(), finishReason: 'length' })).toBe('Good! And');
});

test('a hostile text costs no time', () => {
  // Measures processor time, so waiting doesn't count. cpuUsage gives microseconds, and the
  // division makes them milliseconds: all eight texts of up to 200,000 letters share one second.
  const start = process.cpuUsage();
  for (const piece of [
    '![',
    '![](',
    '![](data:image/',
    '![](data:image/(',
    '<img ',
    '<img src=data:image/',
    'data:image/png;base64,',
    NOTE,
  ])
    visibleSoFar(piece.repeat(200_000 / piece.length));
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(1000);
});
