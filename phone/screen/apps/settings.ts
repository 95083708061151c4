/*
 * Shows a list of switches and pages, and on each page the permissions that the user grants or
 * withdraws there. `page` picks what is drawn, and a name without an entry in `PAGES`, such as the
 * empty one, gives the list. Switches and permissions go into the shared records, where the device
 * reads the permissions. Another app can lead straight to a page, and `entry` remembers this so
 * that going back leaves the settings.
 */
import { html } from 'lit-html';
import { screen, type App } from '../app.ts';
import { changed, records, type Permission } from '../records.ts';

/** Where the user allows the companion something, by the page's name. */
const PAGES: Record<string, { title: string; note: string; permissions: Partial<Record<Permission, string>> }> = {
  accessibility: {
    title: '无障碍',
    note: '它能看见屏幕上的内容，并替你点击和输入。',
    permissions: { accessibility: 'DidevuRude Mod 手机操作' },
  },
  overlay: {
    title: '显示在其他应用上层',
    note: '它能在别的应用上面显示悬浮窗。',
    permissions: { overlay: 'DidevuRude Mod' },
  },
  notifications: {
    title: '通知使用权',
    note: '它能读到所有应用的通知。',
    permissions: { notifications: 'DidevuRude Mod' },
  },
  autostart: {
    title: '自启动管理',
    note: '它被清理以后，还能自己启动。',
    permissions: { autostart: 'DidevuRude Mod' },
  },
  app: {
    title: '应用信息：DidevuRude Mod',
    note: '在这里可以随时改变主意。',
    permissions: { sms: '短信', contacts: '通讯录', calendar: '日历', battery: '后台不受电池优化限制' },
  },
};

/**
 * Each name is both the label and the key in `records.switches`, so a renamed switch loses its
 * state.
 */
const SWITCHES = [
  ...['WLAN', '移动数据', '蓝牙', '飞行模式', '个人热点', 'NFC'],
  ...['深色模式', '护眼模式', '自动调节亮度', '自动旋转', '勿扰模式', '响铃时振动', '触摸提示音'],
  ...['省电模式', '显示电量百分比', '定位服务', '自动更新应用', '自动设置时间', '使用 24 小时制', '开发者选项'],
];

export const settings: App = {
  package: 'cn.example.settings',
  label: '设置',
  start(redraw) {
    let page = '';
    /** Where another app has led the user. From there, they go back to it. */
    let entry = '';
    const show = (name: string) => {
      page = name;
      redraw();
    };
    // A switch that was never touched is undefined in the records and shows as off.
    const row = (label: string, isOn: boolean | undefined, change: (isOn: boolean) => void) => html`
      <label class="row">
        <span>${label}</span>
        <input
          type="checkbox"
          role="switch"
          .checked=${isOn === true}
          @change=${(event: Event) => {
            change((event.target as HTMLInputElement).checked);
            changed();
          }}
        >
      </label>
    `;
    // Either way of switching lifts a refusal for good. After a grant is withdrawn here,
    // `askPermission` can therefore ask again.
    const allow = (permission: Permission) => (isAllowed: boolean) => {
      records.allowed[permission] = isAllowed;
      records.refusedForGood = records.refusedForGood.filter((refused) => refused !== permission);
    };

    const list = () =>
      screen('设置', [
        SWITCHES.map((name) => row(name, records.switches[name], (isOn) => (records.switches[name] = isOn))),
        Object.entries(PAGES).map(
          ([name, { title }]) => html`<button class="row" @click=${() => show(name)}>${title}</button>`,
        ),
      ]);

    return {
      view() {
        const open = PAGES[page];
        if (!open) return list();
        const rows = Object.entries(open.permissions).map(([permission, label]) =>
          row(label, records.allowed[permission as Permission], allow(permission as Permission)),
        );
        return screen(open.title, [rows, html`<p class="note">${open.note}</p>`]);
      },
      back() {
        // Opened from the list, `page` is 'overlay' and `entry` is '', so the list comes next. Led
        // there by another app, both are 'overlay', and false makes the display go back to that
        // app.
        const hasList = page !== entry;
        entry = '';
        show('');
        return hasList;
      },
      show(name) {
        // Set before drawing. The call after it is to the `show` declared above, not to this
        // method.
        entry = name;
        show(name);
      },
    };
  },
};
