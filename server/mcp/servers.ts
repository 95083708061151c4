import { setTimeout as wait } from 'node:timers/promises';
import { parseJson } from '../../common/json.ts';
import { type McpServerConfig, mcpServersOf, STORED_SERVERS } from '../../common/mcp.ts';
import type { McpServerState, McpServerTools } from '../../common/protocol/mcp.ts';
import { STORED_LEVEL, storedAccess } from '../agent/access.ts';
import type { Log } from '../log/log.ts';
import type { Values } from '../store/values.ts';
import { Connection, SessionOver } from './connection.ts';

/** So long the list of tools waits. A server that takes longer follows with the next list. */
const ANSWER_MS = 10_000;

export interface McpSetting {
  /** The stored values, which hold the user's list of servers and the persona's access level. */
  values: Pick<Values, 'part' | 'watch'>;
  /** What relative paths in a configuration begin from. */
  workspace: string;
  log: Log;
}

/** The connections to the user's tool servers. They follow the stored list. */
export function openMcpServers({ values, workspace, log }: McpSetting) {
  const connections = new Map<string, Connection>();
  /** Connections that have been closed, until they have ended. */
  const ending = new Map<string, Promise<void>>();
  const trials = new Set<Connection>();
  let isOpen = true;
  let changes = 0;
  let next = Promise.withResolvers<void>();

  function changed() {
    changes += 1;
    next.resolve();
    next = Promise.withResolvers();
  }

  /** Nothing runs while the user has switched off all operations. */
  const mayRun = () => isOpen && storedAccess(values) !== 'off';

  const wanted = (): McpServerConfig[] =>
    mayRun() ? mcpServersOf(parseJson(values.part(STORED_SERVERS) ?? '')).filter(({ enabled }) => enabled) : [];

  function drop(id: string) {
    const connection = connections.get(id);
    if (!connection) return;
    connections.delete(id);
    const end = Promise.all([ending.get(id), connection.close()]).then(() => {
      if (ending.get(id) === end) ending.delete(id);
    });
    ending.set(id, end);
    changed();
  }

  /** Ends the servers that were changed, switched off or removed. */
  function follow() {
    const list = new Map(wanted().map((config) => [config.id, JSON.stringify(config)]));
    for (const [id, { config }] of connections) if (list.get(id) !== JSON.stringify(config)) drop(id);
    if (!mayRun()) for (const trial of trials) void trial.close();
  }
  values.watch(STORED_SERVERS, follow);
  values.watch(STORED_LEVEL, follow);

  /** The server's connection. One that has failed, or has ended by itself, gets another attempt. */
  function connect(config: McpServerConfig): Connection {
    const known = connections.get(config.id);
    if (known && known.state !== 'error') return known;
    drop(config.id);
    const report = () => {
      if (connections.get(config.id) !== connection) return;
      // Without its reason, which may hold a key.
      log.info('MCP', connection.state === 'ready' ? `已连接 ${config.id}` : `没有连上 ${config.id}，或连接断了`);
      changed();
    };
    const connection = new Connection(config, workspace, report, ending.get(config.id));
    connections.set(config.id, connection);
    return connection;
  }

  const find = (id: string): McpServerConfig | undefined => wanted().find((each) => each.id === id);

  return {
    find,

    states: (): McpServerState[] =>
      [...connections].map(([id, { state, tools, error }]) => ({ id, state, tools: tools.length, error })),

    /** Connects to all servers. Completes once none is starting, or once `state` is no longer the one that the page knows. */
    async tools(known: string | undefined, pageLeft: AbortSignal) {
      // A page that already follows a start doesn't ask for another attempt.
      for (const config of wanted()) if (!known || !connections.has(config.id)) connect(config);
      const answered = new AbortController();
      const signal = AbortSignal.any([pageLeft, answered.signal]);
      const late = wait(ANSWER_MS, 'late', { signal }).catch(() => 'late');
      const isStarting = () => [...connections.values()].some(({ state }) => state === 'starting');
      while (isStarting() && (known === undefined || known === String(changes)))
        if ((await Promise.race([next.promise, late])) === 'late') break;
      answered.abort();
      const servers = wanted().map(({ id, name }): McpServerTools => {
        // One that was stopped meanwhile starts when the page asks again.
        const { state = 'starting', tools = [] } = connections.get(id) ?? {};
        return { id, name, ok: state === 'ready', ...(state === 'starting' && { starting: true }), tools };
      });
      return { state: String(changes), servers };
    },

    /** Starts the server if need be. Rejects with a reason for user and model. */
    async call(config: McpServerConfig, tool: string, args: Record<string, unknown>, pageLeft: AbortSignal) {
      for (let isRepeated = false; ; isRepeated = true) {
        // The user has agreed to this program, and to no other one of that name.
        if (JSON.stringify(find(config.id)) !== JSON.stringify(config)) throw new Error('已经停用，或者刚刚改过');
        const connection = connect(config);
        await connection.settled;
        if (connection.state !== 'ready') throw new Error(`起不来：${connection.error}`);
        try {
          return await connection.call(tool, args, pageLeft);
        } catch (error) {
          if (isRepeated || !(error instanceof SessionOver)) throw new Error(`没有完成：${(error as Error).message}`);
        }
      }
    },

    /** Connects once, whatever is stored. */
    async test(config: McpServerConfig, pageLeft: AbortSignal): Promise<Connection> {
      const trial = new Connection(config, workspace, () => {});
      const stop = () => void trial.close();
      trials.add(trial);
      pageLeft.addEventListener('abort', stop);
      await trial.settled;
      stop();
      trials.delete(trial);
      return trial;
    },

    /** Ends one server, or all, so that the next list connects anew. */
    stop(id?: string) {
      for (const each of id === undefined ? [...connections.keys()] : [id]) drop(each);
    },

    /** Ends all of them for good. */
    async close() {
      isOpen = false;
      follow();
      await Promise.all([...ending.values(), ...[...trials].map((trial) => trial.close())]);
    },
  };
}
