import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { BrowserContextOptions, Locator, Page } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { openSettingsTab } from './settings-panel.ts';
import { stage } from './stage.ts';

const card = (page: Page, id: string) => page.locator(`#modsList [data-mod-id="${id}"]`);
const grip = (page: Page, id: string) => card(page, id).locator('.mod-grip');
const head = (page: Page, id: string) => page.locator(`.mod-group-head[data-group-id="${id}"]`);

/** The list as text: "a look(b c) d". */
const shown = (page: Page) =>
  page.locator('#modsList > *').evaluateAll((items) =>
    items
      .map((item) => {
        const ids = [...item.querySelectorAll('.mod-card')].map((inner) => inner.getAttribute('data-mod-id'));
        const group = item.getAttribute('data-group-id');
        return group ? `${group}(${ids.join(' ')})` : (item.getAttribute('data-mod-id') ?? '_');
      })
      .join(' '),
  );

interface Hand {
  press(x: number, y: number): Promise<unknown>;
  move(x: number, y: number): Promise<unknown>;
  release(): Promise<unknown>;
}

const mouse = ({ mouse: hand }: Page): Hand => ({
  press: async (x, y) => (await hand.move(x, y), hand.down()),
  move: (x, y) => hand.move(x, y),
  release: () => hand.up(),
});

async function finger(page: Page): Promise<Hand> {
  const session = await page.context().newCDPSession(page);
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints });
  return {
    press: (x, y) => send('touchStart', { x, y }),
    move: (x, y) => send('touchMove', { x, y }),
    release: () => send('touchEnd'),
  };
}

async function middle(of: Locator) {
  const { x, y, width, height } = (await of.boundingBox())!;
  return { x: x + width / 2, y: y + height / 2 };
}

/** Follows the target in small steps, since it may make way. */
async function carry(hand: Hand, from: Locator, to: Locator) {
  let { x, y } = await middle(from);
  await hand.press(x, y);
  for (let left = Infinity; left > 1;) {
    const target = await middle(to);
    left = Math.hypot(target.x - x, target.y - y);
    const part = Math.min(1, 40 / left);
    x += (target.x - x) * part;
    y += (target.y - y) * part;
    await hand.move(x, y);
  }
}

describe.skipIf(!CHROMIUM)('the list of plug-ins', () => {
  const shared = stage();

  /** With a plug-in for each of these letters. */
  async function openList(ids: string, options: BrowserContextOptions) {
    const mods = join(shared.server.dataDir, 'mods');
    rmSync(mods, { recursive: true, force: true });
    for (const id of ids) {
      mkdirSync(join(mods, id), { recursive: true });
      writeFileSync(join(mods, id, 'manifest.json'), JSON.stringify({ id, name: id, entry: 'index.js' }));
    }
    const page = await shared.open(options);
    await openSettingsTab(page, 'tab-mods');
    await grip(page, 'a').waitFor();
    return page;
  }

  beforeEach(() =>
    shared.server.write({
      ostrel_mods_groups: JSON.stringify([
        { id: 'look', name: '外观' },
        { id: 'play', name: '玩法', collapsed: true },
      ]),
      ostrel_mods_group_of: JSON.stringify({ b: 'look', c: 'look' }),
      ostrel_mods_order: '[]',
      ostrel_mods_top_order: JSON.stringify(
        ['a', 'look', 'play'].map((id) => ({ t: id === 'a' ? 'mod' : 'group', id })),
      ),
    }),
  );

  test('is arranged with the mouse, and stays so', async () => {
    const options = { viewport: { width: 1280, height: 1000 } };
    const page = await openList('abcdef', options);
    const hand = mouse(page);
    const drop = async (expected: string) => {
      await hand.release();
      await expect.poll(() => shown(page)).toBe(expected);
      await page.locator('.mod-dragging-active').waitFor({ state: 'detached' });
    };
    expect(await shown(page)).toBe('a look(b c) play() d e f');

    await carry(hand, grip(page, 'd'), head(page, 'play'));
    expect(await head(page, 'play').getAttribute('class')).toContain('mod-group-hover');
    await drop('a look(b c) play(d) e f');
    expect(await head(page, 'play').innerText()).toMatch(/玩法\s+1/);
    // It lands where the placeholder is.
    await carry(hand, grip(page, 'b'), card(page, 'f'));
    const held = await shown(page);
    expect(held).toContain('_');
    const loose = held.replace('b ', '').replace('_', 'b');
    await drop(loose);
    // A group stays open when the drag ends on its own head.
    await carry(hand, head(page, 'look').locator('.mod-group-grip'), page.getByRole('heading', { name: '扩展' }));
    const last = `look(c) ${loose.replace('look(c) ', '')}`;
    await drop(last);
    expect(await card(page, 'c').isVisible()).toBe(true);

    await carry(hand, grip(page, 'a'), head(page, 'look'));
    await page.keyboard.press('Escape');
    await drop(last);
    expect(await page.isVisible('#settingsPanel')).toBe(true);

    const again = await openList('abcdef', options);
    expect(await shown(again)).toBe(last);
  });

  test('is arranged with a finger, also where it is longer than the page', async () => {
    const page = await openList('abcdefghijklmn', {
      viewport: { width: 390, height: 700 },
      isMobile: true,
      hasTouch: true,
    });
    const hand = await finger(page);
    // From above, past an open group, to a folded one with more cards below it.
    await carry(hand, grip(page, 'a'), head(page, 'play'));
    await hand.release();
    await expect.poll(() => shown(page)).toMatch(/^look\(b c\) play\(a\) d e /);
    const { x, y } = await middle(grip(page, 'd'));
    await hand.press(x, y);
    await hand.move(x, 690);
    await expect.poll(() => page.locator('#modsList > :last-child').getAttribute('class')).toBe('mod-placeholder');
    await hand.release();
    await expect.poll(() => shown(page)).toMatch(/play\(a\) e .* n d$/);
  });

  test('has the groups of all devices, also of those that were cut off', async () => {
    const pages = [await openList('abc', {}), await openList('abc', {})];
    await shared.server.kill();
    for (const [at, page] of pages.entries()) {
      await page.click('#modsAddGroupBtn');
      await page.getByRole('dialog').getByRole('textbox').fill(`分栏 ${at}`);
      await page.keyboard.press('Enter');
      await page.getByText(`分栏 ${at}`).waitFor();
    }
    await shared.server.start();
    for (const page of pages) for (const at of pages.keys()) await page.getByText(`分栏 ${at}`).waitFor();
  });
});
