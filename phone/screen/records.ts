/** What is stored on the phone: the user's data, and what they allow the companion. Kept in the browser. */

export type Permission =
  | 'sms'
  | 'contacts'
  | 'calendar'
  | 'notifications'
  | 'battery'
  | 'autostart'
  | 'overlay'
  | 'accessibility';

export interface Note {
  title: string;
  text: string;
}

interface Message {
  contact: string;
  isMine: boolean;
  text: string;
  at: number;
}

interface Notice {
  package: string;
  title: string;
  text: string;
  at: number;
}

const MINUTE = 60_000;
export const DAY = 24 * 60 * MINUTE;
const now = Date.now();

const fresh = {
  allowed: {} as Partial<Record<Permission, boolean>>,
  /** The system asks for these no more. */
  refusedForGood: [] as Permission[],
  /** Whether the system module is installed that runs the second display. */
  hasModule: true,
  /** The name of the folder that the user has granted. */
  folder: null as string | null,
  switches: { WLAN: true, 移动数据: true } as Record<string, boolean>,
  volume: 50,
  contacts: [
    { name: '妈妈', number: '138 0000 0101' },
    { name: '周晓', number: '138 0000 0102' },
    { name: '林医生', number: '138 0000 0103' },
    { name: '王师傅', number: '138 0000 0104' },
  ],
  messages: [
    { contact: '林医生', isMine: false, text: '复查改到下周二上午九点，记得空腹。', at: now - 26 * 60 * MINUTE },
    { contact: '妈妈', isMine: false, text: '周末回来吃饭吗？', at: now - 3 * 60 * MINUTE },
    { contact: '周晓', isMine: false, text: '电影票买好了，晚上七点半，老地方见。', at: now - 20 * MINUTE },
  ] as Message[],
  events: [
    { title: '和周晓看电影', at: new Date(now).setHours(19, 30, 0, 0) },
    { title: '交季度总结', at: new Date(now + 2 * DAY).setHours(17, 0, 0, 0) },
  ],
  notes: [{ title: '买菜', text: '番茄、鸡蛋、豆腐' }] as Note[],
  notices: [
    {
      package: 'cn.example.messages',
      title: '周晓',
      text: '电影票买好了，晚上七点半，老地方见。',
      at: now - 20 * MINUTE,
    },
    { package: 'cn.example.calendar', title: '今天的日程', text: '19:30 和周晓看电影', at: now - 5 * MINUTE },
  ] as Notice[],
};

const KEY = 'simulated-phone';

export const records: typeof fresh = { ...fresh, ...JSON.parse(localStorage.getItem(KEY) ?? '{}') };

const listeners: (() => void)[] = [];
export const whenChanged = (listener: () => void) => listeners.push(listener);

/** To be called after every change. */
export function changed() {
  localStorage.setItem(KEY, JSON.stringify(records));
  for (const listener of listeners) listener();
}

export const clockTime = (at: number) =>
  new Date(at).toLocaleTimeString('zh-CN', { hour: '2-digit', minute: '2-digit', hour12: false });
export const dayName = (at: number) =>
  new Date(at).toLocaleDateString('zh-CN', { month: 'long', day: 'numeric', weekday: 'short' });
