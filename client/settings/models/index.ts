/** The models page: shows one of its views, and in the view of providers a list and a detail. */
import { EXT_FLOAT_MQ, isNarrow } from '../../base/layout.ts';
import { changes } from '../../state/changes.ts';
import { view as screen } from '../../state/view.ts';
import { markChosen } from '../../ui/choice.ts';
import { byId } from '../../ui/elements.ts';
import { draw, html, type TemplateResult } from '../../ui/template.ts';
import { countProviders } from './bindings.ts';
import { startProviderDetails } from './detail.ts';
import { findProvider, kindRow, KINDS, type ModelKind, modelProviderList } from './kinds.ts';
import {
  backFromModelDetail,
  modelsPage,
  modelsPageMoved,
  type ModelView,
  setModelFilter,
  setModelSectionView,
} from './navigation.ts';
import { renderModelOverview, startModelOverview } from './overview.ts';
import { startModelPreferences } from './preferences.ts';
import { providerList } from './provider-list.ts';
import { openModelAddPage } from './wizard/draft.ts';
import { goBackInWizard, leaveWizard, startModelWizard } from './wizard/index.ts';

const VIEW_PANES: Readonly<Record<ModelView, string>> = {
  overview: 'modelOverviewPane',
  providers: 'modelProvidersPane',
  prefs: 'modelPrefsPane',
  add: 'modelAddPane',
};
const listOf = (kind: ModelKind) => byId(`${kind}ProviderList`);
const isDetailOpen = () => {
  const { view, kind, openId } = modelsPage;
  return view === 'providers' && findProvider(kind, openId) !== null;
};

const tab = byId('tab-model');
const tabButtons = byId('modelSectionTabs').querySelectorAll<HTMLElement>('[data-model-view]');

export function startModelsPage() {
  const drawDetail = startProviderDetails();
  const drawPreferences = startModelPreferences();
  startModelOverview(byId('modelOverviewCards'));
  const content = byId('settingsContent');
  let shown = '';
  let lastOpenId = '';
  /** How far the list was scrolled when a detail or the wizard took its place. */
  let listTop = 0;

  function drawPage() {
    // The panel draws everything when it opens, so a closed one can skip it.
    if (screen.overlay !== 'settings') return;
    const { scrollTop } = content;
    const hadProviders = tab.dataset.modelView === 'providers';
    const hadListReplaced = tab.matches('.is-detail, .is-add');
    if (!hadListReplaced) listTop = hadProviders ? scrollTop : 0;
    showView();
    drawProviders();
    if (modelsPage.view === 'overview') renderModelOverview(byId('modelOverviewCards'));
    drawPreferences();
    drawDetail();

    const { view, kind, openId } = modelsPage;
    const next = `${view} ${kind} ${isDetailOpen() && openId}`;
    if (next === shown) return;
    shown = next;
    const isList = view === 'providers' && !isDetailOpen();
    // A wide page shows the detail beside its list, which stays where it is.
    if (hadProviders && isDetailOpen() && !isNarrow()) byId('modelProviderHead').scrollIntoView({ block: 'nearest' });
    else content.scrollTop = isList && hadListReplaced ? listTop : 0;
    restartAnimation(byId('modelPaneDetail'), 'model-detail-in');
    recoverFocus(lastOpenId);
    if (isDetailOpen()) lastOpenId = openId;
  }

  for (const button of tabButtons)
    button.addEventListener('click', () =>
      leaveWizard(() => setModelSectionView(button.dataset.modelView as ModelView)),
    );
  for (const button of tab.querySelectorAll<HTMLElement>('[data-model-add]'))
    button.addEventListener('click', () => openModelAddPage(button.dataset.modelAdd as ModelKind));
  byId('modelAddModelBtn').addEventListener('click', () => openModelAddPage());
  modelsPageMoved.add(drawPage);
  changes.settings.add(drawPage);
  // The wizard focuses one of its fields, which must be visible by then.
  startModelWizard();
  matchMedia(EXT_FLOAT_MQ).addEventListener('change', drawPage);
}

function showView() {
  const { view } = modelsPage;
  const isDetail = isDetailOpen();
  tab.dataset.modelView = view;
  tab.classList.toggle('is-add', view === 'add');
  tab.classList.toggle('is-detail', isDetail);
  byId('modelPageBody').classList.toggle('is-detail', isDetail);
  for (const [name, pane] of Object.entries(VIEW_PANES)) byId(pane).classList.toggle('hidden', name !== view);
  byId('modelAddModelBtn').classList.toggle('hidden', view !== 'providers');
  markChosen(tabButtons, ({ dataset }) => dataset.modelView === view);
}

/** Draws the lists of all kinds, of which one shows, and the buttons that choose it. */
function drawProviders() {
  byId('modelProviderCount').textContent = String(countProviders());
  draw(byId('modelFilterNav'), KINDS.map(filterButton));
  for (const kind of KINDS) {
    const list = listOf(kind);
    list.closest('[data-kind]')!.classList.toggle('hidden', kind !== modelsPage.kind);
    draw(list, providerList(kind));
  }
}

function filterButton(kind: ModelKind): TemplateResult {
  const isChosen = kind === modelsPage.kind;
  return html`<button
    type="button"
    role="tab"
    class="model-filter-btn ${isChosen ? 'is-active' : ''}"
    data-model-filter=${kind}
    aria-selected=${isChosen}
    @click=${() => setModelFilter(kind)}
  >
    ${kindRow(kind).name}<span class="model-filter-count">${modelProviderList(kind).length}</span>
  </button>`;
}

/** If the focused element is gone or hidden, the focus moves to what has replaced it. */
function recoverFocus(lastOpenId: string) {
  const focused = document.activeElement!;
  const isLost = focused === document.body || (tab.contains(focused) && focused.getClientRects().length === 0);
  if (!isLost) return;
  const { view, kind } = modelsPage;
  const list = listOf(kind);
  const row =
    list.querySelector(`[data-provider-id="${CSS.escape(lastOpenId)}"]`) ??
    list.querySelector('button') ??
    tab.querySelector(`[data-model-add="${kind}"]`);
  const next = isDetailOpen()
    ? byId('modelProviderHead')
    : view === 'providers'
      ? row
      : tab.querySelector('#modelSectionTabs > .is-active');
  (next as HTMLElement | null)?.focus({ preventScroll: true });
}

/** Leaves a step of the wizard, or a provider's detail. Returns false if neither is open. */
export function stepBackOnModelsPage(): boolean {
  if (!tab.classList.contains('active-panel')) return false;
  if (modelsPage.view === 'add') goBackInWizard();
  else if (isDetailOpen()) backFromModelDetail();
  else return false;
  return true;
}

function restartAnimation(element: HTMLElement, className: string) {
  element.classList.remove(className);
  void element.offsetWidth;
  element.classList.add(className);
}
