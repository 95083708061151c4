/*
 * Plays a server that vanishes, asks for a login, refuses and recovers, by changing what `fetch`
 * answers. The test is one long sequence in which each step builds on the state the last one left.
 */
import { afterEach, expect, test, vi } from 'vitest';
import '../platform/multi-device-sync.ts';
import { askServer } from '../platform/server/ask.ts';
import { serverReached, Store } from '../platform/store/index.ts';
import { startServerNotices } from './server-notices.ts';

const answer = vi.fn<() => Promise<Response>>();
vi.stubGlobal('fetch', answer);
startServerNotices();

afterEach(() => void vi.useRealTimers());

const refuses = (status: number) => async () => Response.json({ ok: false, message: '不行' }, { status });

test('the header says what keeps the page from its server, until that is over', async () => {
  vi.useFakeTimers();
  const said = () => document.getElementById('serverGone')!.textContent;
  answer.mockRejectedValue(new TypeError('Failed to fetch'));
  serverReached.call(false);
  // A short break stays unmentioned: nothing is said after 4 seconds, but the notice is there
  // after 6.
  await vi.advanceTimersByTimeAsync(4000);
  expect(said()).toBe('');
  await vi.advanceTimersByTimeAsync(2000);
  expect(said()).toContain('服务断开了');
  answer.mockImplementation(refuses(401));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(said()).toContain('需要访问密码');
  answer.mockImplementation(async () => Response.json({ ok: true }));
  // The notice goes at once, without any time passing.
  serverReached.call(true);
  expect(said()).toBe('');

  // Even without a break of the stream, a refused request tells the page.
  answer.mockImplementation(refuses(403));
  await askServer('/api/skills');
  // Moves no time, but lets the pending promises finish so that the notice with its button is
  // drawn.
  await vi.advanceTimersByTimeAsync(0);
  document.querySelector<HTMLElement>('#serverGone button')!.click();
  await vi.advanceTimersByTimeAsync(0);
  expect(document.getElementById('customModal')!.textContent).toContain('不行');
  // Watched only from here, so the call must belong to this recovery: changes that were refused
  // are sent once the page is admitted again.
  const flush = vi.spyOn(Store, '_flush');
  answer.mockImplementation(async () => Response.json({ ok: true }));
  // Nothing in the test reports the recovery this time; the page finds it out by itself within
  // these 10 seconds.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(said()).toBe('');
  expect(flush).toHaveBeenCalled();
});
