/** What the system lets the app read of the phone. Only the system grants and revokes it; the app shows it, and asks. */
import { lookupTable } from '../../../../base/json.ts';
import { deviceBridge } from '../../../../platform/edition.ts';
import { answered, answeredByUser } from '../../../../platform/phone/answered.ts';
import type { OstrelDevicePlugin, PermissionKind, ReadKind } from '../../../../platform/phone/device.ts';
import { showCustomAlert } from '../../../../ui/dialogs.ts';
import { alertWithAction } from '../../../../ui/error-alert.ts';

export interface PermissionSnapshot {
  permissions: Partial<Record<PermissionKind, boolean>>;
  /** Whether the app is exempt from battery optimisation; undefined when the phone doesn't say. */
  batteryUnrestricted?: boolean;
  /** The number of files in the agent's workspace. */
  workspaceFiles: number;
}

/** Reads the system's state; null where the shell can't. */
export async function readAgentPermStatus(): Promise<PermissionSnapshot | null> {
  const device = deviceBridge();
  if (!device?.readPermissionStatus) return null;
  const { permissions = {}, workspaceFiles } = (await answered(device.readPermissionStatus())) ?? {};
  return { permissions, workspaceFiles: Number(workspaceFiles) || 0, batteryUnrestricted: await readBattery(device) };
}

async function readBattery(device: OstrelDevicePlugin): Promise<boolean | undefined> {
  if (!device.powerStatus) return undefined;
  const power = await answered(device.powerStatus()).catch(() => undefined);
  return typeof power?.batteryUnrestricted === 'boolean' ? power.batteryUnrestricted : undefined;
}

/** What the system asks about in a dialog; everything else has a page in its settings. */
const READ_KINDS: readonly ReadKind[] = ['sms', 'contacts', 'calendar'];
const READ_NAMES: Readonly<Record<ReadKind, string>> = { sms: '短信', contacts: '通讯录', calendar: '日历' };

/** What the buttons do, by their `data-perm-act`. Undefined when this shell can't. */
const ACTIONS = lookupTable<(device: OstrelDevicePlugin) => Promise<unknown> | undefined>({
  sms: (device) => requestRead(device, ['sms']),
  contacts: (device) => requestRead(device, ['contacts']),
  calendar: (device) => requestRead(device, ['calendar']),
  requestAll: (device) => requestRead(device, READ_KINDS),
  notifications: (device) => device.openNotificationSettings?.(),
  battery: (device) => device.requestBatteryExemption?.(),
  autostart: (device) => device.openAutostartSettings?.().then(explainAutostart),
  appSettings: (device) => device.openAppSettings?.(),
});

/** What the user can do where the shell can't: text and title. */
const BY_HAND = lookupTable<[string, string]>({
  battery: ['这个版本的 App 还不支持申请电池优化白名单，请到系统设置的「电池优化」里手动允许本应用。', '电池优化'],
  autostart: ['这个版本的 App 还不能自动跳转自启动设置，请到手机管家的「自启动管理」里允许本应用。', '自启动'],
});

/** Does what a button says, and resolves once the system's state may have changed. Never rejects. */
export async function handleAgentPermAction(action: string) {
  const device = deviceBridge();
  if (!device) return void (await showCustomAlert('系统权限只能在安卓版 App 里设置。', '不可用'));
  try {
    const work = ACTIONS[action]?.(device);
    if (work) await answeredByUser(work);
    else if (BY_HAND[action]) await showCustomAlert(...BY_HAND[action]);
  } catch (error) {
    console.warn(`[Agent] 权限操作失败：${action}`, error);
  }
}

/** Nobody reads and answers a question of the system in less time. Its silent refusal takes a slow phone a while, too. */
const READING_MS = 700;

function requestRead(device: OstrelDevicePlugin, kinds: readonly ReadKind[]): Promise<void> | undefined {
  return device.requestReadPermission && askFor(device, kinds);
}

/**
 * Has the system ask for all that is missing, one dialog after another. Once the user has told it not to ask again, it
 * refuses by itself and says nothing, so they are led to its settings.
 */
async function askFor(device: OstrelDevicePlugin, kinds: readonly ReadKind[]) {
  const before = await readAgentPermStatus().catch(() => null);
  const unasked: ReadKind[] = [];
  for (const kind of kinds.filter((each) => !before?.permissions[each])) {
    const start = performance.now();
    try {
      await device.requestReadPermission!({ kind });
      if (performance.now() - start < READING_MS) unasked.push(kind);
    } catch (error) {
      console.warn('[Agent] 权限操作失败：', kind, error);
    }
  }
  if (unasked.length === 0) return;
  const after = await readAgentPermStatus().catch(() => null);
  const refused = unasked.filter((kind) => after?.permissions[kind] === false);
  if (refused.length > 0) void leadToAppSettings(device, refused);
}

async function leadToAppSettings(device: OstrelDevicePlugin, kinds: readonly ReadKind[]) {
  const names = kinds.map((kind) => READ_NAMES[kind]).join('、');
  const textFor = (place: string) =>
    `系统没有询问「${names}」，可能是以前选过「不再询问」。要允许，就到${place}的权限里打开。`;
  if (device.openAppSettings)
    return alertWithAction(textFor('应用信息'), TITLE, '去设置', () => void handleAgentPermAction('appSettings'));
  await showCustomAlert(textFor('系统设置里本应用'), TITLE, { plain: true });
}

const TITLE = '手机权限';

function explainAutostart(answer: { ok?: boolean; text?: string } | undefined) {
  if (answer?.ok === false && answer.text) void showCustomAlert(answer.text, '自启动', { plain: true });
}
