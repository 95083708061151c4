import { setTimeout as wait } from 'node:timers/promises';
import { parseJson } from '../../common/json.ts';
import { type McpServerConfig, mcpServersOf, STORED_SERVERS } from '../../common/mcp.ts';
import type { McpServerState, McpServerTools } from '../../common/protocol/mcp.ts';
import { STORED_LEVEL, storedAccess } from '../agent/access-level.ts';
import type { Log } from '../log/log.ts';
import type { Values } from '../store/values.ts';
import { Connection, type ConnectionSetting, SessionOver } from './connection.ts';

/** How long the list of tools waits. A server that takes longer follows with the next list. */
const ANSWER_MS = 10_000;
/** How long a call waits for a server that is starting. */
const START_MS = 60_000;
/** How long a closing server waits: whatever is left, such as a package runner that is tidying up, ends with the process. */
const FAREWELL_MS = 5000;

export interface McpSetting extends ConnectionSetting {
  /** The stored values, which hold the user's list of servers and the persona's access level. */
  values: Pick<Values, 'part' | 'watch'>;
  log: Log;
}

/** The connections to the user's tool servers, brought in step with the stored list. */
export class McpServers {
  readonly #setting: McpSetting;
  readonly #connections = new Map<string, Connection>();
  /** Closed connections that haven't ended yet. */
  readonly #ending = new Map<string, Promise<void>>();
  readonly #trials = new Set<Connection>();
  #isOpen = true;
  /** The number of changes so far, which tells a page whether it knows the latest one. */
  #changes = 0;
  #nextChange = Promise.withResolvers<void>();

  constructor(setting: McpSetting) {
    this.#setting = setting;
    for (const part of [STORED_SERVERS, STORED_LEVEL]) setting.values.watch(part, () => this.#follow());
  }

  states(): McpServerState[] {
    return [...this.#connections].map(([id, { state, tools, error, delay }]) => {
      return { id, state, tools: tools.length, error, ...(delay && { delay }) };
    });
  }

  find(id: string): McpServerConfig | undefined {
    return this.#wanted().find((each) => each.id === id);
  }

  /** Connects to all servers. Completes once none is starting, or once `state` is no longer the one that the page knows. */
  async tools(known: string | undefined, pageLeft: AbortSignal) {
    // A page that already follows a start doesn't ask for another attempt.
    for (const config of this.#wanted()) if (!known || !this.#connections.has(config.id)) this.#connect(config);
    await this.#started(known, pageLeft);
    const servers = this.#wanted().map(({ id, name }): McpServerTools => {
      // A server that was stopped meanwhile starts when the page asks again.
      const { state = 'starting', tools = [] } = this.#connections.get(id) ?? {};
      return { id, name, ok: state === 'ready', ...(state === 'starting' && { starting: true }), tools };
    });
    return { state: String(this.#changes), servers };
  }

  async #started(known: string | undefined, pageLeft: AbortSignal) {
    const answered = new AbortController();
    const signal = AbortSignal.any([pageLeft, answered.signal]);
    const late = wait(ANSWER_MS, 'late', { signal }).catch(() => 'late');
    const isStarting = () => [...this.#connections.values()].some(({ state }) => state === 'starting');
    while (isStarting() && (known === undefined || known === String(this.#changes)))
      if ((await Promise.race([this.#nextChange.promise, late])) === 'late') break;
    answered.abort();
  }

  /**
   * Calls a tool, and starts its server if need be. Also gives the tools that the server then has. Rejects with a reason
   * for user and model.
   */
  async call(config: McpServerConfig, tool: string, args: Record<string, unknown>, pageLeft: AbortSignal) {
    for (let isRepeated = false; ; isRepeated = true) {
      // The user has agreed to this program, and to no other one of that name.
      if (JSON.stringify(this.find(config.id)) !== JSON.stringify(config)) throw new Error('已经停用，或者刚刚改过');
      const connection = this.#connect(config);
      await Promise.race([connection.settled, wait(START_MS, undefined, { ref: false })]);
      if (connection.state === 'starting') throw new Error('还在启动。第一次启动要先下载，请过几分钟再试');
      if (connection.state !== 'ready') throw new Error(`起不来：${connection.error}`);
      try {
        const result = await connection.call(tool, args, pageLeft);
        return { result, tools: connection.tools };
      } catch (error) {
        if (isRepeated || !(error instanceof SessionOver)) throw new Error(`没有完成：${(error as Error).message}`);
      }
    }
  }

  /** Connects once to a server that needn't be stored. */
  async test(config: McpServerConfig, pageLeft: AbortSignal): Promise<Connection> {
    const trial = new Connection(config, this.#setting, () => {}, this.#previous(config));
    const stop = () => void trial.close().then(() => this.#trials.delete(trial));
    this.#trials.add(trial);
    pageLeft.addEventListener('abort', stop);
    await trial.settled;
    stop();
    return trial;
  }

  /** Ends one server, or all that aren't just starting, so that the next list connects anew. */
  stop(id?: string) {
    if (id !== undefined) return this.#drop(id);
    for (const [each, { state }] of this.#connections) if (state !== 'starting') this.#drop(each);
  }

  /** Ends all servers for good. */
  async close() {
    this.#isOpen = false;
    this.#follow();
    const ends = [...this.#ending.values(), ...[...this.#trials].map((trial) => trial.close())];
    await Promise.race([Promise.all(ends), wait(FAREWELL_MS)]);
  }

  /** Whether servers may run: none does while the user has switched off all operations. */
  #mayRun(): boolean {
    return this.#isOpen && storedAccess(this.#setting.values) !== 'off';
  }

  #wanted(): McpServerConfig[] {
    if (!this.#mayRun()) return [];
    return mcpServersOf(parseJson(this.#setting.values.part(STORED_SERVERS) ?? '')).filter(({ enabled }) => enabled);
  }

  /** Ends the servers that were changed, switched off or removed. */
  #follow() {
    const list = new Map(this.#wanted().map((config) => [config.id, JSON.stringify(config)]));
    for (const [id, { config }] of this.#connections) if (list.get(id) !== JSON.stringify(config)) this.#drop(id);
    if (!this.#mayRun()) for (const trial of this.#trials) void trial.close();
  }

  /** The server's connection. One that has failed, or has ended by itself, gets another attempt. */
  #connect(config: McpServerConfig): Connection {
    const { log } = this.#setting;
    const known = this.#connections.get(config.id);
    if (known && known.state !== 'error') return known;
    this.#drop(config.id);
    const report = () => {
      if (this.#connections.get(config.id) !== connection) return;
      // The log leaves out the reason, which may hold a key.
      log.info('MCP', connection.state === 'ready' ? `已连接 ${config.id}` : `没有连上 ${config.id}，或连接断了`);
      this.#tellChange();
    };
    const connection = new Connection(config, this.#setting, report, this.#previous(config));
    this.#connections.set(config.id, connection);
    return connection;
  }

  /**
   * Completes once the server's last connection has ended, and each trial of a program that is ending: they may still be
   * installing the same package.
   */
  #previous({ id, url }: McpServerConfig): Promise<unknown> {
    const trials = url ? [] : [...this.#trials].map(({ closing }) => closing);
    return Promise.all([this.#ending.get(id), ...trials]);
  }

  #drop(id: string) {
    const connection = this.#connections.get(id);
    if (!connection) return;
    this.#connections.delete(id);
    const end = Promise.all([this.#ending.get(id), connection.close()]).then(() => {
      if (this.#ending.get(id) === end) this.#ending.delete(id);
    });
    this.#ending.set(id, end);
    this.#tellChange();
  }

  #tellChange() {
    this.#changes += 1;
    this.#nextChange.resolve();
    this.#nextChange = Promise.withResolvers();
  }
}
