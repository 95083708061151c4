/**
 * How much room a model has for a prompt: whether it reads a long dialogue, and whether it has read all. Some servers on
 * the user's own machines, above all Ollama, cut a prompt that is longer than their context without a word, and with its
 * beginning the persona is gone.
 */
import { isLocalAddress } from '../../../common/local-address.ts';
import { CONTEXT_TOO_SMALL } from '../../base/errors/presentation.ts';
import { extractTextContent } from '../../providers/chat/reply.ts';
import type { ChatTarget, RequestMessage } from '../../providers/types.ts';
import { refusedFor } from '../refused-messages.ts';
import { chatNotice } from '../services.ts';

const nameOf = ({ baseUrl, model }: ChatTarget) => `${baseUrl}|${model}`;

/** The models that have found a long dialogue too long, and not a short one, since the page was loaded. */
const narrow = new Set<string>();

/** Whether a model reads only the last messages. One on the user's own machine reads slowly, and often has little room. */
export const isBrief = (model: ChatTarget): boolean => isLocalAddress(model.baseUrl) || narrow.has(nameOf(model));

/** Asks a model, and if that was too long for it, with a short dialogue. */
export async function askWithinRoom(model: ChatTarget, ask: () => Promise<string>): Promise<string> {
  try {
    return await ask();
  } catch (error) {
    if (refusedFor(error) !== 'length' || isBrief(model)) throw error;
    narrow.add(nameOf(model));
    return ask().catch((failure: unknown) => {
      narrow.delete(nameOf(model));
      throw failure;
    });
  }
}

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
  const key = nameOf(model);
  if (told.has(key) || !isPromptCut(model, messages, promptTokens)) return;
  told.add(key);
  chatNotice.call(CONTEXT_TOO_SMALL);
}
