/** Runs the operations that one reply asks for, by tools or by tags, in sight of the user. */
import { thrownMessage } from '../base/errors/thrown.ts';
import { cutEnd, cutMiddle, cutText, inOneLine } from '../base/text.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import { agentMarkPendingReply } from '../chat/turn/tool-replies.ts';
import { recordTurnTool, storeGrowingTrace, type ToolState, updateTurnTool } from '../chat/turn/trace.ts';
import type { ToolCall } from '../state/records.ts';
import { adviceForHalf, LEFT_OUT_STEP, OVERTAKEN_STEP, REFUSED_BEFORE } from './notices.ts';
import type { OperationResult } from './operation.ts';
import { OstrelOps } from './ops.ts';
import { isQuotedCall, ONLY_QUOTED } from './quotations.ts';
import { wasRefused } from './refused-steps.ts';
import { insertAgentResult, insertTagResult, insertToolResults } from './results.ts';
import type { AgentRun } from './run.ts';
import { inUsualWords, type TagStep } from './tag-grammar.ts';
import { tellableOf } from './tellable.ts';
import { confirmTask } from './under-way.ts';

const MAX_SUMMARY = 300;
const MAX_RECALLED_ARGS = 100;
const MAX_SHOWN = 4000;
const CUT = '\n…（已截断）';

/** Runs tool calls one after another. Each gets a result, so that the model sees an answer to every call. */
export async function runToolCalls(run: AgentRun, calls: readonly ToolCall[]): Promise<OperationResult[]> {
  const results: OperationResult[] = [];
  const take = stepsOfReply(run);
  for (const [at, call] of calls.entries()) {
    const refusal = refusalBy(run);
    if (refusal) {
      // All at once: some models ask for thousands of steps, and saving each would hold up the page.
      insertToolResults(run, calls.slice(at), refusal);
      break;
    }
    const result = await take(call.name, call.args, () => runToolCall(run, call));
    insertToolResults(run, [call], result);
    results.push(result);
  }
  storeGrowingTrace(run.conversationId, run.messageId);
  agentMarkPendingReply(run.messageId, run.progress.hasSucceeded);
  return results;
}

async function runToolCall(run: AgentRun, call: ToolCall): Promise<OperationResult> {
  const { name, args, badArgs, raw } = call;
  if (!OstrelOps.resolve(name)) return refuseToolCall(run, call, `没有这项能力：${name}。`);
  if (isQuotedCall(run, call)) return refuseToolCall(run, call, ONLY_QUOTED.text);
  if (badArgs)
    return refuseToolCall(
      run,
      call,
      '参数不是合法 JSON，这一步没有执行。请重新调用，并给出完整参数。',
      adviceForHalf(raw),
    );
  return runOperation(run, name, args);
}

/** Runs tags one after another, since a command may need the file before it. */
export async function runTags(run: AgentRun, steps: readonly TagStep[]): Promise<OperationResult[]> {
  const results: OperationResult[] = [];
  // A broken tag comes last, wherever it stood. So any other step of its series may build on it.
  const take = stepsOfReply(
    run,
    steps.flatMap((step) => ('failure' in step ? seriesOf(step.words) : [])),
  );
  for (const step of steps) {
    if ('notice' in step) insertAgentResult(run, step.notice);
    else if ('failure' in step) results.push(showFailedTag(run, step));
    else {
      const { operation, args } = step;
      results.push(await take(operation, args, () => runOperation(run, operation, args)));
    }
  }
  storeGrowingTrace(run.conversationId, run.messageId);
  const told = refusalToTell(results);
  // If they don't lead on, she explains the failures to the user instead, unless a newer message comes first.
  const isReadByHer = leadOn(results) || run.over.aborted;
  for (const result of results)
    if (result.refused || result.leftOut || isReadByHer) insertTagResult(run, result, result === told);
  return results;
}

/** Takes the steps of one reply, except for those that build on a failed one. */
function stepsOfReply(run: AgentRun, brokenSeries: readonly string[] = []) {
  const endedSeries = new Set(brokenSeries);
  return async (id: string, args: Record<string, unknown>, step: () => Promise<OperationResult>) => {
    const { name = '', isSeries = false } = OstrelOps.resolve(id) ?? {};
    if (endedSeries.has(name)) return leaveOut(run, id, args);
    const result = await step();
    const { ok, refused, endsSeries } = result;
    if (isSeries && (endsSeries || !(ok || refused))) endedSeries.add(name);
    return result;
  };
}

/** The series to which a tag belongs that can't be carried out as it stands. */
const seriesOf = (words = '') =>
  OstrelOps.list('tool')
    .filter(({ isSeries, tagWords }) => isSeries && tagWords?.start.test(inUsualWords(words) ?? words))
    .map(({ name }) => name);

/** Shows a step that isn't taken, since one that it builds on has failed. */
function leaveOut(run: AgentRun, name: string, args: Record<string, unknown>): OperationResult {
  const row = addRow(run, name, args, { state: 'skipped', result: LEFT_OUT_STEP.text });
  OstrelOps.showStep(name, args, { run, row });
  run.progress.noteStep({ name, args, line: recalled(name, args) }, LEFT_OUT_STEP);
  return LEFT_OUT_STEP;
}

/**
 * The refusal that the user reads in place of the persona's words. One is enough, and after a success she goes on and can
 * say it herself.
 */
export const refusalToTell = (results: readonly OperationResult[]): OperationResult | undefined =>
  results.some(({ ok }) => ok) ? undefined : results.find(({ isForUser }) => isForUser);

/** Whether the persona goes on from the results of her tags. From those of tools she always does. */
export const leadOn = (results: readonly OperationResult[]): boolean =>
  !refusalToTell(results) && results.some(({ ok, refused, leadsOn }) => ok || refused || leadsOn);

/** Runs one operation, with a row in the view of the turn. */
async function runOperation(run: AgentRun, name: string, args: Record<string, unknown>): Promise<OperationResult> {
  const row = addRow(run, name, args, { state: 'running' });
  const attempted = await attempt(run, async () => {
    if (wasRefused(run.progress.refusals, { name, args })) {
      OstrelOps.showStep(name, args, { run, row });
      return REFUSED_BEFORE;
    }
    const outcome = await OstrelOps.invoke(name, args, { run, row });
    if (!outcome.refused) return outcome;
    const withdrawn = refusalBy(run);
    if (!withdrawn && !outcome.isAlone) run.progress.refusals.push({ name, args });
    return withdrawn ?? outcome;
  });
  const result = attempted.refused
    ? attempted
    : {
        ...attempted,
        ...(!attempted.ok && { asked: `${labelOf(name)} ${JSON.stringify(args)}` }),
        tellable: await tellableOf(run, name, args, attempted),
      };
  // A step that the user's next message has overtaken may still be taken.
  const isLeft = result.refused && run.over.aborted;
  const line = isLeft ? '' : recalled(name, args);
  run.progress.noteStep({ name, args, line, isAnswer: OstrelOps.resolve(name)?.isAnswer }, result);
  updateTurnTool(row, {
    state: result.ok && !result.isPartial ? 'ok' : result.ok || result.refused ? 'stopped' : 'error',
    result: result.ok ? shown(result.text) : cutMiddle(result.text, MAX_SHOWN, `${CUT}\n`),
  });
  return result;
}

/** Shows a tag that can't be carried out as it stands, and returns the failure. */
function showFailedTag(run: AgentRun, { failure, advice, words = '' }: Extract<TagStep, { failure: string }>) {
  const summary = cutText(inOneLine(words), MAX_SUMMARY);
  recordTurnTool(run.messageId, { kind: 'tool', title: '没有执行', summary, state: 'error', result: failure });
  const result = { ok: false, text: failure, advice, foreign: false };
  run.progress.noteStep({ name: words }, result);
  return result;
}

/** Shows a tool call that can't be carried out at all, and returns the failure. */
function refuseToolCall(run: AgentRun, { name, args }: ToolCall, reason: string, advice = ''): OperationResult {
  addRow(run, name, args, { state: 'error', result: reason });
  const result = { ok: false, text: reason, advice, foreign: false };
  run.progress.noteStep({ name, args }, result);
  return result;
}

function addRow(
  run: AgentRun,
  name: string,
  args: Record<string, unknown>,
  outcome: { state: ToolState; result?: string },
) {
  const summary = summarizeToolArgs(args);
  const title = `调用 ${labelOf(name)}`;
  return recordTurnTool(run.messageId, { kind: 'tool', title, summary, args: shownArgs(args), ...outcome });
}

/** A step as the model is reminded of it. */
const recalled = (name: string, args: Record<string, unknown>) =>
  `${labelOf(name)} ${cutText(summarizeToolArgs(args), MAX_RECALLED_ARGS)}`;

const labelOf = (name: string) => OstrelOps.resolve(name)?.tool || name.trim() || '（未知名）';

/** The result of all further steps once the run is over; null before. */
function refusalBy(run: AgentRun): OperationResult | null {
  if (run.signal.aborted) return { ok: false, refused: true, text: '用户已停止本次操作，这一步没有执行。' };
  return run.over.aborted ? { ok: false, refused: true, text: OVERTAKEN_STEP } : null;
}

async function attempt(run: AgentRun, operation: () => Promise<OperationResult>): Promise<OperationResult> {
  await confirmTask(run);
  const refusal = refusalBy(run);
  if (refusal) return refusal;
  try {
    return await run.operate('操作', () => unlessStopped(run.signal, operation));
  } catch (error) {
    if (run.signal.aborted) return { ok: false, refused: true, text: '用户中途停止了这一步，它可能只做了一部分。' };
    return { ok: false, text: thrownMessage(error) };
  }
}

const summarizeToolArgs = (args: Record<string, unknown>) => cutEnd(JSON.stringify(args), MAX_SUMMARY);

/**
 * The arguments as the view of the turn shows them. Long texts are cut one by one, so that each argument can still be
 * read.
 */
const shownArgs = (args: Record<string, unknown>) =>
  JSON.stringify(args, (_, value) => (typeof value === 'string' ? shown(value) : value));

const shown = (text: string) => (text.length > MAX_SHOWN ? cutText(text, MAX_SHOWN) + CUT : text);
