import { setTimeout as wait } from 'node:timers/promises';
import { ReadBuffer, serializeMessage, type JSONRPCMessage, type Transport } from '@modelcontextprotocol/client';
import { spawn } from 'cross-spawn';
import type { McpServerConfig } from '../../common/mcp.ts';
import { userEnvironment } from '../programs/environment.ts';
import { type Family, startFamily } from '../programs/family.ts';
import { collectOutput } from '../programs/output.ts';

/** For a program to end by itself once its input is closed. */
const FAREWELL_MS = 2000;

/**
 * Talks to a program over its input and output. The library has such a transport too, but ends only the program itself:
 * package runners start others that would run on.
 */
export class ProgramTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;

  readonly #config: McpServerConfig;
  readonly #workspace: string;
  readonly #received = new ReadBuffer();
  readonly #complaints = collectOutput();
  #family: Family | undefined;

  constructor(config: McpServerConfig, workspace: string) {
    this.#config = config;
    this.#workspace = workspace;
  }

  /** What the program has written for people to read, such as why it ended. */
  lastWords(): string {
    return this.#complaints.text().trim();
  }

  async start() {
    const { command, args, env, cwd } = this.#config;
    const family = startFamily((mark) =>
      spawn(command, args, {
        cwd: cwd || this.#workspace,
        env: { ...userEnvironment(process.env), ...env, ...mark },
        stdio: ['pipe', 'pipe', 'pipe'],
        detached: process.platform !== 'win32',
        windowsHide: true,
      }),
    );
    const { child } = family;
    this.#family = family;
    child.stdin!.on('error', (error) => this.onerror?.(error));
    child.stdout!.on('data', (chunk: Buffer) => this.#read(chunk));
    child.stderr!.on('data', this.#complaints.add);
    child.once('exit', () => {
      // What it has started goes with it.
      family.end();
      this.onclose?.();
    });
    await new Promise<void>((started, failed) => child.once('spawn', started).once('error', failed));
  }

  #read(chunk: Buffer) {
    try {
      this.#received.append(chunk);
    } catch (error) {
      // Longer than any message: whoever waits for an answer should hear of it.
      this.onerror?.(error as Error);
      return void this.close();
    }
    while (this.#readNext());
  }

  /** False when there is no whole message left. */
  #readNext(): boolean {
    try {
      const message = this.#received.readMessage();
      if (message) this.onmessage?.(message);
      return message !== null;
    } catch (error) {
      // Programs also print other things between their messages.
      this.onerror?.(error as Error);
      return true;
    }
  }

  async send(message: JSONRPCMessage) {
    const { stdin } = this.#family!.child;
    if (!stdin!.writable) throw new Error('程序已经退出');
    if (!stdin!.write(serializeMessage(message))) await new Promise((drained) => stdin!.once('drain', drained));
  }

  async close() {
    const family = this.#family;
    if (!family) return;
    this.#family = undefined;
    family.child.stdin!.end();
    const ended = new Promise((exit) => family.child.once('exit', exit));
    await Promise.race([ended, wait(FAREWELL_MS, undefined, { ref: false })]);
    family.end();
  }
}
