/** Reads the words of an operation tag, such as "保存文件 %DESKTOP%\诗.txt|春眠不觉晓". */
import { quoteTalk } from '../../common/log-quotations.ts';
import { isRecord } from '../base/json.ts';
import { parseModelJson } from '../base/model-json.ts';
import { cutText, inOneLine } from '../base/text.ts';
import { live2dService } from '../chat/services.ts';
import { agentAccessDisabled } from '../state/agent-access.ts';
import type { ForbiddenTag, UnreadTag } from './operation.ts';
import { OstrelOps } from './ops.ts';

/** What a tag leads to: an operation to run, a notice for the user, or a failure. */
export type TagStep = { operation: string; args: Record<string, unknown> } | ForbiddenTag | UnreadTag;

export const AGENT_DISABLED_NOTE =
  'AI 的电脑操作已在设置里关闭（AI 权限 → 关闭）：不能读取、写入或修改电脑上的任何文件，也不能执行电脑命令。需要时可在「设置 → 能力 → AI 权限」里重新开启。';
const NO_CALL = '现在不能视频通话：显示角色的插件没有安装，或者没有打开。';
const NO_PHONE = '这里没有操作手机的能力，所以没有执行。';
/** How to write tags for the browser. Also the answer to a browser tag whose arguments can't be read. */
export const BROWSER_TAGS: UnreadTag = {
  failure: '看不懂这条浏览器操作。',
  advice: `可用写法：
· [操作:浏览器打开 <网址>]
· [操作:浏览器看页面]
· [操作:浏览器点击 <编号>]
· [操作:浏览器输入 <编号>|<文字>]
· [操作:浏览器回车]
· [操作:浏览器关闭]`,
};

// Answers to tags that ask for something without an operation of its own, or whose meaning isn't certain.
const FOLDER_TAGS: UnreadTag = {
  failure: '没有单独建文件夹的操作，所以没有建。',
  advice:
    '保存文件时，路径里还没有的文件夹会一起建好：[操作:保存文件 路径|内容]。只要一个空文件夹，就写 [操作:电脑命令 mkdir "完整路径"]。',
};
export const WRITING_TAG: UnreadTag = {
  failure: '看不出要把什么写进哪个文件，所以没有写。',
  advice:
    '写成 [操作:保存文件 路径|内容]：先空一格，再写真正的路径，不加别的字（桌面写成 %DESKTOP%）；竖线后面是文件的全部内容。',
};
const CHANGING_TAGS: UnreadTag = {
  failure: '不能只改文件的一部分，所以没有动它。',
  advice: '先用 [操作:查看文件 路径] 读出现在的内容，再用 [操作:保存文件 路径|改好以后的全部内容] 重写整个文件。',
};
const COMMAND_TAG: UnreadTag = {
  failure: '没有这样的操作，所以没有执行。',
  advice: '运行程序，或者查找、移动、复制、重命名文件，都写成 [操作:电脑命令 命令原文]。',
};
const LOOKING_TAGS: UnreadTag = {
  failure: '看不出要看的是什么，所以没有执行。',
  advice:
    '看文件的内容，写 [操作:查看文件 路径]；看文件夹里有什么，写 [操作:列出文件 路径]；看网页，写 [操作:浏览器打开 网址]。路径前面空一格。要在用户的屏幕上打开文件或程序，写 [操作:电脑命令 命令原文]。',
};
const RECALL_TAG: UnreadTag = {
  failure: '没有这样的操作，所以没有查。',
  advice:
    '要找以前说过的话，就调用工具 recall_search；不能调用工具时，写 [操作:recall_search {"query":"原话里的词"}]。',
};
const REMINDER_TAG: UnreadTag = {
  failure: '提醒不是操作，所以没有执行。',
  advice:
    '要安排提醒，就写 [任务:明天 09:00 提醒我开会] 这样的标签；取消提醒，要由用户在「设置 → 能力 → 定时任务」里做。',
};

/** What may follow the words of an operation. Any other character makes them part of a longer word, as in "新建文件夹". */
const END = String.raw`(?=$|[\s:："'“‘\`\\/~%.\w])`;

/** A pattern for these words at the start of a tag. */
export const startingWith = (words: string, end = END) => new RegExp(`^(?:${words})${end}`, 'i');

/** Answers a tag that no operation fulfils. */
const answerWith = (unread: UnreadTag) => () => unread;

/** What the user reads where they have switched off all operations on this computer. */
export const switchedOff = (): ForbiddenTag | null => (agentAccessDisabled() ? { notice: AGENT_DISABLED_NOTE } : null);

/** Answers a tag that concerns this computer and that no operation fulfils. */
const onComputer = (unread: UnreadTag) => () => switchedOff() ?? unread;

type Wishes = readonly (readonly [start: RegExp, answer: () => TagStep | void])[];

/** Tags that no operation fulfils, but whose words may begin like those of one, as in "搜索记忆" and "删除提醒". */
const OTHER_WISHES: Wishes = [
  [startingWith(`(?:打开|开始|进入)\\s*(?:视频通话|live2d|通话${END})`, ''), () => videoCall('open')],
  [startingWith(`(?:关闭|结束|挂断)\\s*(?:视频通话|live2d|通话${END})`, ''), () => videoCall('close')],
  [/^(?:回忆|想起|(?:搜索|查找|检索)(?:记忆|回忆|聊天记录|对话))/, answerWith(RECALL_TAG)],
  [startingWith('(?:查找|搜索|找)(?:文件夹|文件)'), onComputer(COMMAND_TAG)],
  [/^(?:设置|创建|新建|添加|取消|删除)?(?:定时)?(?:提醒|任务|闹钟)(?=$|[\s:：])/, answerWith(REMINDER_TAG)],
];

/**
 * Answers to tags that no operation has read. A likely meaning is never carried out: that might write or delete the
 * wrong thing. The first pattern that fits counts.
 */
const NEAR_MISSES: Wishes = [
  [/^(?:手机|设备|phone_action)/i, answerWith({ failure: NO_PHONE })],
  [/^(?:保存|新建|创建|建立)一?个?(?:文件夹|目录)/, onComputer(FOLDER_TAGS)],
  [
    startingWith(`(?:修改|编辑|更新|改写|覆盖|替换|追加|添加|插入)(?:到|文件|内容|${END})`, ''),
    onComputer(CHANGING_TAGS),
  ],
  [/^(?:保存|写入|写到|写文件|创建文件|新建文件)/, onComputer(WRITING_TAG)],
  [/^(?:电脑|运行|执行|启动|重命名|改名|移动|复制)/, onComputer(COMMAND_TAG)],
  [/^(?:点击|输入|填写|回车|看页面|刷新|后退|关闭(?:浏览器|网页|页面))/, answerWith(BROWSER_TAGS)],
  [/^(?:打开|查看|读取|读文件|列出)/, onComputer(LOOKING_TAGS)],
];

function videoCall(member: 'open' | 'close'): TagStep | void {
  const presentation = live2dService();
  if (!presentation?.[member]) return { failure: NO_CALL };
  presentation[member]();
}

/** What a tag asks for; undefined when a plug-in has done it already. */
export function readOperation(content: string): TagStep | void {
  const answerIn = (wishes: Wishes) => wishes.find(([start]) => start.test(content))?.[1];
  const other = answerIn(OTHER_WISHES);
  if (other) return other();
  const step = stepInWords(content) ?? stepByToolName(content);
  if (step) return step;
  const nearMiss = answerIn(NEAR_MISSES);
  return nearMiss ? nearMiss() : unknownOperation(content);
}

/**
 * Finds the operation by the words at the start of the tag. Words further on belong to a file's name or text, or to a
 * command.
 */
function stepInWords(content: string): TagStep | null {
  for (const { name, tagWords } of OstrelOps.list('tool')) {
    const start = tagWords?.start.exec(content)?.[0];
    if (start === undefined) continue;
    const rest = content.slice(start.length).replace(/^\s*[:：]?\s*/, '');
    const read = tagWords?.read?.(rest) ?? { args: {} };
    return 'args' in read ? { operation: name, args: read.args } : read;
  }
  return null;
}

/**
 * The tag's content with the usual words in place of a tool's name. Null when the tag doesn't begin with such a name,
 * or looks like code.
 */
export function inUsualWords(content: string): string | null {
  const { rest, entry, isCall } = toolCall(content);
  return entry?.tagWords && !isCall ? entry.tagWords.usual + rest : null;
}

/** Finds the operation by its tool's name. The arguments are JSON, or plain text for a tool with a single one. */
function stepByToolName(content: string): TagStep | null {
  // The tag for a skill reads it, since a skill can't be run.
  if (content.startsWith('skill:')) return { operation: 'agent_help', args: { capability: content } };
  const { entry, rest, parameters, isCall } = toolCall(content);
  if (!entry) return null;
  const given = rest.replace(/^\((.*)\)$/s, '$1').replace(/^\s*[:：]?\s*/, '');
  const args = parseModelJson(given || '{}');
  if (isRecord(args)) return { operation: entry.name, args };
  const [only = '', ...others] = parameters;
  if (parameters.length > 0 && others.length === 0 && !isCall)
    return { operation: entry.name, args: { [only]: given } };
  // Others have named the parameters of an MCP tool, so our advice doesn't repeat them.
  const named = entry.foreign ? ['参数'] : parameters;
  const example = JSON.stringify(Object.fromEntries(named.map((each) => [each, '…'])));
  return {
    failure: `看不懂 ${entry.tool} 的参数，所以没有执行。`,
    advice: `请直接调用这个工具；不能调用工具时，参数写成 JSON：[操作:${entry.tool} ${example}]。`,
  };
}

/**
 * Splits a tag into a tool's name and the rest. `isCall`: the tag is written as in code, such as
 * `save_file(path="a.txt")`.
 */
function toolCall(content: string) {
  const [word = ''] = content.match(/^[a-z]\w*/i) ?? [];
  const name = word.toLowerCase();
  const rest = content.slice(word.length);
  const entry = OstrelOps.list('tool').find(({ tool }) => tool.toLowerCase() === name);
  const properties = isRecord(entry?.schema) && entry.schema.properties;
  const parameters = isRecord(properties) ? Object.keys(properties) : [];
  const [, label = ''] = rest.match(/^\s*["']?(\w+)["']?\s*[=:：]/) ?? [];
  return { rest, entry, parameters, isCall: /^\(|^\s*\{/.test(rest) || parameters.includes(label) };
}

/** How much of what a model writes is worth a place in the log. */
const MAX_LOGGED = 200;

function unknownOperation(content: string): UnreadTag {
  console.warn('[Tags] 未知操作:', quoteTalk(cutText(inOneLine(content), MAX_LOGGED)));
  const [name = ''] = content.match(/^[\p{L}\p{N}_]{1,24}/u) ?? [];
  const known = OstrelOps.availableOps().flatMap(({ tag }) => tag ?? []);
  return { failure: `没有“${name}”这样的操作，所以没有执行。`, advice: ['现在能写的有：', ...known].join('\n') };
}
