import { setTimeout as wait } from 'node:timers/promises';
import type { Client, RequestOptions, StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { keysOf, type McpServerConfig } from '../../common/mcp.ts';
import type { McpServerState, McpTool } from '../../common/protocol/mcp.ts';
import type { Egress } from '../egress/egress.ts';
import type { ProgramTransport } from './program.ts';
import { reasonInWords, reasonOf } from './reasons.ts';
import { ToolResult } from './result.ts';
import { withoutKeys } from './secrets.ts';
import { listTools } from './tools.ts';

/** The longest wait for a server elsewhere to connect. */
const CONNECT_MS = 60_000;
/** The same for a program: package runners first download what they run. */
const START_MS = 10 * 60_000;
/** The time after which a program's start is explained to the user. */
const SLOW_MS = 15_000;
/** How long a tool may work without a sign of life. */
const CALL_MS = 120_000;
/** The wait before the tools are asked for again after a change. */
const RENEWAL_MS = 500;
/** How long a call's result waits for tools that have changed meanwhile. */
const PATIENCE_MS = 2000;
/** How much later than its answer a server elsewhere may tell of that, over another connection. */
const LAG_MS = 20;
/** The time that a server elsewhere has to forget the session. */
const FAREWELL_MS = 1000;
const MAX_WORDS = 600;

/** Thrown when the server has forgotten the session, and has done nothing of what it was asked for. */
export class SessionOver extends Error {}

/** What connections work with, whatever a server's configuration says. */
export interface ConnectionSetting {
  /** The folder from which relative paths in a configuration begin. */
  workspace: string;
  /** The way to servers elsewhere. */
  fetch: Egress['fetch'];
}

/** One tool server, from the attempt to connect until it is closed. */
export class Connection {
  readonly config: McpServerConfig;
  state: McpServerState['state'] = 'starting';
  tools: McpTool[] = [];
  /** Why the server isn't there, for the user. */
  error = '';
  /** Resolves once the server is ready or has failed. */
  readonly settled: Promise<void>;

  /** Completes once nothing runs any more; missing while nobody has ended the connection. */
  closing: Promise<void> | undefined;

  readonly #startedAt = Date.now();
  readonly #setting: ConnectionSetting;
  readonly #changed: () => void;
  #client: Client | undefined;
  /** The way to a program on this computer; `#address` is that to a server elsewhere. */
  #program: ProgramTransport | undefined;
  #address: StreamableHTTPClientTransport | undefined;
  /** Why the connection to a server elsewhere was ended, for the user. */
  #ending = '';
  /** Completes once the tools are known of whose change the server has told last. */
  #renewal: Promise<void> | undefined;

  /** Connects to a server, once its last connection `previous` has ended: the two might want the same files. */
  constructor(config: McpServerConfig, setting: ConnectionSetting, changed: () => void, previous?: Promise<unknown>) {
    this.config = config;
    this.#setting = setting;
    this.#changed = changed;
    this.settled = this.#connect(previous);
  }

  /** Why the start takes so long, for the user; empty as long as it doesn't. */
  get delay(): string {
    if (this.config.url || this.state !== 'starting' || Date.now() - this.#startedAt < SLOW_MS) return '';
    const words = this.#lastWords();
    return `第一次启动要先下载，可能要几分钟${words && `。它最后说：${words}`}`;
  }

  get serverName(): string {
    return this.#client?.getServerVersion()?.name ?? '';
  }

  /** Calls a tool. Rejects with a reason for user and model. */
  async call(name: string, args: Record<string, unknown>, stopped: AbortSignal) {
    const request = { method: 'tools/call', params: { name, arguments: args } };
    try {
      // Servers tell how far they have come only if somebody listens.
      const patience = { timeout: CALL_MS, resetTimeoutOnProgress: true, onprogress() {} };
      // The library's `callTool` refuses answers that don't fit the tool's own schema. The model only reads them.
      const result = await this.#client!.request(request, ToolResult, { ...patience, signal: stopped });
      if (this.#address) await wait(LAG_MS);
      await Promise.race([this.#renewal, wait(PATIENCE_MS, undefined, { ref: false })]).catch(() => {});
      return result;
    } catch (error) {
      const { message, data } = error as Error & { data?: { status?: number } };
      const reason = this.#explain(error as Error);
      // Servers should answer 404, but many say 400.
      const isForgotten = this.#address?.sessionId && (data?.status === 404 || data?.status === 400);
      // After this, the next call connects anew.
      if (isForgotten || message === 'fetch failed') this.#settle('error', reason);
      throw isForgotten ? new SessionOver(reason) : new Error(reason);
    }
  }

  /** Ends the connection. Completes once nothing that it has started runs any more. */
  close(): Promise<void> {
    return (this.closing ??= this.#close());
  }

  async #close() {
    const farewell = this.#address?.terminateSession().catch(() => {});
    if (farewell) await Promise.race([farewell, wait(FAREWELL_MS)]);
    await this.#client?.close().catch(() => {});
    await this.#program?.close();
  }

  async #connect(previous?: Promise<unknown>, isRepaired = false): Promise<void> {
    await previous;
    const longest = this.config.url ? CONNECT_MS : START_MS;
    const signal = AbortSignal.timeout(longest);
    // The signal holds for all steps of the connection together.
    const limits = { signal, timeout: 2 * longest };
    try {
      const client = await this.#open(limits);
      // Some servers only find out after the greeting what they offer.
      let isWaiting = false;
      const renew = async () => {
        isWaiting = true;
        await wait(RENEWAL_MS);
        isWaiting = false;
        const tools = await listTools(client, { timeout: CONNECT_MS });
        if (JSON.stringify(tools) === JSON.stringify(this.tools)) return;
        this.tools = tools;
        if (this.state === 'ready') this.#changed();
      };
      client.setNotificationHandler('notifications/tools/list_changed', async () => {
        // Some servers report a change each time that they are asked.
        if (!isWaiting) await (this.#renewal = renew());
      });
      this.tools = await listTools(client, limits);
      client.onclose = () => this.closing || this.#settle('error', this.#explain(new Error('连接断了')));
      this.#settle('ready');
    } catch (error) {
      if (!isRepaired && !this.closing && (await this.#program?.repair())) return this.#connect(undefined, true);
      const advice = this.#program ? '。请检查网络和它的配置，再点「刷新」' : '，请检查 url 和网络';
      const late = new Error(`${longest / 60_000} 分钟没有连上${advice}`);
      const reason = this.#explain(signal.aborted ? late : (error as Error));
      void this.close();
      this.#settle('error', reason);
    }
  }

  /** Opens the connection. The library takes time and memory to load, and few need it. */
  async #open(limits: RequestOptions): Promise<Client> {
    const [{ Client }, { ProgramTransport }, { addressTransport }] = await Promise.all([
      import('@modelcontextprotocol/client'),
      import('./program.ts'),
      import('./address.ts'),
    ]);
    if (this.closing) throw new Error('已停止');
    const { workspace, fetch } = this.#setting;
    if (this.config.url) this.#address = addressTransport(this.config, fetch, (reason) => this.#giveUp(reason));
    else this.#program = new ProgramTransport(this.config, workspace);
    this.#client = new Client({ name: 'ostrel', version: '1.0.0' });
    await this.#client.connect((this.#program ?? this.#address)!, limits);
    return this.#client;
  }

  #giveUp(reason: string) {
    this.#ending = reason;
    void this.#client?.close();
  }

  #settle(state: McpServerState['state'], error = '') {
    this.state = state;
    this.error = error;
    this.#changed();
  }

  /** Why something failed, with the program's last words if they may tell more. */
  #explain(error: Error): string {
    const ending = this.#program?.ending ?? this.#ending;
    const isRunning = this.state === 'ready' && !ending;
    const known = isRunning ? '' : reasonInWords(saidBy(this.#program));
    if (known) return known;
    const reason = withoutKeys(ending || reasonOf(error, this.config), keysOf(this.config));
    const words = isRunning ? '' : this.#lastWords();
    return words ? `${reason}。它最后说：${words}` : reason;
  }

  #lastWords = () => [...withoutKeys(saidBy(this.#program), keysOf(this.config))].slice(-MAX_WORDS).join('');
}

/** What a program has written last, without the places in its code where it failed: they would take all the room. */
function saidBy(program?: ProgramTransport): string {
  const lines = program?.lastWords().split('\n') ?? [];
  return lines.filter((line) => line.trim() && !/^\s+at |^Node\.js v/.test(line)).join('\n');
}
