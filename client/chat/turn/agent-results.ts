/** Tells the results of her operations apart from what was said: both are messages of the conversation. */
import type { ChatMessage } from '../../state/records.ts';

/** The heading above what the system says about an operation. */
export const AGENT_RESULT_HEADING = '【AI 操作结果】';

export const isAgentResult = ({ text }: ChatMessage) => text.startsWith(AGENT_RESULT_HEADING);

/** Whether a message holds what an operation has brought, for the model alone. */
export const isResult = ({ role, hidden, toolCalls = [] }: ChatMessage) =>
  role === 'tool' || (role === 'ai' && Boolean(hidden) && toolCalls.length === 0);

/** Whether a message is the result of an operation, asked for by a tool or by a tag. */
export const isObservation = (message: ChatMessage) => isResult(message) || isAgentResult(message);

const isHiddenResult = (message: ChatMessage) =>
  message.role === 'tool' || (message.hidden === true && isAgentResult(message));

/** The last message of the user or the persona. The results of earlier operations may follow it. */
export const lastSaid = (messages: readonly ChatMessage[]) => messages.findLast((message) => !isHiddenResult(message));
