import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { commandEnvironment } from '../../programs/environment.ts';
import { type Family, LAST_BREATH_MS, startFamily } from '../../programs/family.ts';
import { collectOutput, lastOutput, readSlowly } from '../../programs/output.ts';
import { answerIn } from './answers.ts';
import { takePowerShell } from './powershell/shell.ts';

const LONGEST_MS = 120_000;

export interface Outcome {
  ok: boolean;
  /** What the command printed, and how it ended unless it went well. */
  text: string;
}

/**
 * Runs a command in `folder` until it ends, `stopped` is aborted, or the time is up; the last two also end all that it
 * has started. If the command ends by itself, programs that it has left in the background run on. On Windows, PowerShell
 * reads it, elsewhere sh.
 */
export async function runCommand(
  command: string,
  folder: string,
  stopped: AbortSignal,
  longestMs = LONGEST_MS,
  platform: NodeJS.Platform = process.platform,
): Promise<Outcome> {
  if (stopped.aborted) return { ok: false, text: '' };
  const output = collectOutput();
  const isWindows = platform === 'win32';
  const family = isWindows
    ? await runInPowerShell(command, folder, stopped, output.add)
    : runInSh(command, folder, output.add);
  if (!family) return { ok: false, text: stopped.aborted ? '' : NO_POWERSHELL };

  const { child, end, release } = family;
  const closed = once(child, 'close').catch(() => {});
  const givenUp = Promise.withResolvers<[null, string]>();
  const stop = () => {
    end();
    setTimeout(givenUp.resolve, LAST_BREATH_MS, [null, 'SIGKILL']).unref();
  };
  let late = false;
  const timer = setTimeout(() => {
    late = true;
    stop();
  }, longestMs);
  stopped.addEventListener('abort', stop);
  try {
    const [code, signal] = await Promise.race([once(child, 'exit'), givenUp.promise]);
    await lastOutput(closed);
    const text = output.text();
    if (code === 0) return { ok: true, text: text || (ONLY_GOES.test(command) ? GONE_AGAIN : '') };
    const answer = code && answerIn(command, code, text, isWindows);
    if (answer) return { ok: true, text: answer };
    const how = late
      ? `超过 ${longestMs / 1000} 秒还没有结束，已经停止。要更久，就放到后台运行`
      : code === null
        ? `被 ${signal} 终止`
        : `退出码 ${code}`;
    return { ok: false, text: `${text.trimEnd()}\n（命令没有成功：${how}）`.trimStart() };
  } finally {
    clearTimeout(timer);
    release();
    stopped.removeEventListener('abort', stop);
    readSlowly(child.stdout!.off('data', output.add));
  }
}

/** Only goes to another folder, in which no later command begins. */
const ONLY_GOES = /^\s*(cd|chdir|pushd|sl|set-location)\b[^;&|\n]*$/i;
const GONE_AGAIN = '（下一条命令又从工作区开始：把 cd 和要做的事写在同一条里）';

const NO_POWERSHELL = '命令没有运行：这台电脑的 PowerShell 没能启动。可以过一会儿再试；如果一直这样，请重启电脑。';

type Print = (chunk: Buffer) => void;

/** Completes with undefined if PowerShell has ended before the command could begin. */
async function runInPowerShell(
  command: string,
  folder: string,
  stopped: AbortSignal,
  print: Print,
): Promise<Family | undefined> {
  const shell = takePowerShell();
  if (!shell) return undefined;
  const { family } = shell;
  stopped.addEventListener('abort', family.end);
  try {
    return (await shell.run(command, folder, print)) ? family : undefined;
  } finally {
    stopped.removeEventListener('abort', family.end);
  }
}

/**
 * Goes to the folder and runs the command. Errors and all other output share one channel, so that they come in order.
 * Before a program begins, the server stands still: it mustn't be the system that goes there, to a drive that may not
 * answer.
 */
const START = 'exec 2>&1; cd -P -- "$2" && unset OLDPWD && exec /bin/sh -c "$1"';

/**
 * Node reads output from a socket, which Linux can't open by a name such as `/dev/stderr`. A pipe it can, from which `cat`
 * brings the output there.
 */
const THROUGH_PIPE = 'p=$(mktemp -u) && mkfifo -m 600 "$p" && { cat "$p" & exec >"$p"; rm "$p"; }\n';
const OUTPUT_BY_NAME = /\/dev\/(std(out|err)|fd\/)/;

function runInSh(command: string, folder: string, print: Print): Family {
  const start = (OUTPUT_BY_NAME.test(command) ? THROUGH_PIPE : '') + START;
  const family = startFamily((mark) =>
    spawn('/bin/sh', ['-c', start, 'sh', command, folder], {
      env: { ...commandEnvironment(process.env), ...mark },
      stdio: ['ignore', 'pipe', 'ignore'],
      // The command gets a process group of its own.
      detached: true,
    }),
  );
  family.child.stdout!.on('data', print);
  return family;
}
