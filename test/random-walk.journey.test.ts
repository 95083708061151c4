/*
 * Walks at random through the app on an emulated phone, and checks after each step that the
 * screen, the tab bar and the browser's history agree and that no written word is gone. `walker`
 * draws weighted acts from a seeded generator, and keeps the written words and whether the page
 * was touched since the last back gesture. `targets` and `findFault` run inside the page, so they
 * can use nothing of this module but their arguments, and return plain data. The test alternates
 * step and check, and gives a fault some time to pass before it fails.
 */
import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { startFakeProvider, type FakeProvider } from './fake-provider.ts';
import { speaks } from './provider-dialects.ts';
import { randomFrom } from './random.ts';
import { stage } from './stage.ts';

declare global {
  interface Window {
    /** Whether a conversation or a draft was open when no page covered it. */
    isInConversation?: boolean;
  }
}

/** How many steps a walk has, and where it begins. A failure names the seed that repeats it. */
const STEPS = Number(process.env.OSTREL_WALK_STEPS ?? 60);
/**
 * The seed fixes the numbers drawn; what they lead to still depends on what the page offers at
 * each step.
 */
const SEED = Number(process.env.OSTREL_WALK_SEED ?? 1);

/** The height that a phone's keyboard takes. */
const KEYBOARD = 300;

/** What deletes data, needs another computer, or leads out of the page. */
const NOT_TAPPED = {
  words: '删除|清空|清除|重置|恢复|导入|导出|卸载|共享|密码|检测|检查|安装到桌面',
  places: '#dataSettingsSection, #authSettingsSection, #updateSettingsSection, a[href], [type="file"]',
};

/**
 * The point is the centre of the element, in coordinates of the viewport. Targets that aren't
 * allowed stay in the list, because `hold` and `fault` look at them too.
 */
interface Target {
  name: string;
  x: number;
  y: number;
  isAllowed: boolean;
  isRow: boolean;
}

/** Everything that a finger could tap just now. */
function targets({ words, places }: typeof NOT_TAPPED): Target[] {
  const all = document.querySelectorAll<HTMLElement>('button, a[href], input, textarea, select, summary, .note-card');
  return [...all].flatMap((element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    // Null if the centre lies outside the viewport. If something covers the element, the cover is
    // hit instead, and the element is dropped below.
    const hit = width > 0 && !element.matches(':disabled') ? document.elementFromPoint(x, y) : null;
    // The hit may be a child, such as an icon in a button, which counts as the button.
    if (!hit || !element.contains(hit)) return [];
    const text = `${element.textContent} ${element.ariaLabel ?? ''} ${element.title}`.replace(/\s+/g, ' ').trim();
    // The words are looked for in the text, label and title together. `closest` begins with the
    // element itself, so a link is excluded as well as what lies in one of the sections.
    const isAllowed = !new RegExp(words).test(text) && !element.closest(places);
    // The space after the id stands even without a text: an empty composer is called "#textInput
    // ", and `write` finds it by that.
    return [{ name: `#${element.id} ${text.slice(0, 24)}`, x, y, isAllowed, isRow: element.matches('.mm-conv-row') }];
  });
}

/** What is wrong with the screen; an empty text when all agrees. `isTouched` is false after a step back of the browser. */
function findFault({ written, isTouched }: { written: string[]; isTouched: boolean }): string {
  // An overlay that is fading out counts as closed already.
  const shown = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter(
      (element) => !element.matches('.animate-overlay-out') && element.checkVisibility({ visibilityProperty: true }),
    );
  const { state } = window.OstrelHost;
  const isNarrow = matchMedia('(max-width: 980px)').matches;
  const hasPage = state.notesMode || state.memoryPageMode;
  // A page doesn't tell what lies below it.
  if (!hasPage) window.isInConversation = document.querySelector('#initialState')!.matches('.hidden');
  // The number in the lit step of the wizard tells how many entries it accounts for: a "2" adds
  // two to `open`, and no wizard adds none.
  const [wizardStep] = shown('#modelAddBody .model-add-step.is-on > span');
  // One item for each layer that has an entry of its own in the history. A sheet over a
  // conversation gives two.
  const open = [
    window.isInConversation && 'conversation',
    hasPage && 'page',
    ...shown(
      `.modal-overlay, #mobileShellSheet, #mobileMine:not(.hidden), :popover-open:not([role="region"]), #announcePanel,
      #mmConvSelBar.is-open`,
    ).map(({ id, className }) => id || className),
    // "我的" may cover these.
    ...[...document.querySelectorAll('#floatingMic:not(.hidden), #initialState.is-searching:not(.hidden)')].map(
      ({ id }) => id,
    ),
    ...Array(Number(wizardStep?.textContent ?? 0)).fill('step of the wizard'),
  ].filter(Boolean);
  const entries = history.state?.ostrelIndex;
  const expected = isNarrow ? open.length : 0;
  // After a tap, the numbers must be equal. After a step back of the browser, fewer entries than
  // layers will do, but not more, and not 0 while something is open: with three layers, 2 passes,
  // while 4 and 0 don't.
  if (isTouched ? entries !== expected : entries > expected || (entries === 0 && expected > 0))
    return `${entries} entries, but open are: ${open}`;

  const parts = ['#initialState', '#conversationHistory', '#notesPage', '#memoryPage'];
  const main = parts.filter((part) => !document.querySelector(part)!.matches('.hidden'));
  // Exactly one part may show. If two do, the joined text differs from the single wanted one; if
  // none does, an empty text is compared with undefined, which is a fault too.
  const wanted = state.notesMode ? '#notesPage' : state.memoryPageMode ? '#memoryPage' : main[0];
  if (main.join() !== wanted) return `the main area shows ${main}`;

  const tab = document.querySelector<HTMLElement>('#mobileNav > .active')?.dataset.mobileNav;
  const isMine = shown('#mobileMine:not(.hidden)').length > 0;
  const achievements = shown('#achievementsOverlay').length > 0;
  // The achievements count as part of the memories, even when they were opened from "mine".
  const wantedTab = hasPage || achievements ? 'memories' : 'chat';
  const isBarShown = isNarrow && shown('#mobileNav:not(.mobile-nav-hidden)').length > 0;
  if (isBarShown && tab !== (isMine && !achievements ? 'mine' : wantedTab)) return `the tab ${tab} is lit`;

  const fields = [...document.querySelectorAll<HTMLTextAreaElement>('#textInput, #initialTextInput')];
  const said = state.conversations.flatMap(({ messages }) => messages.map(({ text }) => text));
  const unsent = localStorage.getItem('ostrel_unsent_words');
  // A word is kept if it stands in a composer, among the unsent words in the storage, or in a
  // message of any conversation.
  const words = [...fields.map(({ value }) => value), unsent, ...said].join('\n');
  const lost = written.filter((word) => !words.includes(word));
  return lost.length > 0 ? `lost: ${lost}` : '';
}

/** A user who does whatever comes to mind, and another device beside them. */
function walker(page: Page, other: Page, seed: number) {
  const random = randomFrom(seed);
  // The list mustn't be empty, or the result is undefined in spite of its type; `tap` and `hold`
  // check that first.
  const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)]!;
  const written: string[] = [];
  // The size at the start, to which `turn` can return. It is null for a page without a fixed
  // viewport.
  const { width, height } = page.viewportSize()!;
  let isTouched = true;
  let words = 0;

  async function tap(): Promise<string> {
    const there = await page.evaluate(targets, NOT_TAPPED);
    const allowed = there.filter((target) => target.isAllowed);
    // Where all that shows is forbidden, such as a dialog about deleting, going back keeps the
    // walk from getting stuck.
    if (allowed.length === 0) return goBack();
    const { name, x, y } = pick(allowed);
    await page.touchscreen.tap(x, y);
    isTouched = true;
    return `tap ${name}`;
  }

  async function hold(): Promise<string> {
    // Rows are taken even if they aren't allowed to be tapped, since their title may contain one
    // of the forbidden words.
    const rows = (await page.evaluate(targets, NOT_TAPPED)).filter(({ isRow }) => isRow);
    if (rows.length === 0) return tap();
    const { name, x, y } = pick(rows);
    // Playwright's touchscreen only taps, so the start and the end of the touch are sent
    // separately over the DevTools protocol.
    const session = await page.context().newCDPSession(page);
    await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [{ x, y }] });
    await pause(560);
    await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
    await session.detach();
    isTouched = true;
    return `hold ${name}`;
  }

  async function goBack(): Promise<string> {
    // Leaves `isTouched` as it is: after a back gesture, the looser check goes on until the next
    // touch.
    await page.evaluate(() => window.OstrelHost.systemBack!());
    return 'back key';
  }

  /** At home, the gesture would leave the page. */
  async function swipeBack(): Promise<string> {
    // Looks and leaves in a single call, so that the page can't change in between. A missing index
    // isn't above 0 either, and the back key is used instead.
    const hasLeft = await page.evaluate(() => {
      if (!(history.state?.ostrelIndex > 0)) return false;
      history.back();
      return true;
    });
    if (hasLeft) isTouched = false;
    return hasLeft ? 'back gesture' : goBack();
  }

  async function swipeForward(): Promise<string> {
    // Does nothing when there is no entry ahead.
    await page.evaluate(() => history.forward());
    return 'forward gesture';
  }

  /** Writes a word into a composer, and sends it now and then. */
  async function write(): Promise<string> {
    const there = await page.evaluate(targets, NOT_TAPPED);
    const composer = there.find(({ name }) => /^#(textInput|initialTextInput) /.test(name));
    if (!composer) return tap();
    await page.touchscreen.tap(composer.x, composer.y);
    isTouched = true;
    // The full stop keeps words apart: without it, a lost "w1" would seem to be there as long as
    // "w12" is.
    const word = `w${(words += 1)}.`;
    const isReady = () => document.activeElement!.matches('#textInput, #initialTextInput');
    // The tap may have moved the focus elsewhere. Then nothing is typed, and the step counts as a
    // plain tap.
    if (!(await page.evaluate(isReady))) return `tap ${composer.name}`;
    // Two taps in a row have selected what is there.
    await page.keyboard.press('End');
    await page.keyboard.insertText(word);
    // A dialog that has just opened takes the keys.
    const hasArrived = await page.evaluate(
      (text) => (document.activeElement as HTMLInputElement).value?.includes(text) === true,
      word,
    );
    if (!hasArrived) return 'write while a dialog opens';
    // Only a word that was seen in the field is recorded, so one that is missing later was lost by
    // the page and not on the way there.
    written.push(word);
    // About two words in five stay as drafts, which must outlast the following steps as well as
    // sent ones do.
    if (random() < 0.4) return `write ${word}`;
    await page.keyboard.press('Enter');
    return `write and send ${word}`;
  }

  /** Installs a plug-in, which downloads it. */
  async function install(): Promise<string> {
    await page.evaluate(() => window.OstrelMarket.open());
    const button = page.locator('#marketOverlay').getByRole('button', { name: /^安装/ }).first();
    // A market that offers nothing within a second is an ordinary outcome, not a failure.
    const isOffered = await button.waitFor({ timeout: 1000 }).then(
      () => true,
      () => false,
    );
    if (!isOffered) return 'look into the market';
    // Clicks through the DOM, so it doesn't matter where the button lies or what covers it. The
    // step doesn't wait for the download, which goes on during the next ones.
    await button.evaluate((found: HTMLElement) => found.click());
    return 'install a plug-in';
  }

  async function turn(): Promise<string> {
    // The first size stands twice, so two turns in five restore it. At 1100 the page is no longer
    // narrow, and `findFault` expects no entries in the history; a phone of 390x844 on its side is
    // 844 wide and still narrow.
    const size = pick([
      { width, height },
      { width: height, height: width },
      { width, height: height - KEYBOARD },
      { width: 1100, height: 800 },
      { width, height },
    ]);
    await page.setViewportSize(size);
    return `window of ${size.width}x${size.height}`;
  }

  async function changeElsewhere(): Promise<string> {
    const title = `title ${random()}`;
    // Changes only the title of the first conversation and writes the whole list back, as the
    // storage holds it under one key.
    await other.evaluate((name) => {
      const key = 'ostrel_open_conversations';
      const all = JSON.parse(window.Store.getItem(key)!);
      all[0].title = name;
      window.Store.setItem(key, JSON.stringify(all));
    }, title);
    return 'another device changes a title';
  }

  async function ask(): Promise<string> {
    // `void` keeps `evaluate` from waiting for an answer, which only a later step can give.
    await page.evaluate(() => void window.showCustomConfirm('要继续吗？', '她问'));
    return 'a question of hers';
  }

  /** What the user does next, each as often as it stands here. */
  const habits = new Map([
    [tap, 60],
    [swipeBack, 10],
    [write, 8],
    [goBack, 6],
    [hold, 5],
    [turn, 4],
    [ask, 2],
    [swipeForward, 2],
    [changeElsewhere, 2],
    [install, 1],
  ]);
  // The numbers add up to 100, so they are percentages: `tap` fills 60 places of the list and
  // `install` one. Taps are more frequent still, as `hold` and `write` fall back on them.
  const acts = [...habits].flatMap(([act, times]) => Array.from({ length: times }, () => act));
  return {
    step: () => pick(acts)(),
    async fault(): Promise<string> {
      // Forbidden targets count here, so this only tells of a screen on which nothing at all
      // responds.
      if ((await page.evaluate(targets, NOT_TAPPED)).length === 0) return 'nothing can be tapped';
      return page.evaluate(findFault, { written, isTouched });
    },
  };
}

describe.skipIf(!CHROMIUM)('whatever one does on a phone', () => {
  let provider: FakeProvider;
  beforeAll(async () => void (provider = await startFakeProvider()));
  afterAll(() => provider.close());
  const shared = stage();

  test.each([
    [390, 844],
    [360, 640],
  ])(
    'at %ix%i, screen, bar and history agree, and no word is lost',
    { timeout: 60_000 + STEPS * 3000 },
    async (width, height) => {
      provider.answer(speaks({ text: '好。' }));
      const records = {
        ostrel_open_conversations: ['sea', 'rain', 'hill'].map((id) => ({
          id,
          title: id,
          messages: [
            { id: `${id}-1`, role: 'user', text: id },
            { id: `${id}-2`, role: 'ai', text: '雾散了。' },
          ],
        })),
        ostrel_open_favorites: [
          { id: 'f', type: 'message', conversationId: 'sea', messageId: 'sea-2', text: '雾散了。', role: 'ai' },
        ],
        ostrel_open_settings: {
          announcementAgreed: true,
          chatProviders: [{ id: 'c', baseUrl: provider.url, model: 'm' }],
        },
        didevurude_open_api_secrets: { chatProviderKeys: { c: 'sk' } },
      };
      // Written before a page opens, so that each page starts with these records. Every value is
      // stored as JSON text.
      await shared.server.write(
        Object.fromEntries(Object.entries(records).map(([key, value]) => [key, JSON.stringify(value)])),
      );
      const page = await shared.open({
        viewport: { width, height },
        isMobile: true,
        hasTouch: true,
        reducedMotion: 'reduce',
      });
      // Gathers over the whole walk; an error thrown between two steps fails the next check.
      const errors: Error[] = [];
      page.on('pageerror', (error) => errors.push(error));
      const { step, fault } = walker(page, await shared.open(), SEED);

      const steps: string[] = [];
      for (let at = 0; at < STEPS; at += 1) {
        steps.push(await step());
        let found = await fault();
        // Animations and saving take a moment, so a fault only counts if it outlasts 60 pauses of
        // 50 ms, about 3 s. The time limit of the test allows the same 3000 ms for each step.
        for (let wait = 0; found && wait < 60; wait += 1) {
          await pause(50);
          found = await fault();
        }
        const told = `OSTREL_WALK_SEED=${SEED}, step ${at}:\n${steps.slice(-12).join('\n')}`;
        // Equal only if the fault is an empty text and no error follows it.
        expect([found, ...errors], told).toEqual(['']);
      }
    },
  );
});
