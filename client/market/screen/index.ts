/** The market: a page above the settings with all plug-ins of the store. */
import { IS_MOBILE_DEVICE } from '../../platform/runtime.ts';
import { closeOverlay, openOverlay, whenOverlay } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { closablePanel } from '../../ui/overlay.ts';
import { draw, html, nothing, repeat } from '../../ui/template.ts';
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
import { dlTasks, isFinished, tasksChanged } from '../install/tasks.ts';
import { installedChanged, installedMap, refreshModsList } from '../installed.ts';
import { installNews, type News } from '../news.ts';
import { marketCard } from './card.ts';

const byId = <T extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as T;

let marketPlatform: PlatformFilter = 'all';
/**
 * Unlike the platform, this isn't reset when the market opens, so the fold stays as the user left
 * it until the page is reloaded.
 */
let marketPrereqOpen = false;
/**
 * Decides what `renderMarketList` draws. Only `refreshMarketList` changes it; a failure carries
 * the message for the user.
 */
let state: 'loading' | 'ready' | { failure: string } = 'loading';
/** What has come of the last install, until the user looks for something else. */
let news: News | null = null;

export const openMarket = () => openOverlay('market');

export function startMarketScreen() {
  const panel = closablePanel(byId('marketOverlay'), byId('marketClose'), closeOverlay);
  whenOverlay(
    'market',
    () => {
      // Opening starts with all platforms and without old news, but leaves the text in the search
      // field, which still filters.
      news = null;
      marketPlatform = 'all';
      // Only an address of the user's own is filled in; the default one shows as the placeholder.
      byId<HTMLInputElement>('marketUrl').value = customIndexUrl();
      panel.open();
      void refreshMarketList();
    },
    panel.close,
  );
  controls.market.provide(openMarket);
  byId<HTMLInputElement>('marketUrl').placeholder = DEFAULT_INDEX_URL;
  byId('marketRefreshBtn').addEventListener('click', () => void refreshMarketList());
  byId('marketSearch').addEventListener('input', look);
  byId('marketUrlSave').addEventListener('click', () => {
    // Saved first, because the refresh takes no address and has to find the new one in place.
    saveIndexUrl(byId<HTMLInputElement>('marketUrl').value);
    void refreshMarketList();
  });
  for (const pill of byId('marketPlatformPills').querySelectorAll('button'))
    pill.addEventListener('click', () => {
      marketPlatform = pill.dataset.platform as PlatformFilter;
      look();
    });
  // Drawn without `look`, which would forget the news at once. The same holds for the changes of
  // tasks and installed plug-ins below.
  installNews.add((latest) => {
    news = latest;
    renderMarketList();
  });
  for (const change of [tasksChanged, installedChanged]) change.add(renderMarketList);
}

/**
 * A failed request doesn't reject but ends up in `state`, so callers may ignore the promise. News
 * from before is forgotten at the start; what arrives during loading is still shown at the end.
 */
export async function refreshMarketList() {
  state = 'loading';
  look();
  try {
    // The cards compare both lists, so the failure of either one counts as a failure of the whole.
    await Promise.all([fetchMarketIndex(), refreshModsList()]);
    state = 'ready';
  } catch (error) {
    state = { failure: (error as Error).message };
  }
  renderMarketList();
}

function look() {
  news = null;
  renderMarketList();
}

const marketQuery = () => byId<HTMLInputElement>('marketSearch').value.trim().toLowerCase();

/**
 * Draws everything anew from the module's variables, the search field and the lists read last. The
 * pills come first, so that they are right even where loading or a failure ends the drawing early.
 * While loading, the hint keeps its former text.
 */
function renderMarketList() {
  for (const pill of byId('marketPlatformPills').querySelectorAll('button'))
    pill.ariaPressed = String(pill.dataset.platform === marketPlatform);
  const { entries } = marketIndex();
  const query = marketQuery();
  const passes = (entry: MarketEntry) =>
    matchesQuery(entry, query) && matchesPlatform(entry, marketPlatform, IS_MOBILE_DEVICE);
  const { normal, prereq } = splitMarketPlugins(entries);
  const shown = { normal: normal.filter(passes), prereq: prereq.filter(passes) };
  const count = shown.normal.length + shown.prereq.length;
  const list = byId('marketList');

  if (state === 'loading') return draw(list, html`<p class="empty">正在读取商店索引…</p>`);
  if (state !== 'ready') {
    draw(list, nothing);
    return hint({
      text: `商店索引读取失败：${state.failure}。检查网络，或把下面的「商店源」改成可用的索引地址。`,
      tone: 'danger',
    });
  }
  // Counted over the whole index and not over the search's matches: with 4 desktop plug-ins among
  // 30, a phone says 4 whatever the query is. Once a platform is picked, the note is left out.
  const hidden =
    IS_MOBILE_DEVICE && marketPlatform === 'all'
      ? entries.filter((entry) => platformOf(entry) === 'desktop').length
      : 0;
  const desktopNote = hidden > 0 ? ` 另有 ${hidden} 个电脑插件在手机上不显示，点「电脑」分类查看。` : '';
  if (count === 0) {
    draw(list, html`<p class="empty">${query ? `没有匹配「${query}」的扩展包。` : '这个分类下暂无扩展包。'}</p>`);
    return hint({
      text: `共 ${entries.length} 个扩展包，当前筛选出 0 个。换个分类或换个词试试。${desktopNote}`,
      tone: 'dim',
    });
  }
  // Read once for both groups, so that all cards of a drawing are judged by the same state.
  const installed = installedMap();
  const cards = (some: MarketEntry[]) =>
    html`<div class="mod-grid">
      ${repeat(
        some,
        ({ id }) => id,
        (entry) => marketCard(entry, installed),
      )}
    </div>`;
  draw(list, [
    cards(shown.normal),
    shown.prereq.length === 0
      ? nothing
      : html`<section class="fold ${marketPrereqOpen ? 'is-open' : ''}">
          <button
            type="button"
            id="marketPrereqToggle"
            class="fold-head"
            title="前置扩展默认收起；点一下展开"
            aria-expanded=${marketPrereqOpen}
            @click=${() => {
              marketPrereqOpen = !marketPrereqOpen;
              renderMarketList();
            }}
          >
            <span>前置扩展</span
            ><span class="fold-stat">${shown.prereq.length} 个 · 被界面类扩展包按依赖自动带入，不用单独安装</span>
          </button>
          <div id="marketPrereqBody" ?hidden=${!marketPrereqOpen}>${cards(shown.prereq)}</div>
        </section>`,
  ]);
  // A query takes precedence: with 12 entries shown, 3 of them prerequisites, it says 12 were
  // found; without a query, it says that 3 are prerequisites.
  const found = query
    ? `，筛选出 ${count} 个`
    : shown.prereq.length > 0
      ? `（其中 ${shown.prereq.length} 个是前置扩展）`
      : '';
  hint({
    text: `共 ${entries.length} 个扩展包${found}。${desktopNote}装完回到「插件」栏打开开关才会生效。（源：${marketIndexUrl()}）`,
    tone: 'dim',
  });
}

/**
 * News stands in place of the summary until `look` or a new opening clears it. Warnings of
 * unfinished tasks stand above either, and go when their task ends.
 */
function hint(summary: News) {
  const { text, tone } = news ?? summary;
  const warnings = [...dlTasks.values()].filter((task) => task.warning && !isFinished(task));
  draw(byId('marketHint'), [
    warnings.map(({ warning }) => html`<p class="text-warn">${warning}</p>`),
    html`<p class="text-${tone}">${text}</p>`,
  ]);
}
