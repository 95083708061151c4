import { type ChildProcess, spawn } from 'node:child_process';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { commandEnvironment } from '../../../programs/environment.ts';
import { type Family, startFamily } from '../../../programs/family.ts';
import { LOAD_MODULES, PREPARATION } from './preparation.ts';
import { findPowerShell } from './program.ts';

/** How long a PowerShell may take to start and answer. */
const LONGEST_ANSWER_MS = 15_000;
/** How long one waits for a command before it ends: the user may be reading what they are asked. */
const IDLE_MS = 60_000;
/** The line after which everything is the command's output. */
const START = 'ostrel-command-starts';

/**
 * A PowerShell that has started and waits. It takes apart any number of commands, and runs one: so the verdict on a command
 * costs no second start.
 */
class WaitingShell {
  readonly family: Family;
  #answers = '';
  #answered: ((line: string | undefined) => void) | undefined;
  #idle: NodeJS.Timeout | undefined;

  constructor(program: string) {
    this.family = startFamily((mark) => start(program, { ...commandEnvironment(process.env), ...mark }));
    const { child } = this.family;
    child.on('error', () => this.#end());
    child.on('exit', () => this.#end());
    child.stdin!.on('error', () => {});
    child.stdout!.on('data', this.#read);
    this.#send(LOAD_MODULES, `Invoke-Expression ${quoted(PREPARATION)}`);
    this.#wait();
  }

  get isBusy(): boolean {
    return this.#answered !== undefined;
  }

  /** Calls one of our own functions in PowerShell, and completes with the line that it prints; undefined without one. */
  async ask(name: string, text: string): Promise<string | undefined> {
    clearTimeout(this.#idle);
    const late = setTimeout(() => this.#end(), LONGEST_ANSWER_MS);
    const answer = await new Promise<string | undefined>((resolve) => {
      this.#answered = resolve;
      this.#send(`${name} ${quoted(text)}`);
    });
    clearTimeout(late);
    this.#wait();
    return answer;
  }

  /** Runs a command. All that `output` gets from now on is what the command prints. */
  run(command: string, folder: string, output: (chunk: Buffer) => void) {
    const { stdin, stdout } = this.family.child;
    clearTimeout(this.#idle);
    stdout!.off('data', this.#read);
    let before: Buffer | undefined = Buffer.alloc(0);
    stdout!.on('data', (chunk: Buffer) => {
      if (!before) return output(chunk);
      before = Buffer.concat([before, chunk]);
      const at = before.indexOf(START);
      const end = at < 0 ? -1 : before.indexOf('\n', at);
      if (end < 0) return;
      const rest = before.subarray(end + 1);
      before = undefined;
      if (rest.length > 0) output(rest);
    });
    // The second line only runs if an error has ended the command.
    this.#send(`Start-Text ${quoted(START)} ${quoted(folder)} ${quoted(command)}`, 'Close-BrokenWrites');
    // The command's programs find no input, and so don't wait for any.
    stdin!.end();
  }

  readonly #read = (chunk: Buffer) => {
    this.#answers += chunk.toString('latin1');
    const end = this.#answers.indexOf('\n');
    if (end < 0) return;
    this.#answered?.(this.#answers.slice(0, end));
    this.#answered = undefined;
    this.#answers = '';
  };

  #send(...lines: string[]) {
    this.family.child.stdin!.write(lines.map((line) => `${line}\n`).join(''));
  }

  #wait() {
    clearTimeout(this.#idle);
    this.#idle = setTimeout(() => this.#end(), IDLE_MS);
  }

  #end() {
    clearTimeout(this.#idle);
    if (waiting === this) waiting = undefined;
    this.family.end();
    this.#answered?.(undefined);
    this.#answered = undefined;
  }
}

let waiting: WaitingShell | undefined;

/** The PowerShell that waits for a command, which is started if need be. Undefined where there is none. */
export function waitingPowerShell(): WaitingShell | undefined {
  const program = findPowerShell();
  if (program) waiting ??= new WaitingShell(program);
  return waiting;
}

/** The same, for the caller alone. */
export function takePowerShell(): WaitingShell | undefined {
  const program = findPowerShell();
  if (!program) return undefined;
  const taken = waiting?.isBusy === false ? waiting : new WaitingShell(program);
  if (taken === waiting) waiting = undefined;
  return taken;
}

/** Starts PowerShell. Errors and all other output share one channel, so that they come in order. */
function start(program: string, env: NodeJS.ProcessEnv): ChildProcess {
  const options = '-NoLogo -NoProfile -NonInteractive -ExecutionPolicy RemoteSigned -Command -';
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

/** A text in quotes, in the few characters that every code page has. */
const quoted = (text: string) =>
  `([regex]::Unescape('${text.replace(/[^\w ]/g, (char) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`)}'))`;
