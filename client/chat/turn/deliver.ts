/** Adds a reply to the conversation, and has it shown and spoken. */
import { AGENT_RESULT_HEADING } from '../../../common/agent-results.ts';
import { generateId } from '../../base/ids.ts';
import { cutText } from '../../base/text.ts';
import { leaving, Store } from '../../platform/store/index.ts';
import { hasDeclined, isCutOff } from '../../providers/chat/reply.ts';
import { isTtsConfigured, isTurnedDown } from '../../providers/speech/output-settings.ts';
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
import { holdToolReply, isPendingToolReply } from './tool-replies.ts';
import { guarded, type Turn } from './turn.ts';

export interface Reply {
  /** The message for the conversation. */
  message: ChatMessage;
  /** The reply's text with its tags. */
  taggedText: string;
}

interface ReadingOptions extends Pick<RoleplayCallOptions, 'includeVoiceJp'> {
  replyInfo: ReplyInfo;
  /** Whether the persona has acted before this reply, and for the same message of the user. */
  followsSteps?: boolean;
}

/** Thoughts are stored, and sent again with the next steps. Those without end would soon fill the model's context. */
const LONGEST_THOUGHTS = 20_000;

/** Splits the model's text into the visible message, the voice script and the tags. */
export function readReply(text: string, { includeVoiceJp = false, replyInfo, followsSteps }: ReadingOptions): Reply {
  const { displayText, voiceJp } = includeVoiceJp ? splitVoiceReply(text) : { displayText: text, voiceJp: '' };
  const cutOff = isCutOff(replyInfo.finishReason);
  const message: ChatMessage = {
    id: generateId(),
    role: 'ai',
    // Only the system may write under this heading.
    text: stripReplyTags(displayText.replaceAll(AGENT_RESULT_HEADING, ''), cutOff),
    voiceJp,
    timestamp: new Date().toLocaleTimeString(),
  };
  if (cutOff) message.cutOff = hasDeclined(replyInfo.finishReason) ? 'declined' : true;
  if (replyInfo.toolCalls.length > 0) message.toolCalls = replyInfo.toolCalls;
  const { service, reasoning } = replyInfo;
  if (service && reasoning && (followsSteps || message.toolCalls))
    message.thoughts = { service, text: cutText(reasoning, LONGEST_THOUGHTS) };
  // A reply without words consists of tags or tool calls, and isn't shown.
  if (!message.text) message.hidden = true;
  return { message, taggedText: displayText };
}

/** The longest time that a reply waits for its voice, in case the provider is slow or doesn't answer. */
const LONGEST_WAIT_MS = 20_000;

/** Replies that are to show with the first sound of their voice. After a reload they are simply shown. */
const awaitingVoice = new Map<string, () => void>();

/**
 * Shows the replies that wait for their voice. Call this before the user's next message is added: what a reply asks
 * for, such as a reminder, no longer counts once a newer message stands below it.
 */
export function showWaitingReplies() {
  for (const show of awaitingVoice.values()) show();
}

// A reply that waits for its voice would be lost with the page.
leaving.add(showWaitingReplies);

/** Whether a message is visible by now. */
export const isMessageShown = ({ id, hidden }: ChatMessage) =>
  !hidden && !awaitingVoice.has(id) && !isPendingToolReply(id);

/** The speech service, if a voice is set up and can be heard; otherwise null. */
export function configuredSpeech(): SpeechService | null {
  return speech.current && isTtsConfigured() && !isTurnedDown() ? speech.current : null;
}

/** Whether replies show only with the first sound of their voice. */
export const showsWithVoice = () => state.settings.replyDisplayMode === 'simultaneous' && configuredSpeech() !== null;

/** Adds a reply to its conversation, which must still exist. Whatever becomes of the voice, the text stays. */
export async function deliverReply(turn: Turn, reply: Reply, voice: SpeechService | null): Promise<void> {
  const { message } = reply;
  const speaker = message.hidden || isSilenced() ? null : voice;
  if (speaker && state.settings.replyDisplayMode === 'simultaneous' && document.visibilityState === 'visible')
    return showWithVoice(turn, reply, speaker);
  keepReply(turn, message);
  showReply(turn, reply);
  if (speaker) speak(speaker, turn, message);
}

/**
 * Speaks what she says by herself, such as a reminder, the way she speaks replies, but interrupts nothing that is being
 * read to the user. Resolves when she begins.
 */
export async function speakUnasked(message: ChatMessage, conversationId: string): Promise<void> {
  const voice = configuredSpeech();
  if (!voice) return;
  await voice.untilSilent();
  if (!isSilenced()) speak(voice, { conversationId }, message);
}

/** Shows a reply with the first sound of its voice. Resolves when it shows. */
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
    turn.emit({ type: 'voice' });
  });
}

function keepReply(turn: Turn, message: ChatMessage) {
  const conversation = findConversation(turn.conversationId)!;
  if (message.toolCalls && !message.hidden) holdToolReply(turn, message.id, turn.isTyped);
  conversation.updatedAt = new Date().toISOString();
  turn.keep(message, conversation);
  saveConversations();
  // A reply has cost time and money, so it is saved now and not after the usual pause.
  Store._flush();
}

/** Shows a reply to the user, and carries out what it asks for. */
function showReply(turn: Turn, { message, taggedText }: Reply) {
  const conversation = findConversation(turn.conversationId);
  if (!conversation) return turn.settle('dropped');
  turn.emit({ type: 'commit', message, conversation });
  turn.settle('replied', { tools: Boolean(message.toolCalls) });

  // A stopped reply carries out nothing.
  if (!turn.signal.aborted)
    guarded(() => agent.current?.carryOut(turn, { taggedText, toolCalls: message.toolCalls ?? [] }));
  void summariseWhenDue(conversation);
}

/** Speaks a message. `show` is called with the first sound, and once more at the end, in case there was none. */
function speak(
  voice: SpeechService,
  { conversationId }: Pick<Turn, 'conversationId'>,
  message: ChatMessage,
  show = () => {},
) {
  const onStart = () => {
    show();
    guarded(() => presentationWhenOpen()?.speakStart?.());
  };
  void voice.speakMessage(message, conversationId, onStart).then(() => {
    show();
    guarded(() => presentationWhenOpen()?.speakEnd?.());
  });
}

/** The plug-in that shows the persona and moves her lips; null while it is closed. */
function presentationWhenOpen() {
  const service = live2dService();
  return service?.isOpen?.() ? service : null;
}

/** The persona is silent while the user speaks: the microphone would hear her. */
const isSilenced = () => state.voiceState === 'listening' || isMuted();

function isMuted(): boolean {
  let muted = false;
  guarded(() => (muted = live2dService()?.isVoiceMuted?.() === true));
  if (muted) console.log('[TTS] AI 声音已静音，跳过语音播放，保留文字回复');
  return muted;
}
