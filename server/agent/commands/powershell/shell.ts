import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { commandEnvironment } from '../../../programs/environment.ts';
import { type Family, startFamily } from '../../../programs/family.ts';
import { LOAD_MODULES, PREPARATION, RUN } from './preparation.ts';
import { findPowerShell } from './program.ts';

/** How long a PowerShell may take to start and answer: right after the computer's own start, that is half a minute. */
const LONGEST_ANSWER_MS = 60_000;
/** How long one waits for a command before it ends: the user may be reading what they are asked, or thinking of more. */
const IDLE_MS = 5 * 60_000;

/**
 * A PowerShell that has started and waits. It takes apart any number of commands, and runs one: so the verdict on a command
 * costs no second start. While it waits, it doesn't keep the server from ending.
 */
class WaitingShell {
  readonly program: string;
  readonly family: Family;
  /** Stands before each answer. Errors may repeat what was sent, and so the text of a command, but they can't hold this. */
  readonly #mark = randomUUID();
  readonly #answer = new RegExp(`${this.#mark}(.*?)\r?\n`);
  #output = '';
  /** Who waits for an answer, in the order in which they have asked. */
  readonly #asking: ((answer: string | undefined) => void)[] = [];
  #idle: NodeJS.Timeout | undefined;
  #hasEnded = false;

  constructor(program: string) {
    this.program = program;
    this.family = startFamily((mark) => start(program, { ...commandEnvironment(process.env), ...mark }));
    const { child } = this.family;
    child.on('error', this.#end);
    child.on('exit', this.#end);
    child.stdin!.on('error', () => {});
    child.stdout!.on('data', this.#read);
    for (const part of [child, child.stdin as Socket, child.stdout as Socket]) part.unref();
    this.#send(LOAD_MODULES, `Invoke-Expression ${quoted(PREPARATION)}`);
    this.#wait();
  }

  get isBusy(): boolean {
    return this.#asking.length > 0;
  }

  /** Calls one of our own functions in PowerShell, and completes with the line that it gives; undefined without one. */
  async ask(name: string, ...texts: string[]): Promise<string | undefined> {
    if (this.#hasEnded) return undefined;
    clearTimeout(this.#idle);
    const late = setTimeout(this.#end, LONGEST_ANSWER_MS);
    const answer = await new Promise<string | undefined>((resolve) => {
      this.#asking.push(resolve);
      // In pieces, so that the line itself doesn't hold it.
      const mark = `('${this.#mark.replaceAll('-', "' + '-")}')`;
      const call = `${name} ${texts.map(quoted).join(' ')}`;
      // Within `"$(…)"`, PowerShell would look for brackets and quotes in the texts, too.
      this.#send(`try { Write-Host (${mark} + (-join (${call}))) } catch { Write-Host ${mark} }`);
    });
    clearTimeout(late);
    this.#wait();
    return answer;
  }

  /**
   * Runs a command at the end of this PowerShell's life. Completes when it begins, from when on `output` gets all that it
   * prints; false if this PowerShell has ended before.
   */
  async run(command: string, folder: string, output: (chunk: Buffer) => void): Promise<boolean> {
    // A backtick at the end continues with an empty line, where PowerShell would refuse it.
    if ((await this.ask('Set-Command', folder, `${command}\n`)) === undefined) return false;
    clearTimeout(this.#idle);
    const { child } = this.family;
    child.ref();
    // Whoever runs a command often runs another one soon, which then starts at once.
    child.off('exit', this.#end).on('exit', () => void waitingPowerShell()?.ask('Read-Tree', ''));
    child.stdout!.off('data', this.#read).on('data', output);
    // PowerShell reads this short text at once, and so leaves the command's programs no input to wait for. The second line
    // only runs after an error that has ended the first.
    child.stdin!.end(`${RUN}\nClose-BrokenWrites; exit 1\n`);
    return true;
  }

  readonly #read = (chunk: Buffer) => {
    this.#output += chunk.toString('latin1');
    for (let found; (found = this.#answer.exec(this.#output));) {
      this.#output = this.#output.slice(found.index + found[0].length);
      this.#asking.shift()?.(found[1] || undefined);
    }
  };

  #send(...lines: string[]) {
    this.family.child.stdin!.write(lines.map((line) => `${line}\n`).join(''));
  }

  #wait() {
    clearTimeout(this.#idle);
    if (this.#hasEnded || this.isBusy) return;
    this.#idle = setTimeout(this.#end, IDLE_MS).unref();
  }

  readonly #end = () => {
    this.#hasEnded = true;
    clearTimeout(this.#idle);
    if (waiting === this) waiting = undefined;
    this.family.end();
    for (const answer of this.#asking.splice(0)) answer(undefined);
  };
}

let waiting: WaitingShell | undefined;

/** The PowerShell that waits for a command, which is started if need be. Undefined where there is none. */
export function waitingPowerShell(): WaitingShell | undefined {
  const program = findPowerShell();
  if (program === undefined) return undefined;
  // The user may have installed another one since.
  if (waiting?.program !== program) waiting = new WaitingShell(program);
  return waiting;
}

/** The same, for the caller alone. */
export function takePowerShell(): WaitingShell | undefined {
  const shell = waitingPowerShell();
  // It may be taking apart a command of somebody else.
  if (shell?.isBusy) return new WaitingShell(shell.program);
  waiting = undefined;
  return shell;
}

/** Starts PowerShell. Errors and all other output share one channel, so that they come in order. */
function start(program: string, env: NodeJS.ProcessEnv): ChildProcess {
  const options = '-NoLogo -NoProfile -NonInteractive -ExecutionPolicy RemoteSigned -OutputFormat Text -Command -';
  const stdio: ['pipe', 'pipe', 'ignore'] = ['pipe', 'pipe', 'ignore'];
  if (process.platform !== 'win32') {
    const line = `exec "$0" ${options} 2>&1`;
    return spawn('/bin/sh', ['-c', line, program], { cwd: tmpdir(), env, stdio, detached: true });
  }
  // Programs are named by their whole paths, or a `chcp.bat` in the current folder would run in place of the system's.
  const system = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32');
  const line = `"%SystemRoot%\\System32\\chcp.com 65001 >nul & "${program}" ${options} 2>&1"`;
  return spawn(join(system, 'cmd.exe'), ['/d', '/s', '/c', line], {
    cwd: tmpdir(),
    env,
    stdio,
    windowsHide: true,
    windowsVerbatimArguments: true,
  });
}

/**
 * A text in quotes on one line, in the characters that every code page has. These stay readable: programs against viruses
 * are wary of texts that hide what they say.
 */
const quoted = (text: string) =>
  `([regex]::Unescape('${text.replace(/[^ -~]|['\\]/g, (char) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`)}'))`;
