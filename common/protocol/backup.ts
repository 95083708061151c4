import type { AgentAccess } from '../agent-access.ts';

/** The header with a phone's keys for a backup, which lie in its key store: JSON, name to text. Absent elsewhere. */
export const SECRETS_HEADER = 'X-Ostrel-Secrets';

/**
 * The header with the file name of the backup in a reply. Download managers would take over a reply that names it in
 * the usual way.
 */
export const BACKUP_NAME_HEADER = 'X-Backup-Filename';

/** GET /api/data/info: what a backup would hold. */
export interface DataInfo {
  ok: boolean;
  message?: string;
  /** The folder of the user's data. */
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
 * What this computer has and a backup lacks, counted. Importing it with "replace" deletes that for good.
 */
export type Losses = Partial<
  Record<
    | 'conversations'
    | 'messages'
    | 'characters'
    | 'memoryEntries'
    | 'favorites'
    | 'folders'
    | 'tasks'
    | 'achievements'
    | 'profiles'
    | 'keys',
    number
  >
>;

/**
 * POST /api/data/losses, with the backup's bytes as the body. Changes nothing. With `keep` in the query, the backup then
 * waits for a while, and POST /api/data/import?mode=<mode>&backup=<backup> takes it over without a body.
 */
export interface LossesReply {
  ok: boolean;
  losses?: Losses;
  backup?: string;
}

/** GET /api/data/losses: how many bytes have arrived of the backup that this page is sending there. */
export interface UploadProgress {
  ok: boolean;
  received: number;
}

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

/** What would run on this computer, be allowed there or be asked from there, only because of the import. */
export interface BroughtByBackup {
  plugins: { id: string; name: string; version: string }[];
  /** Programs that the user's list of MCP servers would start. */
  programs: { name: string; command: string; args: string[]; cwd: string; variables: string[] }[];
  /** The access level, if it would be a higher one. */
  access?: { now: AgentAccess; then: AgentAccess };
  /** What else she may operate, if she may not now. */
  operates?: ('browser' | 'phone')[];
  /** The address from which plug-ins, updates and news would come, if it is another one. */
  store?: string;
  /** The hosts of AI services, search services and MCP servers that would be asked, or with another key, if any. */
  services?: string[];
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
  /** When the share ends, in milliseconds since 1970 UTC. */
  expiresAt: number;
}

/** POST /api/data/lan/pull: fetches a backup from another device. The reply is its bytes, or a `Refusal`. */
export interface PullShareRequest {
  /** Address and port of the share, as `192.168.1.5:3999`. */
  sourceUrl: string;
  /** The access password of that device. */
  password: string;
}
