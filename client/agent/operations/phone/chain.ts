/** Takes one step on the phone, from its words to what the persona reads of it. */
import { oneAtATime } from '../../../base/one-at-a-time.ts';
import type { DeviceExecResult } from '../../../platform/phone/device.ts';
import { state } from '../../../state/app-state.ts';
import { OVERTAKEN_STEP } from '../../notices.ts';
import type { OperationResult } from '../../ops.ts';
import type { AgentRun } from '../../run.ts';
import { resolvePhoneOpenTarget, verifyPhoneOpenTarget } from './apps.ts';
import { readyBackends, refreshBackendStatus } from './backends.ts';
import { callDeviceQuietly, execPhoneOperation } from './calls.ts';
import { parsePhoneOperation, PHONE_USAGE, type PhoneAction, type PhoneOperation } from './grammar.ts';
import { checkOverlayPermission } from './overlay-permission.ts';
import { phoneStepShown } from './ports.ts';
import { phoneWorkOf, pickPhoneRunMode } from './run-mode.ts';
import {
  coordsProblem,
  describePhoneScreenshot,
  maybeStashScreenImage,
  noteScreenSize,
  summarizeUiDumpForModel,
} from './screen/index.ts';

export const SWITCHED_OFF =
  '已跳过：手机操作总开关是关闭的。需要时请在 设置 → 能力 → 手机操作 里打开「允许 AI 操作手机」。';
const NO_COMMANDS = `「手机命令」已经不可用：无障碍方式不执行任意命令，而「模块」方式在新版里移除了 shell 直通端点（/api/shell），没有等价替代。
需要操作手机可以用「手机打开 / 手机点击 / 手机滑动 / 手机输入 / 手机按键」；确实要跑系统命令的话，得换到电脑端。`;
const NO_BACKEND =
  '已跳过：这台设备上没有任何可用的实现方式，AI 现在不能操作手机。请到「设置 → 能力 → 手机操作」点「选择实现方式」配置一种（无障碍门槛最低）。';

/** Steps on the screen, which need a way to operate it. */
const SCREEN_ACTIONS: readonly PhoneAction[] = [
  '手机查看界面',
  '手机截图',
  '手机点击',
  '手机滑动',
  '手机输入',
  '手机按键',
  '手机打开',
];

const failure = (text: string, more: Partial<OperationResult> = {}): OperationResult => ({
  ok: false,
  foreign: false,
  text,
  ...more,
});

export async function runAgentPhoneOperation(raw: string, run: AgentRun): Promise<OperationResult> {
  const step = parsePhoneOperation(raw);
  if (!step) return failure(`无法识别的手机操作：${raw.trim()}`, { foreign: undefined, advice: `\n${PHONE_USAGE}` });
  if (!state.settings.agentPhoneEnabled) return failure(SWITCHED_OFF);
  if (step.action === '手机命令') return failure(NO_COMMANDS);
  if (readyBackends().length === 0 && (await refreshBackendStatus()).length === 0) return failure(NO_BACKEND);

  if (step.action === '手机打开') {
    const target = await resolvePhoneOpenTarget(run, step.args);
    if (typeof target !== 'string') return failure(target.failure, { foreign: true, advice: target.advice });
    step.args = target;
  }
  const mode = SCREEN_ACTIONS.includes(step.action) ? await pickPhoneRunMode(run) : null;
  if (mode === 'none') return failure(NO_BACKEND);
  if (mode === 'cancelled')
    return failure(
      `已跳过「${step.action}」：你没有选择运行方式（前台 / 后台）。要我做的话跟我说一声，我会再问一次。`,
      { refused: true, isForUser: true },
    );
  try {
    // Waiting takes nothing from the others.
    const outcome = await (step.action === '手机等待' ? act(run, step) : inTurn(() => act(run, step)));
    return 'shot' in outcome ? await describe(run, outcome) : outcome;
  } catch (error) {
    return failure(`手机操作失败：${(error as Error).message}`, { foreign: undefined });
  }
}

/** A screenshot, with what the screen says about itself at the same time. */
interface Screen {
  shot: DeviceExecResult;
  text: string;
  dump: string;
}

/** There is one phone, so the steps of all runs follow one another. */
const inTurn = oneAtATime((step: () => Promise<OperationResult | Screen>) => step());

async function act(run: AgentRun, step: PhoneOperation): Promise<OperationResult | Screen> {
  run.signal.throwIfAborted();
  if (run.over.aborted) return failure(OVERTAKEN_STEP, { refused: true });
  const { action } = step;
  // By now it is settled which screen the step is for.
  run.showAction(action);
  if (SCREEN_ACTIONS.includes(action)) await checkOverlayPermission(run);
  const problem = await coordsProblem(step, () => lookAgain(run));
  if (problem) return failure('坐标不在屏幕里，所以没有执行。', { advice: problem });

  phoneStepShown.call(action);
  const reply = await execPhoneOperation(run, step);
  const text = reply.text || reply.message || `${action} 完成`;
  if (action === '手机截图' && reply.imageBase64) return { shot: reply, text, dump: await readDump(run) };
  if (action === '手机查看界面') {
    await maybeStashScreenImage(run, () => callDeviceQuietly(run, '手机截图'));
    return { ok: true, foreign: true, ...summarizeUiDumpForModel(text) };
  }
  // The second display says nothing about what the user's own screen shows.
  const obstacle =
    action === '手机打开' && phoneWorkOf(run).usedBackend === 'accessibility'
      ? await verifyPhoneOpenTarget(run, step.args)
      : null;
  const words = obstacle ? `${text}\n${obstacle.failure}` : text;
  return { ok: true, foreign: true, text: words, advice: obstacle?.advice };
}

async function lookAgain(run: AgentRun) {
  const shot = await callDeviceQuietly(run, '手机截图');
  if (shot) noteScreenSize(shot);
}

const readDump = async (run: AgentRun) => (await callDeviceQuietly(run, '手机查看界面'))?.text ?? '';

/** Describes a screenshot. Others may use the phone meanwhile, since a vision model takes its time. */
const describe = async (run: AgentRun, { shot, text, dump }: Screen): Promise<OperationResult> => ({
  ok: true,
  foreign: true,
  ...(await describePhoneScreenshot(run, shot, text, dump)),
});
