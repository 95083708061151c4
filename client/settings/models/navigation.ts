/** The navigation state of the models page. */
import { isNarrow } from '../../base/layout.ts';
import { port } from '../../base/port.ts';
import { endEditing } from '../save.ts';
import { findProvider, type ModelKind, modelProviderList } from './kinds.ts';

export type ModelView = 'overview' | 'providers' | 'prefs' | 'add';

interface ModelsPage {
  view: ModelView;
  /** The kind whose providers are listed. */
  kind: ModelKind;
  /** The provider whose detail is open, or an empty text. */
  openId: string;
}

const START: ModelsPage = { view: 'overview', kind: 'chat', openId: '' };

const page: ModelsPage = { ...START };

export const modelsPage: Readonly<ModelsPage> = page;

/** Another view, list or detail is shown. */
export const modelsPageMoved = port<[]>('[Settings] 模型页切换时出错:');

function changePage(to: Partial<ModelsPage>) {
  endEditing();
  Object.assign(page, to);
  openFirst();
  modelsPageMoved.call();
}

/** Opens the first provider's detail on a wide page, which shows list and detail side by side. */
function openFirst() {
  if (page.openId && !findProvider(page.kind, page.openId)) page.openId = '';
  if (page.view === 'providers' && !page.openId && !isNarrow()) page.openId = modelProviderList(page.kind)[0]?.id ?? '';
}

/** Shows the overview, with which the page always opens. */
export const resetModelSectionPage = () => changePage(START);

/** Shows another view of the page. On a narrow page, the list of providers comes before any detail. */
export function setModelSectionView(view: ModelView) {
  changePage(view === 'providers' && isNarrow() ? { view, openId: '' } : { view });
}

export const setModelFilter = (kind: ModelKind) => changePage({ view: 'providers', kind, openId: '' });

export const openProviderDetail = (kind: ModelKind, id: string) => changePage({ view: 'providers', kind, openId: id });

export const backFromModelDetail = () => changePage({ openId: '' });

/** The place on the models page for each id that links from other screens name. */
const ANCHORS: Readonly<Record<string, Partial<ModelsPage>>> = {
  chatProviderList: { view: 'providers', kind: 'chat', openId: '' },
  ttsProviderHome: { view: 'providers', kind: 'tts', openId: '' },
  asrProviderHome: { view: 'providers', kind: 'asr', openId: '' },
  embeddingProviderHome: { view: 'providers', kind: 'embedding', openId: '' },
  rerankProviderHome: { view: 'providers', kind: 'rerank', openId: '' },
  settingChatModel: { view: 'prefs', kind: 'chat', openId: '' },
  settingTavilyApiKey: { view: 'prefs', kind: 'chat', openId: '' },
  settingThinkingEffort: { view: 'prefs', kind: 'chat', openId: '' },
  modelGenerationSection: { view: 'prefs', kind: 'chat', openId: '' },
  modelOverviewCards: START,
};

export function openModelPageForAnchor(anchorId: string) {
  const place = ANCHORS[anchorId];
  if (place) changePage(place);
}
