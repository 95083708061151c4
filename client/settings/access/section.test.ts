/*
 * Submits the password form and checks whether the page is loaded anew after the notice closes.
 * The section is started once for all rows, and each row first sets its own state: nothing going
 * on, a reply under way, or an agent at work.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { provideAgent } from '../../../test/services.ts';
import { activeReplyAborts } from '../../chat/turn/turn.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { byId } from '../../ui/elements.ts';
import { openAddress } from '../../ui/open-address.ts';
import { startAccessSection } from './section.ts';

vi.mock('../../ui/open-address.ts');
vi.mock('../../ui/dialogs.ts');
vi.stubGlobal('fetch', async () => Response.json({ ok: true }));
startAccessSection();
// A controller left over would keep the page in the next row too, whatever that row sets up.
afterEach(() => activeReplyAborts.clear());

test.each<[string, () => void, leaves: number]>([
  ['loads anew', () => {}, 1],
  ['stays while she answers', () => activeReplyAborts.set('c:m', new AbortController()), 0],
  ['stays while she does something', () => provideAgent({ isWorking: () => true }), 0],
])('after a new password, the page %s', async (_, happens, leaves) => {
  provideAgent();
  happens();
  vi.mocked(openAddress).mockClear();
  vi.mocked(showCustomAlert).mockReset().mockResolvedValue(true);
  for (const id of ['authNewPwd', 'authNewPwd2']) byId<HTMLInputElement>(id).value = 'moonlight 7';
  byId('authPasswordForm').dispatchEvent(new Event('submit', { cancelable: true }));
  await vi.waitFor(() => expect(showCustomAlert).toHaveBeenCalledOnce());
  // The page is left in a `then` on the notice's promise. Waiting for a timer lets that callback
  // run first, otherwise the rows that expect 0 calls would pass too early.
  await new Promise((noticeClosed) => setTimeout(noticeClosed));
  expect(openAddress).toHaveBeenCalledTimes(leaves);
});
