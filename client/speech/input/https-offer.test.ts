/*
 * Runs the HTTPS offer against mocked dialogs, a stubbed `fetch` and a stubbed `location`, then
 * checks which dialog showed, what it said and which address was opened.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { showCustomAlert, showCustomConfirm } from '../../ui/dialogs.ts';
import { offerHttpsSwitch } from './https-offer.ts';

vi.mock('../../ui/dialogs.ts', () => ({ showCustomAlert: vi.fn(), showCustomConfirm: vi.fn() }));
const assign = vi.fn();
// A real `URL` supplies the parsed parts. Port 3999 and `#top` must not reappear in the target,
// which keeps only host, path and query.
vi.stubGlobal('location', Object.assign(new URL('http://192.168.1.5:3999/chat?from=tablet#top'), { assign }));
// Without this, the dialog call of the first row would count in the second, and
// `toHaveBeenCalledTimes(1)` would fail.
afterEach(() => vi.clearAllMocks());

const TARGET = 'https://192.168.1.5:4443/chat?from=tablet';

test.each([
  [true, [[TARGET]]],
  [false, []],
])('the same page is offered over HTTPS, and opened if the user wants it: %s', async (isWanted, opened) => {
  vi.stubGlobal('fetch', async () => Response.json({ ok: true, httpsPort: 4443 }));
  vi.mocked(showCustomConfirm).mockResolvedValue(isWanted);
  // The user presses twice.
  await Promise.all([offerHttpsSwitch(), offerHttpsSwitch()]);
  // The second press comes while the first offer is pending, so both share one promise and one
  // dialog.
  expect(showCustomConfirm).toHaveBeenCalledTimes(1);
  expect(vi.mocked(showCustomConfirm).mock.lastCall![0]).toContain(`\n\n现在切换到：\n${TARGET}\n\n首次打开`);
  expect(assign.mock.calls).toEqual(opened);
});

test.each([
  ['has no HTTPS', async () => Response.json({ ok: true, httpsPort: 0 })],
  ['is an older one', async () => Response.json({ ok: true })],
  ['is gone', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['answers with a page', async () => new Response('<html>')],
])('of a server that %s, the user learns where the address stands', async (_, reply) => {
  vi.stubGlobal('fetch', reply);
  await offerHttpsSwitch();
  expect(vi.mocked(showCustomAlert).mock.lastCall![0]).toMatch(/用控制台打印的 https:\/\/ 地址打开。$/);
  expect(showCustomConfirm).not.toHaveBeenCalled();
});
