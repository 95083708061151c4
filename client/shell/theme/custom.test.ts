/*
 * Checks how the three chosen colours are stored, repaired and turned into the variables of a
 * theme. The last test measures the derived colours against each other, so that changed formulas
 * can't make text unreadable unnoticed.
 */
import { expect, test } from 'vitest';
import { emptyStore } from '../../../test/memory-store.ts';
import { contrast, customTheme, DEFAULT_CUSTOM, deriveCustomVars, setCustomTheme } from './custom.ts';

// Each colour is judged by itself: '#fff' lacks the six digits and falls back, while the valid ink
// beside it is kept.
test.each([
  ['a colour that is none', { canvas: '#fff', ink: '#112233' }, { ...DEFAULT_CUSTOM, ink: '#112233' }],
  ['no JSON', '{', DEFAULT_CUSTOM],
  ['another kind of value', [1], DEFAULT_CUSTOM],
])('%s falls back to the default colour', (_, stored, colours) => {
  emptyStore({ ostrel_theme_custom: stored });
  expect(customTheme()).toEqual(colours);
});

test('one colour changes, the others stay', () => {
  emptyStore();
  setCustomTheme({ primary: '#aa0000' });
  // The second call names only the ink, yet its result still holds the primary colour from the
  // first.
  expect(setCustomTheme({ ink: '#000000' })).toEqual({ ...DEFAULT_CUSTOM, primary: '#aa0000', ink: '#000000' });
  expect(customTheme().primary).toBe('#aa0000');
});

test('a theme from three colours can be read, on a light ground and on a dark one', () => {
  expect(contrast('#ffffff', '#000000')).toBeCloseTo(21);
  expect(deriveCustomVars(DEFAULT_CUSTOM)).toMatchObject({
    '--rd-bg': '#eef1f5',
    '--rd-text': '#253040',
    '--rd-accent-2': '#007aff',
    '--rd-accent-contrast': '#fff9ec',
  });
  // The second set turns the brightness round, with light ink on a dark canvas.
  for (const colours of [DEFAULT_CUSTOM, { primary: '#d3b36a', canvas: '#0b0e15', ink: '#f0e8d8' }]) {
    const vars = deriveCustomVars(colours);
    for (const surface of ['--rd-bg', '--rd-surface', '--rd-panel', '--rd-input']) {
      // Contrast runs from 1 to 21. Text must exceed 7 on all four surfaces, while 4.5 is enough
      // for the label on the strong accent.
      expect(contrast(vars['--rd-text']!, vars[surface]!)).toBeGreaterThan(7);
    }
    expect(contrast(vars['--rd-accent-contrast']!, vars['--rd-accent-strong']!)).toBeGreaterThan(4.5);
  }
});
