/*
 * Checks that `askWithinReach` rejects as soon as the user stops the turn, even while its search
 * for the server hangs on a request that never settles.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { askWithinReach } from './outage.ts';
import { stopAiReply, Turn } from './turn.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a stop counts at once, also while the page looks for its server', async () => {
  const isAsked = Promise.withResolvers<void>();
  vi.stubGlobal('fetch', () => {
    isAsked.resolve();
    return new Promise(() => {});
  });
  const turn = new Turn({ id: 'm', role: 'user', text: '在吗', timestamp: '10:00' }, 'c');
  turn.begin();
  const reply = askWithinReach(turn, () =>
    Promise.reject(new ClientApiError('LOCAL_SERVER_UNREACHABLE', '本机服务没有回应')),
  );
  // Marks the rejection as handled, since the expectation is attached only after the stop.
  reply.catch(() => {});
  await isAsked.promise;
  stopAiReply();
  await expect(reply).rejects.toMatchObject({ name: 'AbortError' });
  turn.end();
});
