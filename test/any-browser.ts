import { rmSync } from 'node:fs';
import puppeteer, { type KeyInput, type Page } from 'puppeteer-core';
import { until } from './browser.ts';
import { VOICE_FILE, writeVoice } from './voice-file.ts';
import { startWebKit, type WebKit } from './webkit.ts';

/** The programs, as `npm test` has found them. The journeys of a browser without one are skipped. */
export const BROWSERS = {
  Chromium: process.env.OSTREL_CHROMIUM,
  Firefox: process.env.OSTREL_FIREFOX,
  WebKit: process.env.OSTREL_WEBKIT,
};
export type BrowserName = keyof typeof BROWSERS;

/** Keys without a character, and what WebDriver calls them. */
const KEYS = { Enter: '\uE007', Escape: '\uE00C', ArrowDown: '\uE015' };

/** What each browser's driver does in its own way. */
interface Hands {
  goto(url: string): Promise<void>;
  /** Runs the function in the page, where it sees nothing but its arguments. */
  evaluate<Args extends unknown[], Result>(run: (...args: Args) => Result, ...args: Args): Promise<Awaited<Result>>;
  moveMouse(x: number, y: number): Promise<void>;
  /** Presses the left button where the mouse is. */
  press(): Promise<void>;
  /** Touches the page with a finger for a moment. */
  touch(x: number, y: number): Promise<void>;
  resize(width: number, height: number): Promise<void>;
  wheel(deltaY: number): Promise<void>;
  type(text: string): Promise<void>;
  key(name: keyof typeof KEYS): Promise<void>;
  /** Presses letters one after another while the control key is held. */
  control(letters: string): Promise<void>;
  /** Presses the browser's back button. */
  back(): Promise<void>;
  close(): Promise<void>;
}

/** A page in any of the browsers, with a profile of its own. */
export interface AnyPage extends Hands {
  /** Waits until this is true in the page. */
  until<Args extends unknown[]>(isTrue: (...args: Args) => boolean, ...args: Args): Promise<void>;
  /** Moves the mouse onto an element, as soon as nothing covers it. */
  point(selector: string): Promise<void>;
  click(selector: string): Promise<void>;
  tap(selector: string): Promise<void>;
}

/** The middle of an element, unless something covers it, or may still move it. */
function middle(selector: string): [x: number, y: number] | null {
  const element = document.querySelector(selector);
  if (!element) return null;
  element.scrollIntoView({ block: 'nearest' });
  const isMoving = document
    .getAnimations()
    .some(({ playState, effect }) => playState === 'running' && effect?.getComputedTiming().endTime !== Infinity);
  const { left, top, width, height } = element.getBoundingClientRect();
  const [x, y] = [Math.round(left + width / 2), Math.round(top + height / 2)];
  return !isMoving && element.contains(document.elementFromPoint(x, y)) ? [x, y] : null;
}

function withAim(hands: Hands): AnyPage {
  async function aim(selector: string): Promise<[x: number, y: number]> {
    // Twice the same, since a movement may begin with the next frame.
    let before: Awaited<ReturnType<typeof middle>> = null;
    await until(async () => {
      const place = await hands.evaluate(middle, selector);
      const isStill = place !== null && String(place) === String(before);
      before = place;
      return isStill;
    });
    return before!;
  }
  const page: AnyPage = {
    ...hands,
    until: (isTrue, ...args) => until(() => hands.evaluate(isTrue, ...args)),
    point: async (selector) => hands.moveMouse(...(await aim(selector))),
    tap: async (selector) => hands.touch(...(await aim(selector))),
    async click(selector) {
      await page.point(selector);
      await hands.press();
    },
  };
  return page;
}

const byPuppeteer = (page: Page): Hands => ({
  goto: async (url) => void (await page.goto(url)),
  evaluate: (run, ...args) => page.evaluate(run as (...args: unknown[]) => any, ...args),
  moveMouse: (x, y) => page.mouse.move(x, y),
  async press() {
    await page.mouse.down();
    await page.mouse.up();
  },
  touch: (x, y) => page.touchscreen.tap(x, y),
  resize: (width, height) => page.setViewport({ width, height }),
  wheel: (deltaY) => page.mouse.wheel({ deltaY }),
  type: (text) => page.keyboard.type(text),
  key: (name) => page.keyboard.press(name),
  async control(letters) {
    await page.keyboard.down('Control');
    for (const letter of letters) await page.keyboard.press(letter as KeyInput);
    await page.keyboard.up('Control');
  },
  back: async () => void (await page.goBack()),
  close: () => page.browserContext().close(),
});

function byWebDriver({ command, end }: WebKit): Hands {
  let mouse = { x: 0, y: 0 };
  let wheels = 0;
  const act = (type: string, id: string, ...actions: object[]) =>
    command('POST', '/actions', { actions: [{ type, id, actions }] });
  const strokes = (text: string) =>
    [...text].flatMap((value) => ['keyDown', 'keyUp'].map((stroke) => ({ type: stroke, value })));
  const type = (text: string) => act('key', 'keyboard', ...strokes(text));
  return {
    goto: (url) => command('POST', '/url', { url }),
    evaluate: (run, ...args) => command('POST', '/execute/sync', { script: `return (${run})(...arguments)`, args }),
    moveMouse(x, y) {
      mouse = { x, y };
      return act('pointer', 'mouse', { type: 'pointerMove', ...mouse, duration: 0 });
    },
    press: () => act('pointer', 'mouse', { type: 'pointerDown', button: 0 }, { type: 'pointerUp', button: 0 }),
    touch: (x, y) =>
      command('POST', '/actions', {
        actions: [
          {
            type: 'pointer',
            id: 'finger',
            parameters: { pointerType: 'touch' },
            actions: [
              { type: 'pointerMove', x, y, duration: 0 },
              { type: 'pointerDown', button: 0 },
              { type: 'pointerUp', button: 0 },
            ],
          },
        ],
      }),
    resize: (width, height) => command('POST', '/window/rect', { width, height }),
    // Of one wheel, the driver takes each distance for the sum so far.
    wheel: (deltaY) =>
      act('wheel', `wheel ${(wheels += 1)}`, { type: 'scroll', ...mouse, deltaX: 0, deltaY, duration: 0 }),
    type,
    key: (name) => type(KEYS[name]),
    control(letters) {
      const [down, up] = strokes('\uE009');
      return act('key', 'keyboard', down!, ...strokes(letters), up!);
    },
    back: () => command('POST', '/back', {}),
    close: end,
  };
}

// Without a screen, neither has a mouse unless it is told so. Both get a microphone that hears a tone.
const FIREFOX_PREFS = {
  'ui.primaryPointerCapabilities': 6,
  'media.navigator.streams.fake': true,
  'media.navigator.permission.disabled': true,
  // On a computer without loudspeakers, no sound would ever begin.
  'media.cubeb.force_mock_context': true,
  // On a busy machine, a tap may take longer than the third of a second after which it is none.
  'apz.max_tap_time': 30_000,
};
const CHROMIUM_ARGS = [
  '--no-sandbox',
  '--blink-settings=primaryHoverType=2,primaryPointerType=4',
  '--use-fake-device-for-media-stream',
  '--use-fake-ui-for-media-stream',
  `--use-file-for-fake-audio-capture=${VOICE_FILE}`,
];

export interface AnyBrowser {
  newPage(): Promise<AnyPage>;
  close(): Promise<void>;
}

export async function launch(name: BrowserName): Promise<AnyBrowser> {
  const executablePath = BROWSERS[name]!;
  if (name === 'WebKit') {
    const newPage = async () => withAim(byWebDriver(await startWebKit(executablePath)));
    return { newPage, close: async () => {} };
  }
  if (name === 'Chromium') writeVoice(400);
  const browser = await puppeteer.launch({
    executablePath,
    defaultViewport: { width: 1280, height: 800 },
    ...(name === 'Firefox' ? { browser: 'firefox', extraPrefsFirefox: FIREFOX_PREFS } : { args: CHROMIUM_ARGS }),
  });
  return {
    async newPage() {
      const profile = await browser.createBrowserContext();
      // A tab behind another would draw nothing.
      return withAim(byPuppeteer(await profile.newPage({ type: 'window' })));
    },
    async close() {
      await browser.close();
      if (name === 'Chromium') rmSync(VOICE_FILE);
    },
  };
}
