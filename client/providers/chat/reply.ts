import {
  PICTURE_NOTE,
  PictureFilter,
  withPictureNotes,
  withPictureNotesSoFar,
} from '../../../common/pictures-in-text.ts';
import { ClientApiError } from '../../base/errors/client-api-error.ts';
import { MAX_REPLY_CHARACTERS, type StreamFormat } from '../../base/stream/consume.ts';
import { cutText } from '../../base/text.ts';
import type { FunctionTool, ReplyInfo } from '../types.ts';
import { understoodCalls } from './calls.ts';
import { withoutMarks, withoutUnfinishedMark } from './marks.ts';
import { stripThinkTags } from './thoughts.ts';
import { callsAtEnd, separateCalls, withoutWrittenCalls } from './written-calls.ts';

/** The text of a message's content, which is text or a list of parts. Pictures count as empty. */
export function extractTextContent(content: unknown): string {
  return [content].flat().map(partText).join('');
}

function partText(part: any): string {
  const text = typeof part === 'object' ? (part?.text ?? part?.content ?? part?.transcript) : part;
  return String(text ?? '');
}

/** The text of a reply's content, with a note for each picture among its parts. */
export const replyText = (content: unknown): string =>
  [content]
    .flat()
    .map((part) => partText(part) || noteFor(part))
    .join('');

/** The note in place of a part of a reply, if that is a picture. */
export const noteFor = (part: any): string => (/image/.test(part?.type) ? PICTURE_NOTE : '');

/**
 * Reads a stream without the letters of long pictures: they would slow down whoever shows the reply, and fill the room that
 * it has.
 */
export function withoutPictureLetters({ id, readEvent, composeReply }: StreamFormat): StreamFormat {
  const filters = { text: new PictureFilter(), reasoning: new PictureFilter() };
  return {
    id,
    readEvent: (event) =>
      readEvent(event).map((chunk) =>
        chunk.kind === 'text' || chunk.kind === 'reasoning'
          ? { ...chunk, text: filters[chunk.kind].take(chunk.text) }
          : chunk,
      ),
    composeReply: (reply) =>
      composeReply({
        ...reply,
        text: reply.text + filters.text.finish(),
        reasoning: reply.reasoning + filters.reasoning.finish(),
      }),
  };
}

// Finish reasons of incomplete replies, in all formats and their gateways.
const LACKED_ROOM = /^(length|max_tokens|max_output_tokens|incomplete)$/i;
/** The model declined, or its provider withheld what it had written. Google adds which of its filters did. */
const DECLINED =
  /^(refusal|content[_-]filter(ed)?|sensitive|safety|prohibited_content|blocklist|spii|recitation|guardrail_intervened)(:.*)?$/i;
/**
 * The reply was broken off, and a higher output limit wouldn't help. The last reason comes from our own stream reader.
 */
const BROKE_OFF =
  /^(error|network_error|model_length|model_context_window_exceeded|insufficient_system_resource|unfinished)$/i;

/** Whether the reply reached the output limit. */
export const reachedOutputLimit = (finishReason: string) => LACKED_ROOM.test(finishReason);
/** Whether the model declined, perhaps in the middle of its reply. */
export const hasDeclined = (finishReason: string) => DECLINED.test(finishReason);
export const isCutOff = (finishReason: string) =>
  reachedOutputLimit(finishReason) || hasDeclined(finishReason) || BROKE_OFF.test(finishReason);

const MAX_REFUSAL = 500;

/** The failure of a reply that holds nothing for its reader: the model declined, or else the reason given here. */
export const emptyReplyError = (info: ReplyInfo, reason: string): ClientApiError =>
  hasDeclined(info.finishReason) ? declinedError(info) : new ClientApiError('EMPTY_MODEL_OUTPUT', reason);

export function declinedError({ refusal, finishReason }: ReplyInfo): ClientApiError {
  // Other reasons than this one are those of a service's filter, which may have been about what the model had to read.
  if (finishReason !== 'refusal')
    return new ClientApiError('MODEL_DECLINED', '服务商的内容审核没有通过。', { status: 200 });
  const words = cutText(refusal.trim(), MAX_REFUSAL);
  return new ClientApiError('MODEL_DECLINED', `模型拒绝了这次请求${words ? `，它说：“${words}”` : '，没有说明理由。'}`);
}

/**
 * The reply's visible text. Only a reply with tool calls may be empty. Those that the model has written into its text
 * join the others in `info`.
 */
export function normalizeChatReply(content: unknown, info: ReplyInfo, tools: readonly FunctionTool[] = []): string {
  const written = cutText(extractTextContent(content), MAX_REPLY_CHARACTERS);
  const { words, calls } = separateCalls(stripThinkTags(written), tools, info.toolCalls.length > 0);
  const noted = withPictureNotes(words);
  const isUnfinished = isCutOff(info.finishReason);
  const text = withoutMarks(isUnfinished ? withoutUnfinishedMark(noted) : noted);
  // Some models call a tool before they have closed their thoughts, and then wait for its result.
  if (!text && info.toolCalls.length + calls.length === 0 && !isUnfinished)
    calls.push(...callsAtEnd(info.reasoning || written, tools));
  info.toolCalls = understoodCalls(info.toolCalls, calls, tools, isUnfinished);
  if (text || info.toolCalls.length > 0) return text;
  throw emptyReplyError(
    info,
    info.reasoning.trim() || written.trim()
      ? '模型只返回了思考内容，没有生成可见回复，请重试或缩短输出。'
      : '模型返回了空回复，请重试。',
  );
}

/** The visible text of a reply that is still arriving. */
export const visibleSoFar = (written: string): string =>
  withoutMarks(withoutWrittenCalls(stripThinkTags(withoutUnfinishedMark(withPictureNotesSoFar(written)))));
