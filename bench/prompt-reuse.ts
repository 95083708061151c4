import type { Browser, Page } from 'playwright-core';
import { estimateTokens } from '../common/memory-tiers.ts';
import { until, whenSaved } from '../test/browser.ts';
import type { FakeProvider, ReceivedRequest } from '../test/fake-provider.ts';
import { speaks } from '../test/provider-dialects.ts';
import { serverProcess } from '../test/server-process.ts';
import { middle, type Rows } from './measure.ts';
import { eveningOf, openAt, settings, summarise, turnsOf, write } from './remembering.ts';
import { TALKS } from './talks.ts';

const TURN_MS = 90_000;
const MANY = 2000;

/**
 * How much of her prompts a service has to read anew in twenty evenings of chat, each noted down at its end. It reuses
 * what a prompt begins with as an earlier one did, which costs less and is there sooner.
 */
export async function* measurePromptReuse(browser: Browser, provider: FakeProvider): Rows {
  const server = await serverProcess();
  await server.write(settings(provider));
  const context = await browser.newContext({ baseURL: server.url });
  const prompts: string[] = [];
  for (const at of TALKS.keys()) {
    const page = await openAt(context, eveningOf(at));
    await page.locator('#newConversationBtn').dispatchEvent('click');
    prompts.push(...(await promptsOf(page, provider, at)));
    await summarise(page, server, provider, at);
    await page.close();
  }
  await context.close();
  await server.end();

  const whole = prompts.map(estimateTokens);
  const anew = prompts.map((prompt, at) => estimateTokens(prompt.slice(sharedLength(prompt, prompts.slice(0, at)))));
  const rows: [what: string, of: (sizes: readonly number[]) => number][] = [
    ['mean', (sizes) => sizes.reduce((sum, size) => sum + size, 0) / sizes.length],
    ['median', middle],
  ];
  for (const [what, of] of rows) {
    yield {
      what: `a prompt's tokens: read anew, against all (${what})`,
      unit: '',
      ours: of(anew),
      yardstick: of(whole),
    };
  }
  yield {
    what: `prompts with more than ${MANY} tokens to read anew, against all`,
    unit: '',
    ours: anew.filter((size) => size > MANY).length,
    yardstick: prompts.length,
  };
}

/** Has the talk in the open conversation, and gives the prompt of each turn. */
async function promptsOf(page: Page, provider: FakeProvider, talk: number): Promise<string[]> {
  const prompts: string[] = [];
  let saved = '';
  await whenSaved(page, (save) => (saved += save));
  for (const [at, [words, reply]] of turnsOf(TALKS[talk]!.said).entries()) {
    await page.clock.setSystemTime(eveningOf(talk).getTime() + at * TURN_MS);
    provider.answer((request, response) => {
      if (request.json?.messages) prompts.push(textOf(request));
      // An earlier turn may have had the same reply.
      saved = '';
      return speaks({ text: reply! })(request, response);
    });
    await write(page, words!);
    await until(() => prompts.length > at && saved.includes(reply!));
  }
  return prompts;
}

/** A prompt in the order in which services read it. */
function textOf({ json }: ReceivedRequest): string {
  const { tools, messages } = json;
  return JSON.stringify(tools ?? []) + messages.map((message: object) => JSON.stringify(message)).join('\n');
}

/** How much of its beginning a prompt shares with any of the others. */
function sharedLength(prompt: string, others: readonly string[]): number {
  const sharedWith = (other: string) => {
    let at = 0;
    while (at < prompt.length && prompt[at] === other[at]) at += 1;
    return at;
  };
  return Math.max(0, ...others.map(sharedWith));
}
