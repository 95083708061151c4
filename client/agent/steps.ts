/** Runs one operation in sight of the user, whichever way the model asked for it. */
import { cutText } from '../base/text.ts';
import { unlessStopped } from '../base/unless-stopped.ts';
import { recordTurnTool, updateTurnTool } from '../chat/turn/trace.ts';
import { OstrelOps, type OperationResult } from './ops.ts';
import type { AgentRun } from './run.ts';

const MAX_SUMMARY = 300;
const MAX_RECALLED_ARGS = 100;
const MAX_SHOWN = 4000;

/** Executors name their row more exactly, and report failures as results. */
export async function perform(run: AgentRun, name: string, args: Record<string, unknown>): Promise<OperationResult> {
  const label = OstrelOps.resolve(name)?.tool || name.trim() || '（未知名）';
  const summary = summarizeToolArgs(args);
  const row = recordTurnTool(run.messageId, {
    kind: 'tool',
    title: `调用 ${label}`,
    summary,
    args: shownArgs(args),
    state: 'running',
  });
  const result = await attempt(run, () => OstrelOps.invoke(name, args, { run, row }));
  run.record.push(`${label} ${cutText(summary, MAX_RECALLED_ARGS)}：${result.ok ? '成功' : '没有成功'}`);
  updateTurnTool(row, {
    state: result.ok ? 'ok' : result.refused ? 'stopped' : 'error',
    result: shown(result.text),
  });
  return result;
}

/** For a step that can't be carried out at all. */
export function refuse(run: AgentRun, name: string, args: Record<string, unknown>, reason: string): OperationResult {
  const summary = summarizeToolArgs(args);
  const title = `调用 ${name.trim() || '（未知名）'}`;
  recordTurnTool(run.messageId, {
    kind: 'tool',
    title,
    summary,
    args: shownArgs(args),
    state: 'error',
    result: reason,
  });
  return { ok: false, text: reason };
}

async function attempt(run: AgentRun, operation: () => Promise<OperationResult>): Promise<OperationResult> {
  if (run.signal.aborted) return { ok: false, refused: true, text: '用户已停止本次操作，这一步没有执行。' };
  try {
    return await run.operate('操作', () => unlessStopped(run.signal, operation));
  } catch (error) {
    if (run.signal.aborted) return { ok: false, refused: true, text: '用户中途停止了这一步，它可能只做了一部分。' };
    return { ok: false, text: (error as Error).message || '执行出错' };
  }
}

function summarizeToolArgs(args: Record<string, unknown>): string {
  const text = JSON.stringify(args);
  return text.length > MAX_SUMMARY ? `${cutText(text, MAX_SUMMARY)}…` : text;
}

/** Cut text by text, so that they can still be read one by one. */
const shownArgs = (args: Record<string, unknown>) =>
  JSON.stringify(args, (_, value) => (typeof value === 'string' ? shown(value) : value));

const shown = (text: string) => (text.length > MAX_SHOWN ? `${cutText(text, MAX_SHOWN)}\n…（已截断）` : text);
