/** The market: a page above the settings with all plug-ins of the store. */
import { IS_MOBILE_DEVICE } from '../../../platform/edition.ts';
import { closeOverlay, isOverlayOpen, openOverlay, whenOverlay } from '../../../state/view.ts';
import { controls } from '../../../ui/controls.ts';
import { byId } from '../../../ui/elements.ts';
import { closablePanel } from '../../../ui/overlay.ts';
import { draw, html, icon, nothing, throttled } from '../../../ui/template.ts';
import { pointAt } from '../../panel/ripple.ts';
import type { MarketEntry } from '../catalog/entry.ts';
import {
  customIndexUrl,
  DEFAULT_INDEX_URL,
  fetchMarketIndex,
  marketIndex,
  marketIndexUrl,
  saveIndexUrl,
} from '../catalog/index.ts';
import {
  matchesPlatform,
  matchesQuery,
  platformOf,
  splitMarketPlugins,
  type PlatformFilter,
} from '../catalog/rules.ts';
import { tasksChanged } from '../install/tasks.ts';
import { installedChanged, installedMap, loadModsEntries, refreshModsList, splitPrereqMods } from '../installed.ts';
import { installNews, type News } from '../news.ts';
import { cardGrid, resetGrid, watchGrid } from './grid.ts';
import { drawHint, forgetNews, startHint } from './hint.ts';
/**
 * A fresh lookup with each call. Which pill is pressed follows from marketPlatform when the list
 * is drawn.
 */
const pills = () => byId('marketPlatformPills').querySelectorAll('button');

let marketPlatform: PlatformFilter = 'all';
let marketPrereqOpen = false;
/** A Chinese word is typed by its sound, and isn't there yet. */
let isComposing = false;
/** How many times the index is being read. */
let reading = 0;
/** Why there is none. */
let failure = '';

export const openMarket = () => openOverlay('market');

/**
 * Registers everything the market reacts to and is to be called once; calling it again would
 * double each listener that is written in place here.
 */
export function startMarketScreen() {
  const panel = closablePanel(byId('marketOverlay'), byId('marketClose'), closeOverlay);
  let installedBefore: ReadonlyMap<string, unknown>;
  whenOverlay(
    'market',
    () => {
      // Kept until closing, where a plug-in that this map lacks counts as new.
      installedBefore = installedMap();
      marketPlatform = 'all';
      byId<HTMLInputElement>('marketUrl').value = customIndexUrl();
      panel.open();
      // Runs up to its first await straight away, and look() removes is-arriving in that part.
      // Adding the class before this call would have no effect.
      void refreshMarketList();
      // The first cards are animated. Those that a search brings back are there at once.
      byId('marketList').classList.add('is-arriving');
    },
    () => {
      panel.close();
      if (isOverlayOpen('settings')) leadToNewMods(installedBefore);
    },
  );
  controls.market.provide(openMarket);
  byId<HTMLInputElement>('marketUrl').placeholder = DEFAULT_INDEX_URL;
  byId('marketRefreshBtn').addEventListener('click', () => void refreshMarketList());
  // Both events are needed: the last input of a composition may still be marked as composing, and
  // then only compositionend brings the final text to the list.
  for (const change of ['input', 'compositionend'])
    byId('marketSearch').addEventListener(change, (event) => {
      // A compositionend event has no isComposing property, so the comparison gives false and the
      // composition counts as over. It is set before look(), because drawing depends on it.
      isComposing = (event as InputEvent).isComposing === true;
      look();
    });
  byId('marketSource').addEventListener('submit', (event) => {
    event.preventDefault();
    // Has to come before the reading, which is given no address of its own.
    saveIndexUrl(byId<HTMLInputElement>('marketUrl').value);
    void refreshMarketList();
  });
  for (const pill of pills())
    pill.addEventListener('click', () => {
      marketPlatform = pill.dataset.platform as PlatformFilter;
      look();
    });
  watchGrid(byId('marketList'), renderMarketList);
  // Stores the news for drawHint. The drawing itself comes from renderSoon, which listens to the
  // same port.
  startHint();
  // Throttled because tasksChanged is called with every piece of a download, and each drawing goes
  // through the whole index.
  const renderSoon = throttled(renderMarketList);
  for (const change of [installNews, tasksChanged, installedChanged]) change.add(renderSoon);
}

/** Their switches are what the user needs next. */
function leadToNewMods(installedBefore: ReadonlyMap<string, unknown>) {
  const { normalMods } = splitPrereqMods(loadModsEntries());
  // When there are several new plug-ins, the focus ends on the last of them. Prerequisites aren't
  // looked at, since only normalMods is walked.
  for (const { id } of normalMods) if (!installedBefore.has(id)) pointAt(id)?.focus({ preventScroll: true });
}

export async function refreshMarketList() {
  // Readings may overlap, such as after two clicks on refresh. The list is shown again only when
  // the last of them has brought the count back to 0.
  reading += 1;
  look();
  // Success gives the empty string and a rejection its message, so the lines after the await run
  // either way and the count can't get stuck.
  failure = await Promise.all([fetchMarketIndex(), refreshModsList()]).then(
    () => '',
    (error: Error) => error.message,
  );
  reading -= 1;
  renderMarketList();
}

/** The user looks for something else. */
function look() {
  forgetNews();
  // Must come before the drawing below, which asks the grid which blocks to fill. Blocks near the
  // screen stay filled, others wait until they come near.
  resetGrid();
  byId('marketList').classList.remove('is-arriving');
  renderMarketList();
  // The results begin there.
  byId('marketHint').scrollIntoView({ block: 'nearest' });
}

function renderMarketList() {
  if (!isOverlayOpen('market')) return;
  for (const pill of pills()) pill.ariaPressed = String(pill.dataset.platform === marketPlatform);
  const list = byId('marketList');
  // Checked ahead of failure, whose text is still that of the reading before.
  if (reading > 0) {
    drawHint();
    return draw(list, html`<p class="empty">正在读取商店索引…</p>`);
  }
  if (failure) {
    draw(list, nothing);
    const text = `商店索引读取失败：${failure}。检查网络，或把下面的「商店源」改成可用的索引地址。`;
    return drawHint({ text, tone: 'danger' });
  }

  const { entries, customFailure } = marketIndex();
  const query = byId<HTMLInputElement>('marketSearch').value.trim().toLowerCase();
  const passes = (entry: MarketEntry) =>
    matchesPlatform(entry, marketPlatform, IS_MOBILE_DEVICE) && matchesQuery(entry, query);
  // Split first and filtered after, so a search can't move an entry from one half to the other.
  const { normal, prereq } = splitMarketPlugins(entries);
  const shown = { normal: normal.filter(passes), prereq: prereq.filter(passes) };
  // If this is 0 during a composition, drawing ends here and the earlier cards and hint stay in
  // place. Someone typing zhuti for 主题 sees them until a match turns up or the composition ends.
  const count = shown.normal.length + shown.prereq.length;
  // Its sound matches nothing. The user isn't told so with every letter.
  if (count === 0 && isComposing) return;
  draw(list, count > 0 ? cards(shown) : nothingFound(query));

  // After a failure of the user's own source the entries are those of the built-in store, so its
  // address is named.
  const source = customFailure ? DEFAULT_INDEX_URL : marketIndexUrl();
  const found = query
    ? `，筛选出 ${count} 个`
    : shown.prereq.length > 0
      ? `（其中 ${shown.prereq.length} 个是前置扩展）`
      : '';
  const summary =
    count > 0
      ? `共 ${entries.length} 个扩展包${found}。${desktopNote(entries)}装完回到「插件」栏打开开关才会生效。（源：${source}）`
      : `共 ${entries.length} 个扩展包，当前筛选出 0 个。换个分类或换个词试试。${desktopNote(entries)}`;
  // The tone warn keeps this line in view when news replaces the dim summary.
  const unread: News = { text: `你填的商店源读不了：${customFailure}，现在用的是内置商店。`, tone: 'warn' };
  drawHint(...(customFailure ? [unread] : []), { text: summary, tone: 'dim' });
}

function desktopNote(entries: readonly MarketEntry[]): string {
  if (!IS_MOBILE_DEVICE || marketPlatform !== 'all') return '';
  // Goes by all entries, not by those that match the search, so the number doesn't change while
  // the user types.
  const hidden = entries.filter((entry) => platformOf(entry) === 'desktop').length;
  return hidden > 0 ? ` 另有 ${hidden} 个电脑插件在手机上不显示，点「电脑」分类查看。` : '';
}

const nothingFound = (query: string) => html`<div class="empty">
  <span class="empty-mark" aria-hidden="true">${icon('puzzle', 'icon icon-24')}</span>
  <p>${query ? `没有匹配「${query}」的扩展包。` : '这个分类下暂无扩展包。'}</p>
</div>`;

function cards({ normal, prereq }: ReturnType<typeof splitMarketPlugins>) {
  // One map for both grids, so that all cards in a drawing agree on what is installed.
  const installed = installedMap();
  return html`<div>${cardGrid('normal', normal, installed)}</div>
    ${
      prereq.length === 0
        ? nothing
        : html`<section class="fold mod-prereq ${marketPrereqOpen ? '' : 'is-collapsed'}">
            <button
              type="button"
              id="marketPrereqToggle"
              class="fold-head"
              title="前置扩展默认收起；点一下展开"
              aria-expanded=${marketPrereqOpen}
              aria-controls="marketPrereqBody"
              @click=${togglePrereqs}
            >
              ${icon('chev-d')}<span>前置扩展</span
              ><span class="fold-stat">${prereq.length} 个 · 被界面类扩展包按依赖自动带入，不用单独安装</span>
            </button>
            <div id="marketPrereqBody" class="mod-prereq-body">${cardGrid('prereq', prereq, installed)}</div>
          </section>`
    }`;
}

function togglePrereqs() {
  // Only the fold changes, so look() isn't called: it would discard the news and scroll to the
  // hint.
  marketPrereqOpen = !marketPrereqOpen;
  renderMarketList();
}
