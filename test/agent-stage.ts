/*
 * Sets up what the journeys of the persona share: a fake provider, a stage and ways to talk to an
 * open page. `agentStage` is called in the body of a `describe`, as it registers hooks; `open`
 * works only within tests, once these have run. A test queues answers with `calls` or `speaks`,
 * sends a message with `say` and reads the chat with `said`.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll } from 'vitest';
import type { AgentAccess } from '../common/agent-access.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { stage } from './stage.ts';

export const calls = (name: string, args: object) =>
  speaks({ text: '', toolCalls: [{ name, arguments: JSON.stringify(args) }] });

const conversation = (id: string, title: string) => ({
  id,
  title,
  messages: [{ id: `${id}-1`, role: 'ai', text: '我在。', timestamp: '' }],
});

export const said = (page: Page) => page.locator('.message-item .whitespace-pre-wrap').allTextContents();
export const bar = (page: Page) => page.locator('#agentRunBar');

export async function say(page: Page, words: string) {
  await page.click('#textInput');
  await page.keyboard.insertText(words);
  await page.keyboard.press('Enter');
}

/** A computer whose persona does what the provider answers. */
export function agentStage() {
  // Filled in by the hook, so that a `describe` can take the object apart before the provider has
  // started.
  const provider = {} as FakeProvider;
  beforeAll(async () => void Object.assign(provider, await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  let opened = 0;

  async function open(agentAccess: AgentAccess, settings = {}): Promise<Page> {
    // The page of the test before may still be sending its last words.
    const [task, tea] = [`task${++opened}`, `tea${opened}`];
    // `settings` may replace the access, but `chatProviders` comes after it, so requests still go
    // to the fake provider.
    const records = {
      ostrel_open_conversations: [conversation(task, '整理清单'), conversation(tea, '喝茶')],
      ostrel_open_current_conv: task,
      ostrel_open_settings: {
        announcementAgreed: true,
        agentAccess,
        ...settings,
        chatProviders: [{ id: 'p', baseUrl: provider.url, model: 'm' }],
      },
    };
    // Strings are stored as they are, so the current conversation is task1 and not "task1" in
    // quotes.
    const data = Object.entries(records).map(([key, value]) => [
      key,
      typeof value === 'string' ? value : JSON.stringify(value),
    ]);
    await shared.server.write(Object.fromEntries(data));
    return shared.open({ viewport: { width: 1280, height: 800 } });
  }

  return { provider, shared, open };
}
