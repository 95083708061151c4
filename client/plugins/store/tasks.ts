/** The installs since the page was opened, as the market and the download panel show them. */
import { port } from '../../base/port.ts';
import { fmtSize } from '../../base/text.ts';
import type { Tone } from '../../ui/outcome.ts';
import type { MarketEntry } from './catalog/entry.ts';

/** One install of a plug-in with all that it needs, or the removal that follows. */
export interface DownloadTask {
  readonly id: number;
  readonly plugin: MarketEntry;
  phase: 'prep' | 'download' | 'install' | 'uninstall' | 'done' | 'error' | 'stopped';
  /** The name of the package that is worked on, or the outcome of the whole install. */
  note: string;
  /** What the user should know: that something is missing, or that the plug-in didn't start. */
  warning: string;
  /** Bytes of the package that is downloaded. The total is 0 when nobody knows it. */
  got: number;
  tot: number;
  /** Aborted when the user stops the install. */
  ctrl: AbortController;
}

export const dlTasks = new Map<number, DownloadTask>();

/** Called when a task has begun, has changed or is gone, and during a download with every piece. */
export const tasksChanged = port<[]>('[Market] 下载进度没有更新:');

let dlSeq = 0;

export function dlTaskNew(plugin: MarketEntry): DownloadTask {
  const task: DownloadTask = { id: (dlSeq += 1), plugin, ...atStart() };
  dlTasks.set(task.id, task);
  tasksChanged.call();
  return task;
}

export const dlTaskRestart = (task: DownloadTask) => dlTaskPatch(task, atStart());

const atStart = () => ({
  phase: 'prep' as const,
  note: '',
  warning: '',
  got: 0,
  tot: 0,
  ctrl: new AbortController(),
});

export function dlTaskPatch(task: DownloadTask, change: Partial<Omit<DownloadTask, 'id' | 'plugin'>>) {
  Object.assign(task, change);
  tasksChanged.call();
}

export const isFinished = ({ phase }: DownloadTask) => phase === 'done' || phase === 'error' || phase === 'stopped';

export const isStoppable = ({ phase }: DownloadTask) => phase === 'prep' || phase === 'download' || phase === 'install';

/** The task that installs or removes this plug-in just now. */
export const runningTaskOf = (id: string): DownloadTask | undefined =>
  [...dlTasks.values()].find((task) => task.plugin.id === id && !isFinished(task));

export function dropTask(task: DownloadTask) {
  dlTasks.delete(task.id);
  tasksChanged.call();
}

export function dlDropFinished() {
  for (const task of dlTasks.values()) if (isFinished(task)) dlTasks.delete(task.id);
  tasksChanged.call();
}

/** Stops an install, unless it has ended or was stopped already. */
export function dlStop(task: DownloadTask) {
  if (!isStoppable(task) || task.ctrl.signal.aborted) return;
  task.ctrl.abort();
  dlTaskPatch(task, { note: '正在停止…' });
}

/** How much of the package is downloaded. */
export const loadedText = ({ got }: DownloadTask) => fmtSize(got) || '0 KB';

export function dlPhaseText(task: DownloadTask): string {
  const { phase, got, tot } = task;
  if (phase === 'download')
    return tot > 0 ? `下载 ${Math.min(100, Math.floor((100 * got) / tot))}%` : `下载中 · 已下 ${loadedText(task)}`;
  return {
    prep: '准备中…',
    install: '安装中…',
    uninstall: '卸载中…',
    done: '✅ 已完成',
    error: '❌ 失败',
    stopped: '⏹ 已停止',
  }[phase];
}

/** One line for the user about what has become of something. */
export interface News {
  text: string;
  tone: Tone;
}

/** Tells how an install from the store goes, and what came of a removal. */
export const installNews = port<[news: News]>('[Market] 安装的消息没有显示:');

let updating = false;

/** Called when an update from the panel has begun or ended. */
export const updatesChanged = port<[]>('[Market] 更新的状态没有显示:');

/** Whether the panel updates plug-ins. Meanwhile, the user installs nothing else. */
export const isUpdating = () => updating;

export function setUpdating(on: boolean) {
  updating = on;
  updatesChanged.call();
}
