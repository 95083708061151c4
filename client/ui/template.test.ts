/*
 * Checks that `draw` still updates a page whose texts a browser's translation has replaced, and
 * that lists don't pile up leftover nodes. The first test draws each view into a box that gets
 * translated and into one that doesn't, and compares their texts.
 */
import { expect, test } from 'vitest';
import { growingText } from './grow-text.ts';
import { draw, html, nothing, repeat } from './template.ts';

/** Does what a browser does that translates the page: a `<font>` with other words takes the place of each text. */
function translate(box: Element) {
  // The texts are gathered before the first one is replaced, because the walker goes on from its
  // current node, which would then no longer be in the box.
  const texts = document.createTreeWalker(box, NodeFilter.SHOW_TEXT);
  const found: Text[] = [];
  while (texts.nextNode()) found.push(texts.currentNode as Text);
  for (const text of found) {
    const words = document.createElement('font');
    words.append(`EN ${text.data}`);
    text.replaceWith(words);
  }
}

test.each([
  ['texts', (words: string) => html`<p>${words}</p>`],
  ['texts after a drawing', (words: string) => html`<p><svg></svg>${words}</p>`],
  ['texts without an element', (words: string) => words],
  ['numbers', (words: string) => html`<p>${words.length}</p>`],
  ['texts that grow', (words: string) => html`<p>${growingText(words)}</p>`],
  ['texts that may be missing', (words: string) => html`<p>${words === '置顶' ? nothing : words}</p>`],
])('on a translated page, %s change, and keep their translation until then', (_, view) => {
  const box = document.createElement('div');
  const expected = document.createElement('div');
  for (const words of ['置', '置顶', '置顶对话', '删除']) {
    draw(box, view(words));
    draw(expected, view(words));
    expect(box.textContent).toBe(expected.textContent);
    translate(box);
    const translated = box.textContent;
    // The same words again: lit-html sees no change and leaves the `<font>` alone, so the
    // translation stays.
    draw(box, view(words));
    expect(box.textContent).toBe(translated);
  }
});

test('rows that a list loses leave nothing behind, which would make it slower each time', () => {
  const box = document.createElement('div');
  const drawRows = (names: string[]) =>
    draw(
      box,
      repeat(names, String, (name) => html`<p>${name}</p>`),
    );
  drawRows([]);
  // lit-html keeps marker comments even for an empty list, so the count to return to is taken from
  // a drawing without rows.
  const { length } = box.childNodes;
  drawRows(['a', 'b']);
  drawRows([]);
  expect(box.childNodes).toHaveLength(length);
});
