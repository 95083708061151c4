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
  const family =
    platform === 'win32'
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
    const answer = code && answerIn(command, code, text, platform === 'win32');
    if (answer) return { ok: true, text: answer };
    const how = late
      ? `超过 ${longestMs / 1000} 秒还没有结束，已经停止。${LONGER[platform === 'win32' ? 'powerShell' : 'sh']}`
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

/** What a command can do that needs more time: programs in the background run on. */
const LONGER = {
  sh: '要更久，就放到后台（命令 > out.txt 2>&1 &），过一会儿再看 out.txt',
  powerShell:
    "要更久，就放到后台（Start-Process cmd '/c 命令 > out.txt 2>&1' -WindowStyle Hidden），过一会儿再看 out.txt",
};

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

function runInSh(command: string, folder: string, print: Print): Family {
  const family = startFamily((mark) =>
    spawn('/bin/sh', ['-c', START, 'sh', command, folder], {
      env: { ...commandEnvironment(process.env), ...mark },
      stdio: ['ignore', 'pipe', 'ignore'],
      // The command gets a process group of its own.
      detached: true,
    }),
  );
  family.child.stdout!.on('data', print);
  return family;
}
