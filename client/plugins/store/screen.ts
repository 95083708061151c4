/** The market: a page above the settings with all plug-ins of the store. */
import { renderInline } from '../../base/markdown/inline.ts';
import { fmtSize } from '../../base/text.ts';
import { IS_MOBILE_DEVICE } from '../../platform/edition.ts';
import { closeOverlay, isOverlayOpen, openOverlay, whenOverlay } from '../../state/view.ts';
import { onSearch, searchedWords } from '../../ui/composition.ts';
import { controls } from '../../ui/controls.ts';
import { byId } from '../../ui/elements.ts';
import { supportsVisibilityEvents, whenNearScreen } from '../../ui/near-screen.ts';
import { withMark } from '../../ui/outcome.ts';
import { closablePanel } from '../../ui/overlay.ts';
import { draw, html, icon, nothing, repeat, throttled, unsafeHTML } from '../../ui/template.ts';
import { pointAt } from '../panel/feedback.ts';
import type { MarketEntry } from './catalog/entry.ts';
import {
  customIndexUrl,
  DEFAULT_INDEX_URL,
  fetchMarketIndex,
  marketIndex,
  marketIndexUrl,
  saveIndexUrl,
} from './catalog/index.ts';
import {
  matchesPlatform,
  matchesQuery,
  platformOf,
  splitMarketPlugins,
  statusOf,
  type PlatformFilter,
} from './catalog/rules.ts';
import { install } from './install.ts';
import {
  installedChanged,
  installedMap,
  loadModsEntries,
  refreshModsList,
  splitPrereqMods,
  type InstalledMods,
} from './installed.ts';
import {
  dlPhaseText,
  dlTasks,
  installNews,
  isFinished,
  loadedText,
  runningTaskOf,
  tasksChanged,
  type DownloadTask,
  type News,
} from './tasks.ts';

const search = () => byId<HTMLInputElement>('marketSearch');
/**
 * The pills hold no state that is read back: marketPlatform decides, and renderMarketList copies
 * it to their aria-pressed.
 */
const pills = () => byId('marketPlatformPills').querySelectorAll('button');

/**
 * Goes back to 'all' whenever the market opens, while marketPrereqOpen keeps its value from one
 * opening to the next.
 */
let marketPlatform: PlatformFilter = 'all';
let marketPrereqOpen = false;
/** How many readings of the index are under way. */
let reading = 0;
/** Why there is no index; empty when there is one. */
let failure = '';
/** What came of the last install, until the user looks for something else. The download panel has the news of all. */
let latestNews: News | null = null;

export const openMarket = () => openOverlay('market');

/**
 * To be called once, when the market's elements exist. A second call would add the listeners
 * again, and one click on the refresh button would then begin two readings.
 */
export function startMarketScreen() {
  const panel = closablePanel(byId('marketOverlay'), byId('marketClose'), closeOverlay);
  let installedBefore: ReadonlyMap<string, unknown>;
  whenOverlay(
    'market',
    () => {
      // Noted at opening, so that closing can tell which plug-ins came in the meantime.
      installedBefore = installedMap();
      marketPlatform = 'all';
      byId<HTMLInputElement>('marketUrl').value = customIndexUrl();
      panel.open();
      // Everything before the first await in there runs at once, and filterAnew takes the class
      // is-arriving away. So the class has to be added after this call, or it would be lost before
      // the first cards are drawn.
      void refreshMarketList();
      // Only the first cards are animated. Cards that a search brings back are there at once.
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
  onSearch(search(), filterAnew);
  byId('marketSource').addEventListener('submit', (event) => {
    // Without this, the browser would submit the form and leave the page.
    event.preventDefault();
    // Stored before the reading begins, since refreshMarketList hands no address on to
    // fetchMarketIndex.
    saveIndexUrl(byId<HTMLInputElement>('marketUrl').value);
    void refreshMarketList();
  });
  for (const pill of pills())
    pill.addEventListener('click', () => {
      // The cast checks nothing: each pill's data-platform has to be one of the values of
      // PlatformFilter.
      marketPlatform = pill.dataset.platform as PlatformFilter;
      filterAnew();
    });
  watchGrid(byId('marketList'), renderMarketList);
  // This listener only stores the news. Drawing is left to renderSoon, which gets the text to
  // drawHint by way of latestNews.
  installNews.add((news) => void (latestNews = news));
  // A download calls tasksChanged with every piece, so drawing is throttled. The three ports share
  // one throttled function rather than having one each.
  const renderSoon = throttled(renderMarketList);
  for (const change of [installNews, tasksChanged, installedChanged]) change.add(renderSoon);
}

/** Scrolls the panel to the switches of new plug-ins, which the user needs next. */
function leadToNewMods(installedBefore: ReadonlyMap<string, unknown>) {
  const { normalMods } = splitPrereqMods(loadModsEntries());
  // With several new plug-ins, each is pointed at in turn and the last one keeps the focus. An id
  // for which pointAt finds nothing is skipped. preventScroll keeps focus() from adding a jump of
  // its own.
  for (const { id } of normalMods) if (!installedBefore.has(id)) pointAt(id)?.focus({ preventScroll: true });
}

export async function refreshMarketList() {
  // A count rather than a flag, because readings can overlap. With two under way it is 2, the
  // first to end makes it 1, and the list keeps its loading note until the second makes it 0.
  reading += 1;
  filterAnew();
  // A rejection is turned into its message here, so the await doesn't throw and the count goes
  // down after a failure too. Otherwise the loading note would stay for good.
  failure = await Promise.all([fetchMarketIndex(), refreshModsList()]).then(
    () => '',
    (error: Error) => error.message,
  );
  reading -= 1;
  renderMarketList();
}

/** Begins another view of the list: the user looks for something else. */
function filterAnew() {
  latestNews = null;
  // A copy, because nearBlocks loses a block that is scrolled away and drawnBlocks must not. If
  // blocks 0 to 3 were drawn and only 2 and 3 are near, block 1 is emptied until it comes near
  // again; block 0 is drawn in any case.
  drawnBlocks = new Set(nearBlocks);
  byId('marketList').classList.remove('is-arriving');
  renderMarketList();
  // The results begin at this line.
  byId('marketHint').scrollIntoView({ block: 'nearest' });
}

function renderMarketList() {
  // The ports and the grid may call this while the market is closed; nothing is drawn then, and
  // opening it draws everything through refreshMarketList.
  if (!isOverlayOpen('market')) return;
  for (const pill of pills()) pill.ariaPressed = String(pill.dataset.platform === marketPlatform);
  const list = byId('marketList');
  // Comes before the check of failure, which still holds the result of the previous reading. The
  // hint gets no summary, but warnings and news are still shown.
  if (reading > 0) {
    drawHint();
    return draw(list, html`<p class="empty">正在读取商店索引…</p>`);
  }
  if (failure) {
    draw(list, nothing);
    const text = `商店索引读取失败：${failure}。检查网络，或把下面的「商店源」改成可用的索引地址。`;
    return drawHint({ text, tone: 'danger' });
  }

  // customFailure is not the same as failure: the user's own source couldn't be read, but there
  // are entries to show, from the built-in store.
  const { entries, customFailure } = marketIndex();
  // A search of nothing but spaces becomes the empty string and counts as no search in the texts
  // below.
  const query = searchedWords(search()).trim().toLowerCase();
  const passes = (entry: MarketEntry) =>
    matchesPlatform(entry, marketPlatform, IS_MOBILE_DEVICE) && matchesQuery(entry, query);
  // The whole index is split before filtering, so neither the pills nor the search decide in which
  // half an entry lands.
  const { normal, prereq } = splitMarketPlugins(entries);
  const shown = { normal: normal.filter(passes), prereq: prereq.filter(passes) };
  const count = shown.normal.length + shown.prereq.length;
  draw(list, count > 0 ? sections(shown) : nothingFound(query));

  const source = customFailure ? DEFAULT_INDEX_URL : marketIndexUrl();
  // Say 30 entries pass and 4 of them are prerequisites. With a query the summary tells of the 30,
  // without one it tells of the 4, and with no prerequisites among them it adds nothing.
  const found = query
    ? `，筛选出 ${count} 个`
    : shown.prereq.length > 0
      ? `（其中 ${shown.prereq.length} 个是前置扩展）`
      : '';
  const summary =
    count > 0
      ? `共 ${entries.length} 个扩展包${found}。${desktopNote(entries)}装完回到「插件」栏打开开关才会生效。（源：${source}）`
      : `共 ${entries.length} 个扩展包，当前筛选出 0 个。换个分类或换个词试试。${desktopNote(entries)}`;
  const unread: News = { text: `你填的商店源读不了：${customFailure}，现在用的是内置商店。`, tone: 'warn' };
  // The warning about the source isn't dim, so it stays when news of an install pushes the summary
  // out.
  drawHint(...(customFailure ? [unread] : []), { text: summary, tone: 'dim' });
}

/**
 * Counts the desktop plug-ins of the whole index, whatever the search says. The note is for phones
 * under 'all' only; elsewhere it is empty, and the summary can take it in unchecked.
 */
function desktopNote(entries: readonly MarketEntry[]): string {
  if (!IS_MOBILE_DEVICE || marketPlatform !== 'all') return '';
  const hidden = entries.filter((entry) => platformOf(entry) === 'desktop').length;
  return hidden > 0 ? ` 另有 ${hidden} 个电脑插件在手机上不显示，点「电脑」分类查看。` : '';
}

const nothingFound = (query: string) => html`<div class="empty">
  <span class="empty-mark" aria-hidden="true">${icon('puzzle', 'icon icon-24')}</span>
  <p>${query ? `没有匹配「${query}」的扩展包。` : '这个分类下暂无扩展包。'}</p>
</div>`;

function sections({ normal, prereq }: ReturnType<typeof splitMarketPlugins>) {
  // Read once for each drawing, so that all cards of both grids are judged by the same map.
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
  // Draws without filterAnew, so the news, the drawn blocks and the scroll position are left as
  // they are. The folded cards are part of the template too; only the class and aria-expanded
  // change.
  marketPrereqOpen = !marketPrereqOpen;
  renderMarketList();
}

/**
 * The number of cards in a block, whole rows of up to four. A store may have thousands, so only the blocks near the
 * screen are drawn.
 */
const BLOCK_SIZE = 24;

/**
 * Names such as normal2, taken from data-block, of the blocks that are near the screen at this
 * moment.
 */
const nearBlocks = new Set<string>();
/**
 * The blocks that have been near the screen since the list was last filtered. They stay drawn, so that they keep their
 * height while the user scrolls.
 */
let drawnBlocks = new Set<string>();

/** Calls `changed` when more cards are to be drawn. */
function watchGrid(list: HTMLElement, changed: () => void) {
  const nameOf = (block: Element) => (block as HTMLElement).dataset.block!;
  whenNearScreen(
    list,
    (block) => {
      // Both sets are filled before changed() runs, since it draws at once and cardGrid looks the
      // name up in drawnBlocks.
      nearBlocks.add(nameOf(block));
      drawnBlocks.add(nameOf(block));
      changed();
    },
    (block) => nearBlocks.delete(nameOf(block)),
  );
}

function cardGrid(section: string, entries: readonly MarketEntry[], installed: InstalledMods) {
  // 50 entries make three blocks, with the entries 0 to 23, 24 to 47 and 48 to 49. No entries make
  // no block.
  return Array.from({ length: Math.ceil(entries.length / BLOCK_SIZE) }, (_, at) => {
    // Made of section and position, not of the content: after a search, normal1 is still the
    // second block but may hold other cards.
    const name = `${section}${at}`;
    // The first block doesn't wait to come near, so there are cards at once. Where the browser
    // can't report visibility, nothing would ever fill the others, so all are drawn.
    const isDrawn = at === 0 || drawnBlocks.has(name) || !supportsVisibilityEvents;
    // A function, so that no card is built for a block that stays empty. The key is the id, which
    // lets an element follow its entry when a search shifts the positions.
    const cards = () =>
      repeat(
        entries.slice(at * BLOCK_SIZE, (at + 1) * BLOCK_SIZE),
        ({ id }) => id,
        (entry) => marketCard(entry, installed),
      );
    return html`<div class="mod-grid market-block" data-block=${name}>${isDrawn ? cards() : nothing}</div>`;
  });
}

const PLATFORM_NAMES = { mobile: '手机', desktop: '电脑', universal: '' };
const ACTIONS = { absent: '安装', update: '更新', installed: '已安装' };

/** How far an install is, in few words for a button. */
const progress = (task: DownloadTask) =>
  task.phase === 'download' && task.tot === 0 ? `下载 ${loadedText(task)}` : dlPhaseText(task);

function marketCard(entry: MarketEntry, installed: InstalledMods) {
  const { id, name, version, description, kind, depends, sizeBytes } = entry;
  const status = statusOf(entry, installed);
  // Finished tasks aren't found here. So the button shows progress while a task runs, and goes
  // back to the wording of the status after it has ended, be it well or badly.
  const task = runningTaskOf(id);
  const action = task ? progress(task) : ACTIONS[status];
  // Used twice below: aria-disabled only announces the state, and the check in the click handler
  // is what prevents a second install.
  const isUsable = status !== 'installed' && !task;
  // An absent plug-in gets no complaint, since its install brings along what it needs. For one
  // that is there, each id in depends that the installed map lacks is listed.
  const missing = status === 'absent' ? [] : depends.filter((needed) => !installed.has(needed));
  const size = fmtSize(sizeBytes);
  const chip = (tone: string, text: string) => (text ? html`<span class="chip ${tone}">${text}</span>` : nothing);
  // Busy buttons aren't disabled, since they would lose the focus.
  return html`<article class="card mod-card" aria-label=${name}>
    <div class="card-head">
      <span class="mod-avatar" aria-hidden="true">${[...name][0]}</span>
      <div class="mod-title">
        <strong class="card-title">${name}</strong>
        ${version ? html`<span class="mod-version">v${version}</span>` : nothing}
        ${chip('is-accent', PLATFORM_NAMES[platformOf(entry)])} ${chip('', kind === 'resource' ? '公共资源' : '界面')}
        ${status === 'installed' ? chip('is-ok', '已安装') : nothing}
        ${status === 'update' ? chip('is-warn', '可更新') : nothing}
      </div>
      <button
        type="button"
        class="btn btn-soft btn-sm"
        aria-label="${action}：${name}"
        aria-disabled=${!isUsable}
        @click=${() => isUsable && install(entry)}
      >
        ${action}
      </button>
    </div>
    ${description ? html`<p class="card-text mod-text">${unsafeHTML(renderInline(description))}</p>` : nothing}
    ${depends.length > 0 ? html`<p class="card-text mod-text">依赖：${depends.join('、')}</p>` : nothing}
    ${
      missing.length > 0
        ? html`<p class="card-text mod-text text-danger">
            缺依赖：${missing.map((needed) => `${needed}（未安装）`).join('、')} —— 先把它装上并打开开关
          </p>`
        : nothing
    }
    ${size ? html`<p class="card-text">包大小 ${size}</p>` : nothing}
  </article>`;
}

/** The line above the list: what is dim in `summary` gives way to news of installs. */
function drawHint(...summary: News[]) {
  // A warning is shown only while its task is unfinished; it leaves this line when the task ends.
  const warnings = [...dlTasks.values()]
    .filter((task) => task.warning && !isFinished(task))
    .map(({ warning }): News => ({ text: warning, tone: 'warn' }));
  // Warnings come first and the latest news last. With news present, a dim summary is dropped,
  // while one in the tone warn or danger stays between them.
  const lines = [
    ...warnings,
    ...summary.filter(({ tone }) => tone !== 'dim' || !latestNews),
    ...(latestNews ? [latestNews] : []),
  ];
  draw(
    document.getElementById('marketHint')!,
    lines.map(({ text, tone }) => html`<p class="text-${tone}">${withMark(text)}</p>`),
  );
}
