import { mkdirSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { parseJson } from '../../common/json.ts';
import { type McpServerConfig, mcpServersOf } from '../../common/mcp.ts';
import type { McpServerState, McpServerTools } from '../../common/protocol.ts';
import type { Log } from '../log/log.ts';
import type { Values } from '../store/values.ts';
import { Connection } from './connection.ts';

const STORED = 'ostrel_open_settings/mcpServers';

/** For the list of tools. A server that takes longer follows with the next list. */
const ANSWER_MS = 10_000;

export interface McpSetting {
  /** Hold the user's list. */
  values: Pick<Values, 'part' | 'watch'>;
  /** Where programs run that name no folder of their own. */
  workspace: string;
  log: Log;
}

/** The connections to the user's tool servers. They follow the stored list. */
export function openMcpServers({ values, workspace, log }: McpSetting) {
  const connections = new Map<string, Connection>();
  let changes = 0;
  let next = Promise.withResolvers<void>();

  function changed() {
    changes += 1;
    next.resolve();
    next = Promise.withResolvers();
  }

  const wanted = (): McpServerConfig[] =>
    mcpServersOf(parseJson(values.part(STORED) ?? '')).filter(({ enabled }) => enabled);

  function drop(id: string) {
    connections.get(id)?.close();
    if (connections.delete(id)) changed();
  }

  /** Ends what was changed, switched off or removed. */
  function follow() {
    const list = new Map(wanted().map((config) => [config.id, JSON.stringify(config)]));
    for (const [id, { config }] of connections) if (list.get(id) !== JSON.stringify(config)) drop(id);
  }
  values.watch(STORED, follow);

  function connect(config: McpServerConfig): Connection {
    const known = connections.get(config.id);
    if (known && known.state !== 'error') return known;
    known?.close();
    mkdirSync(workspace, { recursive: true });
    const connection = new Connection(config, workspace, () => {
      if (connections.get(config.id) !== connection) return;
      // Without its reason, which may hold a key.
      log.info('MCP', connection.state === 'ready' ? `已连接 ${config.id}` : `没有连上 ${config.id}，或连接断了`);
      changed();
    });
    connections.set(config.id, connection);
    return connection;
  }

  return {
    states: (): McpServerState[] =>
      [...connections].map(([id, { state, tools, error }]) => ({ id, state, tools: tools.length, error })),

    /** Connects to all servers. Completes once none is starting, or once `state` is no longer the one that the page knows. */
    async tools(known: string | undefined, pageLeft: AbortSignal) {
      follow();
      // A page that already follows a start doesn't ask for another attempt.
      if (!known) for (const config of wanted()) connect(config);
      const late = wait(ANSWER_MS, 'late', { signal: pageLeft, ref: false }).catch(() => 'late');
      const isStarting = () => [...connections.values()].some(({ state }) => state === 'starting');
      while (isStarting() && (known === undefined || known === String(changes)))
        if ((await Promise.race([next.promise, late])) === 'late') break;
      const servers = wanted().map(({ id, name }): McpServerTools => {
        const { state = 'error', tools = [] } = connections.get(id) ?? {};
        return { id, name, ok: state === 'ready', ...(state === 'starting' && { starting: true }), tools };
      });
      return { state: String(changes), servers };
    },

    /** Null when the user has no such server, or has switched it off. */
    async ready(id: string): Promise<Connection | null> {
      follow();
      const config = wanted().find((each) => each.id === id);
      const connection = config && connect(config);
      await connection?.settled;
      return connection ?? null;
    },

    /** So that the next list connects anew. */
    stop(id?: string) {
      for (const each of id === undefined ? [...connections.keys()] : [id]) drop(each);
    },
  };
}

export type McpServers = ReturnType<typeof openMcpServers>;
