/** Takes a reply apart, and brings it to the user: into the conversation, and to their ears. */
import { generateId } from '../../base/ids.ts';
import { leaving, Store } from '../../platform/store/index.ts';
import { isCutOff } from '../../providers/chat/reply.ts';
import { isTtsConfigured } from '../../providers/speech/output-settings.ts';
import type { ReplyInfo } from '../../providers/types.ts';
import { findConversation, state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { saveConversations } from '../../state/conversations.ts';
import type { ChatMessage } from '../../state/records.ts';
import type { RoleplayCallOptions } from '../roleplay/ask-model.ts';
import { stripReplyTags } from '../roleplay/reply-tags.ts';
import { agent, live2dService, speech, type SpeechService } from '../services.ts';
import { splitVoiceReply } from '../spoken-text.ts';
import { summariseWhenDue } from './auto-memory.ts';
import { holdToolReply, isPendingToolReply, AGENT_RESULT_HEADING } from './tool-replies.ts';
import { guarded, type Turn } from './turn.ts';

export interface Reply {
  /** As it will stand in the conversation. */
  message: ChatMessage;
  /** The text with the tags by which the persona acts. */
  taggedText: string;
}

/** Takes apart what the model wrote. */
export function readReply(
  text: string,
  { includeVoiceJp = false, replyInfo }: Pick<RoleplayCallOptions, 'includeVoiceJp'> & { replyInfo: ReplyInfo },
): Reply {
  const { displayText, voiceJp } = includeVoiceJp ? splitVoiceReply(text) : { displayText: text, voiceJp: '' };
  const cutOff = isCutOff(replyInfo.finishReason);
  const message: ChatMessage = {
    id: generateId(),
    role: 'ai',
    // Under this heading only the system speaks.
    text: stripReplyTags(displayText.replaceAll(AGENT_RESULT_HEADING, ''), cutOff),
    voiceJp,
    timestamp: new Date().toLocaleTimeString(),
  };
  if (cutOff) message.cutOff = true;
  if (replyInfo.toolCalls.length > 0) message.toolCalls = replyInfo.toolCalls;
  // A reply without text only acts.
  if (!message.text) message.hidden = true;
  return { message, taggedText: displayText };
}

/** A slow or dead provider keeps a reply from the user no longer than this. */
const LONGEST_WAIT_MS = 20_000;

/** Replies that show with the first sound of their voice. After a reload they simply show. */
const awaitingVoice = new Map<string, () => void>();

/**
 * Shows the replies that wait for their voice, before the user's next message is added: what they ask for, such as a
 * reminder, counts as overtaken once a newer message stands below them.
 */
export function showWaitingReplies() {
  for (const show of awaitingVoice.values()) show();
}

// A reply that waits for its voice would be lost with the page.
leaving.add(showWaitingReplies);

/** Whether a message belongs on the screen by now. */
export const isMessageShown = ({ id, hidden }: ChatMessage) =>
  !hidden && !awaitingVoice.has(id) && !isPendingToolReply(id);

/** Null when nothing is to be spoken. */
export function configuredSpeech(): SpeechService | null {
  return speech.current && isTtsConfigured() ? speech.current : null;
}

/** Whether the user wants to read a reply only when it is heard. */
export const showsWithVoice = () => state.settings.replyDisplayMode === 'simultaneous' && configuredSpeech() !== null;

/**
 * Puts a reply into its conversation, which must still be there. Speech is an addition and never a gate:
 * whatever becomes of it, the text stands.
 */
export async function deliverReply(turn: Turn, reply: Reply, voice: SpeechService | null): Promise<void> {
  const { message } = reply;
  // The persona is silent while the user speaks: the microphone would hear her.
  const speaker = message.hidden || state.voiceState === 'listening' || isMuted() ? null : voice;
  if (speaker && state.settings.replyDisplayMode === 'simultaneous' && document.visibilityState === 'visible')
    return showWithVoice(turn, reply, speaker);
  keepReply(turn, message);
  showReply(turn, reply);
  if (speaker) speak(speaker, turn, message);
}

/** Resolves when the reply shows. */
function showWithVoice(turn: Turn, reply: Reply, voice: SpeechService): Promise<void> {
  const { message } = reply;
  return new Promise((resolve) => {
    const show = () => {
      if (!awaitingVoice.delete(message.id)) return;
      changes.conversations.call();
      showReply(turn, reply);
      resolve();
    };
    awaitingVoice.set(message.id, show);
    keepReply(turn, message);
    speak(voice, turn, message, show);
    setTimeout(show, LONGEST_WAIT_MS);
    turn.release();
    turn.tell({ type: 'voice' });
  });
}

function keepReply(turn: Turn, message: ChatMessage) {
  const conversation = findConversation(turn.conversationId)!;
  if (message.toolCalls && !message.hidden) holdToolReply(turn, message.id, turn.isTyped);
  conversation.updatedAt = new Date().toISOString();
  turn.keep(message, conversation);
  saveConversations();
  // A reply has cost time and money: write it now, without the debounce.
  Store._flush();
}

/** From here on the user reads the reply, and what it asks for is done. */
function showReply(turn: Turn, { message, taggedText }: Reply) {
  const conversation = findConversation(turn.conversationId);
  if (!conversation) return turn.settle('dropped');
  turn.tell({ type: 'commit', message, conversation });
  turn.settle('replied', { tools: Boolean(message.toolCalls) });

  // What the user has stopped acts no more.
  if (!turn.signal.aborted)
    guarded(() => agent.current?.carryOut(turn, { taggedText, toolCalls: message.toolCalls ?? [] }));
  void summariseWhenDue(conversation);
}

/** `show` is called with the first sound, and at the end, in case there was none. */
function speak(voice: SpeechService, { conversationId }: Turn, message: ChatMessage, show = () => {}) {
  const onStart = () => {
    show();
    guarded(() => presenter()?.speakStart?.());
  };
  void voice.speakMessage(message, conversationId, onStart).then(() => {
    show();
    guarded(() => presenter()?.speakEnd?.());
  });
}

/** The plug-in that shows the persona moves its lips. */
function presenter() {
  const service = live2dService();
  return service?.isOpen?.() ? service : null;
}

function isMuted(): boolean {
  let muted = false;
  guarded(() => (muted = live2dService()?.isVoiceMuted?.() === true));
  if (muted) console.log('[TTS] AI 声音已静音，跳过语音播放，保留文字回复');
  return muted;
}
