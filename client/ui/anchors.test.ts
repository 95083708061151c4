/*
 * Clicks links in rendered markdown and checks which heading they scroll to. The listeners sit on
 * the document, so the box must be attached and the events must bubble. Scrolling is mocked, and
 * the mock's recorded `this` tells the element.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import { OstrelReadme } from '../base/markdown/index.ts';
import { startAnchors } from './anchors.ts';

const scrolled = vi.spyOn(Element.prototype, 'scrollIntoView').mockImplementation(() => {});
const box = document.createElement('div');
beforeAll(() => {
  document.body.append(box);
  startAnchors();
});

/**
 * The second 用法 takes the anchor 用法-1, so the last heading, whose own words give that, becomes
 * 用法-1-1.
 */
const TEXT = '# 星纸\n## 用法\n## 🚀 Quick & **Easy** Start!\n## 用法\n### `a_b` 1.2\n## 100%\n## 用法-1';

/** The element that the link scrolls to, or null. */
function follow(markup: string) {
  scrolled.mockClear();
  box.innerHTML = markup;
  const event = new MouseEvent('click', { bubbles: true, cancelable: true });
  box.querySelector('a')!.dispatchEvent(event);
  expect(event.defaultPrevented).toBe(true);
  return scrolled.mock.contexts[0] ?? null;
}

test.each([
  ['用法', 1],
  ['%E7%94%A8%E6%B3%95', 1],
  ['用法-1', 3],
  ['用法-1-1', 6],
  ['quick--easy-start', 2],
  ['Quick-Easy-Start', 2],
  ['a_b-12', 4],
  ['100%', 5],
  ['top', 0],
  ['别处', null],
])('#%s leads to its heading', (anchor, at) => {
  // Headings are the box's first children, so `at` is their index. The anchor 100% can't be
  // decoded and is used as it stands, which leaves 100.
  const found = follow(OstrelReadme.render(`${TEXT}\n- [a](#${anchor})`));
  expect(found).toBe(at === null ? null : box.children[at]);
});

test('a link leads to no other text, nor out of the page', () => {
  const other = `<div>${OstrelReadme.render(TEXT)}</div>`;
  expect(follow(`${other}<div>${OstrelReadme.render('[a](#用法)')}</div>`)).toBe(null);
  // Outside a markdown block there is no text to search, yet the click is still stopped.
  expect(follow(`${other}<p>${OstrelReadme.inline('[a](#用法)')}</p>`)).toBe(null);
});

test('the right button only opens the menu of the browser', () => {
  scrolled.mockClear();
  box.innerHTML = OstrelReadme.render(`${TEXT}\n[a](#用法)`);
  for (const button of [2, 1])
    box.querySelector('a')!.dispatchEvent(new MouseEvent('auxclick', { button, bubbles: true, cancelable: true }));
  expect(scrolled).toHaveBeenCalledOnce();
});
