/** Files and commands on the computer of the page's server, which does the work and decides what the user must allow. */
import type {
  AgentCommandReply,
  AgentCommandRequest,
  AgentDeleteReply,
  AgentDeleteRequest,
  AgentListReply,
  AgentReadReply,
  AgentWriteReply,
  AgentWriteRequest,
} from '../../../../common/protocol/agent.ts';
import { ROUTES } from '../../../../common/protocol/routes.ts';
import { updateTurnTool } from '../../../chat/turn/trace.ts';
import { IS_NATIVE_APP } from '../../../platform/runtime.ts';
import { agentAccessAllowsDelete, agentAccessDisabled } from '../../../state/agent-access.ts';
import { type OperationContext, type OperationDefinition, OstrelOps } from '../../ops.ts';
import { failureOf, get, post, succeeded, withConsent } from '../server-requests.ts';
import { questionBeforeCommand, questionBeforeDeleting, questionBeforeWriting } from './questions.ts';

/** As the model wrote them. The server refuses what it can't use. */
type Args = Record<'path' | 'content' | 'command', string>;

/** Completes with what the model reads. Throws when the step failed. */
type Step = (args: Args, context: OperationContext) => Promise<string>;

/** They return what others have named, written or programmed. */
const FOREIGN = ['file_ls', 'file_read', 'pc_command'];

const NO_PATH = '（未提供路径）';
const NO_COMPUTER = '当前是安卓 App，电脑命令只支持电脑侧；手机文件请走手机操作。请在电脑上运行本应用后用浏览器打开。';

const hasComputer = () => !IS_NATIVE_APP && !agentAccessDisabled();

export function startComputerOperations() {
  define(
    {
      name: 'file_ls',
      tool: 'list_files',
      ns: 'file',
      desc: '列出电脑上某个目录里的文件与文件夹；桌面/文档/下载可用 %DESKTOP% 这类别名。',
      schema: texts({ path: '目录的绝对路径；省略则列 Agent 工作区' }, []),
      tag: '[操作:列出文件 %DESKTOP%]',
      risk: 'safe',
      hints: ['列出', '目录', '文件夹'],
    },
    { kind: 'search', title: '列出文件' },
    list,
  );
  define(
    {
      name: 'file_read',
      tool: 'read_file',
      ns: 'file',
      desc: '读取电脑上一个文本文件的内容。',
      schema: texts({ path: '文件的绝对路径' }),
      tag: '[操作:查看文件 路径]',
      risk: 'safe',
      hints: ['读取', '读一下', '打开文件'],
    },
    { kind: 'read', title: '读取文件' },
    read,
  );
  define(
    {
      name: 'file_write',
      tool: 'save_file',
      ns: 'file',
      desc: '在电脑上写入一个文本文件（新建或覆盖原有内容）。',
      schema: texts({ path: '文件的绝对路径', content: '要写进文件的文本本身' }),
      tag: '[操作:保存文件 路径|内容]',
      hints: ['写入', '保存', '新建', '创建', '生成', '写到', '写进', '记到', '桌面', '文档', '下载', '文件'],
    },
    { kind: 'write', title: '写入文件' },
    write,
  );
  define(
    {
      name: 'file_delete',
      tool: 'delete_file',
      ns: 'file',
      desc: '删除电脑上的一个文件或目录（不进回收站、无法恢复）。',
      schema: texts({ path: '要删除的绝对路径' }),
      tag: '[操作:删除文件 路径]',
      risk: 'dangerous',
      hints: ['删除', '删掉', '移除', '清掉', '清空'],
      available: () => hasComputer() && agentAccessAllowsDelete(),
    },
    { kind: 'write', title: '删除' },
    remove,
  );
  define(
    {
      name: 'pc_command',
      tool: 'run_command',
      ns: 'pc',
      desc: '在用户的电脑上执行一条命令，返回它的输出。',
      schema: texts({ command: '要执行的命令原文' }),
      tag: '[操作:电脑命令 命令原文]',
      hints: ['命令', 'cmd', 'powershell', '命令行', '执行一下', '跑一下'],
    },
    { kind: 'command', title: '执行命令' },
    runCommand,
  );
}

function define(definition: OperationDefinition, label: { kind: string; title: string }, step: Step) {
  OstrelOps.define({ available: hasComputer, ...definition });
  const isForeign = FOREIGN.includes(definition.name);
  OstrelOps.setExec(definition.name, async (given, context) => {
    const args = given as Args;
    updateTurnTool(context.row, { ...label, summary: args.command || args.path || NO_PATH });
    // The bar has little room, and a file's name tells more than its folders.
    const subject = args.command || String(args.path ?? '').replace(/^.*[\\/](?=.)/s, '');
    context.run.tell(`${label.title} ${subject}`);
    try {
      if (IS_NATIVE_APP) throw new Error(NO_COMPUTER);
      const text = await step(args, context);
      return { ok: true, text, ...(isForeign && { foreign: true }) };
    } catch (error) {
      const failure = failureOf(error);
      // Why a command failed, its output says. All other reasons are the server's, but may name files of others.
      return definition.name === 'pc_command' && !failure.refused ? { ...failure, foreign: true } : failure;
    }
  });
}

/** The schema of arguments that are all texts. */
function texts(descriptions: Record<string, string>, required = Object.keys(descriptions)) {
  const properties = Object.entries(descriptions).map(([name, description]) => [name, { type: 'string', description }]);
  return { type: 'object', properties: Object.fromEntries(properties), required };
}

async function list({ path }: Args, { run, row }: OperationContext) {
  const { path: folder, entries = [] } = succeeded(await get<AgentListReply>(run, ROUTES.agentList, path));
  if (!path) updateTurnTool(row, { summary: folder });
  const lines = entries.map(
    ({ name, type, link }) => `${type === 'dir' ? '📁' : '📄'} ${name}${link ? '（链接）' : ''}`,
  );
  return `目录内容（${folder}）：\n${lines.join('\n')}`;
}

async function read({ path }: Args, { run }: OperationContext) {
  const { path: file, content } = succeeded(await get<AgentReadReply>(run, ROUTES.agentRead, path));
  return `文件内容（${file}）：\n${content || '（空文件）'}`;
}

async function write({ path, content }: Args, context: OperationContext) {
  const send = (consent: AgentWriteReply | null) =>
    post<AgentWriteRequest, AgentWriteReply>(context.run, ROUTES.agentWrite, { path, content, overwrite: !!consent });
  const done = await withConsent(context, send, (reply) => questionBeforeWriting(reply, path));
  return `✅ 已保存到：${done.path || path}`;
}

async function remove({ path }: Args, context: OperationContext) {
  const send = (consent: AgentDeleteReply | null) =>
    post<AgentDeleteRequest, AgentDeleteReply>(context.run, ROUTES.agentDelete, { path, confirmed: !!consent });
  const done = await withConsent(context, send, (reply) => questionBeforeDeleting(reply, path));
  return `🗑️ 已删除${done.wasDir ? '目录' : '文件'}：${done.path || path}`;
}

async function runCommand({ command }: Args, context: OperationContext) {
  const send = async (consent: AgentCommandReply | null) => {
    const request = { command, approvalToken: consent?.approvalToken };
    const reply = await post<AgentCommandRequest, AgentCommandReply>(context.run, ROUTES.agentCommand, request);
    // Why a command failed is in its output.
    return { ...reply, message: reply.message || reply.text || '命令执行失败' };
  };
  const { text } = await withConsent(context, send, (reply) => questionBeforeCommand(reply, command));
  return text?.trim() || '（命令已执行，没有输出）';
}
