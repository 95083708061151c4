/** Where the person is on the models page: one record and one signal. Moving about saves nothing but what is still being typed. */
import { port } from '../../base/port.ts';
import { isNarrow } from '../../ui/layout.ts';
import { flushAutoSave } from '../save.ts';
import { findProvider, modelProviderList, type ModelKind } from './kinds.ts';

export type ModelView = 'overview' | 'providers' | 'prefs' | 'add';

interface ModelsPage {
  view: ModelView;
  /** Whose list the providers view shows. */
  kind: ModelKind;
  /** The provider of this kind whose detail is open, or empty. */
  openId: string;
}

const START: ModelsPage = { view: 'overview', kind: 'chat', openId: '' };

const page: ModelsPage = { ...START };

export const modelsPage: Readonly<ModelsPage> = page;

/** The page shows another view, list or detail. */
export const modelsPageMoved = port<[]>('[Settings] 模型页切换时出错:');

function move(to: Partial<ModelsPage>) {
  flushAutoSave();
  Object.assign(page, to);
  openFirst();
  modelsPageMoved.call();
}

/** A wide page has room for a detail, and an empty one says nothing. */
function openFirst() {
  if (page.openId && !findProvider(page.kind, page.openId)) page.openId = '';
  if (page.view === 'providers' && !page.openId && !isNarrow()) page.openId = modelProviderList(page.kind)[0]?.id ?? '';
}

/** Every entry to the page begins with the overview. */
export const resetModelSectionPage = () => move(START);

/** A phone shows the list first. */
export function setModelSectionView(view: ModelView) {
  move(view === 'providers' && isNarrow() ? { view, openId: '' } : { view });
}

/** The list of one kind. */
export const setModelFilter = (kind: ModelKind) => move({ view: 'providers', kind, openId: '' });

export const openProviderDetail = (kind: ModelKind, id: string) => move({ view: 'providers', kind, openId: id });

/** Back from a detail to its list. */
export const backFromModelDetail = () => move({ openId: '' });

/** What other screens link to, by the id of the element that they mean. */
const ANCHORS: Readonly<Record<string, Partial<ModelsPage>>> = {
  chatProviderList: { view: 'providers', kind: 'chat', openId: '' },
  ttsProviderHome: { view: 'providers', kind: 'tts', openId: '' },
  asrProviderHome: { view: 'providers', kind: 'asr', openId: '' },
  embeddingProviderHome: { view: 'providers', kind: 'embedding', openId: '' },
  rerankProviderHome: { view: 'providers', kind: 'rerank', openId: '' },
  settingChatModel: { view: 'prefs', kind: 'chat', openId: '' },
  settingThinkingEffort: { view: 'prefs', kind: 'chat', openId: '' },
  modelGenerationSection: { view: 'prefs', kind: 'chat', openId: '' },
  modelOverviewCards: START,
};

export function openModelPageForAnchor(anchorId: string) {
  const place = ANCHORS[anchorId];
  if (place) move(place);
}
