/*
 * Runs findSuccessor and noteRefusal in turn against a fake provider with three models, since the
 * two share the module's record of refusals.
 */
import { expect, test, vi } from 'vitest';
import { startFakeProvider } from '../../../test/fake-provider.ts';
import { speaks } from '../../../test/provider-dialects.ts';
import { findSuccessor, noteRefusal } from './successor.ts';

vi.stubGlobal('location', new URL('file:///index.html'));

test('a model that was refused as well is offered to nobody for a while', async () => {
  const provider = await startFakeProvider();
  provider.answer(speaks({ models: ['gpt-4o', 'gpt-6-luna', 'deepseek-v4-flash'] }));
  const target = { baseUrl: provider.url, apiKey: '', apiFormat: 'openai-compatible', model: 'gpt-4o' };
  const offered = [];
  // Each refusal is noted before the next search, so the list shrinks until an empty string ends
  // the loop; without the notes, two models would keep naming each other.
  for (let model = target.model; model; model = await findSuccessor({ ...target, model })) {
    offered.push(model);
    noteRefusal({ ...target, model }, true);
  }
  expect(offered).toEqual(['gpt-4o', 'gpt-6-luna', 'deepseek-v4-flash']);
  // A relay may have had a bad hour.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  // An hour exceeds the ten minutes that a refusal counts.
  expect(await findSuccessor(target)).toBe('gpt-6-luna');
  vi.useRealTimers();
  await provider.close();
});
