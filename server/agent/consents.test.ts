/*
 * Checks the consent store through `ask` and `redeem`, first by the question's content alone, then
 * by token with a clock that the test moves by hand.
 */
import { expect, test } from 'vitest';
import { openConsents } from './consents.ts';

const question = { login: 'a', kind: 'overwrite', subject: '/x' };

test('a consent counts once, and only for the question that the server has put', () => {
  const consents = openConsents();
  expect(consents.redeem(question)).toBe(false);
  consents.ask(question);
  // These misses must leave the entry in place for the next `redeem`; `/X` differs only in case.
  for (const other of [{ login: 'b' }, { kind: 'delete' }, { subject: '/X' }])
    expect(consents.redeem({ ...question, ...other })).toBe(false);
  expect(consents.redeem(question)).toBe(true);
  expect(consents.redeem(question)).toBe(false);
});

test('a token answers its own question alone, for half an hour', () => {
  let now = 0;
  const consents = openConsents(() => now);
  // Two conversations want the same, and the user answers both.
  const first = consents.ask(question);
  const token = consents.ask(question);
  expect([first === token, token.length > 30]).toEqual([false, true]);
  // The second try fails although an equal question is still open under `token`.
  expect([consents.redeem(question, first), consents.redeem(question, first)]).toEqual([true, false]);
  now = 30 * 60 * 1000 - 1;
  expect(consents.redeem(question, token)).toBe(true);
  const late = consents.ask(question);
  // Lands exactly on the expiry, 1,799,999 + 1,800,000 = 3,599,999, which already counts as too
  // late.
  now += 30 * 60 * 1000;
  expect(consents.redeem(question, late)).toBe(false);
});
