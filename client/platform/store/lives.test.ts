/*
 * Plays random but repeatable lives of pages before one fake server and looks for lost writes. In
 * each of 30 steps pages may write, lose their connection, be held by an import or be reopened,
 * while the server goes down, refuses or answers late. Then the faults are lifted and the pages
 * get time to deliver. What live() noted during the writes is compared with the server's data and
 * the pages, and each difference is reported under its seed.
 */
import { expect, test, vi } from 'vitest';
import {
  browser,
  fakeServer,
  openPage,
  phone,
  type Device,
  type Page,
  moveTimeByHand,
} from '../../../test/store-pages.ts';
import type { SaveOutcome } from './backend.ts';

/** `SEED=<number>` repeats a single life, `LIVES=3000` looks for rare losses. */
const FIRST = Number(process.env.SEED ?? 1);
const LIVES = Number(process.env.LIVES ?? (process.env.SEED ? 1 : 60));
const STEPS = 30;

moveTimeByHand();

const FOLDERS = 'ostrel_open_categories';
const SHARED = ['ostrel_rd_bubble', 'ostrel_open_settings/title', 'ostrel_mod_storage/pet/name'];
const START = {
  [FOLDERS]: '[{"id":"first","name":"0"}]',
  ostrel_open_settings: '{"title":"0"}',
  ostrel_mod_storage: '{"pet":{"name":"0"}}',
};

/**
 * Two of five draws refuse nothing. The others are what the outbox takes for temporary, so it must
 * keep the changes: a status from 500, a 401, an answer without a code.
 */
const REFUSALS: (SaveOutcome | null)[] = [
  null,
  null,
  { kind: 'refused', status: 507, code: 'FULL', message: '' },
  { kind: 'refused', status: 401, code: 'LOCAL_SERVER_UNAUTHORIZED', message: '' },
  { kind: 'refused', status: 200, code: '', message: 'the page of a proxy' },
];

interface Tab {
  /** A value that only this tab writes, and what it wrote last. */
  own: string;
  last: string | null;
  storage: Device;
  page: Page;
  isAway: boolean;
  /** Ends an import that fails. */
  goOn: (() => void) | null;
}

/** Lets pages live before one server for a while, and tells what was lost. */
async function live(seed: number): Promise<string[]> {
  // The choices of a life repeat with its seed. The product stays below 2^53 and so is exact: seed
  // 1 first gives 7919 × 48271 = 382258049, or about 0.178.
  let state = seed * 7919;
  const random = () => (state = (state * 48_271) % 0x7fffffff) / 0x7fffffff;
  const chance = (share: number) => random() < share;
  const oneOf = <T>(items: readonly T[]): T => items[Math.floor(random() * items.length)]!;

  const fake = fakeServer(START);
  const { server } = fake;
  const computer = browser();
  const tabs: Tab[] = [];
  // Two tabs share one browser's storage and a third has its own; every fifth seed has a single
  // phone instead.
  for (const [at, storage] of (seed % 5 === 0 ? [phone()] : [computer, computer, browser()]).entries()) {
    const page = await openPage(fake, storage);
    tabs.push({ own: `ostrel_plugin_${at}`, last: null, storage, page, isAway: false, goOn: null });
  }

  let count = 0;
  const folders = new Set(['first']);
  /** By part, each text with the one that its writer saw there before. */
  const written = new Map<string, Map<string, string | undefined>>();

  function change({ parts }: Page, part: string) {
    const before = parts.copy.parts.get(part);
    parts.write(part, `${++count}`);
    const texts = written.get(part) ?? new Map<string, string | undefined>();
    // The count makes each text unique, so it can be a key. It is read back from the page's copy,
    // where lostTexts looks as well.
    written.set(part, texts.set(parts.copy.parts.get(part)!, before));
  }

  function write(tab: Tab) {
    const { parts, store } = tab.page;
    if (chance(0.4)) store.setItem(tab.own, (tab.last = `${++count}`));
    if (chance(0.2)) change(tab.page, oneOf(SHARED));
    const list: { id: string }[] = JSON.parse(parts.read(FOLDERS) ?? '[]');
    // An empty list gives no id, and then a folder can only be added.
    const { id } = oneOf(list) ?? {};
    if (chance(0.1)) {
      const added = { id: `folder${++count}`, name: '0' };
      folders.add(added.id);
      parts.write(FOLDERS, [...list, added]);
    } else if (id && chance(0.12)) {
      change(tab.page, `${FOLDERS}/${id}/name`);
    } else if (id && chance(0.05)) {
      folders.delete(id);
      parts.write(
        FOLDERS,
        list.filter((folder) => folder.id !== id),
      );
    }
  }

  async function reopen(tab: Tab) {
    if (chance(0.5)) {
      tab.page.close();
    } else {
      tab.page.hide();
      tab.page.kill();
    }
    await vi.advanceTimersByTimeAsync(oneOf([0, 1000]));
    tab.page = await openPage(fake, tab.storage);
    tab.isAway = false;
  }

  for (let step = 0; step < STEPS; step++) {
    for (const tab of tabs) {
      // Nobody writes in two places at the same moment.
      await vi.advanceTimersByTimeAsync(1);
      // What is written before the user's data are there may give way to them.
      if (tab.page.parts.outbox.isOpen) write(tab);
      if (chance(0.15)) {
        if (tab.isAway) tab.page.reconnect();
        else tab.page.disconnect();
        tab.isAway = !tab.isAway;
      }
      if (chance(0.1)) tab.page.hide();
      if (chance(0.05)) {
        tab.goOn?.();
        tab.goOn = tab.goOn ? null : tab.page.holdWrites();
      }
      // A held outbox stages nothing when its page ends, so reopening it now would lose what was
      // written since the hold began.
      if (!tab.goOn && chance(0.08)) await reopen(tab);
    }
    if (chance(0.15)) server.up = !server.up;
    if (chance(0.15)) server.losesAnswers = !server.losesAnswers;
    if (chance(0.2)) {
      // Drawn once here and not with each save, so the sequence of random numbers doesn't depend
      // on how often pages try.
      const refusal = oneOf(REFUSALS);
      server.refuse = () => refusal;
    }
    if (chance(0.3)) server.latency = oneOf([5, 100, 1000, 3000]);
    await vi.advanceTimersByTimeAsync(oneOf([10, 100, 1000, 3000]));
  }

  Object.assign(server, { up: true, losesAnswers: false, latency: 5, refuse: null });
  for (const { goOn } of tabs) goOn?.();
  // What one page delivers in the first round can reach the others in the second.
  for (const _time of [1, 2]) {
    for (const { page } of tabs) page.reconnect();
    await vi.advanceTimersByTimeAsync(30_000);
  }
  return [...lostIn(server.data, tabs), ...lostFolders(server.data, folders), ...lostTexts(tabs[0]!.page, written)];
}

function lostIn(stored: Record<string, string | null>, tabs: readonly Tab[]): string[] {
  // Sorts the characters of each text, so that values which differ only in the order of their
  // members count as equal.
  const inOrder = (data: object) =>
    JSON.stringify(
      Object.entries(data)
        .map(([key, text]) => key + [...text].toSorted())
        .toSorted(),
    );
  return tabs.flatMap(({ own, last, page }) => [
    ...((stored[own] ?? null) === last ? [] : [`${own} is ${stored[own]} and not ${last}`]),
    ...(inOrder(page.store.snapshot()) === inOrder(stored) ? [] : [`the page of ${own} shows something else`]),
  ]);
}

/**
 * Joins the expected ids with those on the server and keeps the ones that only one side has.
 */
function lostFolders(stored: Record<string, string | null>, folders: ReadonlySet<string>): string[] {
  const there = new Set(JSON.parse(stored[FOLDERS] ?? '[]').map(({ id }: { id: string }) => id));
  return [...folders, ...there]
    .filter((id) => folders.has(id as string) !== there.has(id))
    .map((id) => `${id} ${there.has(id) ? 'is back' : 'is gone'}`);
}

/** Of the texts that somebody has replaced after having seen them, none may stand at the end. */
function lostTexts({ parts }: Page, written: ReadonlyMap<string, ReadonlyMap<string, string | undefined>>): string[] {
  return [...written].flatMap(([part, texts]) => {
    const stands = parts.copy.parts.get(part);
    // If a writer saw 5 and wrote 9, 5 may not stand at the end. If two pages both saw 5 and wrote
    // 7 and 9, either may. Writes that saw no text before prove nothing and are skipped.
    const newer = [...texts].find(([, before]) => before !== undefined && before === stands);
    return newer ? [`${part}: ${newer[0]} gave way to ${stands}`] : [];
  });
}

test('whatever fails, breaks or ends, no page loses what was written last', { timeout: 3_600_000 }, async () => {
  // The keys have the form of the setting that repeats the life, such as SEED=7.
  const losses: Record<string, string[]> = {};
  for (let seed = FIRST; seed < FIRST + LIVES; seed++) {
    const lost = await live(seed);
    if (lost.length > 0) losses[`SEED=${seed}`] = lost;
  }
  expect(losses).toEqual({});
});
