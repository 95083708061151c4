/** What the words of an operation tag ask for, such as "保存文件 %DESKTOP%\诗.txt|春眠不觉晓". */
import { isRecord, parseJson } from '../base/json.ts';
import { live2dService } from '../platform/runtime.ts';
import { agentAccessAllowsDelete, agentAccessDisabled } from '../state/agent-access.ts';
import { parseBrowserTag } from './browser-tag.ts';
import { OstrelOps } from './ops.ts';

/** Why a tag did nothing. */
interface Unread {
  failure: string;
  /** What to write instead, as in an `OperationResult`. */
  advice?: string;
  /** What stood in the tag. */
  words?: string;
}

/** An operation to run. Or else what the user reads instead, or why it failed already. */
export type TagStep = { operation: string; args: Record<string, unknown> } | { notice: string } | Unread;

export const AGENT_DISABLED_NOTE =
  'AI 的电脑操作已在设置里关闭（AI 权限 → 关闭）：不能读取、写入或修改电脑上的任何文件，也不能执行电脑命令。需要时可在「设置 → 能力 → AI 权限」里重新开启。';
const NO_DELETION =
  '该操作不可用：当前是「自动通过（禁止删除）」模式，AI 不能删除文件。需要删除的话，请在「设置 → 能力 → AI 权限」里切到「完全访问」，或自己手动删除。';
const NO_COMMAND: Unread = { failure: '没有给出要执行的命令。', advice: '请用 [操作:电脑命令 <命令>] 的格式。' };
const NO_QUERY: Unread = { failure: '没有给出要搜索的内容。', advice: '写成 [操作:搜索 要查的东西] 就行。' };
const NO_CALL = '现在不能视频通话：显示角色的插件没有安装，或者没有打开。';
const NO_PHONE = '这里没有操作手机的能力，所以没有执行。';
export const BROWSER_TAGS: Unread = {
  failure: '看不懂这条浏览器操作。',
  advice: `可用写法：
· [操作:浏览器打开 <网址>]
· [操作:浏览器看页面]
· [操作:浏览器点击 <编号>]
· [操作:浏览器输入 <编号>|<文字>]
· [操作:浏览器回车]
· [操作:浏览器关闭]`,
};

// What to write for a wish that has no operation of its own, or where it isn't certain what is meant.
const FOLDER_TAGS: Unread = {
  failure: '没有单独建文件夹的操作，所以没有建。',
  advice:
    '保存文件时，路径里还没有的文件夹会一起建好：[操作:保存文件 路径|内容]。只要一个空文件夹，就写 [操作:电脑命令 mkdir "完整路径"]。',
};
const WRITING_TAG: Unread = {
  failure: '看不出要把什么写进哪个文件，所以没有写。',
  advice:
    '写成 [操作:保存文件 路径|内容]：先空一格，再写真正的路径，不加别的字（桌面写成 %DESKTOP%）；竖线后面是文件的全部内容。',
};
const CHANGING_TAGS: Unread = {
  failure: '不能只改文件的一部分，所以没有动它。',
  advice: '先用 [操作:查看文件 路径] 读出现在的内容，再用 [操作:保存文件 路径|改好以后的全部内容] 重写整个文件。',
};
const COMMAND_TAG: Unread = {
  failure: '没有这样的操作，所以没有执行。',
  advice: '运行程序，或者查找、移动、复制、重命名文件，都写成 [操作:电脑命令 命令原文]。',
};
const LOOKING_TAGS: Unread = {
  failure: '看不出要看的是什么，所以没有执行。',
  advice:
    '看文件的内容，写 [操作:查看文件 路径]；看文件夹里有什么，写 [操作:列出文件 路径]；看网页，写 [操作:浏览器打开 网址]。路径前面空一格。要在用户的屏幕上打开文件或程序，写 [操作:电脑命令 命令原文]。',
};
const RECALL_TAG: Unread = {
  failure: '没有这样的操作，所以没有查。',
  advice:
    '要找以前说过的话，就调用工具 recall_search；不能调用工具时，写 [操作:recall_search {"query":"原话里的词"}]。',
};
const REMINDER_TAG: Unread = {
  failure: '提醒不是操作，所以没有执行。',
  advice:
    '要安排提醒，就写 [任务:明天 09:00 提醒我开会] 这样的标签；取消提醒，要由用户在「设置 → 能力 → 定时任务」里做。',
};

/** Behind the words of an operation. What else follows makes them part of another word, as in "新建文件夹". */
const END = String.raw`(?=$|[\s:："'“‘\`\\/~%.\w])`;
/** A path that can be told from the words before it. */
const CERTAIN_PATH = String.raw`["'“‘\`~%]|[a-z]:[\\/]|(?<=\s)[\\/]`;
const BEFORE_PATH = new RegExp(String.raw`^(?:到|在|至|于|文件)\s*(?=${CERTAIN_PATH})`, 'i');
const DELETION = new RegExp(`^(?:删除|删掉|移除)(?:(?:文件夹|文件|目录)(?=\\s|${CERTAIN_PATH}|[:：]|$))?`, 'i');
/** In quotation marks, or an absolute path up to its file's extension, or up to the first blank. */
const LEADING_PATH = /^(?:"[^"]*"|'[^']*'|`[^`]*`|“[^”]*”|‘[^’]*’|(?:[a-z]:[\\/]|[\\/~%]).*?\.[a-z]\w*(?=\s|$)|\S*)/i;
/** The path has a label or a preposition, is the placeholder of our examples, or names the desktop in words. */
const DOUBTFUL_PATH = /^(?:$|<|(?:路径|文件名|path)(?:$|\s*[=:：])|[到在至于][\s\\/]|[到在]?桌面[上\s\\/])/i;
/** As in "a.txt，春眠": what is glued to the extension may be the content. */
const GLUED_CONTENT = /\.[a-z]\w*[^\w\s.\\/-]/i;

/** `rest`: what follows the words that chose it. */
type Reading = (rest: string, content: string) => TagStep | void;

/** For a wish that is certainly not done by what was written. */
const instead = (unread: Unread) => () => unread;

const beginning = (words: string, end = END) => new RegExp(`^(?:${words})${end}`, 'i');

/**
 * The words at the start of a tag choose what it asks for. Those further on belong to a file's name or text, or to a
 * command. The first line that fits counts.
 */
const READINGS: readonly [RegExp, Reading][] = [
  [beginning(`(?:打开|开始|进入)\\s*(?:视频通话|live2d|通话${END})`, ''), () => videoCall('open')],
  [beginning(`(?:关闭|结束|挂断)\\s*(?:视频通话|live2d|通话${END})`, ''), () => videoCall('close')],
  [/^(?:整理记忆|记忆整理)/, () => ({ operation: 'app_memory', args: {} })],
  [/^(?:浏览器|网页|打开网址)/, browserStep],
  [/^(?:打开|访问)(?:网页|网站|链接|浏览器)?\s*[:：]?\s*(?=https?:\/\/)/i, (url) => browserStep('', `浏览器 ${url}`)],
  [/^(?:回忆|想起|(?:搜索|查找|检索)(?:记忆|回忆|聊天记录|对话))/, instead(RECALL_TAG)],
  [beginning('(?:查找|搜索|找)(?:文件夹|文件)'), onComputer(instead(COMMAND_TAG))],
  [/^(?:搜索|搜一下|联网搜索|查一下)/, (query) => (query ? { operation: 'web_search', args: { query } } : NO_QUERY)],
  [
    /^(?:手机|设备)/,
    (_, raw) => (OstrelOps.get('phone') ? { operation: 'phone', args: { raw } } : { failure: NO_PHONE }),
  ],
  [beginning('电脑命令|执行命令|运行命令|电脑执行|电脑执行命令'), onComputer(commandStep)],
  [/^(?:设置|创建|新建|添加|取消|删除)?(?:定时)?(?:提醒|任务|闹钟)(?=$|[\s:：])/, instead(REMINDER_TAG)],
  [DELETION, onComputer(deletionStep)],
  [
    beginning('(?:列出文件夹|列出文件|列出目录|查看文件夹|查看目录)在?'),
    onComputer((rest) => fileStep('file_ls', rest)),
  ],
  [beginning('(?:查看文件|读取文件|读文件)在?'), onComputer((rest) => fileStep('file_read', rest))],
  [beginning('(?:保存文件|写入文件|写文件|创建文件|新建文件)[到在至于]?'), onComputer(writingStep)],

  // Near misses. What is only likely is never done: it might write or delete the wrong thing.
  [/^(?:保存|新建|创建|建立)一?个?(?:文件夹|目录)/, onComputer(instead(FOLDER_TAGS))],
  [
    beginning(`(?:修改|编辑|更新|改写|覆盖|替换|追加|添加|插入)(?:到|文件|内容|${END})`, ''),
    onComputer(instead(CHANGING_TAGS)),
  ],
  [/^(?:保存|写入|写到|写文件|创建文件|新建文件)/, onComputer(instead(WRITING_TAG))],
  [/^(?:电脑|运行|执行|启动|重命名|改名|移动|复制)/, onComputer(instead(COMMAND_TAG))],
  [/^(?:点击|输入|填写|回车|看页面|刷新|后退|关闭(?:浏览器|网页|页面))/, instead(BROWSER_TAGS)],
  [/^(?:打开|查看|读取|读文件|列出)/, onComputer(instead(LOOKING_TAGS))],
];

function videoCall(member: 'open' | 'close'): TagStep | void {
  const presentation = live2dService();
  if (!presentation?.[member]) return { failure: NO_CALL };
  presentation[member]();
}

function browserStep(_: string, tag: string): TagStep {
  const args = parseBrowserTag(tag);
  return args ? { operation: 'browser', args: { ...args } } : BROWSER_TAGS;
}

function onComputer(read: (rest: string) => TagStep): Reading {
  return (rest) => (agentAccessDisabled() ? { notice: AGENT_DISABLED_NOTE } : read(rest));
}

/** Models like to mark a command as code, which a shell would take for something else. */
function commandStep(rest: string): TagStep {
  const command = rest.replace(/^(`{1,3})(?:\w*\n)?([^`]+)\1$/, '$2').trim();
  return command ? { operation: 'pc_command', args: { command } } : NO_COMMAND;
}

function deletionStep(rest: string): TagStep {
  return agentAccessAllowsDelete() ? fileStep('file_delete', rest) : { notice: NO_DELETION };
}

function fileStep(operation: string, rest: string): TagStep {
  const path = unquoted(rest.replace(BEFORE_PATH, ''));
  return { operation, args: path ? { path } : {} };
}

/** "路径|内容", or else a path and its content one after the other. */
function writingStep(rest: string): TagStep {
  const target = rest.replace(BEFORE_PATH, '').trim();
  const bar = target.search(/[|｜]/);
  let path = target.slice(0, Math.max(bar, 0)).trim();
  let content = target.slice(bar + 1);
  if (bar < 0 || path.includes('\n')) {
    path = target.match(LEADING_PATH)![0];
    content = target.slice(path.length);
    if (path === unquoted(path) && GLUED_CONTENT.test(path)) return WRITING_TAG;
  }
  if (DOUBTFUL_PATH.test(path)) return WRITING_TAG;
  return { operation: 'file_write', args: { path: unquoted(path), content: content.trim() } };
}

const unquoted = (path: string) => path.trim().replace(/^["'`“‘]|["'`”’]$/g, '');

/** Models also write the name of a tool into a tag. */
const TOOL_NAME_TO_TAG = new Map([
  ['list_files', '列出文件'],
  ['read_file', '查看文件'],
  ['save_file', '保存文件'],
  ['delete_file', '删除文件'],
  ['run_command', '电脑命令'],
  ['phone_action', '手机'],
  ['organize_memory', '整理记忆'],
  ['browser_action', '浏览器'],
  ['web_search', '搜索'],
]);

/** The tag's content with the usual words in place of a tool's name. Null when it isn't written like other tags. */
export function inUsualWords(content: string): string | null {
  const { name, rest, isCall } = toolCall(content);
  const words = TOOL_NAME_TO_TAG.get(name);
  return words && !isCall ? words + rest : null;
}

/** Every operation can be asked for by its tool's name with the arguments as JSON, or as they are where there is only one. */
function toolStep(content: string): TagStep | null {
  const { entry, rest, parameters, isCall } = toolCall(content);
  if (!entry) return null;
  const given = rest.replace(/^\((.*)\)$/s, '$1').replace(/^\s*[:：]?\s*/, '');
  const args = parseJson(given || '{}');
  if (isRecord(args)) return { operation: entry.name, args };
  const [only = '', ...others] = parameters;
  if (parameters.length > 0 && others.length === 0 && !isCall)
    return { operation: entry.name, args: { [only]: given } };
  // Others have named the parameters of their tools.
  const named = entry.foreign ? ['参数'] : parameters;
  const example = JSON.stringify(Object.fromEntries(named.map((each) => [each, '…'])));
  return {
    failure: `看不懂 ${entry.tool} 的参数，所以没有执行。`,
    advice: `请直接调用这个工具；不能调用工具时，参数写成 JSON：[操作:${entry.tool} ${example}]。`,
  };
}

/** `isCall`: it is written as in code, such as `save_file(path="a.txt")`. */
function toolCall(content: string) {
  const [word = ''] = content.match(/^[a-z]\w*/i) ?? [];
  const name = word.toLowerCase();
  const rest = content.slice(word.length);
  const entry = OstrelOps.list('tool').find(({ tool }) => tool.toLowerCase() === name);
  const properties = isRecord(entry?.schema) && entry.schema.properties;
  const parameters = isRecord(properties) ? Object.keys(properties) : [];
  const [, label = ''] = rest.match(/^\s*["']?(\w+)["']?\s*[=:：]/) ?? [];
  return { name, rest, entry, parameters, isCall: /^\(|^\s*\{/.test(rest) || parameters.includes(label) };
}

/** Nothing only when a plug-in has done it. */
export function readOperation(content: string): TagStep | void {
  for (const [words, read] of READINGS) {
    const start = content.match(words)?.[0];
    if (start !== undefined) return read(content.slice(start.length).replace(/^\s*[:：]?\s*/, ''), content);
  }
  // A skill can only be read.
  if (content.startsWith('skill:')) return { operation: 'agent_help', args: { capability: content } };
  return toolStep(content) ?? unknownOperation(content);
}

function unknownOperation(content: string): Unread {
  console.warn('[Tags] 未知操作:', content);
  const [name = ''] = content.match(/^[\p{L}\p{N}_]{1,24}/u) ?? [];
  const known = OstrelOps.availableOps().flatMap(({ tag }) => tag ?? []);
  return { failure: `没有“${name}”这样的操作，所以没有执行。`, advice: ['现在能写的有：', ...known].join('\n') };
}
