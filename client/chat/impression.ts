/** The persona's impression of the user, written by the model when the user requests it. */
import { wholePage } from '../base/start.ts';
import { cutText, withoutEnd } from '../base/text.ts';
import { serviceOf } from '../providers/base-url.ts';
import { callChatAPI } from '../providers/call-chat.ts';
import { activeChatSettings } from '../providers/models/pairs.ts';
import type { RequestMessage } from '../providers/types.ts';
import { state } from '../state/app-state.ts';
import { effectiveCardForConversation } from '../state/cards/binding.ts';
import { requireHistory } from '../state/conversation-records.ts';
import { lastOpenConversation } from '../state/conversations.ts';
import { getUserProfileName, MAX_IMPRESSION, saveUserProfile } from '../state/profile.ts';
import type { ChatMessage, Conversation } from '../state/records.ts';
import { NO_WORDS } from './prompt/dialogue.ts';
import { buildCharacterSystemMessages } from './prompt/layouts.ts';
import { personaName } from './prompt/user-texts.ts';
import { askWithLess } from './refused-messages.ts';
import { memory } from './services.ts';
import { memoryWithout } from './withheld.ts';

/**
 * Counts visible messages only.
 */
const DIALOGUE_MESSAGES = 40;
const DIARY_ENTRIES = 2;

/**
 * `empty` means that there was nothing to ask about and no request went out; `parse-fail` means
 * that nothing was left of the reply after cleaning.
 */
type ImpressionResult = { ok: true } | { ok: false; reason: 'busy' | 'empty' | 'parse-fail' | 'error' };

/** Asks the model for a new impression. Never throws: the result says why it failed, and the old impression stays. */
export async function requestUserImpression(): Promise<ImpressionResult> {
  // No await stands between this check and the next line, so two calls can't both pass.
  if (state.userImpressionRunning) return { ok: false, reason: 'busy' };
  state.userImpressionRunning = true;
  try {
    // The `await` matters: a bare return would skip the catch and clear the flag while the request
    // still runs.
    return await writeImpression();
  } catch (error) {
    console.warn('[资料] 生成印象失败:', error);
    return { ok: false, reason: 'error' };
  } finally {
    state.userImpressionRunning = false;
  }
}

async function writeImpression(): Promise<ImpressionResult> {
  // Chosen before the wait, so switching conversations meanwhile doesn't change whose messages are
  // read.
  const conversation = lastOpenConversation();
  // Her memory starts after the first frame.
  await wholePage();
  const seen = (messages: readonly ChatMessage[]) => messages.filter(({ hidden }) => !hidden);
  // With 45 messages of which 6 are hidden, 39 count, and that is not enough.
  const isEnough = (messages: readonly ChatMessage[]) => seen(messages).length >= DIALOGUE_MESSAGES;
  const messages = conversation ? await requireHistory(conversation, isEnough) : [];
  const model = activeChatSettings();
  const dialogue = seen(messages).slice(-DIALOGUE_MESSAGES);
  // Without a running memory this is empty, and the dialogue alone has to do.
  const memories = memory.current?.formatMemoryForPrompt(DIARY_ENTRIES) ?? '';
  if (dialogue.length === 0 && !memories) return { ok: false, reason: 'empty' };

  const told = { dialogue, memory: () => memories };
  // Every run filters the full dialogue and memories by what it is told to leave out, so nothing
  // carries over from a run before.
  const answer = await askWithLess(serviceOf(model), told, async ({ leftOut, mayGuess }) => {
    const read = dialogue.filter((message) => !leftOut.has(message));
    const known = memoryWithout(memories, leftOut);
    // A model that knows nothing of the user would make something up.
    if (read.length === 0 && !known) throw new Error('服务商不接受这些对话和记忆');
    return callChatAPI(impressionMessages(conversation, read, known), { mayGuess }, model);
  });
  // The marks go before the cut, so they use up none of the allowed length. Trimming comes first
  // because a line break at the end would hide the closing mark.
  const impression = cutText(withoutQuotationMarks(answer.trim()), MAX_IMPRESSION);
  if (!impression.trim()) return { ok: false, reason: 'parse-fail' };
  // The profile is looked up only now, after the reply, so one that was replaced in the meantime
  // gets the impression.
  state.userProfile.impression = impression;
  saveUserProfile();
  return { ok: true };
}

/**
 * The order is card, task, memories, dialogue, question: all system messages come before the first
 * turn.
 */
function impressionMessages(
  conversation: Conversation | null,
  dialogue: ChatMessage[],
  memories: string,
): RequestMessage[] {
  const card = effectiveCardForConversation(conversation);
  const user = getUserProfileName() || '用户';
  const messages = buildCharacterSystemMessages(card);
  messages.push({ role: 'system', content: taskText(user, personaName(card)) });
  if (memories) messages.push({ role: 'system', content: `# 你的既有记忆\n${memories}` });
  for (const { role, text } of dialogue) {
    // Any stored role but `user` speaks as the persona. A message without text gets a placeholder,
    // so its turn isn't sent empty.
    messages.push({ role: role === 'user' ? 'user' : 'assistant', content: text || NO_WORDS });
  }
  // Puts the user's turn last even when the dialogue ends with the persona or is empty.
  messages.push({ role: 'user', content: `（请现在写下你对「${user}」的印象）` });
  return messages;
}

const taskText = (user: string, persona: string) => `# 任务：写下你对「${user}」的印象
请以${persona}的眼光，从下面的对话和你自己的记忆里，写下你对${user}的印象：在你眼里，这是怎样的一个人。
要求：
1. 不超过 60 个字，一两句话写完；宁可短，也不要注水。
2. 密度优先：每个分句都是一处单独的观察，可以写性格、习惯、说话的方式、在意的事，或与你相处的样子；分句之间可以用分号并列，客套话和不带信息的铺垫一律省去。
3. 只写观察之后得出的结论，不复述某一件具体的事。
4. 不写“很有趣”“很特别”这类放在谁身上都成立的空话。
5. 只输出印象本身，不加标题、引号、前缀或后缀。`;

/**
 * Takes off a whole run of opening marks, but marks inside the text stay: `"认真"的人` becomes
 * `认真"的人`.
 */
function withoutQuotationMarks(text: string): string {
  return withoutEnd(text.replace(/^["「『《]+/, ''), /["」』》]/);
}
