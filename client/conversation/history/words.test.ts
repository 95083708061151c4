/*
 * Checks that sameWords leads from a place in raw Markdown to the same words in the rendered text,
 * though markup shifts their indexes. One test repeats a sentence 60 times with different markup,
 * the other starts inside a link's address.
 */
import { expect, test } from 'vitest';
import { renderMessageText } from './message-text.ts';
import { sameWords } from './words.ts';

/**
 * Cycles of 10 and 12 signs coincide after 60 steps, so no label occurs twice: index 0 gives 甲子日,
 * index 10 gives 甲戌日.
 */
const DAYS = [...Array(60).keys()].map(
  (at) => `${'甲乙丙丁戊己庚辛壬癸'[at % 10]}${'子丑寅卯辰巳午未申酉戌亥'[at % 12]}日`,
);

test.each([
  ['emphasis', '**雾散**之后'],
  ['links', '[雾港](https://haibian.example/wu-gang)'],
  ['lists', '要带：\n\n- [x] 茶\n- [ ] 伞\n\n然后'],
  ['code', '先运行：\n\n```js\nprint("\\n](a")\n```\n\n再'],
  ['formulas', '有 $\\frac{\\mathrm{d}f}{\\mathrm{d}x} = \\sin \\alpha$，'],
])('the same words are found in a text with %s, however often the same stands around them', async (_, markup) => {
  const source = new Text(DAYS.map((day) => `${day}${markup}去看海。`).join('\n\n'));
  const box = document.createElement('div');
  await expect
    .poll(() => (box.innerHTML = renderMessageText(source.data)))
    .toMatch(markup.includes('$') ? /<math/ : /<p/);
  for (const day of DAYS) {
    const read = new Range();
    read.setStart(source, source.data.indexOf(day));
    const { startContainer, startOffset } = sameWords(read, box)!;
    expect(startContainer.textContent!.slice(startOffset, startOffset + 3)).toBe(day);
  }
});

test('in the midst of an address, the words after it are found', () => {
  const source = new Text('先看[雾港](https://haibian.example/wu-gang)，再去 haibian.example 看海。');
  const box = document.createElement('div');
  box.innerHTML = renderMessageText(source.data);
  const read = new Range();
  // This finds the address in the link, whose letters don't count. Four letters stand before it,
  // 先看雾港, so the search starts with the letter at index 4, 再.
  read.setStart(source, source.data.indexOf('haibian'));
  const { startContainer, startOffset } = sameWords(read, box)!;
  expect(startContainer.textContent!.slice(startOffset, startOffset + 2)).toBe('再去');
});
