import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import type { AgentCommandReply } from '../../../common/protocol/agent.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { fileWorkerFor } from '../../ask-file-worker.ts';
import { readJson, Refused } from '../../http.ts';
import { activeAccessFor, loginOf } from '../access-level.ts';
import { explained } from '../errors.ts';
import type * as work from '../file-work.ts';
import { namedFolders } from '../free-places.ts';
import type { AgentSetting } from '../setting.ts';
import { waitingPowerShell } from './powershell/shell.ts';
import { readTree } from './powershell/tree.ts';
import { withoutProxyPassword } from './proxy-login.ts';
import { runCommand } from './run.ts';

const inFileWorker = fileWorkerFor<typeof work>();

/** The longest command: Linux starts no program with an argument of more than 128 KB. */
const LONGEST = 30_000;

/**
 * Keeps the output of commands that run without a question from making a file larger than 2 GB: `cat a | cat >> a`
 * would go on until the disk is full. Copies may be larger. Where the system allows less, it refuses this.
 */
const LIMIT = `ulimit -f ${2 ** 22} 2>/dev/null\n`;

const NO_ANSWER = '它要用的文件或磁盘一直没有回应，无法确定它会做什么';

const Asked = v.object({
  access: v.optional(v.unknown()),
  command: v.pipe(
    v.string(),
    v.check((command) => command.trim() !== '' && !command.includes('\0')),
  ),
  approvalToken: v.optional(v.string()),
});

/** Runs the persona's commands on this computer. */
export function commandRoutes(setting: AgentSetting) {
  const { values, consents, log, workspace, home, dataDir, programDir } = setting;
  const grounds = { workspace, home, dataDir, programDir };
  const routes = new Hono<{ Bindings: HttpBindings }>();
  /** Completes with the command that was asked for last. */
  let latest: Promise<unknown> = Promise.resolve();

  /**
   * Runs one command at a time: another one could change where a path leads after this one has been judged, and before
   * it gets there.
   */
  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const done = latest.then(work);
    latest = done.catch(() => {});
    return done;
  }

  routes.post(ROUTES.agentCommand, async (c) => {
    const asked = await readJson(c, Asked, 1024 * 1024);
    if (asked.command.length > LONGEST)
      throw new Refused(400, 'COMMAND_TOO_LONG', '命令太长了。请先把内容写进一个文件，再用短一点的命令处理它。');
    const run = () => judgeAndRun(c, asked);
    return activeAccessFor(asked.access, values) === 'full' ? run() : inTurn(run);
  });

  /** Why the user is asked about a command. What can't be judged soon is asked, too: other commands wait for their turn. */
  async function dangersOf(command: string, stopped: AbortSignal): Promise<string[]> {
    const tree = process.platform === 'win32' ? await readTree(command, waitingPowerShell()) : undefined;
    const terms = { stopped, longestSilenceMs: 10_000, ifSilent: [NO_ANSWER] };
    return inFileWorker('judge', [command, await namedFolders(setting), tree], terms);
  }

  /**
   * Tells her what a command can't have found as she has written it: Chinese words in some files, which PowerShell reads
   * as they are, and some names.
   */
  async function notesOn(command: string, ok: boolean, stopped: AbortSignal): Promise<string[]> {
    if (process.platform === 'win32' || stopped.aborted) return [];
    const look = (work: 'filesInGbk' | 'namesWithOddBlanks') =>
      inFileWorker(work, [command, grounds], { stopped, longestSilenceMs: 3000, ifSilent: [] }).catch(() => []);
    const inGbk = await look('filesInGbk');
    const names = ok ? [] : await look('namesWithOddBlanks');
    return [
      inGbk.length > 0 &&
        `（注意：${inGbk.join('、')} 是 GBK 编码，命令里的中文在里面找不到，也改不了。请用 read_file 读，用 save_file 改。）`,
      names.length > 0 && `（注意：名字里有一个特殊的空格，命令里要这样写：${names.join(' ')}）`,
    ].filter((note) => note !== false);
  }

  async function judgeAndRun(
    c: Context<{ Bindings: HttpBindings }>,
    { access, command, approvalToken }: v.InferOutput<typeof Asked>,
  ) {
    const level = activeAccessFor(access, values);
    const pageLeft = c.req.raw.signal;
    let isAsked = false;
    if (level !== 'full') {
      const question = { login: loginOf(c), kind: 'command', subject: command };
      isAsked = approvalToken !== undefined && consents.redeem(question, approvalToken);
      const reasons = isAsked ? [] : await dangersOf(command, pageLeft);
      if (!isAsked && (level === 'strict' || reasons.length > 0)) {
        const asking = { needApproval: true, reasons, approvalToken: consents.ask(question) } as const;
        return c.json({ ok: false, message: '这条命令要先由用户同意。', ...asking } satisfies AgentCommandReply);
      }
    }

    const isLimited = level !== 'full' && !isAsked && command.includes('>') && process.platform !== 'win32';
    const started = performance.now();
    const outcome = await explained(workspace, async () => {
      await inFileWorker('openWorkspace', [grounds], { stopped: pageLeft });
      const ended = await runCommand((isLimited ? LIMIT : '') + command, workspace, pageLeft);
      const notes = await notesOn(command, ended.ok, pageLeft);
      return { ...ended, text: withoutProxyPassword([ended.text, ...notes].filter(Boolean).join('\n')) };
    });
    // The log leaves out the command, which may hold a password.
    const how = pageLeft.aborted ? '已停止' : outcome.ok ? '成功' : '失败';
    log.info('Agent', `电脑命令${how}，用了 ${Math.round(performance.now() - started)} ms`);
    return pageLeft.aborted ? RESPONSE_ALREADY_SENT : c.json(outcome satisfies AgentCommandReply);
  }

  return routes;
}
