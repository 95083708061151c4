import { isAbortError } from '../../base/errors/client-api-error.ts';
import { isPictureRefusal } from '../../base/errors/reply-errors.ts';
import { isSafeComposerImageDataUrl } from '../../base/image-data.ts';
import { isCutOff } from '../../providers/chat/reply.ts';
import { chatSettingsOf } from '../../providers/models/pairs.ts';
import { type ChatTarget, freshReplyInfo, type RequestMessage } from '../../providers/types.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { effectiveCardForConversation } from '../../state/cards/binding.ts';
import { buildRoleplayMessages, systemMessages } from '../prompt/layouts.ts';
import { withDescription } from '../prompt/pictures.ts';
import { retellingPrompt, THINKING_LANGUAGE_PROMPT, VOICE_SCRIPT_SECTION } from '../prompt/texts.ts';
import { personaName, userName } from '../prompt/user-texts.ts';
import { agent, memory, type RecallQuery } from '../services.ts';
import { closeVoiceScript } from '../spoken-text.ts';
import { askInDialogue, askModel, type PromptForm, type RoleplayCallOptions } from './ask-model.ts';
import { notePictureRefused, notePictureTaken, refusesPictures, tellScreenNotSeen } from './image-verdict.ts';
import { extractReplyTags, withoutTagsAndScenes } from './reply-tags.ts';
import { describePicture } from './vision.ts';

/**
 * The persona's reply to `text`: in a turn, after the agent's operations, and for reminders. The default target is the
 * conversation's own model.
 */
export async function callAI(
  text: string,
  options: RoleplayCallOptions = {},
  target: ChatTarget | null = null,
): Promise<string> {
  const { conversation = getCurrentConversation(), directImage } = options;
  const model = target ?? chatSettingsOf(conversation);

  const pictures = (options.imageDataUrls ?? []).filter(isSafeComposerImageDataUrl);
  const hasPicture = pictures.length > 0;
  const description = hasPicture && !directImage ? await describePicture(text, pictures, options) : '';
  const words = withDescription(text, description);
  await prefetchForPrompt({ text: options.request ?? words, conversation });

  const generate = state.settings.thirdPerson ? generateThirdPersonReply : generateReply;
  const answer = (imageDataUrls: readonly string[]) =>
    generate(words, { ...options, conversation, imageDataUrls }, model);
  return hasPicture && !description ? showPicture(pictures, answer, model, directImage) : answer([]);
}

/**
 * Has the model answer with a picture in sight. If it refuses pictures, it can do without one of the phone's screen, but
 * not without the user's.
 */
async function showPicture(
  pictures: readonly string[],
  answer: (pictures: readonly string[]) => Promise<string>,
  model: ChatTarget,
  isScreen = false,
): Promise<string> {
  try {
    const reply = await answer(pictures);
    if (isScreen || refusesPictures(model)) notePictureTaken(model);
    return reply;
  } catch (error) {
    if (!isPictureRefusal(error)) throw error;
    notePictureRefused(model);
    if (!isScreen) throw error;
    console.warn('[Agent] 主模型不支持图片，改用文字继续：', (error as Error).message);
    tellScreenNotSeen();
    return answer([]);
  }
}

/**
 * Fills the caches from which the prompt is built synchronously. Without them, the prompt only lacks some of its texts.
 */
async function prefetchForPrompt(query: RecallQuery) {
  await Promise.allSettled([agent.current?.learnAboutDevice(), memory.current?.prefetchMemoryVectorRecall(query)]);
}

const generateReply = (text: string, options: RoleplayCallOptions, model: ChatTarget): Promise<string> =>
  askInDialogue(text, (form) => buildRoleplayMessages(text, { ...options, model, ...form }), options, model);

/**
 * Requests a reply in two stages: first a narration in the third person, then its retelling in the persona's own voice,
 * which is what the user reads. The narration alone decides what is done: the model that retells it knows neither tags
 * nor tools, so any tag that it writes is an echo.
 */
async function generateThirdPersonReply(
  text: string,
  options: RoleplayCallOptions,
  model: ChatTarget,
): Promise<string> {
  const narration = await narrate(text, options, model);
  if (!narration) return '';
  const tags = extractReplyTags(narration);
  if (!tags && !options.replyInfo?.toolCalls.length && options.isRead?.(narration) === false) return narration;
  try {
    const retelling = await retell(narration, options, model);
    if (!retelling) return narration;
    return tags ? `${closeVoiceScript(retelling)}\n${tags}` : retelling;
  } catch (error) {
    if (isAbortError(error)) throw error;
    console.warn('[ThirdPerson] 第一人称转换失败，回退到 GM 文本:', error);
    const title = '第 2 阶段 · 第一人称正文（失败，已回退到第 1 段）';
    options.onPhase?.({ index: 2, title, text: (error as Error).message, state: 'error' });
    return narration;
  }
}

async function narrate(text: string, options: RoleplayCallOptions, model: ChatTarget): Promise<string> {
  const { onDelta, onPhase, replyInfo } = options;
  const narrator: RoleplayCallOptions = {
    ...options,
    thirdPerson: true,
    maxTokens: undefined,
    // The user never sees the narration, so there is no unfinished text to keep.
    onNotice: (reason) => options.onNotice?.(reason, null),
    onDelta: onDelta && ((chunk) => chunk.kind === 'reasoning' && onDelta({ ...chunk, phase: 1 })),
  };
  // The retelling brings the script. Should it fail, the narration is translated when it is spoken.
  const write = (form: PromptForm) =>
    buildRoleplayMessages(text, { ...narrator, model, ...form, includeVoiceJp: false });
  const narration = (await askInDialogue(text, write, narrator, model)).trim();
  const acts = Boolean(replyInfo?.toolCalls.length);
  onPhase?.({
    index: 1,
    title: '第 1 阶段 · 第三人称叙述（不展示给用户）',
    text: narration || (acts ? '（本轮第一段直接发起了工具调用，没有产出叙述。）' : ''),
    state: narration || acts ? 'ok' : 'error',
  });
  return narration;
}

async function retell(narration: string, options: RoleplayCallOptions, model: ChatTarget): Promise<string> {
  const { onDelta, onPhase, includeVoiceJp, replyInfo } = options;
  const retellingInfo = freshReplyInfo();
  const persona: RoleplayCallOptions = {
    includeVoiceJp,
    replyInfo: retellingInfo,
    onNotice: options.onNotice,
    signal: options.signal,
    onProgress: options.onProgress,
    onDelta: onDelta && ((chunk) => onDelta({ ...chunk, phase: 2 })),
  };
  const written = await askModel(() => retellingMessages(narration, options), persona, model);
  const retelling = withoutTagsAndScenes(written, isCutOff(retellingInfo.finishReason));
  if (replyInfo && isCutOff(retellingInfo.finishReason)) replyInfo.finishReason = retellingInfo.finishReason;
  const title = retelling ? '第 2 阶段 · 第一人称正文（用户看到的就是这段）' : '第 2 阶段 · 第一人称正文';
  onPhase?.({ index: 2, title, text: retelling, state: retelling ? 'ok' : 'error' });
  return retelling;
}

function retellingMessages(
  narration: string,
  { conversation = null, includeVoiceJp }: RoleplayCallOptions,
): RequestMessage[] {
  const persona = personaName(effectiveCardForConversation(conversation));
  const instructions = [retellingPrompt(persona, userName())];
  if (state.settings.thinkingMode) instructions.push(THINKING_LANGUAGE_PROMPT);
  if (includeVoiceJp) instructions.push(VOICE_SCRIPT_SECTION);
  return [...systemMessages(instructions), { role: 'user', content: narration }];
}
