/** What the user is asked before the persona changes something on the computer or reads keys, and what becomes of the answer. */
import {
  type AgentCommandReply,
  type AgentDeleteReply,
  type AgentReadReply,
  type AgentWriteReply,
  READS_SECRETS,
} from '../../../../common/protocol/agent.ts';
import { agentAccessAsksBeforeChange } from '../../../state/agent-access.ts';
import type { Question } from '../server-requests.ts';

const FEWER_QUESTIONS = '（想少打扰：设置 → 能力 → AI 权限，切到「自动通过」或「完全访问」。）';

/** The question before Windows logs in to a computer that the user may not know. */
export const questionBeforeConnecting = (host: string): Question => ({
  action: '连接别的电脑',
  message: 'AI 想打开**另一台电脑**上的文件。那台电脑是：',
  literal: host,
  note: '连接时，Windows 会把你的登录信息发给它。不认识这台电脑，就请拒绝。\n允许后，这次任务里不再为它问你。',
  waiting: '⚠️ 正在等用户确认是否连接那台电脑…',
  allowed: '用户已允许，正在连接…',
  refused: `用户没有允许连接 ${host}，那里的文件都不要再碰。`,
});

/**
 * The question to the user, as in the functions below; null when the server needs no consent. It shows the real place
 * of a path such as "%DESKTOP%".
 */
export function questionBeforeWriting(reply: AgentWriteReply, path: string, content: string): Question | null {
  const { needOverwrite, needCreate, isKept, reason: why = FEWER_QUESTIONS, path: literal = path } = reply;
  if (needOverwrite) {
    return {
      action: '覆盖已有文件',
      dangerous: true,
      message: 'AI 想写入一个**已经存在**的文件，这会覆盖它原有的内容：',
      literal,
      content,
      note: `${isKept ? '原来的内容会在工作区的「自动副本」里留 30 天。' : '覆盖后原内容无法恢复。'}\n${why}`,
      waiting: '⚠️ 目标文件已存在，正在等用户确认是否覆盖…',
      allowed: '用户已允许覆盖，正在写入…',
      refused: `用户没有允许覆盖，原来的文件没有动：${path}`,
      instead: '想保留原文件的话，可以换一个新文件名保存。',
    };
  }
  if (!needCreate) return null;
  return {
    action: '新建文件',
    message: 'AI 想在你的电脑上**新建一个文件**：',
    literal,
    content,
    note: `文件目前还不存在，确认后才会写入。\n${why}`,
    waiting: '⚠️ 正在等用户确认是否新建这个文件…',
    allowed: '用户已允许，正在写入…',
    refused: `用户没有允许新建这个文件：${path}`,
  };
}

const GOES_OUT = '里面可能有**密钥或密码**。AI 读到的内容，会发给你正在用的 AI 服务。';

export function questionBeforeReading(reply: AgentReadReply, path: string): Question | null {
  const { needRead, path: literal = path } = reply;
  if (!needRead) return null;
  return {
    action: '读取可能有密码的文件',
    message: 'AI 想读取这个文件：',
    literal,
    note: `${GOES_OUT}\n允许后，这次任务里不再为它问你。`,
    lasts: true,
    waiting: '⚠️ 文件里可能有密钥或密码，正在等用户确认…',
    allowed: '用户已允许，正在读取…',
    refused: `用户没有允许读取：${path}`,
  };
}

export function questionBeforeDeleting(reply: AgentDeleteReply, path: string): Question | null {
  const { needDelete, isDir, path: literal = path } = reply;
  if (!needDelete) return null;
  const contents = isDir ? '这是个**目录** —— 它里面的全部内容会一起被删除。\n' : '';
  return {
    action: '删除文件',
    dangerous: true,
    message: '⚠️ AI 想**永久删除**：',
    literal,
    note: `${contents}删除后**无法恢复**（不进回收站）。请确认这确实是你想删的东西。`,
    waiting: '⚠️ 删除不可恢复，正在等用户确认…',
    allowed: '用户已允许，正在删除…',
    refused: `用户没有允许删除：${path}`,
  };
}

export function questionBeforeCommand(reply: AgentCommandReply, command: string): Question | null {
  if (!reply.needApproval) return null;
  const asksAlways = agentAccessAsksBeforeChange();
  const reasons = reply.reasons ?? [];
  const readsSecrets = reasons.length > 0 && reasons.every((reason) => reason === READS_SECRETS);
  const dangerous = !readsSecrets && (reasons.length > 0 || !asksAlways);
  const risk = `风险：${reasons.join('、') || '可能改变系统状态'}
⚠️ 这类命令可能**不可撤销**（删除的文件、改掉的注册表、关掉的进程都不会自己回来）。
`;
  const warning = readsSecrets ? `它会读取一些文件，${GOES_OUT}\n` : dangerous ? risk : '';
  const mode = '\n（当前是「逐条确认」模式，每条命令都会问你一次。）';
  return {
    action: '电脑命令',
    dangerous,
    message: dangerous ? 'AI 想执行一条危险命令：' : 'AI 想执行一条命令：',
    literal: command,
    note: `${warning}请确认命令内容确实是你想要的。${asksAlways ? mode : ''}`,
    waiting: dangerous ? '⚠️ 这条命令被判定为危险操作，正在等用户确认…' : '正在等用户确认这条命令…',
    allowed: '用户已允许，正在执行…',
    refused: '用户没有允许执行这条命令。',
    instead: '请换一种更安全的方式，或先向用户说明为什么要执行它。他不想动的文件，换个做法也不要动。',
  };
}
