/*
 * Selects part of a message's raw Markdown, replaces the raw text with rendered markup inside
 * keepSelection, and checks that the same words are selected afterwards, without the asterisks or
 * the link's address.
 */
import { expect, test } from 'vitest';
import { renderMessageText } from './message-text.ts';
import { keepSelection } from './selection.ts';

const SOURCE = '雾散之后，“**灯塔**”亮了。\n\n然后[去看海](https://haibian.example/a)……好吗？';

test.each([
  ['“**灯塔**”亮了。', '“灯塔”亮了。'],
  ['灯塔**”亮了。\n\n然后[去看海](https://haibian.example/a)……', '灯塔”亮了。然后去看海……'],
  ['雾散', '雾散'],
  [SOURCE, '雾散之后，“灯塔”亮了。然后去看海……好吗？'],
])('when its markup arrives, %j stays selected', (selected, expected) => {
  document.body.innerHTML = '<div class="whitespace-pre-wrap"></div>';
  const box = document.body.firstElementChild!;
  const source = new Text(SOURCE);
  box.append(source);
  const start = SOURCE.indexOf(selected);
  const edges = [start, start + selected.length] as const;
  // The reversed edges make a backward selection, with its focus before its anchor.
  for (const [from, to] of [edges, edges.toReversed()]) {
    // In the second round, markup from the first stands here, so the raw text goes back in.
    box.replaceChildren(source);
    getSelection()!.setBaseAndExtent(source, from!, source, to!);
    keepSelection(() => {
      box.innerHTML = renderMessageText(SOURCE);
      // Browsers do this by themselves.
      getSelection()!.collapse(box, 0);
    });
    expect(getSelection()!.toString()).toBe(expected);
  }
});
