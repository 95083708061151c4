/**
 * The persona's operations on the computer. Each request carries the access level that the page goes by
 * as `access`; the server's own decides if it is stricter. A refusal has `ok: false` and a `message`.
 */
export interface AgentReply {
  ok: boolean;
  /** Why the operation failed, for the model and the user. */
  message?: string;
  /** What the persona can do instead or next, for the model alone. */
  advice?: string;
}

/**
 * What all requests about files may have: the other computer that the user has agreed to. On Windows, a look at a path
 * there would already offer it their login.
 */
interface AgentFileRequest {
  host?: string;
}

export interface AgentFileReply extends AgentReply {
  /** Nothing is touched yet: the path leads to this computer, which the user has to agree to first. */
  needHost?: string;
}

/** GET /api/agent/roots */
export interface AgentRootsReply extends AgentReply {
  roots?: AgentRoot[];
  /** Missing if it couldn't be found out in time. */
  system?: AgentSystem;
}

/** A folder of the user's, such as the desktop, where it really lies. */
export interface AgentRoot {
  label: string;
  path: string;
}

/** What commands meet on this computer. */
export interface AgentSystem {
  /** With its version: `macOS 15.6`, `Ubuntu 24.04`, `Windows 11`. */
  name: string;
  /** Programs that many commands need and that aren't installed. */
  missing: string[];
}

/** GET /api/agent/ls; without a path, the persona's own workspace. */
export interface AgentListReply extends AgentFileReply {
  path?: string;
  entries?: { name: string; type: 'dir' | 'file'; link?: boolean }[];
}

/** GET /api/agent/read. With `confirmed=true`, the user has agreed. */
export interface AgentReadReply extends AgentFileReply {
  path?: string;
  content?: string;
  /** For how long nobody has changed the file, by the clock of this computer. */
  unchangedForMs?: number;
  /** Nothing is told yet: the file may hold keys or passwords, and the user has to agree first. */
  needRead?: true;
}

/** POST /api/agent/write. `overwrite` is the user's consent, also to a new file. */
export interface AgentWriteRequest extends AgentFileRequest {
  access: string;
  path: string;
  content: string;
  overwrite: boolean;
}

export interface AgentWriteReply extends AgentFileReply {
  /** Where the file really lies, which is also what the user agrees to: the path asked for may be a link. */
  path?: string;
  /** Where the text lies that was there before; null if it couldn't be kept. */
  copy?: string | null | undefined;
  /** How many characters that text has. */
  oldLength?: number;
  /** Nothing is written yet: the user has to agree first. */
  needOverwrite?: true;
  needCreate?: true;
  /** Whether the old text is going to be kept. */
  isKept?: boolean | undefined;
  /** Why the user is asked even though their level lets her write. */
  reason?: string;
}

/** POST /api/agent/delete. `confirmed` is the user's consent. */
export interface AgentDeleteRequest extends AgentFileRequest {
  access: string;
  path: string;
  confirmed: boolean;
}

export interface AgentDeleteReply extends AgentFileReply {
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
  /** The token of the reply that asked for the user's consent. */
  approvalToken?: string;
}

/** Why the user is asked about a command that only reads, but reads keys or passwords. */
export const READS_SECRETS = '会读取存着密钥或密码的文件';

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
  /**
   * Names the persona's reply that asks for the step. When a reply asks for several, their numbers are those that she
   * had read before.
   */
  reply?: string;
  /** The token of the reply that asked for the user's consent. */
  approvalToken?: string;
}

export interface AgentBrowserReply extends AgentReply {
  /** The text of the page as it is now, or what came of the step. */
  text?: string;
  /** The site that the page belongs to. */
  site?: string | undefined;
  /** Nothing is open yet: the user has to agree to a browser window first. */
  needApproval?: true;
  approvalToken?: string;
}

/** GET /api/agent/browser/status?access=<level>. The request opens no window. */
export interface BrowserStatus extends AgentReply {
  /** Whether a browser was found on this computer. */
  available?: boolean;
  /** The path of the browser's program. */
  executable?: string;
  /** Whether the persona's window is open. */
  running?: boolean;
}

/** POST /api/tasks/claim: the page wants to remind the user of a due task. */
export interface TaskClaim {
  /** Who asks. The page asks again if the answer hasn't reached it. */
  page: string;
  id: string;
  /** When the task was due. */
  nextAt: number;
}

export interface TaskClaimed {
  ok: true;
  /** For how long no other page may remind the user. 0 means that this page may not. */
  holdsMs: number;
}
