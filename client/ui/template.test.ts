import { expect, test } from 'vitest';
import { draw, html, repeat } from './template.ts';

test('rows that a list loses leave nothing behind, which would make it slower each time', () => {
  const box = document.createElement('div');
  const drawRows = (names: string[]) =>
    draw(
      box,
      repeat(names, String, (name) => html`<p>${name}</p>`),
    );
  drawRows([]);
  const { length } = box.childNodes;
  drawRows(['a', 'b']);
  drawRows([]);
  expect(box.childNodes).toHaveLength(length);
});
