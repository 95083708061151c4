import { toClientApiError } from '../../base/errors/coerce.ts';
import { unlessStopped } from '../../base/unless-stopped.ts';
import type { Conversation } from '../../state/records.ts';
import { fallbackChatChainSettings } from '../models/pairs.ts';
import { callAI } from '../roleplay/call-ai.ts';
import type { ReplyChunk, RoleplayCallOptions } from '../roleplay/options.ts';
import { agent } from '../services.ts';
import { freshReplyInfo, type ChatRequestSettings, type ReplyInfo } from '../types.ts';
import { finalMessage, planNextAttempt } from './plan.ts';
import type { Turn } from './turn.ts';

export type TurnOptions = RoleplayCallOptions & { includeVoiceJp: boolean; replyInfo: ReplyInfo };

/** What all attempts of a turn share. */
export function turnOptions(turn: Turn, conversation: Conversation, includeVoiceJp: boolean): TurnOptions {
  const { message, signal } = turn;
  return {
    conversation,
    answered: message,
    includeVoiceJp,
    signal,
    imageDataUrl: message.imageRequestDataUrl || message.imageDataUrl,
    onNotice: (text) => turn.tell({ type: 'notice', text }),
    onPhase: (phase) => turn.tell({ type: 'phase', phase }),
    replyInfo: freshReplyInfo(),
    // A picture of the phone's screen takes the place of the user's.
    ...agent.agentToolOptions?.(),
  };
}

/** Asks until an attempt succeeds or the plan is used up. */
export async function runAttempts(turn: Turn, options: TurnOptions): Promise<string> {
  const start = performance.now();
  const fallbacks = fallbackChatChainSettings(options.conversation);
  for (let failures = 0; ; ) {
    try {
      // The conversation's own model comes first, and again where there is no fallback.
      const text = await attempt(turn, options, fallbacks[failures - 1] ?? null);
      console.log(`[TIMING] 文字模型完成: ${Math.round(performance.now() - start)}ms`);
      return text;
    } catch (error) {
      if (turn.isStop(error)) throw error;
      failures += 1;
      const next = planNextAttempt(error, failures, fallbacks.length);
      if (!next) throw Object.assign(error as Error, { message: finalMessage(error as Error, failures, fallbacks.length) });

      const { code, message } = toClientApiError(error);
      console.warn(`[Chat] 请求失败（${code}），${next.step}：`, message);
      turn.tell({ type: 'notice', text: next.notice });
      await unlessStopped(turn.signal, () => new Promise((later) => setTimeout(later, next.waitMs)));
    }
  }
}

/** Without `settings` the conversation's own model is asked. */
async function attempt(turn: Turn, options: TurnOptions, settings: ChatRequestSettings | null): Promise<string> {
  let reasoned = false;
  const onDelta = ({ kind, text, phase }: ReplyChunk) => {
    reasoned ||= kind === 'reasoning';
    turn.tell({ type: kind, text, phase });
  };
  const reply = await unlessStopped(turn.signal, () => callAI(turn.message.text, { ...options, onDelta }, settings));

  // A reply that didn't stream brings its thoughts all at once.
  const thoughts = options.replyInfo.reasoning.trim();
  if (thoughts && !reasoned) turn.tell({ type: 'reasoning', text: thoughts });
  return reply;
}
