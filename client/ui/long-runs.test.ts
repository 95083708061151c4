/*
 * Takes one paragraph through added and edited text nodes, and checks after each step whether it
 * carries the mark.
 */
import { expect, test } from 'vitest';
import { markLongRuns } from './long-runs.ts';

test('a text is marked for as long as a long run stands in it, whatever changes beside that', () => {
  const box = document.body.appendChild(document.createElement('p'));
  const isMarked = () => {
    markLongRuns();
    return box.hasAttribute('data-long-run');
  };
  const [stuck, other] = ['：'.repeat(300), '早'].map((text) => document.createTextNode(text));
  box.append(stuck!);
  expect(isMarked()).toBe(true);
  box.append(other!);
  expect(isMarked()).toBe(true);
  // The changed node holds no run, so the mark stays only because the whole paragraph is tested
  // again.
  other!.data = '晚';
  expect(isMarked()).toBe(true);
  stuck!.data = '好';
  expect(isMarked()).toBe(false);
  box.remove();
});
