import { isSafeComposerImageDataUrl } from '../../base/image-data.ts';
import { chatSettingsOf } from '../../providers/models/pairs.ts';
import type { ChatTarget } from '../../providers/types.ts';
import { getCurrentConversation, state } from '../../state/app-state.ts';
import { agent, memory, type RecallQuery } from '../services.ts';
import { askModel, buildRoleplayMessages } from './ask-model.ts';
import { isPictureRefusal, noteAskedModel, notePictureRefused, notePictureTaken } from './image-verdict.ts';
import type { RoleplayCallOptions } from './options.ts';
import { generateThirdPersonReply } from './third-person.ts';
import { relayPicture } from './vision.ts';

/**
 * The persona's reply to `text`: in a turn, after the agent's operations, and for reminders. The default target is the
 * conversation's own model.
 */
export async function callAI(
  text: string,
  options: RoleplayCallOptions = {},
  target: ChatTarget | null = null,
): Promise<string> {
  const { conversation = getCurrentConversation(), directImage, signal } = options;
  const model = target ?? chatSettingsOf(conversation);
  noteAskedModel(model);

  const picture = isSafeComposerImageDataUrl(options.imageDataUrl) ? options.imageDataUrl : '';
  const described = picture && !directImage ? await relayPicture(text, picture, signal) : null;
  const words = described ?? text;
  await prefetchForPrompt({ text: options.request ?? words, conversation });

  const generate = state.settings.thirdPerson ? generateThirdPersonReply : generateReply;
  return generate(words, { ...options, conversation, imageDataUrl: described ? '' : picture }, model);
}

/** The prompt is built synchronously, from caches that are filled here. Without them it is only less informed. */
async function prefetchForPrompt(query: RecallQuery) {
  await Promise.allSettled([agent.current?.detectAgentRoots(), memory.current?.prefetchMemoryVectorRecall(query)]);
}

async function generateReply(text: string, options: RoleplayCallOptions, model: ChatTarget): Promise<string> {
  const showsPicture = Boolean(options.directImage && options.imageDataUrl);
  try {
    const reply = await askModel(buildRoleplayMessages(text, { ...options, model }), options, model);
    if (showsPicture) notePictureTaken(model);
    return reply;
  } catch (error) {
    if (showsPicture && isPictureRefusal(error)) {
      console.warn('[Agent] 主模型不支持图片，改用文字继续：', (error as Error).message);
      notePictureRefused(model);
      return generateReply(text, { ...options, imageDataUrl: '' }, model);
    }
    throw error;
  }
}
