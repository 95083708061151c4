/**
 * The HTTP API between the page and its local server: routes, and the JSON that each takes and returns.
 *
 * Optional members are additions that our own page and server use. Every route also works without
 * them, for other clients and servers.
 */

import type { AgentAccess } from './agent-access.ts';
import type { MemoryCore } from './memory.ts';
import type { ModManifest } from './plugins/manifest.ts';

export const ROUTES = {
  store: '/api/store',
  storeStream: '/api/store/stream',
  relay: '/api/relay',
  serverInfo: '/api/server-info',
  clientLog: '/api/client-log',
  logTail: '/api/logs/tail',
  authStatus: '/api/auth/status',
  changePassword: '/api/auth/change-password',
  rescue: '/api/rescue',
  agentRoots: '/api/agent/roots',
  agentList: '/api/agent/ls',
  agentRead: '/api/agent/read',
  agentWrite: '/api/agent/write',
  agentDelete: '/api/agent/delete',
  agentCommand: '/api/agent/exec',
  agentBrowser: '/api/agent/browser',
  browserStatus: '/api/agent/browser/status',
  mcpStatus: '/api/mcp/status',
  mcpTools: '/api/mcp/tools',
  mcpCall: '/api/mcp/call',
  mcpTest: '/api/mcp/test',
  mcpStop: '/api/mcp/stop',
  skills: '/api/skills',
  installSkill: '/api/skills/install',
  claimTask: '/api/tasks/claim',
  memoryCore: '/api/memory/core',
  memorySearch: '/api/memory/search',
  memoryIndex: '/api/memory/index',
  plugins: '/api/plugins',
  installPlugin: '/api/plugins/install',
  pluginFolder: '/api/plugins/open-folder',
  dataInfo: '/api/data/info',
  dataExport: '/api/data/export',
  dataImport: '/api/data/import',
  openShare: '/api/data/lan/enable',
  pullShare: '/api/data/lan/pull',
  appUpdate: '/api/app/update',
  /** The plug-ins' own files. `index.json` in there is the same list as `plugins`. */
  pluginFiles: '/mods/',
} as const;

/** The writing page's name, so that the server doesn't send it its own change back. */
export const STORE_CLIENT_HEADER = 'X-Store-Client';

/** Set by the relay on replies from the provider, to tell them from the relay's own error messages. */
export const RELAYED_HEADER = 'X-Relayed';

/** Key to text; null deletes the key. */
export type StorePatch = Record<string, string | null>;

/** On a phone, the keys for a backup, which lie in its key store: JSON, name to text. Absent elsewhere. */
export const SECRETS_HEADER = 'X-Ostrel-Secrets';

/** The file name of the backup that a reply carries. Download managers would take over a reply that names it in the usual way. */
export const BACKUP_NAME_HEADER = 'X-Backup-Filename';

/** The store key that names the open conversation. A page gets more of its history at the start. */
export const OPEN_CONVERSATION_KEY = 'ostrel_open_current_conv';

/** The store key of the scheduled tasks. The server looks there whether a task is still to be done. */
export const TASK_STORE_KEY = 'ostrel_open_tasks';

export const SETTINGS_KEY = 'ostrel_open_settings';

/** The store key of the user's API keys. On a phone, they lie in its own key store instead. */
export const SECRETS_KEY = 'didevurude_open_api_secrets';

/** Begins the store key of a value that could not be read, and was put aside. */
export const UNREADABLE = 'ostrel_unreadable_';

/** What a patch in parts says, grouped by the part above, '' for values. It takes half the room when there are thousands. */
export type PartTree = Record<string, Record<string, string | null>>;

/** POST /api/store */
export interface StoreWrite {
  data: StorePatch;
  /** The patch names parts of values, see `parts.ts`. */
  parts?: true;
  /** As `<page>-<number>`: the server never applies a write over a later one of the same page. */
  save?: string;
  /** The writing page, for beacons, which carry no headers. */
  client?: string;
  /** For changes that were kept back: fingerprints of the texts that each may replace. What others have written since stands. */
  bases?: Record<string, string[]>;
}

/** The reply to an accepted write. */
export interface StoreWritten {
  ok: true;
  /** The revision that this write made, 0 for none; the next one is larger by one. */
  rev?: number;
  /** What stands in place of changes that something newer had already overtaken. */
  late?: StorePatch;
}

/** GET /api/store: all values, or with `key` one of them. */
export interface StoreSnapshot {
  ok: true;
  data?: StorePatch;
  /** The revision that the snapshot shows. */
  rev?: number;
}

/**
 * GET /api/store, in parts:
 * - `?parts=<revision>`: what has changed since then; since 0 everything, but of long histories only the end.
 * - `?history=<part>`: all messages of one conversation.
 * - `?after=<cursor>&limit=<characters>`: whole histories, one after the other, '' being the first cursor.
 *   Without a limit all that are left.
 */
export interface PartsSnapshot {
  ok: true;
  parts: PartTree;
  /** This is everything, whatever revision was asked for. */
  whole?: true;
  /** The histories of which only the end was sent. */
  cut?: string[];
  /** The cursor for the histories that are left. */
  next?: string;
  /** The revision that the snapshot shows. */
  rev: number;
  /** How often damage has cost data. After one more, a page gives back what it still has; fewer are a backup's, which is the truth. */
  damage: number;
}

/** The body of every error reply, of any route. */
export interface Refusal {
  ok: false;
  code: string;
  message: string;
  /** The store key that caused it. */
  key?: string;
}

/** The data of one event of the live stream. */
export type StoreMessage =
  | { type: 'store-change'; data: StorePatch; parts?: true; from?: string; rev?: number }
  | { type: 'memory-change'; from?: string };

/** GET /api/server-info */
export interface ServerInfo {
  ok: true;
  /** Tells this server apart from any other program that answers on the port. */
  name: string;
  /** Where the same page can be opened over HTTPS; 0 when it can't. */
  httpsPort: number;
  /** Of the program. */
  version: string;
  /** What it runs as; see `AppEdition`. */
  edition: string;
}

/** The phone app, the window of a desktop shell, or a browser. */
export type AppEdition = 'apk' | 'windows' | 'web';

/** GET /api/app/update: the newest release. With `code: 'NO_RELEASE_PAGE'` it isn't known where there would be one. */
export interface AppUpdateReply {
  ok: boolean;
  code?: string;
  /** Why there is none, for the user. */
  message?: string;
  release?: ReleaseRecord;
  /** The version that runs. */
  current?: string;
  edition?: string;
  /** The server had to bypass the computer's own name resolution to get there. */
  viaBypass?: boolean;
}

/** What the user reads then. */
export const NO_RELEASE_PAGE = '这份程序没有自己的发布页，查不到有没有新版本。';

export interface ReleaseRecord {
  /** The release's name in version control, which is its version. */
  tag: string;
  name: string;
  /** Its page. */
  url: string;
  /** ISO 8601. */
  publishedAt: string;
  /** What is new, in markdown. */
  notes: string;
  /** The source code. */
  zipball_url: string;
  assets: { name: string; browser_download_url: string }[];
}

/** GET /api/data/info: what a backup would hold. */
export interface DataInfo {
  ok: boolean;
  message?: string;
  /** Where it lies. */
  dir?: string;
  counts?: DataCounts;
}

export interface DataCounts {
  characters: number;
  conversations: number;
  memoryEntries: number;
  mods: number;
  skills: number;
}

/**
 * POST /api/data/import?mode=<mode>, with the backup's bytes as the body. "merge" keeps what only this computer has,
 * "replace" makes conversations, settings and memory what the backup holds.
 */
export type ImportMode = 'merge' | 'replace';

/**
 * The reply to an import. With `needApproval` nothing has changed yet: the backup waits until the user has decided about
 * what it brings. The page then asks again, without a body, with `&consent=<approvalToken>` for all of it, or with
 * `&refusal=<approvalToken>` for everything else.
 */
export interface ImportReply {
  ok: boolean;
  message?: string;
  needApproval?: true;
  approvalToken?: string;
  brings?: BroughtByBackup;
}

/** What would run on this computer, or be allowed there, only since the import. */
export interface BroughtByBackup {
  plugins: { id: string; name: string; version: string }[];
  /** Programs that the user's list of MCP servers would start. */
  programs: { name: string; command: string; args: string[]; cwd: string; variables: string[] }[];
  /** The access level, if it would be a higher one. */
  access?: { now: AgentAccess; then: AgentAccess };
  /** The address from which plug-ins, updates and news would come, if it is another one. */
  store?: string;
}

/** POST /api/data/lan/enable: for some minutes, another device may fetch a backup from here with the access password. */
export interface OpenShareReply {
  ok: boolean;
  message?: string;
  share?: LanShareInfo;
}

export interface LanShareInfo {
  /** This computer's addresses in its networks. */
  addresses: { label: string; ip: string; port?: number }[];
  port: number;
  /** When it ends, in milliseconds since 1970 UTC. */
  expiresAt: number;
}

/** POST /api/data/lan/pull: fetches a backup from another device. The reply is its bytes, or a `Refusal`. */
export interface PullShareRequest {
  /** Address and port of the share, as `192.168.1.5:3999`. */
  sourceUrl: string;
  /** The access password of that device. */
  password: string;
}

/** GET /api/auth/status */
export interface AuthStatus {
  ok: boolean;
  /** The page runs on the server's own computer. */
  isAdmin: boolean;
  /** No access password has been set. */
  isDefaultPassword: boolean;
  /** The password is kept in the server's configuration file. */
  passwordManagedByConfig: boolean;
  /** URLs of the server for other devices. */
  addresses?: string[];
}

/** GET /api/rescue: how a damaged database was rescued, until DELETE says that the user has seen it. */
export interface RescueReply {
  ok: true;
  rescue: Rescue | null;
}

export interface Rescue {
  /** The folder that keeps the damaged file. */
  folder: string;
  /** The number of rows that could be read. */
  rows: number;
  /** Nothing was lost. */
  complete: boolean;
}

/** POST /api/relay */
export interface RelayRequest {
  url: string;
  method: 'POST' | 'GET';
  headers: Record<string, string>;
  body?: string;
  /** Idle time-out: until the reply's headers arrive, and between two chunks of its body. */
  timeoutMs?: number;
}

/** The relay's reply when the provider couldn't be reached. */
export interface RelayFailure {
  ok: false;
  relayError: true;
  message: string;
}

/**
 * The persona's operations on the computer. Each request carries the access level that the page goes by
 * as `access`; the server's own decides if it is stricter. A refusal has `ok: false` and a `message`.
 */
export interface AgentReply {
  ok: boolean;
  /** Why it failed, for the model and the user. */
  message?: string;
}

/** GET /api/agent/roots */
export interface AgentRootsReply extends AgentReply {
  roots?: AgentRoot[];
}

/** A folder of the user's, such as the desktop, where it really lies. */
export interface AgentRoot {
  label: string;
  path: string;
}

/** GET /api/agent/ls; without a path, the persona's own workspace. */
export interface AgentListReply extends AgentReply {
  path?: string;
  entries?: { name: string; type: 'dir' | 'file'; link?: boolean }[];
}

/** GET /api/agent/read */
export interface AgentReadReply extends AgentReply {
  path?: string;
  content?: string;
}

/** POST /api/agent/write. `overwrite` is the user's consent, also to a new file. */
export interface AgentWriteRequest {
  access: string;
  path: string;
  content: string;
  overwrite: boolean;
}

export interface AgentWriteReply extends AgentReply {
  /** Where the file really lies, which is also what the user agrees to: the path asked for may be a link. */
  path?: string;
  /** Nothing is written yet: the user has to agree first. */
  needOverwrite?: true;
  needCreate?: true;
  /** Why the user is asked even though their level lets her write. */
  reason?: string;
}

/** POST /api/agent/delete. `confirmed` is the user's consent. */
export interface AgentDeleteRequest {
  access: string;
  path: string;
  confirmed: boolean;
}

export interface AgentDeleteReply extends AgentReply {
  path?: string;
  wasDir?: boolean;
  /** Nothing is deleted yet: the user has to agree first. */
  needDelete?: true;
  isDir?: boolean;
}

/** POST /api/agent/exec. The command ends when the page drops the request. */
export interface AgentCommandRequest {
  access: string;
  command: string;
  /** Of the reply that asked for the user's consent. */
  approvalToken?: string;
}

export interface AgentCommandReply extends AgentReply {
  /** What the command printed, also when it failed. */
  text?: string;
  /** Nothing has run yet: the user has to agree first. */
  needApproval?: true;
  reasons?: string[];
  approvalToken?: string;
}

/**
 * POST /api/agent/browser: one step in the browser window of the persona. `args` holds what the step needs: `url`,
 * `ref` (a number of the last snapshot), `text`.
 */
export interface AgentBrowserRequest {
  access: string;
  action: string;
  args: Record<string, unknown>;
  /** Of the reply that asked for the user's consent. */
  approvalToken?: string;
}

export interface AgentBrowserReply extends AgentReply {
  /** The page as it is now, or what came of the step. */
  text?: string;
  /** Nothing is open yet: the user has to agree to a browser window first. */
  needApproval?: true;
  approvalToken?: string;
}

/** GET /api/agent/browser/status?access=<level>. It opens nothing. */
export interface BrowserStatus extends AgentReply {
  /** A browser was found on this computer. */
  available?: boolean;
  /** The path of its program. */
  executable?: string;
  /** The persona's window is open. */
  running?: boolean;
}

/** GET /api/mcp/status: the servers that have been started. It starts none. */
export interface McpStatusReply {
  ok: true;
  servers: McpServerState[];
}

export interface McpServerState {
  id: string;
  state: 'starting' | 'ready' | 'error';
  /** How many tools it has. */
  tools: number;
  /** Why it didn't start. */
  error: string;
}

/**
 * GET /api/mcp/tools?access=<level>: connects to all servers that the user has switched on. The answer comes once none is
 * starting any more, after ten seconds at the latest. With `&known=<state>` it comes as soon as `state` is another.
 */
export interface McpToolsReply extends AgentReply {
  servers?: McpServerTools[];
  /** Differs once a server has become ready or has failed. */
  state?: string;
}

export interface McpServerTools {
  id: string;
  name: string;
  /** It is up and has listed its tools. */
  ok: boolean;
  /** Neither up nor failed yet. */
  starting?: true;
  tools: McpTool[];
}

export interface McpTool {
  name: string;
  description?: string;
  inputSchema?: object;
}

/** POST /api/mcp/call. It ends when the page drops the request. */
export interface McpCallRequest {
  access: string;
  /** The server's id. */
  server: string;
  /** As the server names it. */
  tool: string;
  arguments: Record<string, unknown>;
  /** Of the reply that asked for the user's consent. */
  approvalToken?: string;
}

export interface McpCallReply extends AgentReply {
  text?: string;
  /** Nothing was called yet: the user has to agree first. */
  needApproval?: true;
  approvalToken?: string;
}

/** POST /api/mcp/test with a whole configuration as `server`: connects once and keeps nothing. */
export interface McpTestReply extends AgentReply {
  serverInfo?: { name: string };
  /** Their names. */
  tools?: string[];
}

/** GET /api/skills */
export interface SkillListReply {
  ok: true;
  skills: SkillRecord[];
}

export interface SkillRecord {
  /** Of a plug-in's skill: the plug-in's id and the skill's path in there, with slashes. */
  id: string;
  name: string;
  description: string;
  /** "local" for those that the user has installed by themselves, "mod" for a plug-in's. */
  source: 'local' | 'mod';
  /** The id of the plug-in that brings it. */
  owner?: string;
}

/** GET /api/skills/<id>/content, the id encoded as one segment. */
export interface SkillContentReply {
  ok: boolean;
  /** The name of its file. */
  name?: string;
  text?: string;
  /** Whether its folder holds more, which the text may refer to. */
  hasOtherFiles?: boolean;
  message?: string;
}

/** POST /api/tasks/claim: the page wants to remind the user of a due task. */
export interface TaskClaim {
  id: string;
  /** When it was due. */
  nextAt: number;
}

export interface TaskClaimed {
  ok: true;
  /** For how long no other page may do it. 0: this page may not. */
  holdsMs: number;
}

/** GET /api/plugins, and /mods/index.json */
export interface PluginListReply {
  ok: true;
  plugins: ModManifest[];
  /** One for each package in `mods/` that was unpacked for this reply, or couldn't be. */
  installResults: { zip: string; ok: boolean; error?: string }[];
  /** ISO 8601. */
  generatedAt: string;
}

/**
 * POST /api/plugins/install?name=<file name>, with the zip's bytes as the body, and DELETE /api/plugins/<id>.
 * The message is for the user, also when it went well.
 */
export interface PluginChangeReply {
  ok: boolean;
  message?: string;
  /** Of the plug-in that is installed now. */
  id?: string;
  /** How many of the package's files were written, and how many refused. */
  files?: number;
  skipped?: number;
  /** Of the plug-in that is deleted now. */
  deleted?: string;
}

/** GET /api/plugins/<id>/readme */
export interface PluginReadmeReply {
  ok: boolean;
  /** The name of its file. */
  name?: string;
  text?: string;
  /** Contains "没有 README" when the plug-in has none. */
  message?: string;
}

/**
 * POST /api/plugins/open-folder opens `mods/` in the computer's file manager, `?id=<folder or id>` the folder of a
 * plug-in, `&sub=<path>` one inside that. `?dir=1` only lists `mods/`.
 */
export interface PluginFolderReply {
  ok: boolean;
  path?: string;
  entries?: { name: string; dir: boolean }[];
  message?: string;
}

export type LogLevel = 'DEBUG' | 'INFO' | 'WARN' | 'ERROR' | 'CRITICAL';

/** One line that the page forwards to the server's log. */
export interface ClientLogItem {
  level: 'error' | 'warn' | 'debug' | 'info';
  text: string;
  page: string;
}

/** One entry of the server's log. */
export interface LogEntry {
  /** Milliseconds since 1970 UTC. */
  ts: number;
  /** Increases with each entry; orders those of one millisecond. */
  seq: number;
  level: LogLevel;
  /** The module that wrote it. */
  tag: string;
  loc: string;
  message: string;
}

/** GET /api/logs/tail */
export interface LogTailReply {
  ok: true;
  /** Newest first. */
  entries: LogEntry[];
  tags: string[];
  total: number;
  dropped: number;
}

/** Whether both saves come from the same page and `save` was made first. */
export function isEarlierSave(save: string, other: string): boolean {
  const [page, number] = splitSave(save);
  const [otherPage, otherNumber] = splitSave(other);
  return page === otherPage && number < otherNumber;
}

function splitSave(save: string): [string, number] {
  const end = save.lastIndexOf('-');
  return [save.slice(0, end), Number(save.slice(end + 1))];
}

/** GET /api/memory/core?rev=<revision>&damage=<damage>&save=<save>, and the reply to an accepted POST. */
export interface MemoryCoreReply {
  ok: true;
  /** Missing when the page has this revision already. */
  core?: MemoryCore;
  /** The number of the last write; 0 when the database is new. */
  rev?: number;
  /** How often damage has cost data. After one more, a page gives back what it still has. */
  damage?: number;
  /** The save that the page asks about has arrived, though its answer was lost. */
  isSaved?: boolean;
}

/** POST /api/memory/core: adds and changes these entries. Others stay, unless they are dropped by name. */
export interface MemoryCoreWrite {
  core: MemoryCore;
  dropIds: string[];
  /** The writing page, which isn't told of its own change. */
  client: string;
  /** The revision that the page goes by. If it isn't the last one, the reply is 409, and the page has to merge first. */
  rev?: number;
  /** Names this save. */
  save?: string;
}

/** GET /api/memory/search?q=<words>&limit=<number>&kind=<kind> */
export interface MemorySearchReply {
  ok: true;
  /** Best first. */
  items: MemoryItemHit[];
}

export interface MemoryItemHit {
  id: string;
  kind: string;
  /** The entry's text. */
  content: string;
  /** Diary: its conversation. */
  scopeId: string;
}

/** A text's vector as it is stored. */
export interface VectorRecord {
  /** Tells whether the vector still belongs to its text. */
  h: string;
  /** One byte for each dimension, in base64. */
  v: string;
}

/**
 * GET /api/memory/index?fingerprint=<fingerprint>: the vectors of one embedding model, its bucket. With `&limit=` only
 * so many, in the order of their ids, and with `&after=<id>` those that follow.
 * Below this route:
 * - GET `/status?fingerprint=`: whether an index can be kept here.
 * - POST `/reset` empties a bucket.
 * - POST `/begin` opens a build, and ends any other: what that one still sends is refused with 409.
 * - POST `/delete` and `/upsert` change vectors, at once and for good.
 * - POST `/commit` ends the build.
 */
export interface MemoryIndexReply {
  ok: true;
  fingerprint?: string;
  /** The length of every vector; 0 or missing for an empty bucket. */
  dims?: number;
  items?: Record<string, VectorRecord>;
  /** The last id of `items`, null when there are none. Missing where the server has sent all at once. */
  last?: string | null;
}

export interface MemoryIndexWrite {
  fingerprint: string;
  /** With `/begin` and `/upsert`. */
  dims?: number;
  /** The open build; without one, the vectors are written all the same. */
  buildId?: string;
  /** With `/delete`. */
  ids?: string[];
  /** With `/upsert`. */
  items?: (VectorRecord & { id: string })[];
}
