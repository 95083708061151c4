/**
 * Whether a model has read its whole prompt. Some servers on the user's own machines, above all Ollama, cut one that is
 * longer than their context without a word, and with its beginning the persona is gone.
 */
import { isLocalAddress } from '../../../common/local-address.ts';
import { CONTEXT_TOO_SMALL } from '../../base/errors/presentation.ts';
import { extractTextContent } from '../../providers/chat/reply.ts';
import type { ChatTarget, RequestMessage } from '../../providers/types.ts';
import { chatNotice } from '../services.ts';

/** No context is smaller. Some gateways count only what their service had to read anew. */
const SMALLEST_CONTEXT = 1024;

/** More than any common model gets out of one token, in Chinese as in English. */
const BYTES_PER_TOKEN = 5.5;

/** Whether a model has read only a part of these messages. `promptTokens`: how much it has read. */
export function isPromptCut(
  { baseUrl }: ChatTarget,
  messages: readonly RequestMessage[],
  promptTokens: number,
): boolean {
  if (!isLocalAddress(baseUrl) || promptTokens < SMALLEST_CONTEXT) return false;
  const { size } = new Blob(messages.map(({ content }) => extractTextContent(content)));
  // A cut prompt fills the context to the last token, and the sizes of contexts are powers of two.
  return Number.isInteger(Math.log2(promptTokens)) || promptTokens < size / BYTES_PER_TOKEN;
}

/** The models of which the user knows since the page was loaded. */
const told = new Set<string>();

/** Tells the user, once for each model, if it has read only a part of these messages. */
export function checkPromptSize(model: ChatTarget, messages: readonly RequestMessage[], promptTokens: number) {
  const key = `${model.baseUrl}|${model.model}`;
  if (told.has(key) || !isPromptCut(model, messages, promptTokens)) return;
  told.add(key);
  chatNotice.call(CONTEXT_TOO_SMALL);
}
