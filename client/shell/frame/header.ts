/** The header above the main area: the title of what is shown, and the model that answers. */
import { openConversationPromptEditor } from '../../conversation/own-settings/editor.ts';
import { chatGap } from '../../providers/call-chat.ts';
import { activeChatSettings, chatSettingsOf, effectiveConversationModel } from '../../providers/models/pairs.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { DEFAULT_CHARACTER_CARD } from '../../state/cards/default-card.ts';
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { elements } from '../../ui/elements.ts';
import { goHome } from '../narrow/back.ts';

const PERSONA_TITLE = '霁岚行者';

/**
 * The heading and the line below it, by the names that `view.cover` and `view.page` hold. A new
 * page needs its pair here, since `syncHeaderCopy` takes both parts from the entry.
 */
const PAGE_COPY = {
  mine: ['我的', '资料与全部设置'],
  settings: ['设置', '外观、角色、模型与插件'],
  achievements: ['成就', '旅途留下的证明，事件成就会停在解锁的那一天'],
  market: ['插件市场', '宿主只保留对话本体，其余能力按需装卸'],
  notes: ['语笺', '收藏的消息与金句'],
  memory: ['记忆', '她记得的那些事，都收在这里'],
} as const;

const modelPill = () => document.getElementById('rdModelPill')!;

export function startHeader() {
  modelPill().addEventListener('click', openConversationPromptEditor);
  elements.memoryBtn!.addEventListener('click', () => controls.summariseMemory.press());
  for (const bell of [elements.announceBtn!, document.getElementById('mobileAnnounceBtn')!])
    bell.addEventListener('click', () => controls.announcements.press());
  document.getElementById('mobileBackBtn')!.addEventListener('click', goHome);
  // The texts depend on all four of these, and one function works everything out again, whichever
  // of them changed.
  for (const change of [changes.view, changes.conversations, changes.cards, changes.settings])
    change.add(syncHeaderCopy);
  syncHeaderCopy();
}

/** What stands in place of a title where no conversation is open. In a draft, the persona is being spoken to already. */
const personaName = () => (view.chat === 'draft' && state.characterCard.name) || DEFAULT_CHARACTER_CARD.name;

function syncHeaderCopy() {
  // A cover lies over a page, so its name wins when both are set.
  const shown = view.cover ?? view.page;
  const conversation = getCurrentConversation();
  // The conversation's own model comes first, then the one in the active settings. Both may be
  // empty.
  const model = effectiveConversationModel(conversation) || activeChatSettings().model;
  const title = conversation?.title ?? '';
  // A conversation called "Tea" with the model "m" gives "Tea" and "m · 霁岚行者". Without a model,
  // only the persona's title stands below.
  const [heading, sub] = shown
    ? PAGE_COPY[shown]
    : [title || personaName(), model ? `${model} · ${PERSONA_TITLE}` : PERSONA_TITLE];
  elements.rdModelLabel!.textContent = model || 'BYOK 模型';
  // The pill can name a model and still be marked as empty, as long as `chatGap` reports something
  // for its settings.
  const isReady = chatGap(chatSettingsOf(conversation)) === null;
  modelPill().classList.toggle('is-empty', !isReady);
  modelPill().title = `模型与会话人设${isReady ? '' : '（这个模型还没设置好）'}`;
  elements.currentConversationTitle!.textContent = heading;
  // The tooltip repeats the conversation's title; on a page it is cleared, so that no old one
  // stays.
  elements.currentConversationTitle!.title = shown ? '' : title;
  document.getElementById('rdHeaderSub')!.textContent = sub;

  document.body.classList.toggle('rd-page-overlay-open', view.cover !== null);
  const { classList } = elements.chatHeader!;
  // The achievements are a cover but count among the memories here. Opened over a conversation,
  // they leave `is-conv` set beside `is-pages`, while `is-home` and `is-pages` exclude each other.
  const isInMemories = view.page !== null || view.cover === 'achievements';
  classList.toggle('is-home', view.mainPart === 'home' && !isInMemories);
  classList.toggle('is-conv', view.page === null && view.chat !== 'home');
  classList.toggle('is-pages', isInMemories);
}
