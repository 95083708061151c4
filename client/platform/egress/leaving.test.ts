/*
 * A press only counts as staying if the last beforeunload was cancelled, since the browser then
 * asks the user.
 */
import { afterEach, expect, test } from 'vitest';
import { whenStaying } from './leaving.ts';

/**
 * An already resolved promise beats the zero timer, so false means whenStaying is still pending.
 */
const isStaying = () =>
  Promise.race([whenStaying().then(() => true), new Promise((resolve) => setTimeout(resolve, 0, false))]);

afterEach(() => dispatchEvent(new Event('pageshow')));

test.each([
  ['whom the browser has asked', true],
  ['whom nobody has asked', false],
])('a press by somebody %s whether to leave tells that they stay: %s', async (_, isAsked) => {
  addEventListener('beforeunload', (event) => isAsked && event.preventDefault(), { once: true });
  dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(await isStaying()).toBe(false);
  dispatchEvent(new Event('pointerdown'));
  expect(await isStaying()).toBe(isAsked);
});
