/** The panel in the settings in which the user installs plug-ins, switches them and removes them. */
import { renderInline } from '../../base/markdown/inline.ts';
import { HAS_COMPUTER } from '../../platform/edition.ts';
import { keepUpToDate, settingsSections } from '../../settings/frame/sections.ts';
import { isOverlayOpen } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { byId } from '../../ui/elements.ts';
import { onFileChosen } from '../../ui/file-input.ts';
import { draw, repeat, unsafeHTML } from '../../ui/template.ts';
import { OstrelMods } from '../host/index.ts';
import { modsChanged } from '../host/registry.ts';
import { fetchMarketIndex, marketIndexChanged } from '../store/catalog/index.ts';
import type { UpdateItem } from '../store/catalog/rules.ts';
import {
  describeInstallFailures,
  installedChanged,
  isNothingInstalled,
  loadModsEntries,
  refreshModsList,
  splitPrereqMods,
  type PluginEntry,
} from '../store/installed.ts';
import { isUpdating, updatesChanged } from '../store/tasks.ts';
import { pendingUpdates } from '../store/updates.ts';
import { addGroup, arrangeCards, type PluginCard } from './arrangement/index.ts';
import { renderModCard, runModsUpdates } from './card.ts';
import { clearHint, showHint, showInstallFailures } from './feedback.ts';
import { browseFolder, uploadPackage } from './packages.ts';

/**
 * This is inline Markdown that ends up in the page as raw HTML, so keep it a constant and let no
 * text from a plug-in or the user into it. The wording without a computer must keep the bin
 * character directly before its full stop, because that pair is what gets replaced by `TRASH`. The
 * other wording has no such pair and passes through unchanged.
 */
const PLATFORM_HINT = `${
  HAS_COMPUTER
    ? '可选功能的开关。插件放在数据目录的 `mods/` 下，把 `xxx.zip` 丢进去即会自动安装（也可以点右上角「上传安装」）。'
    : '可选功能的开关。安卓版碰不到 mods/ 目录，装插件请点右上角**「上传安装」**选一个 zip；卸载点卡片上的 🗑。'
}**安装插件等于信任它的代码**（它在页面同源环境里运行），请只装自己信得过的。拖插件卡片到某个分栏的标题上可以归类；拖分栏标题本身可以调分栏顺序。`;

/** The picture on the button, with the full stop after it. Not every phone has the character. */
const TRASH =
  '<span class="whitespace-nowrap"><svg class="icon icon-16 inline align-middle" role="img" aria-label="删除"><use href="#i-trash"/></svg>。</span>';

/**
 * The card of each plug-in. They are kept, so that nothing is lost that the user does there while something changes.
 */
const cards = new Map<string, HTMLElement>();

/**
 * Set before the request goes out and not reset when it fails, so opening the settings again
 * doesn't ask a second time.
 */
let isChecked = false;

/**
 * Call it once, when the panel's elements are in the page: the listeners are new functions each
 * time, so after a second call one press would act twice.
 */
export function startPluginPanel() {
  // The picture goes in after the Markdown has been rendered, so the renderer never meets its
  // markup.
  draw(byId('modsPlatformHint'), unsafeHTML(renderInline(PLATFORM_HINT).replace('🗑。', TRASH)));
  settingsSections.fill.add(clearHint);
  settingsSections.fill.add(drawPanel);
  keepUpToDate(byId('modsList'), refreshModsList);
  modsChanged.add(drawPanel);
  installedChanged.add(drawPanel);
  installedChanged.add(() => showInstallFailures(describeInstallFailures()));
  settingsSections.opened.add(checkForUpdates);
  for (const change of [marketIndexChanged, updatesChanged]) change.add(drawPanel);
  // The updates are looked up at the press, not here, where the list would be frozen as it was at
  // the start.
  byId('modsUpdateAllBtn').addEventListener('click', () => void runModsUpdates(pendingUpdates()));
  // The listing of `mods/` may be out of date by now.
  for (const each of [settingsSections.fill, installedChanged])
    each.add(() => byId('modsBrowseResult').classList.add('hidden'));

  byId('modsMarketBtn').addEventListener('click', () => controls.market.press());
  byId('modsAddGroupBtn').addEventListener('click', () => void addGroup());
  byId('modsBrowseBtn').addEventListener('click', (event) => void browseFolder(event.currentTarget as HTMLElement));
  const chooser = byId<HTMLInputElement>('modsFileInput');
  byId('modsInstallBtn').addEventListener('click', () => chooser.click());
  onFileChosen(chooser, (file) => void uploadPackage(file));
  byId('modsGlobalToggle').addEventListener('change', () => void switchAllOn());
  byId('modsPrereqToggle').addEventListener('click', togglePrereqs);
}

/**
 * Draws the whole panel from the present state, so any change may call it, in any order. While the
 * settings are closed it does nothing; what was missed then is caught up on by
 * `settingsSections.fill`.
 */
function drawPanel() {
  if (!isOverlayOpen('settings')) return;
  const entries = loadModsEntries();
  const updates = pendingUpdates();
  drawUpdates(updates);
  const drawCard = (entry: PluginEntry, options?: { noGrip: boolean }) =>
    fillCard(
      entry,
      renderModCard(
        entry,
        updates.find(({ plugin }) => plugin.id === entry.id),
        options,
      ),
    );
  // Drops the cards of plug-ins that are gone. Otherwise one that is installed again under the
  // same id would get its old element back, with whatever was left in it.
  for (const id of cards.keys()) if (!entries.some((entry) => entry.id === id)) cards.delete(id);
  const { prereqMods, normalMods } = splitPrereqMods(entries);
  arrangeCards(
    byId('modsList'),
    normalMods.map((entry) => drawCard(entry)),
  );
  // These cards have no grip because they don't go through `arrangeCards`, which places only the
  // normal ones.
  const prereqs = prereqMods.map((entry) => drawCard(entry, { noGrip: true }));
  draw(
    byId('modsPrereqBody'),
    repeat(
      prereqs,
      ({ id }) => id,
      ({ element }) => element,
    ),
  );
  byId('modsPrereqCount').textContent = `${prereqs.length} 个 · 被其他插件依赖；可单独开关，关闭前需先关掉用它的插件`;

  const isOn = OstrelMods.isGloballyEnabled();
  byId<HTMLInputElement>('modsGlobalToggle').checked = isOn;
  const hide = (id: string, isHidden: boolean) => byId(id).classList.toggle('hidden', isHidden);
  hide('modsAllOff', isOn);
  hide('modsPrereq', prereqs.length === 0);
  hide('modsEmpty', !isNothingInstalled());
}

function fillCard({ id, name }: PluginEntry, content: unknown): PluginCard {
  const element = cards.get(id) ?? document.createElement('article');
  cards.set(id, element);
  // Set only while the element is new. A redraw must not wipe classes added since, such as the
  // outline that `rippleCard` puts on a card for a while.
  element.className ||= 'card mod-card';
  element.dataset.modId = id;
  element.ariaLabel = name;
  draw(element, content);
  return { id, name, element };
}

/**
 * For one plug-in that goes from 1.2 to 1.3 the text reads 「发现 1 个可更新：名 v1.2 → v1.3」, with 名 for
 * its name. With none left the bar is hidden, so its text no longer matters.
 */
function drawUpdates(updates: readonly UpdateItem[]) {
  const changes = updates.map(({ plugin, current }) => `${plugin.name} v${current} → v${plugin.version}`).join('、');
  const text = `发现 ${updates.length} 个可更新：${changes}`;
  Object.assign(byId('modsUpdateText'), { textContent: text, title: text });
  const isRunning = isUpdating();
  const button = byId('modsUpdateAllBtn');
  // Unlike `disabled`, this lets the button keep the focus while updates run, and the check below
  // relies on that.
  button.ariaDisabled = String(isRunning);
  button.textContent = isRunning ? '更新中…' : '全部更新';
  const isDone = updates.length === 0;
  // The focus has to move before the bar is hidden: a hidden element can't hold it, and the
  // keyboard user would be thrown out of the panel.
  if (isDone && button === document.activeElement) focusNearby();
  byId('modsUpdateBar').classList.toggle('hidden', isDone);
}

/** Keeps the focus in the panel when the control that the user has pressed is removed. */
const focusNearby = () => byId('modsAddGroupBtn').focus({ preventScroll: true });

/** Asks the store for updates once in the life of the page. If that fails, the market tells the user why. */
function checkForUpdates() {
  if (isChecked) return;
  isChecked = true;
  // The result isn't used here: the redraw hangs on `marketIndexChanged`. The empty handler keeps
  // a failure from becoming an unhandled rejection.
  fetchMarketIndex().catch(() => {});
}

/**
 * Only ever switches on, whatever the checkbox says; `drawPanel` then sets the box from the host's
 * state. Drawing comes before the reload, so the notice disappears at once and not when the last
 * plug-in has loaded.
 */
async function switchAllOn() {
  OstrelMods.setGloballyEnabled(true);
  drawPanel();
  focusNearby();
  showHint('插件系统已启用，正在加载插件…');
  await OstrelMods.reload();
  showHint('插件系统已启用');
}

function togglePrereqs() {
  // `toggle` returns whether the class is there now, so the ARIA state is its opposite: collapsed
  // gives "false".
  const isCollapsed = byId('modsPrereq').classList.toggle('is-collapsed');
  byId('modsPrereqToggle').ariaExpanded = String(!isCollapsed);
}
