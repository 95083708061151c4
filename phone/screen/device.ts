/** The plug-in with which the companion operates the phone. */
import type { BackendId } from '../../client/agent/operations/phone/backends.ts';
import type { DeviceStatus, OstrelDevicePlugin } from '../../client/platform/phone/device.ts';
import { settings } from './apps/settings.ts';
import { DENSITY, type Display } from './display.ts';
import { countWorkspaceFiles, FOLDERS } from './files.ts';
import { takePicture } from './picture.ts';
import { changed, records } from './records.ts';
import { BACKENDS, OTHER_STEPS, SCREEN_STEPS, type Operated } from './steps.ts';
import type { System } from './system.ts';

const SECOND_DISPLAY = 2;

/**
 * Ties the companion's calls to the displays, the shared records and the system's dialogs. Steps
 * on a screen go through `chooseBackend`, which decides which display they act on. Requests for
 * permissions either ask in a dialog or open a page of the settings, and their outcome is read
 * from the records later.
 */
export function createDevice(system: System, second: Display): OstrelDevicePlugin {
  // Only the main screen offers `recents`, so a step has to cope without it.
  const operated: Record<BackendId, Operated> = {
    accessibility: {
      display: system.screen,
      back: () => system.back(),
      recents: () => system.show('recents'),
    },
    module: {
      display: second,
      back: () => second.back(),
    },
  };
  // Passing the page makes it the entry of the settings, so that one press of back returns to the
  // app that asked.
  const openSettings = (page: string) => system.screen.open(settings.package, page);

  return {
    async exec({ action, args, backend, strictBackend }) {
      // These steps get the whole system instead of a display. They are answered before a backend
      // is chosen, so they work even when none is usable, and their result names none.
      const read = OTHER_STEPS[action];
      if (read) return { text: await read(args, system) };
      const step = SCREEN_STEPS[action];
      if (!step) throw new Error(`这台手机不会「${action}」`);
      const used = chooseBackend(backend, strictBackend);
      const way = operated[used];
      // Switching a display off empties its tasks, so the only step that can begin there is the
      // one that opens an app. It switches the display on by itself.
      if (!way.display.isOn) {
        if (action !== '手机打开') throw new Error('副屏没有启动，请先用「手机打开」打开一个应用');
        way.display.power(true);
      }
      // Names the backend that did the work, which may differ from the wanted one.
      return { ...(await step(way, args)), backend: used };
    },

    async status() {
      const found: DeviceStatus = { model: '模拟手机', android: '15' };
      // `missing()` gives what a backend still lacks, and the same answer serves as the detail.
      for (const [id, { missing }] of Object.entries(BACKENDS))
        found[id] = { available: !missing(), detail: missing() };
      return found;
    },

    ...operationBar(system, () => openSettings('overlay')),

    async pickAgentFolder() {
      const text = 'DidevuRude Mod 可以读写里面的所有文件。';
      // The answers are the keys of `FOLDERS`, so the stored name can be looked up there later. On
      // null the folder granted before stays.
      const folderName = await system.ask({ title: '选择一个文件夹', text, answers: Object.keys(FOLDERS) });
      if (folderName === null) return { cancelled: true };
      records.folder = folderName;
      changed();
      return {
        ok: true,
        folderName,
        folderUri: `content://folders/${folderName}`,
        text: `已授权文件夹「${folderName}」。`,
      };
    },
    async clearAgentFolder() {
      // From now on paths with "saf:" fail, and a listing without a path shows the workspace.
      records.folder = null;
      changed();
    },

    async readPermissionStatus() {
      // A permission that was never decided is absent from the records and counts as refused.
      const { sms = false, contacts = false, calendar = false, notifications = false } = records.allowed;
      const permissions = { apps: true, sms, contacts, calendar, notifications };
      return { permissions, workspaceFiles: await countWorkspaceFiles() };
    },
    powerStatus: async () => ({ batteryUnrestricted: records.allowed.battery === true }),
    requestReadPermission: ({ kind }) =>
      askPermission(system, kind, { sms: '读取短信', contacts: '读取通讯录', calendar: '读取日历' }[kind]),
    requestBatteryExemption: () => askPermission(system, 'battery', '一直在后台运行'),
    openNotificationSettings: async () => openSettings('notifications'),
    openAppSettings: async () => openSettings('app'),
    async openAutostartSettings() {
      openSettings('autostart');
      return { ok: true };
    },
    async openAccessibilitySettings() {
      openSettings('accessibility');
      return { ok: true, text: '已打开系统的无障碍设置。打开「DidevuRude Mod 手机操作」，再按返回键回来。' };
    },

    async moduleDisplay({ op }) {
      const missing = BACKENDS.module.missing();
      if (missing) return { ok: false, text: missing };
      // An `op` other than 'start' switches the display off, which also closes its apps. Starting
      // it again while it is on keeps them.
      second.power(op === 'start');
      return { ok: true, text: op === 'start' ? '副屏已启动' : '副屏已关闭' };
    },
    async liveFrame() {
      const missing = BACKENDS.module.missing();
      if (missing) return { ok: false, text: missing };
      // Converts to the screen's own pixels: upright, 360 by 800 becomes 1080 by 2400.
      const [width, height] = [second.width * DENSITY, second.height * DENSITY];
      const display = { displayId: SECOND_DISPLAY, width, height };
      // Comes before the check for tasks, because a display that is off has none either and would
      // be reported as lacking a frame.
      if (!second.isOn) return { ok: true, status: 'sleeping', ...display };
      if (second.tasks.length === 0) return { ok: false, reason: 'no-frame' };
      // At scale 1 the picture has exactly the width and height reported with it.
      const imageBase64 = await takePicture(second, 1);
      // Four characters of base64 stand for three bytes. Padding is counted too, so the result can
      // be up to two bytes too high.
      const bytes = (imageBase64.length * 3) / 4;
      return { ok: true, status: 'running', imageBase64, mime: 'image/jpeg', bytes, ...display };
    },
  };
}

/** The wanted way, or another one that can be used unless `isStrict`. */
function chooseBackend(wanted: string, isStrict: boolean): BackendId {
  // If accessibility is wanted but lacks something and the module is usable, the module is chosen.
  // With `isStrict`, accessibility is the only choice, and the error gives what it lacks.
  const choices = (Object.keys(BACKENDS) as BackendId[]).filter((id) => id === wanted || !isStrict);
  const usable = choices.filter((id) => !BACKENDS[id].missing());
  const chosen = usable.find((id) => id === wanted) ?? usable[0];
  if (!chosen) throw new Error(`没有权限：${choices.map((id) => BACKENDS[id].missing()).join('，')}`);
  return chosen;
}

/**
 * Returns no outcome: the caller reads it from `readPermissionStatus` or `powerStatus`. A plain
 * refusal or a closed dialog leaves no trace, so the next request asks again.
 */
async function askPermission(system: System, permission: 'sms' | 'contacts' | 'calendar' | 'battery', what: string) {
  if (records.allowed[permission] || records.refusedForGood.includes(permission)) return;
  const title = `允许 DidevuRude Mod ${what}吗？`;
  // Of the battery, a system asks as often as an app wants.
  const refusals = permission === 'battery' ? ['拒绝'] : ['拒绝', '拒绝，不再询问'];
  const answer = await system.ask({ title, text: '', answers: ['允许', ...refusals] });
  if (answer === '允许') records.allowed[permission] = true;
  if (answer === '拒绝，不再询问') records.refusedForGood.push(permission);
  changed();
}

/** The bar that floats above other apps, with which the user stops the persona and allows what she asks. */
function operationBar(system: System, requestOverlay: () => void): OstrelDevicePlugin {
  const listeners: Record<string, ((data: { allowed?: boolean }) => void)[]> = {};
  const tell = (event: string, data = {}) => {
    for (const listener of listeners[event] ?? []) listener(data);
  };
  // Each of these holds one function, so a later device for the same system would take over the
  // user's answers.
  system.onStop = () => tell('overlayStop');
  system.onApproval = (allowed) => tell('overlayApproval', { allowed });
  return {
    async showOverlay({ text }) {
      if (!records.allowed.overlay) return { ok: false, needPermission: true };
      // A fresh object drops a question that was still on the bar, whereas `updateOverlay` keeps
      // it and changes the text alone.
      system.bar = { text };
      return { ok: true };
    },
    async updateOverlay({ text }) {
      if (system.bar) system.bar = { ...system.bar, text };
    },
    async hideOverlay() {
      system.bar = null;
    },
    overlayStatus: async () => ({ canDraw: records.allowed.overlay === true }),
    requestOverlay: async () => requestOverlay(),
    async askOverlayApproval({ action }) {
      // Without a bar there is nowhere to ask. Otherwise this returns at once, and the answer
      // comes later as an `overlayApproval` event.
      if (!system.bar) return { ok: false, fallback: true };
      system.bar = { ...system.bar, question: action };
      return { ok: true };
    },
    addListener(event: string, handler: (data: { allowed?: boolean }) => void) {
      (listeners[event] ??= []).push(handler);
    },
  };
}
