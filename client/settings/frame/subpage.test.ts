/*
 * Moves sections of the advanced tab to a page of their own and back, and compares what `look`
 * reports at each step. The snapshot taken at the start is the measure for both a failed opening
 * and the return, so it covers the order of the sections as well as what is visible.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openSectionSubpage, startSettingsSubpage } from './subpage.ts';

const STYLES = join(import.meta.dirname, '../../styles/components/settings.css');

const byId = (id: string) => document.getElementById(id)!;

/** What the user sees: the tab or the page over it, and where the sections are. */
const look = () => ({
  tab: getComputedStyle(byId('tab-advanced')).display !== 'none',
  page: !byId('settingsSubpage').classList.contains('hidden'),
  places: [...document.querySelectorAll('#tab-advanced > section, #settingsSubpage > section')].map(
    (section) => `${section.parentElement!.id} ${section.id}`,
  ),
});

test('sections shown on a page of their own return to their places', () => {
  // `look` asks for the computed display of the tab, which follows from the classes only with the
  // real style sheet.
  document.head.append(Object.assign(document.createElement('style'), { textContent: readFileSync(STYLES, 'utf8') }));
  startSettingsSubpage();
  byId('tab-advanced').classList.add('active-panel');
  const before = look();
  expect(before).toMatchObject({ tab: true, page: false });

  expect(openSectionSubpage(['gone'], '')).toBe(false);
  expect(look()).toEqual(before);

  // An unknown id among known ones is skipped and doesn't stop the rest.
  openSectionSubpage(['authSettingsSection', 'gone', 'dataSettingsSection', 'updateSettingsSection'], '数据');
  expect(look()).toEqual({
    tab: false,
    page: true,
    places: ['auth', 'data', 'update'].map((name) => `settingsSubpage ${name}SettingsSection`),
  });
  expect(byId('settingsSubpageTitle').textContent).toBe('数据');

  // Neighbours are the delicate case: a section remembers the one after it as its next sibling, so
  // the later one must go back first.
  byId('settingsSubpageBack').click();
  expect(look()).toEqual(before);
});
