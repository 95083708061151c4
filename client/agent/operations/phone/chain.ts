/** Takes one step on the phone, from its words to what the persona reads of it. */
import { oneAtATime } from '../../../base/one-at-a-time.ts';
import { port } from '../../../base/port.ts';
import { withoutOwnKeys } from '../../../platform/log-forwarding/text.ts';
import type { DeviceExecResult } from '../../../platform/phone/device.ts';
import { state } from '../../../state/app-state.ts';
import { OVERTAKEN_STEP } from '../../notices.ts';
import type { OperationResult } from '../../operation.ts';
import type { AgentRun } from '../../run.ts';
import { resolvePhoneOpenTarget, verifyPhoneOpenTarget } from './apps.ts';
import { isPhoneSilent, readyBackends, refreshBackendStatus } from './backends.ts';
import { callDeviceQuietly, execPhoneOperation } from './calls.ts';
import { refusalOfFileStep, withMeantPath } from './files.ts';
import { kindOf, PHONE_USAGE, type PhoneOperation } from './grammar.ts';
import { checkOverlayPermission } from './overlay-permission.ts';
import { parsePhoneOperation } from './parser.ts';
import { noteField, noteOtherScreen, noteShown } from './reading.ts';
import { phoneWorkOf, pickPhoneRunMode } from './run-mode.ts';
import { comeToScreen } from './screens.ts';
import { coordsProblem } from './screen/coordinates.ts';
import { parseScreen } from './screen/nodes.ts';
import {
  canLookAtScreen,
  describePhoneScreenshot,
  maybeStashScreenImage,
  needsPicture,
  summarizeUiDumpForModel,
} from './screen/report.ts';
import { refusalOfTouch } from './touch.ts';

export const SWITCHED_OFF =
  '已跳过：手机操作总开关是关闭的。需要时请在 设置 → 能力 → 手机操作 里打开「允许 AI 操作手机」。';
const NO_COMMANDS = `「手机命令」已经不可用：无障碍方式不执行任意命令，而「模块」方式在新版里移除了 shell 直通端点（/api/shell），没有等价替代。
需要操作手机可以用「手机打开 / 手机点击 / 手机滑动 / 手机输入 / 手机按键」；确实要跑系统命令的话，得换到电脑端。`;
const NO_BACKEND =
  '已跳过：这台设备上没有任何可用的实现方式，AI 现在不能操作手机。请到「设置 → 能力 → 手机操作」点「选择实现方式」配置一种（无障碍门槛最低）。';
const SILENT =
  '没有执行：手机的原生设备层没有响应，不知道现在能不能操作手机。这不是用户没有设置好。可以过一会儿再试，或者请用户重启一下应用。';

/** The persona takes a step on the phone. */
export const phoneStepTaken = port<[action: string]>('[Agent] 手机操作没能记下:');

/** The result of a step that isn't taken, for a reason in our own words. */
const notTaken = (text: string, more: Partial<OperationResult> = {}): OperationResult => ({
  ok: false,
  foreign: false,
  text,
  ...more,
});

const noBackend = () => notTaken(isPhoneSilent() ? SILENT : NO_BACKEND);

export async function runAgentPhoneOperation(raw: string, run: AgentRun): Promise<OperationResult> {
  const step = parsePhoneOperation(raw);
  if (!step) return { ok: false, text: `无法识别的手机操作：${raw.trim()}`, advice: `\n${PHONE_USAGE}` };
  if (!state.settings.agentPhoneEnabled) return notTaken(SWITCHED_OFF);
  if (kindOf(step.action) === 'impossible') return notTaken(NO_COMMANDS);
  if (readyBackends().length === 0 && (await refreshBackendStatus()).length === 0) return noBackend();

  const work = phoneWorkOf(run);
  work.isTakingStep = true;
  try {
    return await takeStep(run, step);
  } catch (error) {
    // What the phone doesn't tell her may stand in one of its apps.
    const leadsOn = kindOf(step.action) === 'information';
    return { ok: false, leadsOn, text: `手机操作失败：${(error as Error).message}` };
  } finally {
    work.isTakingStep = false;
  }
}

async function takeStep(run: AgentRun, step: PhoneOperation): Promise<OperationResult> {
  let hint = '';
  if (step.action === '手机打开') {
    const target = await resolvePhoneOpenTarget(run, step.args);
    if (!('pkg' in target)) return { ok: false, leadsOn: true, foreign: true, ...target };
    step.args = target.pkg;
    hint = target.hint ?? '';
  }
  const mode = kindOf(step.action) === 'screen' ? await pickPhoneRunMode(run) : null;
  if (mode === 'none') return noBackend();
  if (mode === 'cancelled')
    return notTaken(
      `已跳过「${step.action}」：你没有选择运行方式（前台 / 后台）。要我做的话跟我说一声，我会再问一次。`,
      { refused: true, isForUser: true },
    );
  if (mode) await comeToScreen(run, mode);
  // Waiting takes nothing from the others.
  const outcome = await (kindOf(step.action) === 'wait' ? act(run, step) : inTurn(() => act(run, step)));
  const result = typeof outcome === 'function' ? await outcome() : outcome;
  return result.ok && hint ? { ...result, text: `${result.text}\n${hint}` } : result;
}

/** The touches without any effect after which she reads that: the first may just have been too early to see it. */
const VAIN_TOUCHES = 2;
const NOTHING_NEW =
  '（最近几次操作以后，画面上没有出现新的变化。不要再重复：换个位置或办法；没有别的办法，就停下来如实告诉用户。）';

/** The result of a look at the screen. */
function seen({ progress }: AgentRun, report: Pick<OperationResult, 'text' | 'advice' | 'news'>): OperationResult {
  const isVain = progress.screen.vainTouches >= VAIN_TOUCHES;
  const advice = [report.advice, isVain && NOTHING_NEW].filter(Boolean).join('\n');
  return { ok: true, foreign: true, ...report, advice };
}

/** What has come of a step: its result, or a function that makes it and no longer needs the phone. */
type Outcome = OperationResult | (() => Promise<OperationResult>);

/** There is one phone, so the steps of all runs follow one another, also on different screens. */
const inTurn = oneAtATime((step: () => Promise<Outcome>) => step());

async function act(run: AgentRun, step: PhoneOperation): Promise<Outcome> {
  run.signal.throwIfAborted();
  if (run.over.aborted) return notTaken(OVERTAKEN_STEP, { refused: true });
  const { action } = step;
  // By now it is settled which screen the step is for.
  run.showAction(action);
  if (kindOf(action) === 'screen') await checkOverlayPermission(run);
  const problem = await coordsProblem(step, () => takeShot(run));
  if (problem) return notTaken('坐标不对，所以没有执行。', { leadsOn: true, advice: problem });

  step.args = await withMeantPath(run, step);
  const refusal = (await refusalOfTouch(run, step)) ?? (await refusalOfFileStep(run, step));
  if (refusal) return refusal;

  phoneStepTaken.call(action);
  if (action === '手机打开') noteOtherScreen(run, { isKnown: run.isOfPlugin });
  const reply = execPhoneOperation(run, step);
  const rest = restOfLook(run, action);
  return resultOf(run, step, await reply, await rest);
}

/**
 * Reads what belongs to a look at the screen beside what the step reads: the list to a picture, and the other way round.
 * Each takes a phone some time, and they should show the same moment.
 */
function restOfLook(run: AgentRun, action: string): Promise<DeviceExecResult | null> | null {
  if (action === '手机截图') return callDeviceQuietly(run, '手机查看界面');
  return action === '手机查看界面' && needsPicture(run) ? takeShot(run) : null;
}

const takeShot = (run: AgentRun) => callDeviceQuietly(run, '手机截图');

async function resultOf(
  run: AgentRun,
  step: PhoneOperation,
  reply: DeviceExecResult,
  rest: DeviceExecResult | null,
): Promise<Outcome> {
  const { action, args } = step;
  // The settings may be on the screen, where a phone's other apps can read the user's keys.
  const text = withoutOwnKeys(reply.text || reply.message || `${action} 完成`);
  if (action === '手机截图' && reply.imageBase64) {
    const dump = withoutOwnKeys(rest?.text ?? '');
    noteShown(run, parseScreen(dump));
    // Others may use the phone meanwhile: a vision model takes its time.
    return async () => seen(run, await describePhoneScreenshot(run, reply, text, dump));
  }
  if (action === '手机查看界面') {
    noteShown(run, parseScreen(text));
    await maybeStashScreenImage(run, text, async () => rest ?? takeShot(run));
    return seen(run, summarizeUiDumpForModel(text, canLookAtScreen(run)));
  }
  // The second display says nothing about what the user's own screen shows.
  const obstacle =
    action === '手机打开' && phoneWorkOf(run).usedBackend === 'accessibility'
      ? await verifyPhoneOpenTarget(run, args)
      : null;
  const replaced = noteField(run, step);
  const more = replaced ? replacedWords(replaced) : obstacle;
  const words = more ? `${text}\n${more.text}` : text;
  return { ok: true, endsSeries: obstacle !== null, foreign: true, text: words, advice: more?.advice };
}

/** What she should know once a text has replaced the words in a field. */
const replacedWords = (words: string) => ({
  text: `这个输入框里刚才显示的“${words}”，已经换成新的文字。`,
  // Phones list the hint in an empty field like a text.
  advice: '如果那是用户写好、还要留的内容，就现在把它和新的文字连在一起，再输入一次；是提示文字就不用管。',
});
