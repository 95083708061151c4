/** In which way a run operates the phone: each has its own, about which the user is asked at most once. */
import { state } from '../../../state/app-state.ts';
import { persistSettings } from '../../../state/settings/index.ts';
import { showCustomModal } from '../../../ui/dialogs.ts';
import type { Progress } from '../../progress.ts';
import { placeOf, type AgentRun } from '../../run.ts';
import { type BackendId, currentBackendId, refreshBackendStatus } from './backends.ts';

/** What is known of a run that has come to the phone. */
interface PhoneWork {
  /** The way of this run; empty until it is settled. */
  backend: BackendId | '';
  /** Whether the user has chosen the way for this run. The phone then takes no other. */
  isChosen: boolean;
  /** The way in which the phone has carried out the latest step; empty before. */
  usedBackend: string;
  /** Whether one of its steps is under way. */
  isTakingStep: boolean;
  /** The way as the user has answered, or is being asked. */
  answer: Promise<RunMode> | null;
}

/** "none": the phone can't be operated now. "cancelled": the user has chosen no way, which holds for the whole run. */
type RunMode = BackendId | 'none' | 'cancelled';

/** By the progress of a run, which it shares with the one that takes up its task. */
const works = new WeakMap<Progress, PhoneWork>();

export const worksOnPhone = ({ progress }: AgentRun) => works.has(progress);

export function phoneWorkOf({ progress }: AgentRun): PhoneWork {
  const work = works.get(progress) ?? {
    backend: '',
    isChosen: false,
    usedBackend: '',
    isTakingStep: false,
    answer: null,
  };
  works.set(progress, work);
  return work;
}

/** Whether a run operates the second display, which the user can't see without the watch window. */
export function worksInBackground({ progress }: AgentRun): boolean {
  const work = works.get(progress);
  return work !== undefined && (work.backend || work.usedBackend || currentBackendId()) === 'module';
}

/** The way for the run's steps on the screen. */
export function pickPhoneRunMode(run: AgentRun): Promise<RunMode> {
  const work = phoneWorkOf(run);
  return (work.answer ??= chooseMode(run).then((mode) => {
    if (mode === 'none') work.answer = null;
    else if (mode !== 'cancelled') {
      work.backend = state.settings.agentBackend = mode;
      persistSettings();
    }
    return mode;
  }));
}

async function chooseMode(run: AgentRun): Promise<RunMode> {
  const ready = await refreshBackendStatus();
  const usual = currentBackendId();
  // Each step of a plug-in is a run of its own, and can't ask each time.
  if (run.isOfPlugin && usual && ready.includes(usual)) return usual;
  if (ready.length < 2) return ready[0] ?? 'none';
  phoneWorkOf(run).isChosen = true;
  return askForMode(run);
}

const QUESTION = `AI 要操作这台手机，两种方式都可用：

· 前台运行（无障碍）—— 在你正在用的屏幕上操作。
  你能看见 AI 点在哪儿、随时点悬浮窗上的「停止」；
  代价是它占着屏幕，这期间你没法用手机做别的事。

· 后台运行（模块）—— 在独立副屏上操作，不抢你的屏幕，你可以继续用手机；代价是看不到它点了什么（仍可点「停止」）。

（本次任务只问这一次。默认方式可在「设置 → 能力 → 手机操作」里改。）`;

async function askForMode(run: AgentRun): Promise<RunMode> {
  const interrupted = run.action;
  // The user may be in another app, where the bar tells them.
  run.showAction('等你选择运行方式');
  const place = placeOf(run);
  const answer = await showCustomModal({
    title: `选择运行方式${place && `（${place}）`}`,
    message: QUESTION,
    confirmText: '前台运行',
    altText: '后台运行',
    altValue: 'module',
    signal: run.signal,
  });
  run.showAction(interrupted);
  if (answer === 'module') return 'module';
  return answer === true ? 'accessibility' : 'cancelled';
}
