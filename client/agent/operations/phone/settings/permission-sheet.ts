/** Shows what the system lets the app read of the phone: in short in the settings, and one by one in a sheet. */
import type { PermissionKind } from '../../../../platform/phone/device.ts';
import { whileBusy } from '../../../../ui/busy.ts';
import { byId } from '../../../../ui/elements.ts';
import { closablePanel } from '../../../../ui/overlay.ts';
import { draw, html } from '../../../../ui/template.ts';
import { showWorkspaceFiles } from './folder.ts';
import { handleAgentPermAction, type PermissionSnapshot, readAgentPermStatus } from './permissions.ts';

interface Item {
  name: string;
  note: string;
  /** The id of its dot. */
  dot: string;
  /** Undefined when nobody can tell. */
  isGranted(found: PermissionSnapshot): boolean | undefined;
  /** Its button, and the button's action. */
  button?: readonly [text: '授权' | '去设置', action: string];
}

const isAllowed =
  (kind: PermissionKind) =>
  ({ permissions }: PermissionSnapshot) =>
    permissions[kind] === true;

/** What the user can grant and the phone can tell; these are counted. */
const COUNTED: readonly Item[] = [
  {
    name: '短信',
    note: '（最近短信内容与发件人）',
    dot: 'agentPermBadgeSms',
    isGranted: isAllowed('sms'),
    button: ['授权', 'sms'],
  },
  {
    name: '通讯录',
    note: '（联系人姓名与号码）',
    dot: 'agentPermBadgeContacts',
    isGranted: isAllowed('contacts'),
    button: ['授权', 'contacts'],
  },
  {
    name: '日历',
    note: '（近期日程）',
    dot: 'agentPermBadgeCalendar',
    isGranted: isAllowed('calendar'),
    button: ['授权', 'calendar'],
  },
  {
    name: '通知内容',
    note: '（哪个应用发来什么消息）',
    dot: 'agentPermBadgeNotifications',
    isGranted: isAllowed('notifications'),
    button: ['去设置', 'notifications'],
  },
  {
    name: '电池优化白名单',
    note: '（不被省电策略掐掉）',
    dot: 'agentPermBadgeBattery',
    isGranted: ({ batteryUnrestricted }) => batteryUnrestricted,
    button: ['授权', 'battery'],
  },
];

const ITEMS: readonly Item[] = [
  ...COUNTED,
  {
    name: '自启动',
    note: '（被清掉后任务能拉起应用）',
    dot: 'agentPermBadgeAutostart',
    isGranted: () => undefined,
    button: ['去设置', 'autostart'],
  },
  {
    name: '已安装应用列表',
    note: '（按名字打开应用）',
    dot: 'agentPermBadgeApps',
    isGranted: ({ permissions }) => permissions.apps !== false,
  },
  { name: '设备与前台状态', note: '（电量、网络、前台应用）', dot: 'agentPermBadgeDevice', isGranted: () => true },
];

const CHECKING = '检测中…';
let found: PermissionSnapshot | null = null;
let summary: { text: string; className: string } = { text: CHECKING, className: '' };

export function startPermissionSheet() {
  const detail = byId('agentPermDetailBtn');
  const close = () => {
    sheet.close();
    detail.ariaExpanded = 'false';
  };
  const sheet = closablePanel(byId('agentPermSheet'), byId('agentPermSheetClose'), close);
  detail.addEventListener('click', () => {
    sheet.open();
    detail.ariaExpanded = 'true';
    void refreshAgentPermStatus();
  });
  for (const id of ['agentPhoneSection', 'agentPermSheet'])
    byId(id).addEventListener('click', ({ target }) => {
      const button = (target as Element).closest<HTMLElement>('[data-perm-act]');
      if (button) void whileBusy(button, () => act(button.dataset.permAct!));
    });
  drawPermissions();
}

async function act(action: string) {
  await handleAgentPermAction(action);
  await refreshAgentPermStatus();
}

/** Reads and shows the system's state. Never rejects. */
export async function refreshAgentPermStatus() {
  try {
    found = await readAgentPermStatus();
    summary = found ? countGranted(found) : { text: '仅安卓版', className: '' };
    if (found) showWorkspaceFiles(found.workspaceFiles);
  } catch {
    found = null;
    if (summary.text === CHECKING) summary = { text: '检测失败', className: 'is-no' };
  }
  drawPermissions();
}

function countGranted(snapshot: PermissionSnapshot) {
  const granted = COUNTED.filter(({ isGranted }) => isGranted(snapshot)).length;
  return granted === COUNTED.length
    ? { text: '全部已授权', className: 'is-ok' }
    : { text: `${granted}/${COUNTED.length} 已授权`, className: 'is-no' };
}

function drawPermissions() {
  for (const id of ['agentPermSummaryBadge', 'agentPermSheetSummary'])
    Object.assign(byId(id), { textContent: summary.text, className: `chip agent-perm-badge ${summary.className}` });
  draw(byId('agentPermList'), ITEMS.map(row));
}

function row({ name, note, dot, isGranted, button }: Item) {
  const granted = found ? isGranted(found) : undefined;
  const [kind, title] = granted === undefined ? ['unknown', '无法检测'] : granted ? ['ok', '已开启'] : ['no', '未开启'];
  return html`<li>
    <span id=${dot} class="agent-perm-dot is-${kind}" role="img" title=${title} aria-label=${title}></span>
    <span class="row-copy"><strong>${name}</strong><small>${note}</small></span>
    ${
      button &&
      html`<button
      type="button"
      class="btn btn-quiet btn-sm"
      data-perm-act=${button[1]}
      aria-label="${button[0]}：${name}"
    >
      ${button[0]}
    </button>`
    }
  </li>`;
}
