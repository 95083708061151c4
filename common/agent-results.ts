/** Tells the results of her operations apart from what was said: both are messages of the conversation. */

/** The heading above what the system says about an operation. */
export const AGENT_RESULT_HEADING = '【AI 操作结果】';

interface Message {
  role?: string;
  text: string;
  hidden?: boolean;
  toolCalls?: readonly unknown[];
}

export const isAgentResult = ({ text }: Message) => text.startsWith(AGENT_RESULT_HEADING);

/** Whether a message holds what an operation has brought, for the model alone. */
export const isResult = ({ role, hidden, toolCalls = [] }: Message) =>
  role === 'tool' || (role === 'ai' && Boolean(hidden) && toolCalls.length === 0);

/** Whether a message is the result of an operation, asked for by a tool or by a tag. */
export const isObservation = (message: Message) => isResult(message) || isAgentResult(message);
