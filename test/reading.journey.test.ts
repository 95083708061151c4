/*
 * Checks in Chromium that texts follow the reader's font size, that headings skip no level, and
 * that a conversation can be copied and printed whole. The first group clicks through a list of
 * selectors, whose order matters because each screen is reached from the one before, and runs
 * `faults` in the page after each click. The second stores 120 messages, then looks at the copied
 * text, the PDF and the layout for print.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

/** The font size that the user has set in their browser. */
const OWN_SIZE = 24;

/** What to press, one after the other, to see each screen. */
const WALKS = {
  wide: [
    '[data-conv-id="sea"]',
    '#railNotesBtn',
    '#railMemoryBtn',
    '#railCategoriesBtn',
    '#headerSettingsBtn',
    ...['character', 'model', 'capability', 'advanced', 'log', 'mods'].map((tab) => `[data-settings-tab="tab-${tab}"]`),
    '#modsMarketBtn',
  ],
  narrow: [
    '[data-mobile-nav="memories"]',
    '#memoryPage [data-hub="notes"]',
    '#notesPage [data-hub="ach"]',
    '[data-mobile-nav="mine"]',
    '.mm-row >> text=插件与扩展',
    '#modsMarketBtn',
    '#marketClose',
    '#closeSettings',
    '[data-mobile-nav="chat"]',
    '#mobileConvList [data-conv-id="sea"]',
    '#mobileMoreBtn',
  ],
};

/** Texts that don't grow with the browser's font size, and headings more than one level below the one before. */
function faults(ownSize: number): string[] {
  const root = document.documentElement;
  const shown = (selector: string) =>
    [...document.querySelectorAll(selector)].filter((each) => each.checkVisibility({ visibilityProperty: true }));
  // Only elements with a text node of their own count; a container would repeat what its children
  // show.
  const texts = shown('body *').filter(({ childNodes }) =>
    [...childNodes].some((node) => node instanceof Text && node.data.trim()),
  );
  const sizes = () => [root, ...texts].map((each) => Number.parseFloat(getComputedStyle(each).fontSize));
  const before = sizes();
  // Sizes relative to the root double with it, and fixed ones don't: from 24 to 48, a text of 36
  // becomes 72, but one set to 14 px stays 14 and is reported.
  root.style.fontSize = '200%';
  const after = sizes();
  // Undone before the next click, or the following screen would be measured with doubled letters.
  root.style.fontSize = '';
  // The root is the first of the sizes, so the text at `at` has its size at `at + 1`.
  const fixed = texts.filter((_, at) => Math.abs(after[at + 1]! - 2 * before[at + 1]!) > 0.1);

  const headings = shown('h1, h2, h3, h4, h5, h6, [role="heading"]');
  // An `aria-level` goes before the digit of the tag name, the 3 in "H3".
  const levels = headings.map((each) => Number(each.ariaLevel ?? each.tagName[1]));
  // Before the first heading, level 2 is assumed, so a screen may begin with 3 but not with 4.
  // Going up again, as from 4 to 2, is no fault.
  const skipping = headings.filter((_, at) => levels[at]! > (levels[at - 1] ?? 2) + 1);
  return [
    ...(before[0] === ownSize ? [] : ['the page has a font size of its own']),
    ...(headings.length > 0 ? [] : ['no heading']),
    ...[...fixed, ...skipping].map((each) => each.outerHTML.slice(0, 120)),
  ];
}

describe.skipIf(!CHROMIUM)('whoever needs larger letters, or goes from heading to heading', () => {
  const shared = stage(undefined, `--blink-settings=defaultFontSize=${OWN_SIZE}`);
  beforeAll(() =>
    shared.server.write({
      ostrel_open_conversations: JSON.stringify([
        {
          id: 'sea',
          title: '雾港两日',
          messages: [{ id: 'a', role: 'ai', text: '# 星图\n`21:00`\n\n```\n土星\n```' }],
        },
      ]),
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
    }),
  );

  test.each([
    ['wide', { width: 1280, height: 800 }],
    ['narrow', { width: 390, height: 844 }],
  ] as const)('is served by every screen of a %s page', async (shape, viewport) => {
    // A phone always starts with the list, whatever was open last.
    const userAgent = shape === 'narrow' ? 'Mozilla/5.0 (Linux; Android 15; Phone) Mobile' : undefined;
    const page = await shared.open({ viewport, reducedMotion: 'reduce', ...(userAgent && { userAgent }) });
    const found = { home: await page.evaluate(faults, OWN_SIZE) } as Record<string, string[]>;
    for (const step of WALKS[shape]) {
      await page.click(step);
      found[step] = await page.evaluate(faults, OWN_SIZE);
    }
    // Compared only after the last click, so one failure names every screen with a fault.
    expect(Object.entries(found).filter(([, each]) => each.length > 0)).toEqual([]);
  });
});

describe.skipIf(!CHROMIUM)('whoever takes a conversation elsewhere', () => {
  const shared = stage();
  // Even numbers are the user's and odd ones the persona's. The first text alone is a list item,
  // which the check of the bullet needs, and each is bold, so that leftover asterisks would show.
  const messages = Array.from({ length: 120 }, (_, at) => ({
    id: `m${at}`,
    role: at % 2 ? 'ai' : 'user',
    text: `${at ? '' : '- '}**第${at}句**`,
    timestamp: '2026/10/3 21:00:12',
  }));
  beforeAll(() =>
    shared.server.write({
      ostrel_open_conversations: JSON.stringify([{ id: 'sea', title: '雾港两日', messages }]),
      ostrel_open_settings: JSON.stringify({ announcementAgreed: true }),
    }),
  );

  test('copies who said what, and prints all of it in dark ink', async () => {
    const page = await shared.open({ colorScheme: 'dark' });
    await page.click('[data-conv-id="sea"]');
    // The player in the last message shows that the row has been filled; selecting earlier could
    // miss some of it.
    await page.locator('#msg-m119 .ai-voice-player').waitFor();
    const copied = await page.evaluate(() => {
      const [from, to] = ['#msg-m118', '#msg-m119'].map((row) => document.querySelector(row)!);
      getSelection()!.setBaseAndExtent(from!, 0, to!, to!.childNodes.length);
      return getSelection()!.toString();
    });
    // Just the names and sentences, without times, buttons or Markdown. Blank lines are dropped,
    // so their number doesn't matter.
    expect(copied.split(/\n+/).filter(Boolean)).toEqual(['旅人', '第118句', '欧丝翠', '第119句']);

    // In latin1 each byte becomes one character, so a pattern can search the binary file.
    const pdf = (await page.pdf({ format: 'A4' })).toString('latin1');
    // The `\b` keeps "/Type /Pages", the node above the pages, out of the count.
    expect(pdf.match(/\/Type \/Page\b/g)!.length).toBeGreaterThan(4);
    expect(await page.locator('.printed').count()).toBe(0);

    await page.emulateMedia({ media: 'print' });
    const { words, ink, bullet } = await page.evaluate(() => {
      // Emulating the medium prints nothing, so the event that comes before printing is sent by
      // hand.
      dispatchEvent(new Event('beforeprint'));
      const { color } = getComputedStyle(document.querySelector('.printed strong')!);
      const { content } = getComputedStyle(document.querySelector('.printed li')!, '::before');
      // The brightest channel stands for the ink: rgb(20, 30, 60) gives 60, which is dark enough.
      return { words: document.body.innerText, ink: Math.max(...color.match(/\d+/g)!.map(Number)), bullet: content };
    });
    // Each sentence once: a message left out or printed twice would change the number.
    expect(words.match(/第\d+句/g)).toHaveLength(messages.length);
    expect(words).not.toMatch(/\*|收藏/);
    expect(ink).toBeLessThan(80);
    // Browsers print letters, but no backgrounds.
    expect(bullet).toMatch(/^"\S+"$/);
  });
});
