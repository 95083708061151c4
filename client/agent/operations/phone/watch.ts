/** The window that shows the second display, on which she operates apps in the background. */
import { deviceBridge } from '../../../platform/edition.ts';
import { answered } from '../../../platform/phone/answered.ts';
import type { LiveFrame } from '../../../platform/phone/device.ts';
import { changes } from '../../../state/changes.ts';
import { closeOverlay, isOverlayOpen } from '../../../state/view.ts';
import { whileBusy } from '../../../ui/busy.ts';
import { byId } from '../../../ui/elements.ts';
import type { Tone } from '../../../ui/outcome.ts';
import { type ClosablePanel, closablePanel } from '../../../ui/overlay.ts';
import { draw, html } from '../../../ui/template.ts';
import { agentRunsChanged, shownRun } from '../../run.ts';
import { phoneStepTaken } from './chain.ts';
import { worksInBackground } from './run-mode.ts';

const SCREEN_WATCH_INTERVAL = 1500;
/** How long the display takes to start or stop. */
const POWER_MS = 2500;
/** A frame with fewer bytes is probably black: an app has started, and the phone hasn't drawn it yet. */
const BLANK_BYTES = 20_000;

const KEPT_NOTES = 12;

const NO_APP = '副屏是空的（只有壁纸）。让 AI 先执行一次「手机打开 某应用」。';
const NO_MODULE = '没刷 KernelSU 模块，或 vd_server 没在跑。';

/** What the window shows of the display. */
const screen = {
  status: '检测中…',
  tone: 'dim' as Tone,
  isRunning: false,
  picture: '',
  /** Why there is no picture; empty while there is one. */
  hint: NO_APP,
};

let panel: ClosablePanel;
let isAuto = true;
let timer: ReturnType<typeof setInterval> | undefined;
let isAsking = false;
/** Her last steps, the newest last. */
let notes: readonly string[] = [];

export function startScreenWatch() {
  panel = closablePanel(byId('screenWatchPanel'), byId('closeScreenWatch'), closeScreenWatch);
  byId('settingScreenWatchBtn').addEventListener('click', openScreenWatch);
  byId('screenWatchRefreshBtn').addEventListener('click', () => void refresh());
  byId('screenWatchAutoBtn').addEventListener('click', () => {
    isAuto = !isAuto;
    byId('screenWatchAutoBtn').textContent = `自动刷新：${isAuto ? '开' : '关'}`;
    startAuto();
  });
  const power = byId('screenWatchPowerBtn');
  power.addEventListener('click', () => void whileBusy(power, switchPower));
  byId('agentWatchBtn').addEventListener('click', openScreenWatch);
  for (const change of [agentRunsChanged, changes.view]) change.add(offerWatch);
  phoneStepTaken.add(screenWatchNote);
  drawScreen();
  drawNotes();
}

/** The run bar leads here while she works where the user can't see her. */
function offerWatch() {
  const run = shownRun();
  byId('agentWatchBtn').classList.toggle('hidden', !run || !worksInBackground(run));
}

function openScreenWatch() {
  if (isOverlayOpen('settings')) closeOverlay();
  panel.open();
  void refresh();
  startAuto();
}

function closeScreenWatch() {
  panel.close();
  clearInterval(timer);
}

function startAuto() {
  clearInterval(timer);
  if (isAuto) timer = setInterval(() => document.hidden || refresh(), SCREEN_WATCH_INTERVAL);
}

/** Notes down one of her steps, also while the window is closed. */
export function screenWatchNote(text: string) {
  if (!text.trim()) return;
  const time = new Date().toLocaleTimeString('zh-CN', { hourCycle: 'h23' });
  notes = [...notes, `${time}  ${text.trim()}`].slice(-KEPT_NOTES);
  drawNotes();
}

function drawNotes() {
  const log = byId('screenWatchLog');
  const shown = notes.length > 0 ? notes : ['（还没有动作）'];
  draw(
    log,
    shown.map((note) => html`<p>${note}</p>`),
  );
  log.scrollTop = log.scrollHeight;
}

async function refresh() {
  if (isAsking) return;
  const device = deviceBridge();
  if (!device?.liveFrame) return show({ status: '电脑版没有副屏', hint: '副屏只在安卓版 App 里有。' });
  isAsking = true;
  try {
    show(describeFrame(await answered(device.liveFrame())));
  } catch {
    show({ status: '读取失败' });
  } finally {
    isAsking = false;
  }
}

function describeFrame(frame: LiveFrame | undefined): Partial<typeof screen> {
  if (frame?.ok !== true)
    return frame?.reason === 'no-frame'
      ? { status: '副屏无画面', tone: 'warn', isRunning: false, hint: NO_APP }
      : { status: '模块不可用', tone: 'danger', isRunning: false, hint: frame?.text || NO_MODULE };
  const { imageBase64, mime = 'image/jpeg', bytes = 0, displayId, width, height } = frame;
  const isRunning = frame.status === 'running';
  const size = imageBase64 && bytes < BLANK_BYTES ? '画面更新中…' : `${width}×${height}`;
  return {
    status: isRunning ? `运行中 · Display ${displayId} · ${size}` : '已休眠',
    tone: isRunning ? 'ok' : 'warn',
    isRunning,
    ...(imageBase64 && { picture: `data:${mime};base64,${imageBase64}`, hint: '' }),
  };
}

function show(news: Partial<typeof screen>) {
  Object.assign(screen, news);
  drawScreen();
}

function drawScreen() {
  const { status, tone, isRunning, picture, hint } = screen;
  byId('screenWatchMeta').textContent = status;
  byId('screenWatchDot').className = `dot is-${tone}`;
  byId('screenWatchPowerBtn').textContent = isRunning ? '关闭副屏' : '启动副屏';
  draw(
    byId('screenWatchView'),
    hint
      ? html`<div id="screenWatchEmpty">
          <strong>副屏暂时没有画面</strong>
          <p id="screenWatchEmptyHint">${hint}</p>
        </div>`
      : html`<img id="screenWatchImg" src=${picture} alt="副屏画面" />`,
  );
}

async function switchPower() {
  const device = deviceBridge();
  if (!device?.moduleDisplay) return;
  const { isRunning } = screen;
  try {
    const { ok, text = '' } = (await answered(device.moduleDisplay({ op: isRunning ? 'stop' : 'start' }))) ?? {};
    if (ok === false) throw new Error(text);
    screenWatchNote(isRunning ? '已请求关闭副屏' : '已请求启动副屏');
    if (text) console.info(`[ScreenWatch] ${text}`);
  } catch (error) {
    screenWatchNote(`副屏开关失败：${(error as Error).message}`);
  }
  setTimeout(refresh, POWER_MS);
}
