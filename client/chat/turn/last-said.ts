/** Finds the last words in a conversation, behind which the results of her operations may stand. */
import { isAgentResult } from '../../../common/agent-results.ts';
import type { ChatMessage } from '../../state/records.ts';

const isHiddenResult = (message: ChatMessage) =>
  message.role === 'tool' || (message.hidden === true && isAgentResult(message));

/** The last message of the user or the persona. The results of earlier operations may follow it. */
export const lastSaid = (messages: readonly ChatMessage[]) => messages.findLast((message) => !isHiddenResult(message));
