/**
 * Notes in each conversation what the persona is doing there. If the system ends the page, the next one finds that, tells
 * the user, and she can take it up. Other pages hear from the server that this one is still at work.
 */
import { AT_WORK_MS, type AtWorkAnswer, type PageAtWork } from '../../common/protocol/relay.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import { hasServer } from '../platform/edition.ts';
import { askServer } from '../platform/server/ask.ts';
import { signOfLife } from '../platform/server/contact.ts';
import { parts, Store } from '../platform/store/index.ts';
import { findConversation } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { saveConversations } from '../state/conversations.ts';
import type { TaskUnderWay } from '../state/records.ts';
import { MAX_STEPS } from './notices.ts';
import { type AgentRun, agentRunsChanged, isSuperseded, ownRuns } from './run.ts';

/** What this page has noted, by conversation. */
const noted = new Map<string, TaskUnderWay>();

/** Whether a run's end is worth telling. A reminder's task has no message that could be sent again. */
const isNoted = (run: AgentRun) =>
  run.messageId !== '' && !run.progress.looksDone && !run.over.aborted && !isSuperseded(run);

function noteRuns() {
  const tasks = new Map(
    ownRuns()
      .filter(isNoted)
      .map((run) => [run.conversationId, taskOf(run)]),
  );
  const changed = [...new Set([...noted.keys(), ...tasks.keys()])].filter(
    (id) => JSON.stringify(noted.get(id)) !== JSON.stringify(tasks.get(id)),
  );
  if (changed.length === 0) return;
  const messages = messagesAtWork();
  for (const id of changed) note(id, tasks.get(id));
  if (messagesAtWork().join() !== messages.join()) void tellServer();
  saveConversations();
  // A step that has begun can't be undone, so it is saved now and not after the usual pause.
  Store._flush();
}

const taskOf = ({ latestMessageId, operation, progress }: AgentRun): TaskUnderWay => ({
  messageId: latestMessageId,
  page: Store.clientId(),
  doing: operation,
  done: progress.record.slice(-MAX_STEPS),
});

function note(conversationId: string, task: TaskUnderWay | undefined) {
  const conversation = findConversation(conversationId);
  if (task) noted.set(conversationId, task);
  else noted.delete(conversationId);
  if (!conversation) return;
  if (task) conversation.underWay = task;
  // Another page may have begun something meanwhile.
  else if (conversation.underWay?.page === Store.clientId()) delete conversation.underWay;
}

/** Leaves the note of a run in its conversation, as the page is being closed and nobody ends the task. */
export function leaveNote({ conversationId }: AgentRun) {
  const conversation = findConversation(conversationId);
  if (conversation?.underWay?.page === Store.clientId()) conversation.underWay = { ...conversation.underWay, page: '' };
}

const messagesAtWork = () => [...noted.values()].map(({ messageId }) => messageId);

/** What the server has left to this page, and until when no other page gets it. */
let claim = { messages: [] as readonly string[], until: 0 };

const isClaimed = (messageId: string) =>
  !hasServer() || (claim.messages.includes(messageId) && Date.now() < claim.until);

/** Tells the server for which messages she does something here. Completes with those that another page has. */
async function tellServer(messages: readonly string[] = messagesAtWork()): Promise<readonly string[]> {
  if (!hasServer()) return [];
  const until = Date.now() + AT_WORK_MS;
  const wasSilent = !messages.every(isClaimed);
  const json: PageAtWork = { page: Store.clientId(), answering: [...messages] };
  // Whoever can't be told now is told with the next sign of life.
  const { ok, elsewhere = [] } = await askServer<AtWorkAnswer>(ROUTES.atWork, { json, keepalive: true }).catch(
    (): AtWorkAnswer => ({ ok: false }),
  );
  // Another page may have taken up a task meanwhile, and finished it. That has to be known before this one goes on.
  if (ok && (!wasSilent || (await parts.refresh())))
    claim = { messages: messages.filter((id) => !elsewhere.includes(id)), until };
  return elsewhere;
}

/**
 * Ends a run if another page has its task, or has finished it while this device slept. To be awaited before whatever
 * can't be undone. It only takes time with the first step, and after a silence. Without a server, the run goes on.
 */
export async function confirmTask(run: AgentRun) {
  const { latestMessageId: id, over } = run;
  if (!isNoted(run) || isClaimed(id)) return;
  const elsewhere = await unlessStopped(over, () => tellServer([...messagesAtWork(), id])).catch(
    (): readonly string[] => [],
  );
  if (elsewhere.includes(id)) run.giveUp();
}

/** Whether another page goes on with a run's task, or has finished it: its reply has removed the note. */
function isTakenOver({ conversationId, latestMessageId: id }: AgentRun): boolean {
  if (noted.get(conversationId)?.messageId !== id) return false;
  const { page } = findConversation(conversationId)?.underWay ?? {};
  return page ? page !== Store.clientId() : !isClaimed(id);
}

/** Begins to note what she does. */
export function noteTasks() {
  agentRunsChanged.add(noteRuns);
  changes.conversations.add(() =>
    ownRuns()
      .filter(isTakenOver)
      .forEach((run) => run.giveUp()),
  );
  signOfLife.add(() => noted.size > 0 && tellServer());
}
