/*
 * Checks where an alert about an error leads once it has been answered. `showCustomAlert` is
 * mocked, so each case gives the answer itself and records what follows: pages that reach
 * `location.assign`, or providers that reach a listener of `gapField`.
 */
import { expect, test, vi } from 'vitest';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import type { ProviderRef } from '../base/gap.ts';
import { showCustomAlert } from './dialogs.ts';
import { gapField, showClientApiError } from './error-alert.ts';

// Vitest hoists this above the imports, so `error-alert.ts` gets the mock too.
vi.mock('./dialogs.ts', () => ({ showCustomAlert: vi.fn() }));

test.each([
  ['a lapsed login', new ClientApiError('LOCAL_SERVER_UNAUTHORIZED'), ['/login']],
  ['a key that a provider refuses', new ClientApiError('APP_KEY_INVALID'), []],
  ['any failure that bears the same code', Object.assign(new Error('no'), { code: 'LOCAL_SERVER_UNAUTHORIZED' }), []],
])('leaves the page only for a lapsed login, and only after the alert: %s', async (_, error, visited) => {
  const pages: string[] = [];
  vi.stubGlobal('location', { assign: (page: string) => pages.push(page) });
  // Left open at first, so that the test can look while the alert is still showing.
  const alert = Promise.withResolvers<boolean>();
  vi.mocked(showCustomAlert).mockReturnValue(alert.promise);

  showClientApiError(error);
  await Promise.resolve();
  expect(pages).toEqual([]);
  alert.resolve(true);
  // `goToLogin` was chained to this same promise earlier, so it runs before the test goes on.
  await alert.promise;
  expect(pages).toEqual(visited);
});

const chat: ProviderRef = { kind: 'chat', id: 'a' };
const speech: ProviderRef = { kind: 'tts', id: 'b' };
test.each<[string, ClientApiError, ProviderRef | undefined, boolean, ProviderRef[]]>([
  [
    'who lacks the key is known',
    new ClientApiError('APP_KEY_MISSING', '', { provider: chat }),
    undefined,
    true,
    [chat],
  ],
  [
    'the caller knows who lacks a voice',
    new ClientApiError('BAD_REQUEST', '', { gap: 'voice' }),
    speech,
    true,
    [speech],
  ],
  ['the user closes the alert', new ClientApiError('APP_KEY_MISSING'), speech, false, []],
  ['the service refused the key', new ClientApiError('APP_KEY_INVALID'), speech, true, [speech]],
  ['the service has no credit left', new ClientApiError('MINIMAX_QUOTA_EXHAUSTED'), speech, true, []],
])('leads to what is missing: %s', async (_, error, provider, answer, fields) => {
  const led: ProviderRef[] = [];
  // `gapField` is shared by all cases, so each one takes its listener off again.
  const leave = gapField.add((field) => void led.push(field));
  vi.mocked(showCustomAlert).mockResolvedValue(answer);
  showClientApiError(error, provider);
  // A timer fires only after the pending promise callbacks, among them the one that calls `lead`.
  await new Promise((settled) => setTimeout(settled));
  leave();
  expect(led).toEqual(fields);
});
