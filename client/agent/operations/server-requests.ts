/** Has the server carry out a step of an operation, and asks the user where the server leaves it to them. */
import type { AgentReply } from '../../../common/protocol/agent.ts';
import { updateTurnTool } from '../../chat/turn/trace.ts';
import { fetchFromServer, recordIn } from '../../platform/server/ask.ts';
import { currentAgentAccess } from '../../state/agent-access.ts';
import { type Approval, requestApproval } from '../approvals.ts';
import type { OperationContext, OperationResult } from '../operation.ts';
import type { AgentRun } from '../run.ts';

export interface Question extends Approval {
  /** The status of the step while the user decides. */
  waiting: string;
  /** The status of the step once the user has allowed it. */
  allowed: string;
  /** What the model reads when the user has refused. */
  refused: string;
  /** What the model may do then. */
  instead?: string;
  /** Whether the user's yes holds for the same question until the task ends. */
  lasts?: true;
}

/** The user has refused the step. The message is for the model. */
class NotAllowed extends Error {
  readonly advice: string;
  /** As in an `OperationResult`. */
  readonly isAlone: boolean;

  constructor({ refused, instead = '' }: Question, isAlone = false) {
    super(refused);
    this.advice = instead;
    this.isAlone = isAlone;
  }
}

/** The server hasn't taken the step. */
class NotDone extends Error {
  readonly advice: string;

  constructor({ message = '', advice = '' }: AgentReply) {
    super(message || '未知错误');
    this.advice = advice;
  }
}

/** The result of an operation that threw this error. */
export const failureOf = (error: unknown): OperationResult => ({
  ok: false,
  refused: error instanceof NotAllowed,
  ...(error instanceof NotAllowed && error.isAlone && { isAlone: true }),
  text: (error as Error).message,
  ...((error instanceof NotDone || error instanceof NotAllowed) && error.advice && { advice: `\n${error.advice}` }),
});

const OUTDATED = '用户允许以后，权限或目标又有了变化，所以这一步没有执行。仍然需要的话请重新来一次，用户会再确认。';

/** Sends a request. If the server wants the user's consent, asks them and sends it once more. */
export async function withConsent<Reply extends AgentReply>(
  context: OperationContext,
  send: (consent: Reply | null) => Promise<Reply>,
  questionFor: (reply: Reply) => Question | null,
): Promise<Reply> {
  const reply = await send(null);
  const question = questionFor(reply);
  if (!question) return succeeded(reply);
  const { consents } = context.run.progress;
  const key = `${question.action} ${question.literal}`;
  if (!consents.get(key) && !(await allows(context, question))) throw new NotAllowed(question);
  if (question.lasts) consents.set(key, true);
  const final = await send(reply);
  if (questionFor(final)) throw new Error(OUTDATED);
  return succeeded(final);
}

/**
 * Asks the user, but only once in a task for everything with the same `key`: their answer holds until the task ends.
 * Throws if they refuse. She may then go on with what doesn't need this consent.
 */
export async function askForConsent(context: OperationContext, question: Question, key: string) {
  const { progress, over } = context.run;
  const isAllowed = progress.consents.get(key) ?? (await allows(context, question));
  // The user's next message withdraws a question, and answers nothing.
  if (!over.aborted) progress.consents.set(key, isAllowed);
  if (!isAllowed) throw new NotAllowed(question, true);
}

/** Asks the user in sight of the step, and returns whether they allow it. */
async function allows({ run, row }: OperationContext, question: Question): Promise<boolean> {
  updateTurnTool(row, { result: question.waiting });
  const isAllowed = await requestApproval(run, question);
  if (isAllowed) updateTurnTool(row, { result: question.allowed, resetTimer: true });
  return isAllowed;
}

/** Returns the reply of a successful step. Throws the reason if the step failed. */
export function succeeded<Reply extends AgentReply>(reply: Reply): Reply {
  if (!reply.ok) throw new NotDone(reply);
  return reply;
}

/** `asked`: what else the route wants to know; what is missing or false is left out. */
export function get<Reply extends AgentReply>(
  run: AgentRun,
  route: string,
  asked: Record<string, string | boolean | undefined>,
): Promise<Reply> {
  const given = Object.entries(asked).flatMap(([name, value]) => (value ? [[name, String(value)]] : []));
  return answerOf(run, `${route}?${new URLSearchParams([['access', currentAgentAccess()], ...given])}`);
}

export const post = <Request, Reply extends AgentReply>(
  run: AgentRun,
  route: string,
  request: Omit<Request, 'access'>,
  describeStatus?: (status: number) => string,
): Promise<Reply> => answerOf(run, route, { access: currentAgentAccess(), ...request }, describeStatus);

/**
 * Asks the server without a time limit, until the run is stopped. `describeStatus` words the failure for the model when
 * the answer isn't the server's own.
 */
async function answerOf<Reply extends AgentReply>(
  run: AgentRun,
  url: string,
  json?: object,
  describeStatus = (status: number) => `HTTP ${status}`,
): Promise<Reply> {
  try {
    const response = await fetchFromServer(url, { json, signal: run.signal });
    return (await recordIn<Reply>(response)) ?? ({ ok: false, message: describeStatus(response.status) } as Reply);
  } catch (error) {
    throw new Error(`与本机服务的连接出了问题：${(error as Error).message}`, { cause: error });
  }
}
