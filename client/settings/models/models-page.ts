/** The models page: which of its views, lists and details is seen, and what leads from one to the other. */
import { changes } from '../../state/changes.ts';
import { view as screen } from '../../state/view.ts';
import { build, buildButton } from '../../ui/build.ts';
import { EXT_FLOAT_MQ, isNarrow } from '../../ui/layout.ts';
import { redraw } from '../../ui/redraw.ts';
import { dropStrayClicks } from '../../ui/stray-clicks.ts';
import { settingsBack } from '../frame/sections.ts';
import { countProviders } from './bindings.ts';
import { askToDelete, startProviderDetails } from './detail.ts';
import { leadToGap } from './gap-field.ts';
import { findProvider, kindRow, KINDS, modelProviderList, type ModelKind } from './kinds.ts';
import { renderModelOverview, startModelOverview } from './overview.ts';
import {
  backFromModelDetail,
  modelsPage,
  modelsPageMoved,
  openProviderDetail,
  setModelFilter,
  setModelSectionView,
  type ModelView,
} from './page.ts';
import { renderProviderList } from './provider-list.ts';
import { startModelUses } from './uses.ts';
import { openModelAddPage, startModelWizard } from './wizard/index.ts';

/**
 * The record's type demands a pane for each view, so a new view without one doesn't compile.
 */
const VIEW_PANES: Readonly<Record<ModelView, string>> = {
  overview: 'modelOverviewPane',
  providers: 'modelProvidersPane',
  prefs: 'modelPrefsPane',
  add: 'modelAddPane',
};

const byId = (id: string) => document.getElementById(id)!;
const listOf = (kind: ModelKind) => byId(`${kind}ProviderList`);

/**
 * Starts the parts of the page and ties them to one draw function, which runs after each move
 * within the page, each change of settings and each change of the width query. The starts of the
 * details and of the uses return functions that draw them, so they must come before the first
 * draw.
 */
export function startModelsPage() {
  const tab = byId('tab-model');
  const drawDetail = startProviderDetails();
  const drawUses = startModelUses();
  startModelOverview(byId('modelOverviewCards'));
  // The place that was drawn last. It begins empty, which no place equals, so the first draw
  // counts as a move.
  let shown = '';
  /** Whose detail was open last. */
  let lastId = '';

  function draw() {
    // The panel draws everything anew when it opens, and the page's start needn't wait for what nobody sees.
    if (screen.overlay !== 'settings') return;
    const { view, kind, openId } = modelsPage;
    // The open id may name a provider that has been deleted meanwhile. Then the list shows instead
    // of an empty detail.
    const isDetail = view === 'providers' && findProvider(kind, openId) !== null;
    tab.dataset.modelView = view;
    tab.classList.toggle('is-add', view === 'add');
    tab.classList.toggle('is-detail', isDetail);
    byId('modelPageBody').classList.toggle('is-detail', isDetail);
    for (const [name, pane] of Object.entries(VIEW_PANES)) byId(pane).classList.toggle('hidden', name !== view);
    byId('modelAddModelBtn').classList.toggle('hidden', view !== 'providers');
    byId('modelProviderCount').textContent = String(countProviders());
    for (const button of byId('modelSectionTabs').querySelectorAll<HTMLElement>('[data-model-view]')) {
      markTab(button, button.dataset.modelView === view);
    }
    redraw(byId('modelFilterNav'), ...KINDS.map(filterButton));
    // The lists of hidden kinds are drawn too, so a change of the filter finds them up to date.
    for (const each of KINDS) {
      listOf(each)
        .closest('[data-kind]')!
        .classList.toggle('hidden', each !== kind);
      renderProviderList(listOf(each), each);
    }
    if (view === 'overview') renderModelOverview(byId('modelOverviewCards'));
    drawUses();
    drawDetail();

    // With the detail of provider a open this is 'providers chat a', with the list alone
    // 'providers chat false'.
    const next = `${view} ${kind} ${isDetail && openId}`;
    // A mere change of settings ends here. Otherwise each one would scroll the page, play the
    // animation again and might move the focus.
    if (next === shown) return;
    shown = next;
    // On a wide page another detail is looked at beside the list, which stays where it is.
    if (view !== 'providers' || !openId || isNarrow()) byId('settingsContent').scrollTop = 0;
    replay(byId('modelPaneDetail'), 'model-detail-in');
    // Must come after the classes are set and the lists drawn, as it looks at what is visible by
    // then.
    keepFocus(isDetail);
    if (isDetail) lastId = openId;
  }

  /** Where what was pressed is gone, keys go on from what has come in its place. */
  function keepFocus(isDetail: boolean) {
    const focused = document.activeElement!;
    // When the focused element is removed, the browser falls back to the body. One that is merely
    // inside something hidden keeps the focus, but has no boxes.
    const isLost = focused === document.body || (tab.contains(focused) && focused.getClientRects().length === 0);
    if (!isLost) return;
    const { view, kind } = modelsPage;
    const list = listOf(kind);
    const row = list.querySelector(`[data-key="${CSS.escape(lastId)}"]`) ?? list.querySelector('button');
    // A kind without providers has no row to go to, so its button for adding one takes the focus.
    const inList = row ?? tab.querySelector(`[data-model-add="${kind}"]`);
    const stop = isDetail
      ? byId('modelProviderHead')
      : view === 'providers'
        ? inList
        : tab.querySelector('#modelSectionTabs > .is-active');
    // The scroll position has just been set by draw, and focusing would otherwise move it again.
    (stop as HTMLElement | null)?.focus({ preventScroll: true });
  }

  modelsPageMoved.add(draw);
  changes.settings.add(draw);
  startModelWizard();
  // The return value tells whether this step back was used up here. The classes are those that
  // draw has set, so an open detail counts only while the tab is the active one.
  settingsBack.add(() => {
    const isLeaving = tab.classList.contains('active-panel') && tab.classList.contains('is-detail');
    if (isLeaving) backFromModelDetail();
    return isLeaving;
  });
  matchMedia(EXT_FLOAT_MQ).addEventListener('change', draw);

  dropStrayClicks(tab);
  // One listener on the tab serves rows and filter buttons too, which are drawn anew again and
  // again and so need none of their own.
  tab.addEventListener('click', ({ target }) => {
    const pressed = target as Element;
    // The press may hit a child, such as the count in a filter button, so the data is taken from
    // the nearest button or row around it. Elsewhere the empty dataset makes the checks below
    // fail.
    const { dataset } = pressed.closest<HTMLElement>(
      '#modelSectionTabs > button, .model-filter-btn, .model-add-btn, .prov-row',
    ) ?? { dataset: {} as DOMStringMap };
    if (dataset.modelView) setModelSectionView(dataset.modelView as ModelView);
    if (dataset.modelFilter) setModelFilter(dataset.modelFilter as ModelKind);
    if (dataset.modelAdd) openModelAddPage(dataset.modelAdd as ModelKind);
    if (pressed.closest('#modelAddModelBtn')) openModelAddPage();
    const { kind } = modelsPage;
    const provider = findProvider(kind, dataset.providerId ?? '');
    if (!provider) return;
    // Deletion is asked for first, because a press on that button also finds the row around it and
    // would otherwise open the provider. A provider that lacks something leads to the missing
    // field, a ready one to its detail.
    if (pressed.closest('.prov-del')) void askToDelete(kind, provider.id);
    else if (kindRow(kind).gap(provider)) leadToGap({ kind, id: provider.id });
    else openProviderDetail(kind, provider.id);
  });
}

function markTab(button: HTMLElement, isChosen: boolean) {
  button.classList.toggle('is-active', isChosen);
  button.ariaSelected = String(isChosen);
}

/**
 * The kind given as modelFilter is what the click listener of the page reads back from the
 * dataset.
 */
function filterButton(kind: ModelKind): HTMLElement {
  const count = build('span', 'model-filter-count', String(modelProviderList(kind).length));
  const button = buildButton('model-filter-btn', { modelFilter: kind }, kindRow(kind).name, count);
  button.role = 'tab';
  markTab(button, kind === modelsPage.kind);
  return button;
}

/** Plays an entry animation again. */
function replay(element: HTMLElement, className: string) {
  element.classList.remove(className);
  // Reading the width makes the browser apply the removal of the class. Without it, removing and
  // adding would fall together and the animation wouldn't start again.
  void element.offsetWidth;
  element.classList.add(className);
}
