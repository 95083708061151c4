/**
 * The HTTP API between the page and its local server: here its routes, beside this file the JSON that each takes and returns.
 *
 * Optional members are additions that our own page and server use. Every route also works without
 * them, for other clients and servers.
 */

export const ROUTES = {
  store: '/api/store',
  storeStream: '/api/store/stream',
  picture: '/api/store/picture',
  relay: '/api/relay',
  atWork: '/api/relay/at-work',
  serverInfo: '/api/server-info',
  ping: '/api/ping',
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
  claimSummary: '/api/memory/claim-summary',
  searchTalks: '/api/talks/search',
  hotCounts: '/api/talks/hot-counts',
  talkLog: '/api/talks/log',
  talkCounts: '/api/talks/counts',
  talkAddresses: '/api/talks/addresses',
  plugins: '/api/plugins',
  installPlugin: '/api/plugins/install',
  pluginFolder: '/api/plugins/open-folder',
  dataInfo: '/api/data/info',
  dataExport: '/api/data/export',
  dataImport: '/api/data/import',
  dataLosses: '/api/data/losses',
  openShare: '/api/data/lan/enable',
  pullShare: '/api/data/lan/pull',
  appUpdate: '/api/app/update',
  /** The plug-ins' own files. `index.json` in there is the same list as `plugins`. */
  pluginFiles: '/mods/',
} as const;

/** The body of every error reply, of any route. */
export interface Refusal {
  ok: false;
  code: string;
  message: string;
  /** The store key that caused the refusal. */
  key?: string;
  /** What the persona can do instead, for the model alone. */
  advice?: string;
  /** The computer that the user has to agree to first. */
  needHost?: string;
}
