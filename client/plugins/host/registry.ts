/** The plug-ins that this page knows, and what became of each. */
import type { ModManifest } from '../../../common/plugins/manifest.ts';
import { port } from '../../base/port.ts';
import type { ModRun } from './run.ts';

/**
 * - `disabled`: switched off by the user, or all plug-ins are.
 * - `blocked`: refused, since a plug-in that it needs can't be used.
 * - `error`: it has failed, and the host keeps it off.
 */
export type ModState = 'pending' | 'ready' | 'disabled' | 'blocked' | 'error';

/** What a plug-in's factory returns for other plug-ins. The host itself only calls `setEnabled`. */
export type ModApi = Record<string, any>;

/** A plug-in that another one needs and can't have. */
export interface MissingDep {
  /** As the plug-in names it. */
  id: string;
  reason: string;
  /** The user can mend it with a switch. */
  fixable: boolean;
}

export interface ModEntry {
  manifest: ModManifest;
  state: ModState;
  /** Why it is blocked or has failed. */
  error: string | null;
  /** Null until its factory has returned something. */
  api: ModApi | null;
  regName?: string;
  missingDeps?: MissingDep[];
  /** How often it has failed since it was started. */
  faultCount?: number;

  run?: ModRun;
  /** While its scripts load and its factory runs. */
  loading?: Promise<void>;
  /** What was installed while it was running. Its next start takes that. */
  update?: ModManifest;
  /** Its package has failed in this browser. It stays off here, whatever its switch says, until the user presses that. */
  failedHere?: boolean;
}

export const registry = new Map<string, ModEntry>();

/** Plug-ins that were deleted since the server was last asked for its list, which may still have them. */
export const justForgotten = new Set<string>();

/** Something about a plug-in differs from what a screen may show. */
export const modsChanged = port<[]>('[Mod] 插件列表没有更新:');

export type ModFactory = (host: any) => unknown;

/** What plug-ins' scripts have registered, by the names that they have for themselves; the latest last. */
export const registrations = new Map<string, { factory: ModFactory; dir: string }>();

/** The name that was registered last from this folder. */
export const regNameOfDir = (dir: string): string | undefined =>
  [...registrations].findLast(([, registration]) => registration.dir === dir)?.[0];

/** Finds a plug-in as others name it: by id, by the name that they register, or by folder. */
export function findByKey(key: string): ModEntry | null {
  const inDir = (dir: string | undefined) => [...registry.values()].find(({ manifest }) => manifest.dir === dir);
  return registry.get(key) ?? inDir(registrations.get(key)?.dir) ?? inDir(key) ?? null;
}

/** The name of a plug-in for the user, who knows no ids. One that isn't installed has no other name. */
export const nameOfMod = (key: string): string => findByKey(key)?.manifest.name ?? key;

/** How other plug-ins see one. */
export function describeMod(entry: ModEntry) {
  const { manifest, regName = manifest.id, state } = entry;
  return { id: manifest.id, dir: manifest.dir, regName, state, entry };
}

/** What tells a plug-in's package from the next one. */
export type ModPackage = Pick<ModManifest, 'id' | 'dir' | 'version' | 'installedAt'>;

export const isSamePackage = (one: ModPackage, other: ModPackage) =>
  one.version === other.version && one.installedAt === other.installedAt && one.dir === other.dir;
