/** A step on the phone in words, such as "手机点击 500 800": what it does, with which arguments, and how it is described. */

/** Each action with its description for the user, from its arguments. */
const DESCRIPTIONS = {
  手机查看界面: () => '读取当前界面的控件树',
  手机状态: () => '查询设备与后端状态',
  手机截图: () => '截取当前屏幕画面',
  手机等待: (ms) => (ms ? `等待 ${ms} 毫秒` : '等待'),
  手机点击: (place) => (place ? `点击坐标：${place}` : '点击（没有给出坐标）'),
  手机滑动: (places) => (places ? `滑动：${places}` : '滑动（没有给出坐标）'),
  手机输入: (text) => (text ? `要输入的文字：${text}` : '输入（没有给出文字）'),
  手机按键: (key) => (key ? `按键：${key}` : '按键（没有给出键名）'),
  手机打开: (app) => (app ? `要打开的应用：${app}` : '打开应用（没有给出包名）'),
  手机命令: (command) => `要执行的命令：${command}`,
  手机应用列表: () => '读取已安装应用列表',
  手机通知: (words) => `读取最近的通知${words && `（${words}）`}`,
  手机设备信息: () => '读取设备与前台状态',
  手机通讯录: (name) => `读取联系人${name && `（筛选：${name}）`}`,
  手机日历: (days) => `读取近期日程${days && `（${days} 天）`}`,
  手机短信: (count) => `读取最近短信${count && `（${count} 条）`}`,
  手机列出文件: (path) => (path ? `列出：${path}` : '列出 Agent 工作区'),
  手机读文件: (path) => (path ? `读取：${path}` : '读取文件（没有给出路径）'),
  手机写文件: (file) => (file ? `写入：${file.split('|')[0]}` : '写入文件（没有给出路径）'),
  手机删除文件: (path) => (path ? `⚠️ 删除：${path}` : '删除文件（没有给出路径）'),
} satisfies Record<string, (args: string) => string>;

export type PhoneAction = keyof typeof DESCRIPTIONS;

export interface PhoneOperation {
  action: PhoneAction;
  args: string;
}

const AGENT_PHONE_OPS = Object.keys(DESCRIPTIONS) as PhoneAction[];

/** How steps are written. The answer to words that are none. */
export const PHONE_USAGE = `可用写法：手机状态 / 手机查看界面 / 手机截图 / 手机点击 x y / 手机滑动 x1 y1 x2 y2 [时长] / \
手机输入 文字 / 手机按键 返回|主页|回车 / 手机打开 应用名或包名 / 手机等待 毫秒 / \
手机应用列表 / 手机通知 / 手机设备信息 / 手机短信 [条数] / 手机通讯录 [关键词] / 手机日历 [天数] / \
手机列出文件 [路径] / 手机读文件 路径 / 手机写文件 路径|内容 / 手机删除文件 路径`;

/** A whole tag where only its words belong. Models write one into the tool's argument, sometimes in double brackets. */
const TAG = /^\[+\s*操作\s*[:：]\s*([^]*?)\]+$/;
const MAX_TAGS = 3;

/** The step that a text asks for; null when it is none. */
export function parsePhoneOperation(text: string): PhoneOperation | null {
  let words = text.trim();
  for (let depth = 0; depth < MAX_TAGS; depth += 1) words = TAG.exec(words)?.[1]?.trim() ?? words;
  const action = AGENT_PHONE_OPS.find((each) => words.startsWith(each));
  return action ? { action, args: words.slice(action.length).trim() } : null;
}

export const describePhoneOperation = ({ action, args }: PhoneOperation): string => DESCRIPTIONS[action](args);
