import { expect, test, vi } from 'vitest';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { showCustomAlert } from './dialogs.ts';
import { showClientApiError } from './error-alert.ts';

vi.mock('./dialogs.ts', () => ({ showCustomAlert: vi.fn() }));

test.each([
  ['a lapsed login', new ClientApiError('LOCAL_SERVER_UNAUTHORIZED'), ['/login']],
  ['a key that a provider refuses', new ClientApiError('APP_KEY_INVALID'), []],
  ['any failure that bears the same code', Object.assign(new Error('no'), { code: 'LOCAL_SERVER_UNAUTHORIZED' }), []],
])('leaves the page only for a lapsed login, and only after the alert: %s', async (_, error, visited) => {
  const pages: string[] = [];
  vi.stubGlobal('location', { assign: (page: string) => pages.push(page) });
  const alert = Promise.withResolvers<boolean>();
  vi.mocked(showCustomAlert).mockReturnValue(alert.promise);

  showClientApiError(error);
  await Promise.resolve();
  expect(pages).toEqual([]);
  alert.resolve(true);
  await alert.promise;
  expect(pages).toEqual(visited);
});
