import type { Client, RequestOptions } from '@modelcontextprotocol/client';
import type { McpServerConfig } from '../../common/mcp.ts';
import type { McpServerState, McpTool } from '../../common/protocol.ts';
import { cutText } from '../../common/text.ts';
import type { ProgramTransport } from './program.ts';

/** Package runners first download what they run. */
const CONNECT_MS = 60_000;
const CALL_MS = 120_000;
const MAX_REASON = 600;

/** One tool server, from the attempt to connect until it is closed. */
export class Connection {
  readonly config: McpServerConfig;
  state: McpServerState['state'] = 'starting';
  tools: McpTool[] = [];
  /** Why it isn't there, for the user. */
  error = '';
  /** Once it is ready or has failed. */
  readonly settled: Promise<void>;

  readonly #workspace: string;
  readonly #changed: () => void;
  #client: Client | undefined;
  #program: ProgramTransport | undefined;
  #isClosed = false;

  constructor(config: McpServerConfig, workspace: string, changed: () => void) {
    this.config = config;
    this.#workspace = workspace;
    this.#changed = changed;
    this.settled = this.#connect();
  }

  get serverName(): string {
    return this.#client?.getServerVersion()?.name ?? '';
  }

  async call(name: string, args: Record<string, unknown>, stopped: AbortSignal) {
    // Not by `callTool`, which refuses answers that don't fit the tool's own schema. The model only reads them.
    return this.#client!.request(
      { method: 'tools/call', params: { name, arguments: args } },
      { timeout: CALL_MS, signal: stopped },
    );
  }

  close() {
    this.#isClosed = true;
    void this.#client?.close().catch(() => {});
  }

  async #connect() {
    const signal = AbortSignal.timeout(CONNECT_MS);
    const limits = { signal, timeout: CONNECT_MS };
    try {
      const client = await this.#open(limits);
      const { tools } = await client.listTools(undefined, limits);
      this.tools = tools.map(({ name, description, inputSchema }) => ({ name, description, inputSchema }));
      this.#settle('ready');
      // A program may end at any time.
      client.onclose = () => this.#isClosed || this.#settle('error', this.#explain('它退出了'));
    } catch (error) {
      const late = signal.aborted ? `${CONNECT_MS / 1000} 秒没有连上` : '';
      this.close();
      this.#settle('error', this.#explain(late || reasonOf(error as Error, this.config)));
    }
  }

  /** The library takes time and memory to load, and few need it. */
  async #open(limits: RequestOptions): Promise<Client> {
    const { Client, StreamableHTTPClientTransport } = await import('@modelcontextprotocol/client');
    const { ProgramTransport } = await import('./program.ts');
    if (this.#isClosed) throw new Error('已停止');
    const { url, headers } = this.config;
    this.#client = new Client({ name: 'ostrel', version: '1.0.0' });
    if (!url) this.#program = new ProgramTransport(this.config, this.#workspace);
    await this.#client.connect(
      this.#program ?? new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }),
      limits,
    );
    return this.#client;
  }

  #settle(state: McpServerState['state'], error = '') {
    this.state = state;
    this.error = error;
    this.#changed();
  }

  /** With the last that the program has written. Keys are left out: it may have repeated them. */
  #explain(reason: string): string {
    const words = this.#program?.lastWords() ?? '';
    const secrets = Object.values({ ...this.config.env, ...this.config.headers }).filter(({ length }) => length > 3);
    const text = [reason, cutText(words.slice(-MAX_REASON), MAX_REASON)].filter(Boolean).join('：');
    return secrets.reduce((shown, secret) => shown.replaceAll(secret, '•••'), text);
  }
}

function reasonOf(error: NodeJS.ErrnoException & { status?: number }, { command, cwd }: McpServerConfig): string {
  const { code, cause } = error;
  if (code === 'ENOENT') return cwd ? `找不到程序 ${command}，或文件夹 ${cwd}` : `找不到程序 ${command}，它装好了吗`;
  const inner = (cause as NodeJS.ErrnoException | undefined)?.code;
  return inner ? `${error.message}（${inner}）` : error.message;
}
