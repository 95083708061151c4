/*
 * Checks which texts `readTree` hands to PowerShell and which it holds back, with an `ask` that
 * only notes that it was called, so no PowerShell has to start.
 */
import { expect, test } from 'vitest';
import { readTree } from './tree.ts';

/** Whether PowerShell gets to see a text. */
async function isParsed(text: string): Promise<boolean> {
  let isAsked = false;
  const ask = async () => void (isAsked = true);
  await readTree(text, { ask });
  return isAsked;
}

// In `[List[B],\\server\a]1`, `[B]` is dropped first; `[List,` keeps its comma and so holds the
// text back.
test('texts for which the parser would open files or reach other computers are left alone', async () => {
  for (const text of [
    'using module .\\a.psm1',
    'if (1) { USING  module \\\\server\\a }',
    'using assembly a.dll',
    'configuration X { }',
    'workflow X { }',
    '$x = Configuration\nX { }',
    '[A, \\\\server\\a]1',
    '[ A`, \\\\server\\a]1',
    '[A<# ] #>, \\\\server\\a]1',
    '[List[B],\\\\server\\a]1',
    '$a[[A, \\\\server\\a]]',
    '"$([A[], \\\\server\\a])"',
    '[中,\\\\server\\a]1',
  ])
    expect(await isParsed(text), text).toBe(false);
});

// `[math]` is dropped whole, so the comma in `Round` follows no open bracket; `[^,]` stays, but
// `^` can't begin a type's name.
test('lists, patterns and ordinary types are no such texts', async () => {
  for (const text of [
    '[math]::Round($_.Length / 1MB, 2)',
    '$a[0, 1], [string[]]$b, [Collections.Generic.List[string]]::new()',
    `Set-Content a.json '{"a": [1, 2], "b": ["x", "y"], "c": [{}, {}]}'`,
    "$a -match '[a-z]{2,3}[^,]'",
    "Set-Content 待办.md '- [ ] 牛奶, 鸡蛋'",
  ])
    expect(await isParsed(text), text).toBe(true);
});
