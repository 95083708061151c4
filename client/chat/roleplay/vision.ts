/** Has another model describe the user's picture in words for the persona's model. */
import { ClientApiError, isAbortError, toClientApiError } from '../../base/errors/client-api-error.ts';
import { getClientErrorPresentation } from '../../base/errors/presentation.ts';
import { isPictureRefusal } from '../../base/errors/reply-errors.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { withoutLogin } from '../../providers/base-url.ts';
import { describeImageWithVision, resolveVisionConfig, visionConfigured } from '../../providers/vision.ts';
import { state } from '../../state/app-state.ts';
import { messagesIn } from '../../state/conversation-records.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { keepSentPicture, type SentPicture, sentPicture, sentPicturesIn } from '../../state/sent-pictures.ts';
import { chatNotice, type ChatNotice } from '../services.ts';

const NO_VISION_MODEL: ChatNotice = {
  title: '图片模式提示',
  message: `未配置视觉模型，图片将直接发送给当前模型（若当前模型不支持图片会报错）。
建议在 设置 → 模型 → 使用偏好 → 图片转述 里从已添加的对话模型里选一个多模态模型（如 Qwen-VL / Qwen2.5-VL），图片会自动转述成文字后再回答。`,
  isAboutVision: true,
};

/** The descriptions that are being written, by message. */
const descriptions = new Map<string, Promise<string>>();

interface Occasion {
  conversation?: Conversation | null;
  /** The message that came with the picture. */
  answered?: ChatMessage;
  signal?: AbortSignal | null;
}

/**
 * What the vision model sees in the user's picture; empty when the persona's model has to get the picture itself. The
 * picture of a message is described once, however often its reply is asked for.
 */
export async function describePicture(
  text: string,
  imageDataUrls: readonly string[],
  { answered, conversation = null, signal }: Occasion,
): Promise<string> {
  const sent = answered && sentPicture(answered.id);
  const { model } = resolveVisionConfig();
  // Who has chosen another model for the next try wants to know what that one sees.
  if (sent?.description && visionConfigured() && sent.describedBy === model) return sent.description;
  const describing = askVisionModel(text, imageDataUrls, signal);
  if (!sent) return describing;
  descriptions.set(answered.id, describing);
  try {
    const description = await describing;
    const { conversationId, dataUrls } = sent;
    const described = visionConfigured() && { description, describedBy: model };
    keepSentPicture(answered.id, { conversationId, dataUrls, ...described });
    if (description) keepDescription(description, conversation, answered);
    return description;
  } finally {
    descriptions.delete(answered.id);
  }
}

/**
 * The pictures of earlier messages in a conversation, as long as they stay in sight. One that is being described is waited
 * for: a question about it may follow in a message of its own.
 */
export async function picturesInSight({ id }: Conversation, answered?: ChatMessage): Promise<Map<string, SentPicture>> {
  const sent = sentPicturesIn(id);
  await Promise.allSettled([...descriptions].flatMap(([messageId, text]) => (sent.has(messageId) ? [text] : [])));
  const others = [...sentPicturesIn(id)].filter(([messageId]) => messageId !== answered?.id);
  // Who has pictures described mostly talks with a model that takes none, also where the description has failed.
  return new Map(others.filter(([, { description }]) => description !== undefined || !visionConfigured()));
}

async function askVisionModel(
  text: string,
  imageDataUrls: readonly string[],
  signal?: AbortSignal | null,
): Promise<string> {
  if (!visionConfigured()) {
    if (!state._visionHintShown) chatNotice.call(NO_VISION_MODEL);
    state._visionHintShown = true;
    return '';
  }
  const { baseUrl, model } = resolveVisionConfig();
  try {
    return (await describeImageWithVision(text, imageDataUrls, signal)).trim();
  } catch (error) {
    // Without the page's server, no model is to blame: the turn waits for it.
    if (isAbortError(error) || toClientApiError(error).code === 'LOCAL_SERVER_UNREACHABLE') throw error;
    console.error('[Vision] 视觉模型转述失败:', (error as Error).message, withoutLogin(baseUrl), model);
    throw new VisionFailure(error, model);
  }
}

/** How much of a description later prompts repeat. */
const KEPT_DESCRIPTION = 500;

/** Keeps the description with the user's message: they may ask about the picture later. */
function keepDescription(description: string, conversation: Conversation | null, answered: ChatMessage) {
  // Another device may have changed the message meanwhile, which replaces the record.
  const message = messagesIn(conversation?.id ?? null).findLast(({ id }) => id === answered.id);
  if (!message) return;
  // Later prompts have it in brackets behind the user's words. What is written in a picture must not pass for these.
  message.imageDescription = cutText(inOneLine(description).replaceAll('）', ')'), KEPT_DESCRIPTION);
  saveConversations();
}

/** The vision model could not describe the user's picture. `alert` tells the user what to do about it. */
export class VisionFailure extends ClientApiError {
  readonly alert: ChatNotice;

  constructor(cause: unknown, visionModel: string) {
    const error = toClientApiError(cause);
    super('VISION_FAILED', `图片转述失败：${error.message}`);
    this.alert = adviceOn(error, visionModel);
    this.providerLogged = true;
  }
}

function adviceOn(error: ClientApiError, visionModel: string): ChatNotice {
  const reason = error.message;
  // What a model says when it declines may sound like any of the other reasons.
  if (error.code === 'MODEL_DECLINED') {
    return {
      title: '图片转述失败',
      message: `图片转述失败：${reason}

请换一张图片，或在 设置 → 模型 → 使用偏好 → 图片转述 里换一个模型。`,
      isAboutVision: true,
    };
  }
  if (isPictureRefusal(error)) {
    return {
      title: '视觉模型配置错误',
      message: `视觉模型不支持图片（服务商提示：${cutText(reason, 160)}）。

请在 设置 → 模型 → 使用偏好 → 图片转述 里换一个支持图片的多模态模型（如 Qwen-VL、GLM-4V、GPT-4o）。当前模型名：${visionModel}`,
      isAboutVision: true,
    };
  }
  if (error.code === 'ACCOUNT_BLOCKED') return { ...getClientErrorPresentation(error), isAboutVision: true };
  if (error.code === 'MINIMAX_QUOTA_EXHAUSTED') {
    return {
      title: '服务商额度不足',
      message: `服务商提示：${cutText(reason, 220)}

这是账号额度问题，不是应用问题：
· 免费额度已用完 → 请在服务商控制台充值；
· 或关闭"仅使用免费档"（use free tier only）模式；
· 或换一个还有额度的模型（点「🔄 获取模型」查看）。`,
    };
  }
  return {
    title: '图片转述失败',
    message: `图片转述失败：${reason}

请检查 设置 → 模型 → 使用偏好 → 图片转述 里选的模型，以及它所属提供商在「我的模型」里的 API 地址 / Key。
（本次未把图片转发给主模型，避免出现误导性报错）`,
    isAboutVision: true,
  };
}
