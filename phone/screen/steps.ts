/** The steps by which the persona operates the phone, each under its label. */
import type { BackendId } from '../../client/agent/operations/phone/backends.ts';
import type { DeviceExecResult } from '../../client/platform/phone/device.ts';
import { installed, LAUNCHER } from './apps.ts';
import { DENSITY, type Display } from './display.ts';
import { deleteFile, listFiles, readTextFile, writeTextFile } from './files.ts';
import { describeNodes, visibleNodes } from './nodes.ts';
import { takePicture } from './picture.ts';
import { changed, clockTime, DAY, dayName, records, type Permission } from './records.ts';
import { BATTERY, network, type System } from './system.ts';
import { pressEnter, swipe, tap, type } from './touch.ts';

/** A picture for a model has its long side this long. */
const PICTURE_SIDE = 1024;
/**
 * Upper limit in milliseconds for both a swipe's duration and an explicit wait, so a step asking
 * for 60000 takes 30000.
 */
const MAX_WAIT = 30_000;

/** The ways of operating the phone, each with what keeps it from being used now. */
export const BACKENDS: Record<BackendId, { name: string; missing(): string }> = {
  accessibility: { name: '无障碍', missing: () => (records.allowed.accessibility ? '' : '无障碍服务没有打开') },
  module: { name: '模块', missing: () => (records.hasModule ? '' : '没有刷入系统模块') },
};

/** A display, and the keys that belong to it. */
export interface Operated {
  display: Display;
  back(): void;
  /** Only the screen that the user looks at has this key, and none for Enter and the volume. */
  recents?(): void;
}

/**
 * `args` is the raw text after the step's label; each step parses it itself and reports bad input
 * by throwing.
 */
type ScreenStep = (on: Operated, args: string) => DeviceExecResult | Promise<DeviceExecResult>;

export const SCREEN_STEPS: Record<string, ScreenStep> = {
  手机查看界面({ display }) {
    const app = `当前应用：${labelOf(display.front)}（${display.front}）`;
    return { text: [app, ...describeNodes(visibleNodes(display))].join('\n') };
  },

  async 手机截图({ display }) {
    const [screenWidth, screenHeight] = [display.width * DENSITY, display.height * DENSITY];
    // The factor brings the longer side to PICTURE_SIDE. A screen of 1080×2400 pixels gives 1024 /
    // 2400, about 0.43. The reply still names the unscaled size, since the coordinates of taps and
    // swipes are checked against that one.
    const imageBase64 = await takePicture(display, PICTURE_SIDE / Math.max(screenWidth, screenHeight));
    const text = `已截图，屏幕 ${screenWidth}×${screenHeight}`;
    return { text, imageBase64, imageMime: 'image/jpeg', screenWidth, screenHeight };
  },

  手机点击({ display }, args) {
    const [x, y] = numbers(args, 2, '手机点击 x y');
    tap(display, pointOn(display, x, y));
    return { text: `已点击 (${x},${y})` };
  },

  async 手机滑动({ display }, args) {
    // Only four numbers are required. The fifth is undefined when left out, and the default of 300
    // ms then applies.
    const [x1, y1, x2, y2, ms = 300] = numbers(args, 4, '手机滑动 x1 y1 x2 y2 [时长]');
    const [from, to] = [pointOn(display, x1, y1), pointOn(display, x2, y2)];
    const hasMoved = await swipe(display, from, to, Math.min(ms, MAX_WAIT));
    return { text: hasMoved ? '已滑动' : '已滑动，但界面没有动：可能已经到头了' };
  },

  手机输入({ display }, args) {
    type(display, args);
    return { text: `已输入：${args}` };
  },

  手机按键(on, key) {
    // `id:` presses a control by its element id instead of a named key. Only nodes visible at this
    // moment are searched, so an id that is not on the screen ends in an error and not in a tap.
    if (key.startsWith('id:')) {
      const id = key.slice(3).trim();
      const node = visibleNodes(on.display).find(({ element }) => element.id === id);
      if (!node) throw new Error(`屏幕上没有 id 为 ${id} 的控件`);
      tap(on.display, node);
      return { text: `已点击 ${id}` };
    }
    // The keys depend on the display: one with `recents` offers three, and any other offers Enter,
    // menu and volume instead. An unknown key throws with the list of those that do exist here.
    const press = keysOf(on)[key];
    if (!press) throw new Error(`这种实现方式没有「${key}」键，可以按：${Object.keys(keysOf(on)).join('、')}`);
    press();
    return { text: `已按「${key}」` };
  },

  手机打开({ display }, args) {
    // Takes `name/page`, where the name may be a package or a label and the page is optional. A
    // name that matches no installed app goes to the display unchanged, and the reply names
    // whatever is in front afterwards.
    const [name = '', page] = args.split('/');
    const app = installed.find((one) => one.package === name || one.label === name);
    display.open(app?.package ?? name, page);
    return { text: `已打开 ${labelOf(display.front)}` };
  },
};

/** Steps that need no display. `system` is that of the screen which the user looks at. */
export const OTHER_STEPS: Record<string, (args: string, system: System) => string | Promise<string>> = {
  async 手机等待(args) {
    // Empty, non-numeric and zero input all become 1000 ms, because `||` replaces every falsy
    // number.
    const ms = Math.min(Number(args) || 1000, MAX_WAIT);
    await new Promise((wait) => setTimeout(wait, ms));
    return `已等待 ${ms} 毫秒`;
  },
  手机状态: () =>
    Object.values(BACKENDS)
      .map(({ name, missing }) => `${name}：${missing() || '可用'}`)
      .join('\n'),
  手机应用列表: () => installed.map((app) => `${app.label}|${app.package}`).join('\n'),
  手机设备信息(_, { screen }) {
    const lines = [
      `电量：${BATTERY}%`,
      `网络：${network()}`,
      `音量：${records.volume}%`,
      `屏幕：${screen.width * DENSITY}×${screen.height * DENSITY}`,
    ];
    // The app in front is told only while accessibility is allowed; the other lines need no
    // permission.
    if (records.allowed.accessibility) lines.push(`前台应用：${labelOf(screen.front)}（${screen.front}）`);
    return lines.join('\n');
  },
  手机通知(filter) {
    demand('notifications', '读取通知');
    const notices = records.notices.map(
      (notice) => `${clockTime(notice.at)} ${labelOf(notice.package)}｜${notice.title}：${notice.text}`,
    );
    // The filter runs over the finished line, so it can match the time or the app's label as well
    // as title and text. An empty filter keeps every notice.
    return notices.filter((line) => line.includes(filter)).join('\n') || '没有通知';
  },
  手机通讯录(keyword) {
    demand('contacts', '读取通讯录');
    const contacts = records.contacts.filter(({ name }) => name.includes(keyword));
    return contacts.map(({ name, number }) => `${name}：${number}`).join('\n') || '没有找到联系人';
  },
  手机日历(days) {
    demand('calendar', '读取日历');
    // The range starts at midnight, not now, so today's past events are still listed. It ends a
    // number of full days from this moment: at 15:00 with `2`, that is 15:00 the day after
    // tomorrow. Without a usable number it is 7 days.
    const [from, to] = [new Date().setHours(0, 0, 0, 0), Date.now() + (Number(days) || 7) * DAY];
    const events = records.events.filter(({ at }) => at >= from && at <= to);
    return events.map(({ title, at }) => `${dayName(at)} ${clockTime(at)} ${title}`).join('\n') || '没有日程';
  },
  手机短信(count) {
    demand('sms', '读取短信');
    // New messages are appended at the end, so the negative slice takes the latest ones and
    // `reverse` puts the newest first. With `3` and five messages, the fifth, fourth and third are
    // returned.
    const messages = records.messages.slice(-(Number(count) || 10)).reverse();
    return messages
      .map(
        ({ contact, isMine, text, at }) =>
          `${dayName(at)} ${clockTime(at)} ${isMine ? `我发给${contact}` : contact}：${text}`,
      )
      .join('\n');
  },
  手机列出文件: listFiles,
  手机读文件: readTextFile,
  手机写文件: writeTextFile,
  手机删除文件: deleteFile,
};

/**
 * Called first in each step that reads private records, so that nothing is read or returned
 * without the permission.
 */
function demand(permission: Permission, what: string) {
  if (!records.allowed[permission]) throw new Error(`没有权限：用户还没有允许${what}`);
}

/**
 * Falls back to the package name itself, so text built with it still says something for an app
 * that isn't in the list.
 */
const labelOf = (name: string) => [...installed, LAUNCHER].find((app) => app.package === name)?.label ?? name;

function keysOf({ display, back, recents }: Operated): Record<string, () => void> {
  const home = () => display.home();
  if (recents) return { 返回: back, 主页: home, 最近任务: recents };
  const changeVolume = (by: number) => () => {
    // Kept within 0 to 100: from 95, one press up gives 100 and not 105.
    records.volume = Math.min(100, Math.max(0, records.volume + by));
    changed();
  };
  return {
    返回: back,
    主页: home,
    回车: () => pressEnter(display),
    菜单: () => {},
    音量上: changeVolume(10),
    音量下: changeVolume(-10),
  };
}

/** The numbers of a step, of which `count` have to be there. */
function numbers(args: string, count: number, usage: string): [number, number, number, number, number?] {
  // Spaces and both kinds of comma separate numbers, so `100, 200` and `100，200` both give 100 and
  // 200. Anything that isn't a finite number throws the usage text. Values beyond `count` are
  // kept, which is how a swipe gets its duration.
  const values = args.split(/[\s,，]+/).map(Number);
  if (values.length < count || values.some((value) => !Number.isFinite(value))) throw new Error(`写法是：${usage}`);
  return values as [number, number, number, number];
}

/**
 * Steps speak in screen pixels, while the display works in units DENSITY times larger. This
 * converts between them and rejects points outside, with the edges themselves still counting as on
 * the screen.
 */
function pointOn(display: Display, x: number, y: number) {
  const point = { x: x / DENSITY, y: y / DENSITY };
  const isOnScreen = x >= 0 && y >= 0 && point.x <= display.width && point.y <= display.height;
  if (!isOnScreen) throw new Error(`坐标 (${x},${y}) 不在屏幕上`);
  return point;
}
