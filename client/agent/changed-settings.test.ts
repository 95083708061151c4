/*
 * Runs tasks in conversations whose service or thinking mode changes midway, handing the scenarios
 * to `tryWithAll` by name.
 */
import { vi } from 'vitest';
import { choose, provider, say, task, think, tryWithAll } from '../../test/real-services-user.ts';
import type { RealServiceName } from '../../test/real-services.ts';
import { state } from '../state/app-state.ts';

vi.mock('../base/pause.ts', () => import('../../test/no-pauses.ts'));

/** A conversation that another service has led so far. */
async function goOnFrom(service: RealServiceName) {
  // Noted before `choose(service)`, so that the conversation can return to this service
  // afterwards.
  const next = state.settings.defaultChatModel.providerId;
  choose(service);
  await task();
  // Drops the requests of the first service, leaving those made after the switch.
  provider.requests.length = 0;
  choose(next);
  await say();
  await task();
}

// In the comma expressions, `think()` runs first, and the promise of `goOnFrom` is what the
// scenario returns.
tryWithAll({
  'thinking on, and off again': async () => {
    await task();
    think();
    await task();
    state.settings.thinkingMode = false;
    await say();
  },
  'after Kimi': () => goOnFrom('kimi'),
  'after OpenAI, thinking': () => (think(), goOnFrom('openai')),
  'after a thinking model': () => (think(), goOnFrom('z.ai')),
});
