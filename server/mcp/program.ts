import { once } from 'node:events';
import { setTimeout as wait } from 'node:timers/promises';
import { type JSONRPCMessage, parseJSONRPCMessage, type Transport } from '@modelcontextprotocol/client';
import { spawn } from 'cross-spawn';
import type { McpServerConfig } from '../../common/mcp.ts';
import { fileWorkerFor } from '../ask-file-worker.ts';
import { userEnvironment } from '../programs/environment.ts';
import { type Family, LAST_BREATH_MS, startFamily } from '../programs/family.ts';
import { collectOutput, lastOutput, readSlowly } from '../programs/output.ts';
import type * as work from './preparation.ts';

const inFileWorker = fileWorkerFor<typeof work>();

/** How long the folders that a program needs may be silent. */
const PREPARATION_MS = 20_000;
/** The time that a program has to end by itself once its input is closed, and then once it is asked to. */
const FAREWELL_MS = 1000;
const TIDY_MS = 3000;
/**
 * The time to end for a program that has never answered: a package runner may still be installing it. Asked to end, npx
 * first finishes that, and then removes it all. If it were killed, later starts could take half a package for a whole one.
 */
const INSTALLATION_MS = 2 * 60_000;
/** By default, npx takes over a minute to tell that it reaches no network. */
const HASTE = { npm_config_fetch_retry_mintimeout: '1000' };
/** What npx, or the program itself, says of a package that lacks a part. */
const BROKEN = /Cannot find (?:package|module)|npm (?:error|ERR!) Invalid Version/;
const NPM_CACHE = /((?:\/|[A-Z]:\\)[^\n'"]{0,500})[\\/]_(?:npx|logs)[\\/]/;
const MAX_MESSAGE_BYTES = 10 * 1024 * 1024;
/** The most pieces of a line that are kept apart. */
const MAX_PIECES = 1000;
const BRACE = '{'.charCodeAt(0);

/**
 * Talks to a program over its input and output. The library has such a transport too, but ends only the program itself:
 * package runners start others that would run on.
 */
export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  /** Why the program was ended, or how it ended by itself, for the user. */
  ending = '';

  readonly #config: McpServerConfig;
  readonly #workspace: string;
  readonly #complaints = collectOutput();
  /** The line that the program is writing, as far as it has come. */
  #line: Buffer[] = [];
  #bytesSinceMessage = 0;
  #family: Family | undefined;
  #ended: Promise<void> | undefined;
  #closing: Promise<void> | undefined;
  #isAskedToEnd = false;
  /** Whether the program may still be installing itself. */
  #mayInstall = true;

  constructor(config: McpServerConfig, workspace: string) {
    this.#config = config;
    this.#workspace = workspace;
  }

  /** What the program has written for people to read, such as why it ended. */
  lastWords(): string {
    return this.#complaints.text().trim();
  }

  /** Mends what has kept the program from starting, if its package is to blame. Tells whether another start may do better. */
  async repair(): Promise<boolean> {
    const words = this.lastWords();
    const [, cache] = (BROKEN.test(words) && NPM_CACHE.exec(words)) || [];
    if (!cache) return false;
    await this.close();
    return inFileWorker('removePackage', [cache, this.#config.args]).catch(() => false);
  }

  async start() {
    const terms = { longestSilenceMs: PREPARATION_MS, isLast: true } as const;
    const prepared = await inFileWorker('prepareProgram', [this.#config, this.#workspace], terms);
    if (this.ending) throw new Error(this.ending);
    const { command, args, env, cwd } = prepared;
    const family = startFamily((mark) =>
      spawn(command, args, {
        cwd,
        env: { ...HASTE, ...userEnvironment(process.env), ...env, ...mark },
        stdio: ['pipe', 'pipe', 'pipe'],
        detached: process.platform !== 'win32',
        windowsHide: true,
      }),
    );
    this.#family = family;
    const { stdin, stdout, stderr } = family.child;
    // A program that has closed its input or output can't be talked to any more.
    stdin!.on('error', () => void this.close());
    stdout!.on('data', (chunk: Buffer) => this.#read(chunk));
    stdout!.on('end', () => {
      this.#mayInstall = false;
      void this.close();
    });
    readSlowly(stderr!, this.#complaints.add);
    // If there is no such program, this rejects below.
    this.#ended = this.#end(family).catch(() => {});
    await once(family.child, 'spawn');
  }

  async #end({ child, end }: Family) {
    const closed = once(child, 'close').catch(() => {});
    const [code, signal] = await once(child, 'exit');
    this.ending ||= code === null ? `它被终止了（${signal}）` : `它自己退出了（退出码 ${code}）`;
    // What the program has started ends with it. Once asked to end, a package runner is gone before the server has tidied up.
    if (this.#isAskedToEnd) await closed;
    end();
    await lastOutput(closed);
    this.#tellEnd();
  }

  #tellEnd() {
    this.onclose?.();
    this.onclose = undefined;
  }

  /** Reads the program's messages, which are lines of JSON. Programs also print other things between them. */
  #read(chunk: Buffer) {
    this.#bytesSinceMessage += chunk.length;
    if (this.#bytesSinceMessage > MAX_MESSAGE_BYTES) return this.#giveUp();
    for (let from = 0; from < chunk.length;) {
      const end = chunk.indexOf('\n', from);
      if (end < 0) return this.#keep(chunk.subarray(from));
      // Other lines aren't collected: some programs write without end.
      if ((this.#line[0]?.[0] ?? chunk[from]) === BRACE)
        this.#take(Buffer.concat([...this.#line, chunk.subarray(from, end)]));
      this.#line.length = 0;
      from = end + 1;
    }
  }

  /** Keeps the beginning of a line. Some programs write byte by byte, and each piece takes far more than its length. */
  #keep(piece: Buffer) {
    this.#line.push(piece);
    if (this.#line.length > MAX_PIECES) this.#line = [Buffer.concat(this.#line)];
  }

  #take(line: Buffer) {
    let message: JSONRPCMessage;
    try {
      const value = JSON.parse(line.toString());
      // Many programs write their log as JSON, too. The library takes long to say what is wrong with that.
      if (value.jsonrpc !== '2.0') return;
      message = parseJSONRPCMessage(value);
    } catch (error) {
      return this.onerror?.(error as Error);
    }
    this.#bytesSinceMessage = 0;
    this.#mayInstall = false;
    this.onmessage?.(message);
  }

  #giveUp() {
    this.ending = `它一次输出了超过 ${MAX_MESSAGE_BYTES / 1024 / 1024} MB，或者输出的不是 MCP 消息，已经停止`;
    this.#family?.child.stdout!.destroy();
    this.#family?.end();
  }

  async send(message: JSONRPCMessage) {
    const stdin = this.#family?.child.stdin;
    if (!stdin?.writable) throw new Error('它已经退出');
    stdin.write(`${JSON.stringify(message)}\n`);
  }

  /** Ends the program. Completes once it has ended, with all that it has started, or can't be ended. */
  close(): Promise<void> {
    return (this.#closing ??= this.#close());
  }

  async #close() {
    this.#family?.child.stdin!.end();
    await this.#endWithin(FAREWELL_MS);
    this.ending ||= '它不再接收或回答消息，已经停止';
    // Nobody has to wait until it has tidied up.
    this.#tellEnd();
    this.#isAskedToEnd = true;
    this.#family?.askToEnd();
    await this.#endWithin(this.#mayInstall ? INSTALLATION_MS : TIDY_MS);
    this.#family?.end();
    await this.#endWithin(LAST_BREATH_MS);
  }

  #endWithin = (time: number) => Promise.race([this.#ended, wait(time, undefined, { ref: false })]);
}
