/*
 * Simulates writing a word with an input method and checks, for each way such a word can end, that
 * waiting code and the search text hold back until then. The cases share one field and the
 * module's state, so each must end its word before the next begins.
 */
import { expect, test, vi } from 'vitest';
import { searchedWords, wordEnd } from './composition.ts';

vi.useFakeTimers();

const field = document.body.appendChild(document.createElement('input'));

function compose(event: 'start' | 'update' | 'end', text: string) {
  field.value = text;
  field.dispatchEvent(new CompositionEvent(`composition${event}`, { bubbles: true }));
}

test.each<[string, () => void]>([
  ['the word is there', () => compose('end', '灯塔')],
  ['the field has lost the focus', () => field.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))],
  ['the user presses something', () => document.body.dispatchEvent(new Event('pointerdown', { bubbles: true }))],
  ['nothing has come for long', () => void vi.advanceTimersByTime(5000)],
])('what comes by itself waits until %s', async (_, end) => {
  const went = vi.fn();
  compose('start', '');
  void wordEnd().then(went);
  for (const sound of ['d', 'de', 'den', 'deng']) {
    compose('update', sound);
    // Each update restarts the 5000 ms rest, so pauses of 4000 ms never end the word, though 16
    // seconds pass in all.
    await vi.advanceTimersByTimeAsync(4000);
  }
  expect(searchedWords(field)).toBe('');
  expect(went).not.toHaveBeenCalled();
  end();
  // The wait is released by a timer without delay, so the fake clock has to run once, even by 0
  // ms.
  await vi.advanceTimersByTimeAsync(0);
  expect(went).toHaveBeenCalledOnce();
  expect(searchedWords(field)).toBe(field.value);
});
