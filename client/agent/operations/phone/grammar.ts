/**
 * The steps that the persona can take on the phone, a row each: a new one begins here, and what the model is taught, what
 * the user reads and which way the step takes to the phone follow. In words it is written "手机点击 500 800".
 */
import { appNameIn, countIn, millisecondsIn, numbersIn, placeIn } from './arguments.ts';

/**
 * Decides how a step is carried out. Those on the `screen` need a way to operate it, which the user may have to choose. A
 * `file` may lie in the folder that the user has opened to her. A `wait` keeps no other run from the phone. Models also ask
 * for the `impossible`, and are refused.
 */
type StepKind = 'status' | 'screen' | 'wait' | 'information' | 'file' | 'impossible';

interface Step {
  kind: StepKind;
  /** The arguments as the prompt shows them. */
  args?: string;
  /** The arguments in the answer to words that are no step; by default the same. */
  shortArgs?: string;
  /** What the prompt says about the step. */
  prompt: string;
  /** The step in the tool's description of one line; by default its name without "手机". Files have one word for all. */
  inBrief?: string;
  /** Makes of the arguments what the phone takes; by default they stay as the model has written them. */
  read?(args: string): string;
  /** What the user reads of the step. */
  describe(args: string): string;
}

/** In the order of the prompt. The phone's shell knows the steps by the same names, of which none may begin with another. */
const STEPS = {
  手机状态: {
    kind: 'status',
    prompt: '查询设备与当前后端状态',
    inBrief: '读状态',
    describe: () => '查询设备与后端状态',
  },
  手机查看界面: {
    kind: 'screen',
    prompt: '读取当前屏幕的控件树（含控件文字与可点击坐标）',
    inBrief: '看界面',
    describe: () => '读取当前界面的控件树',
  },
  手机截图: {
    kind: 'screen',
    prompt: '截屏（没有在「设置 → 模型 → 使用偏好 → 图片转述」配好多模态模型时，画面直接发给你，要你自己能看图）',
    describe: () => '截取当前屏幕画面',
  },
  手机点击: {
    kind: 'screen',
    args: 'x y',
    prompt: '点击坐标，例如 [操作:手机点击 540 1200]',
    read: placeIn,
    describe: (place) => (place ? `点击坐标：${place}` : '点击（没有给出坐标）'),
  },
  手机滑动: {
    kind: 'screen',
    args: 'x1 y1 x2 y2 [时长毫秒]',
    shortArgs: 'x1 y1 x2 y2 [时长]',
    prompt: '例如 [操作:手机滑动 540 1600 540 800 300]',
    read: numbersIn,
    describe: (places) => (places ? `滑动：${places}` : '滑动（没有给出坐标）'),
  },
  手机输入: {
    kind: 'screen',
    args: '文字',
    prompt: '向当前获得焦点的输入框输入文字',
    describe: (text) => (text ? `要输入的文字：${text}` : '输入（没有给出文字）'),
  },
  手机按键: {
    kind: 'screen',
    args: '返回|主页|回车|菜单|音量上|音量下',
    shortArgs: '返回|主页|回车',
    prompt: '按系统键',
    describe: (key) => (key ? `按键：${key}` : '按键（没有给出键名）'),
  },
  手机等待: {
    kind: 'wait',
    args: '毫秒',
    prompt: '等界面加载完再继续',
    read: millisecondsIn,
    describe: (ms) => (ms ? `等待 ${ms} 毫秒` : '等待'),
  },
  手机打开: {
    kind: 'screen',
    args: '应用名或包名',
    prompt:
      '启动应用。写应用名就行，系统会在已安装的应用里找到它的包名；知道包名也可以直接写。例如 [操作:手机打开 日历]、[操作:手机打开 com.android.settings]',
    inBrief: '打开应用',
    read: appNameIn,
    describe: (app) => (app ? `要打开的应用：${app}` : '打开应用（没有给出包名）'),
  },
  手机命令: {
    kind: 'impossible',
    prompt:
      '两种方式都做不到：无障碍方式不执行任意命令；「模块」方式在新版里移除了 shell 直通端点（/api/shell）。需要跑系统命令请改用电脑端，不要在回复里假装执行了。',
    describe: (command) => `要执行的命令：${command}`,
  },
  手机列出文件: {
    kind: 'file',
    args: '[路径]',
    prompt: '列出 Agent 工作区或已授权文件夹里的内容',
    describe: (path) => (path ? `列出：${path}` : '列出 Agent 工作区'),
  },
  手机读文件: {
    kind: 'file',
    args: '路径',
    prompt: '读取文本文件内容',
    describe: (path) => (path ? `读取：${path}` : '读取文件（没有给出路径）'),
  },
  手机写文件: {
    kind: 'file',
    args: '路径|内容',
    prompt: '写入文件（工作区内直接写；工作区外需用户已授权该文件夹）',
    describe: (file) => (file ? `写入：${file.split('|')[0]}` : '写入文件（没有给出路径）'),
  },
  手机删除文件: {
    kind: 'file',
    args: '路径',
    prompt: '删除文件或目录（⚠️ 不可恢复）',
    describe: (path) => (path ? `⚠️ 删除：${path}` : '删除文件（没有给出路径）'),
  },
  手机应用列表: {
    kind: 'information',
    prompt: '已安装应用的包名与应用名（想启动某个应用但不知道包名时用它）',
    describe: () => '读取已安装应用列表',
  },
  手机通知: {
    kind: 'information',
    prompt: '最近收到的通知（哪个应用、标题、内容）',
    describe: (words) => `读取最近的通知${words && `（${words}）`}`,
  },
  手机设备信息: {
    kind: 'information',
    prompt: '电量、网络、前台应用等当前状态',
    describe: () => '读取设备与前台状态',
  },
  手机短信: {
    kind: 'information',
    args: '[条数]',
    prompt: '最近短信',
    read: countIn,
    describe: (count) => `读取最近短信${count && `（${count} 条）`}`,
  },
  手机通讯录: {
    kind: 'information',
    args: '[关键词]',
    prompt: '联系人（可带姓名关键词筛选）',
    describe: (name) => `读取联系人${name && `（筛选：${name}）`}`,
  },
  手机日历: {
    kind: 'information',
    args: '[天数]',
    prompt: '近期日程',
    read: countIn,
    describe: (days) => `读取近期日程${days && `（${days} 天）`}`,
  },
} satisfies Record<string, Step>;

export type PhoneAction = keyof typeof STEPS;

/** One step as the model has written it. In the registry, all of them are one operation, `PHONE`. */
export interface PhoneOperation {
  action: PhoneAction;
  args: string;
}

export const AGENT_PHONE_OPS = Object.keys(STEPS) as PhoneAction[];

const stepOf = (action: PhoneAction): Step => STEPS[action];
export const kindOf = (action: PhoneAction): StepKind => STEPS[action].kind;

/** The steps of these kinds, one kind after the other. */
const kindByKind = (...kinds: StepKind[]) =>
  kinds.flatMap((kind) => AGENT_PHONE_OPS.filter((action) => kindOf(action) === kind));

const written = (action: PhoneAction, args = '') => `${action} ${args}`.trim();

/** The prompt's lines about the steps of these kinds, in the order of the rows. */
export const promptLines = (...kinds: StepKind[]): string =>
  AGENT_PHONE_OPS.filter((action) => kinds.includes(kindOf(action)))
    .map((action) => {
      const { kind, args, prompt } = stepOf(action);
      return `· ${kind === 'impossible' ? '⛔ **不支持** ' : ''}[操作:${written(action, args)}] —— ${prompt}`;
    })
    .join('\n');

const inBrief = (action: PhoneAction) => stepOf(action).inBrief ?? action.replace('手机', '');

/** What the persona can do on the phone, in one line. */
export const PHONE_IN_BRIEF = `操作手机：${kindByKind('status', 'screen', 'wait').map(inBrief).join('/')}，\
以及读${kindByKind('information').map(inBrief).join('、')}与工作区文件。`;

/** How steps are written. The answer to words that are none. */
export const PHONE_USAGE = `可用写法：${kindByKind('status', 'screen', 'wait', 'information', 'file')
  .map((action) => written(action, stepOf(action).shortArgs ?? stepOf(action).args))
  .join(' / ')}`;

export const describePhoneOperation = ({ action, args }: PhoneOperation): string => stepOf(action).describe(args);

/** The arguments of a step as the phone takes them. */
export const readArgs = (action: PhoneAction, args: string): string => stepOf(action).read?.(args) ?? args;
