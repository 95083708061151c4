/** What the operation tags of a reply ask for, such as "[操作:保存文件 %DESKTOP%\诗.txt|春眠不觉晓]". */
import { findReplyTags, stripReplyTags, TAG_NAMES } from '../chat/roleplay/reply-tags.ts';
import { live2dService } from '../platform/runtime.ts';
import { agentAccessAllowsDelete, agentAccessDisabled } from '../state/agent-access.ts';
import { parseBrowserTag } from './browser-tag.ts';
import { OstrelOps } from './ops.ts';

/** An operation to run. Or else what the user reads instead, or why it failed already, for the model to do better. */
export type TagStep = { operation: string; args: Record<string, unknown> } | { notice: string } | { failure: string };

export const AGENT_DISABLED_NOTE =
  'AI 的电脑操作已在设置里关闭（AI 权限 → 关闭）：不能读取、写入或修改电脑上的任何文件，也不能执行电脑命令。需要时可在「设置 → 能力 → AI 权限」里重新开启。';
const NO_DELETION =
  '该操作不可用：当前是「自动通过（禁止删除）」模式，AI 不能删除文件。需要删除的话，请在「设置 → 能力 → AI 权限」里切到「完全访问」，或自己手动删除。';
const NO_COMMAND = '没有给出要执行的命令。请用 [操作:电脑命令 <命令>] 的格式。';
const NO_QUERY = '没有给出要搜索的内容。写成 [操作:搜索 要查的东西] 就行。';
const UNREADABLE_BROWSER_TAG = `看不懂这条浏览器操作。可用写法：
· [操作:浏览器打开 <网址>]
· [操作:浏览器看页面]
· [操作:浏览器点击 <编号>]
· [操作:浏览器输入 <编号>|<文字>]
· [操作:浏览器回车]
· [操作:浏览器关闭]`;
const BROKEN_TAG =
  '操作标签没有写完整，或者里面的方括号不成对，看不出它到哪里结束，所以没有执行。里面的方括号要成对，单独的方括号要放在引号里。';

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

/** "文件" and the like belong to a file's name unless a blank, a quotation mark or an absolute path follows. */
const PATH_START = String.raw`[\s"'\\/~%]|[a-z]:[\\/]`;
const BEFORE_PATH = new RegExp(`^(?:保存到|写入到|到|在|至|于|文件)(?=${PATH_START})`, 'i');
const DELETION = new RegExp(`^(?:删除|删掉|移除)(?:(?:文件夹|文件|目录)(?=${PATH_START}|[:：]|$))?`, 'i');
/** In quotation marks, or an absolute path up to its file's extension, or up to the first blank. */
const LEADING_PATH = /^(?:"[^"]*"|'[^']*'|(?:[a-z]:[\\/]|[\\/~%]).*?\.[a-z]\w*(?=\s|$)|\S*)/i;

/** `rest`: what follows the words that chose it. */
type Reading = (rest: string, content: string) => TagStep | void;

/**
 * The words at the start of a tag choose what it asks for. Those further on belong to a file's name or text, or to a
 * command. The first line that fits counts.
 */
const READINGS: readonly [RegExp, Reading][] = [
  [/^(?:打开|开始|进入)\s*(?:视频通话|通话|live2d)/i, () => void live2dService()?.open?.()],
  [/^(?:关闭|结束|挂断)\s*(?:视频通话|通话|live2d)/i, () => void live2dService()?.close?.()],
  [/^(?:整理记忆|记忆整理)/, () => stepIfDefined('app_memory', {})],
  [/^(?:浏览器|网页|打开网址)/, browserStep],
  [
    /^(?:搜索|搜一下|联网搜索|查一下)/,
    (query) => (query ? stepIfDefined('web_search', { query }) : { failure: NO_QUERY }),
  ],
  [/^(?:手机|设备)/, (_, raw) => stepIfDefined('phone', { raw })],
  [/^(?:电脑命令|执行命令|运行命令|电脑执行)/, onComputer(commandStep)],
  [DELETION, onComputer(deletionStep)],
  [/^(?:列出文件夹|列出文件|列出目录|查看文件夹)/, onComputer((rest) => fileStep('file_ls', rest))],
  [/^(?:查看文件|读取文件|读文件)/, onComputer((rest) => fileStep('file_read', rest))],
  [/^(?:保存文件|写入文件|写文件|创建文件|新建文件)/, onComputer(writingStep)],
];

function stepIfDefined(operation: string, args: Record<string, unknown>): TagStep | void {
  if (OstrelOps.get(operation)) return { operation, args };
  console.warn('[Tags] 还没有这项操作:', operation);
}

function browserStep(_: string, tag: string): TagStep | void {
  const args = parseBrowserTag(tag);
  return args ? stepIfDefined('browser', { ...args }) : { failure: UNREADABLE_BROWSER_TAG };
}

function onComputer(read: (rest: string) => TagStep): Reading {
  return (rest) => (agentAccessDisabled() ? { notice: AGENT_DISABLED_NOTE } : read(rest));
}

function commandStep(command: string): TagStep {
  return command ? { operation: 'pc_command', args: { command } } : { failure: NO_COMMAND };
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
  const bar = target.indexOf('|');
  let path = target.slice(0, Math.max(bar, 0)).trim();
  let content = target.slice(bar + 1);
  if (bar < 0 || path.includes('\n')) {
    path = target.match(LEADING_PATH)![0];
    content = target.slice(path.length);
  }
  return { operation: 'file_write', args: { path: unquoted(path), content: content.trim() } };
}

const unquoted = (path: string) => path.trim().replace(/^["']|["']$/g, '');

interface OperationHandler {
  test(content: string): unknown;
  run(content: string): unknown;
}

const handlers = new Set<OperationHandler>();

/** Plug-ins come first. One that fails leaves the tag to the others. */
function isTakenByPlugin(content: string): boolean {
  return [...handlers].some(({ test, run }) => {
    try {
      if (!test(content)) return false;
      run(content);
      return true;
    } catch (error) {
      console.warn('[Tags] 扩展操作处理器出错:', error);
      return false;
    }
  });
}

function readTag(content: string): TagStep | void {
  if (isTakenByPlugin(content)) return;
  for (const [words, read] of READINGS) {
    const start = content.match(words)?.[0];
    if (start !== undefined) return read(content.slice(start.length).replace(/^\s*[:：]?\s*/, ''), content);
  }
  const tool = content.match(/^[a-z]\w*/i)?.[0] ?? '';
  const name = TOOL_NAME_TO_TAG.get(tool.toLowerCase());
  if (name) return readTag(name + content.slice(tool.length));
  console.warn('[Tags] 未知操作:', content);
}

const operationTags = (text: string) => findReplyTags(text).filter(({ name, content }) => name === '操作' && content);

const withoutBlanks = (text: string) => text.replace(/\s/g, '').replaceAll('：', ':');

/**
 * The reply without the tags that stand in `material`, such as a file that she has read. She only quotes them: whoever
 * wrote them there must not act through her.
 */
export function withoutQuotations(text: string, material: string): string {
  const quotable = withoutBlanks(material);
  return findReplyTags(text)
    .filter(({ name, content }) => quotable.includes(withoutBlanks(`${name}:${content}`)))
    .reduceRight((rest, { start, end }) => rest.slice(0, start) + rest.slice(end), text);
}

/** What is to be run for a reply, in its order. What only a plug-in does happens at once. */
export function dispatchOperations(text: string): TagStep[] {
  const steps = operationTags(text).flatMap(({ content, isWhole }): TagStep | [] => {
    if (!isWhole) return { failure: BROKEN_TAG };
    try {
      return readTag(content) ?? [];
    } catch (error) {
      console.warn(`[Tags] 执行 ${content} 失败:`, error);
      return [];
    }
  });
  // Operations may repeat, but not what is said about them.
  return [...new Map(steps.map((step) => ['operation' in step ? step : JSON.stringify(step), step])).values()];
}

export const OstrelTags = {
  TAG_NAMES,

  strip: (text?: string | null): string => stripReplyTags(text ?? ''),

  /** What stands in the operation tags of a reply, also in those that can't be carried out. */
  extractOperations: (text: string): string[] => operationTags(text).map(({ content }) => content),

  /** For operations that only a plug-in can carry out. Returns a function that removes the handler. */
  registerOperationHandler(test: OperationHandler['test'], run: OperationHandler['run']): () => void {
    const handler = { test, run };
    handlers.add(handler);
    return () => void handlers.delete(handler);
  },
};
