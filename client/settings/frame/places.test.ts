import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { kindRow, KINDS } from '../models/kinds.ts';

const ROOT = join(import.meta.dirname, '../../..');
const SOURCES = ['{client,common,server,store}/**/*.{ts,html,json,js}', 'docs/*.md', 'README.md'];

/** What stands on the page in these elements, without what follows in brackets. */
const titlesIn = (root: ParentNode, selector: string) =>
  [...root.querySelectorAll(selector)].map(({ textContent }) => textContent.replace(/（.*|\d+$/s, '').trim());

/** The titles in each tab, by its name. */
const tabs = new Map(
  [...document.querySelectorAll<HTMLElement>('#settingsTabNav [data-settings-tab]')].map((button) => {
    const panel = document.getElementById(button.dataset.settingsTab!)!;
    const titles = titlesIn(panel, 'h3, strong, summary, [role="tab"], .field-label');
    const kinds = panel.id === 'tab-model' ? KINDS.map((kind) => kindRow(kind).name) : [];
    return [button.querySelector('strong')!.textContent, [...titles, ...kinds]];
  }),
);

/** Whether the way that a text describes exists, from the tab on. What the text fills in later counts as right. */
function exists(way: string, titles: Iterable<string> = tabs.keys()): boolean {
  if (way.startsWith('${')) return true;
  const next = [...titles].find(
    (title) => title && way.startsWith(title) && /^( → |[^\p{L}]|$)/u.test(way.slice(title.length)),
  );
  if (!next) return false;
  const rest = way.slice(next.length);
  return !rest.startsWith(' → ') || exists(rest.slice(3), tabs.get(next) ?? titles);
}

test('every place in the settings that a text names is there', () => {
  const files = SOURCES.flatMap((pattern) => globSync(pattern, { cwd: ROOT })).filter(
    (file) => !/\.test\.ts$/.test(file),
  );
  const ways = files.flatMap((file) =>
    // The phone has settings of its own.
    [...readFileSync(join(ROOT, file), 'utf8').matchAll(/(?<!系统|系统的「|更多|高级)设置 ?→ ?(?=(.*))/g)].map(
      ([, way]) => ({
        file,
        way: way!,
      }),
    ),
  );
  expect(ways.length).toBeGreaterThan(0);
  expect(ways.filter(({ way }) => !exists(way))).toEqual([]);
});
