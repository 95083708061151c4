import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { commandEnvironment } from '../../programs/environment.ts';
import { startFamily } from '../../programs/family.ts';
import { collectOutput } from '../../programs/output.ts';

const LONGEST_MS = 120_000;
/** How long we wait after a command's end for what it has printed just before. */
const LAST_OUTPUT_MS = 200;

export interface Outcome {
  ok: boolean;
  /** What the command printed, and how it ended unless it went well. */
  text: string;
}

/**
 * Runs a command in `folder` until it ends, `stopped` is aborted, or the time is up; the last two also end all that it
 * has started. If the command ends by itself, programs that it has left in the background run on.
 */
export async function runCommand(
  command: string,
  folder: string,
  stopped: AbortSignal,
  longestMs = LONGEST_MS,
): Promise<Outcome> {
  if (stopped.aborted) return { ok: false, text: '' };
  mkdirSync(folder, { recursive: true });
  const { child, end, release } = startFamily((mark) =>
    startShell(command, folder, { ...commandEnvironment(process.env), ...mark }),
  );
  const output = collectOutput();
  child.stdout!.on('data', output.add);
  const closed = once(child, 'close').catch(() => {});

  let late = false;
  const timer = setTimeout(() => {
    late = true;
    end();
  }, longestMs);
  stopped.addEventListener('abort', end);
  try {
    const [code, signal] = await once(child, 'exit');
    // A program in the background may keep the output open for good.
    await Promise.race([closed, wait(LAST_OUTPUT_MS)]);
    if (code === 0) return { ok: true, text: output.text() };
    const how = late
      ? `超过 ${longestMs / 1000} 秒还没有结束，已经停止`
      : code === null
        ? `被 ${signal} 终止`
        : `退出码 ${code}`;
    return { ok: false, text: `${output.text().trimEnd()}\n（命令没有成功：${how}）`.trimStart() };
  } finally {
    clearTimeout(timer);
    release();
    stopped.removeEventListener('abort', end);
    child.stdout!.off('data', output.add).resume();
  }
}

/** Starts the shell. Errors and all other output share one channel, so that they come in order. */
function startShell(command: string, cwd: string, env: NodeJS.ProcessEnv): ChildProcess {
  if (process.platform === 'win32') {
    return spawn(
      join(process.env.SystemRoot ?? 'C:\\Windows', 'System32/cmd.exe'),
      ['/d', '/s', '/c', `"${POWERSHELL}"`],
      {
        cwd,
        env: { ...env, COMMAND_TEXT: POWERSHELL_START + command + POWERSHELL_END },
        stdio: ['ignore', 'pipe', 'ignore'],
        windowsHide: true,
        windowsVerbatimArguments: true,
      },
    );
  }
  return spawn('/bin/sh', ['-c', 'exec /bin/sh -c "$1" 2>&1', 'sh', command], {
    cwd,
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
    // The command gets a process group of its own.
    detached: true,
  });
}

/**
 * Runs the command from the environment: on a command line its text would have to be quoted for two shells. Programs
 * are named by their whole paths, or a `chcp.bat` in the workspace would run in place of the system's. By default,
 * Windows runs no scripts, and `npm` is one.
 */
const POWERSHELL =
  '%SystemRoot%\\System32\\chcp.com 65001 >nul & %SystemRoot%\\System32\\WindowsPowerShell\\v1.0\\powershell.exe -NoLogo -NoProfile -NonInteractive -ExecutionPolicy RemoteSigned -Command ". ([scriptblock]::Create($env:COMMAND_TEXT))" 2>&1';

/**
 * Prepares Windows PowerShell. Otherwise it reads and writes files in the system's code page, draws progress bars, and
 * looks for its own cmdlets in the modules of the user's folder first, where anybody may have put others of that name.
 */
const POWERSHELL_START = `$env:PSModulePath = "$PSHOME\\Modules;$env:PSModulePath"
$ProgressPreference = 'SilentlyContinue'
$OutputEncoding = New-Object Text.UTF8Encoding $false
$PSDefaultParameterValues['*:Encoding'] = 'utf8'
`;

/** Passes on a program's exit code. Otherwise, every failure has code 1. */
const POWERSHELL_END = `
if (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE } else { exit 1 } }`;
