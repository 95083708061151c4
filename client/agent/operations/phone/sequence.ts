/** Takes the steps of one call one after another, and tells the persona what has come of each. */
import { cutEnd, inOneLine } from '../../../base/text.ts';
import { updateTurnTool } from '../../../chat/turn/trace.ts';
import type { OperationContext, OperationResult } from '../../operation.ts';
import { runAgentPhoneOperation } from './chain.ts';
import { describePhoneOperation } from './grammar.ts';
import { parsePhoneOperation } from './parser.ts';

/** How much of a step that wasn't taken reminds her of it. */
const MAX_REMINDER = 60;

const nameOf = (words: string) => parsePhoneOperation(words)?.action;

/** What the user sees of a call while the last of these steps is under way. */
export function rowOf(steps: readonly string[]) {
  const action = nameOf(steps.at(-1)!);
  const summaries = steps.map((words) => {
    const step = parsePhoneOperation(words);
    return step ? describePhoneOperation(step) : words;
  });
  return { kind: 'phone', title: action ? `手机 · ${action}` : '操作手机', summary: summaries.join('；') };
}

/** After a failed step the others aren't taken: they would meet something else than the persona expects. */
export async function takeSteps(steps: readonly string[], { run, row }: OperationContext): Promise<OperationResult> {
  const results: OperationResult[] = [];
  const { record } = run.progress;
  const recorded: string[] = [];
  for (const step of steps) {
    if (results.length > 0) updateTurnTool(row, rowOf(steps.slice(0, results.length + 1)));
    const result = await runAgentPhoneOperation(step, run);
    results.push(result);
    if (!result.ok || result.endsSeries) break;
    // If the app is ended now, nobody notes the whole call.
    recorded.push(`${cutEnd(inOneLine(step), MAX_REMINDER)}：成功`);
    record.push(recorded.at(-1)!);
  }
  for (const line of recorded) record.splice(record.indexOf(line), 1);
  return steps.length === 1 ? results[0]! : joined(steps, results);
}

function joined(steps: readonly string[], results: readonly OperationResult[]): OperationResult {
  const last = results.at(-1)!;
  const left = steps.slice(results.length).map((step) => `· ${cutEnd(inOneLine(step), MAX_REMINDER)}`);
  const advice = [
    ...new Set(results.map((result) => result.advice?.trim())),
    left.length > 0 && `这一步没有做成，所以后面的都没有执行：\n${left.join('\n')}`,
  ].filter(Boolean);
  const result = { ...last, advice: advice.length > 0 ? `\n${advice.join('\n')}` : '' };
  if (results.length === 1) return result;
  return {
    ...result,
    // A refusal would say that nothing has been done, and she would do the earlier steps again.
    ok: last.ok || last.refused === true,
    refused: false,
    isPartial: !last.ok || left.length > 0,
    text: results.map(({ text }, at) => `${at + 1}. ${nameOf(steps[at]!) ?? '操作'}：${text}`).join('\n'),
    foreign: results.some(({ foreign }) => foreign) || last.foreign,
    // What the earlier steps have read isn't for the conversation.
    isForUser: false,
  };
}
