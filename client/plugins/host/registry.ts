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
  /** The plug-in, by the name that the other one uses for it. */
  id: string;
  reason: string;
  /** Whether the user can mend it with a switch. */
  fixable: boolean;
}

export interface ModEntry {
  manifest: ModManifest;
  state: ModState;
  /** Why the plug-in is blocked or has failed. */
  error: string | null;
  /** Null until the plug-in's factory has returned something. */
  api: ModApi | null;
  regName?: string;
  missingDeps?: MissingDep[];
  /** How often the plug-in has failed since its start. */
  faultCount?: number;

  run?: ModRun;
  /** Pending while the plug-in's scripts load and its factory runs. */
  loading?: Promise<void>;
  /** The package that was installed while the plug-in was running. The next start takes it. */
  update?: ModManifest;
  /**
   * Whether this package has failed in this browser. The plug-in then stays off here, whatever its switch says, until
   * the user presses that.
   */
  failedHere?: boolean;
}

export const registry = new Map<string, ModEntry>();

/** Plug-ins that were deleted since the server was last asked for its list, which may still have them. */
export const justForgotten = new Set<string>();

/** Called when screens may show something old about a plug-in. */
export const modsChanged = port<[]>('[Mod] 插件列表没有更新:');

export type ModFactory = (host: any) => unknown;

/** The factories that plug-ins' scripts have registered, by the plug-ins' names for themselves; the latest last. */
export const registrations = new Map<string, { factory: ModFactory; dir: string }>();

/** The name under which the scripts of this folder have registered last. */
export const regNameOfDir = (dir: string): string | undefined =>
  [...registrations].findLast(([, registration]) => registration.dir === dir)?.[0];

/** Finds a plug-in as others name it: by id, by the name that they register, or by folder. */
export function findByKey(key: string): ModEntry | null {
  const inDir = (dir: string | undefined) => [...registry.values()].find(({ manifest }) => manifest.dir === dir);
  return registry.get(key) ?? inDir(registrations.get(key)?.dir) ?? inDir(key) ?? null;
}

/** The name of a plug-in for the user, who knows no ids. If it isn't installed, there is only the key. */
export const nameOfMod = (key: string): string => findByKey(key)?.manifest.name ?? key;

/** How other plug-ins see a plug-in. */
export function describeMod(entry: ModEntry) {
  const { manifest, regName = manifest.id, state } = entry;
  return { id: manifest.id, dir: manifest.dir, regName, state, entry };
}

/** What tells two packages of a plug-in apart. */
export type ModPackage = Pick<ModManifest, 'id' | 'dir' | 'version' | 'installedAt'>;

/** What tells a package from others, without the rest of its manifest. */
export const packageOf = ({ id, dir, version, installedAt }: ModPackage): ModPackage => ({
  id,
  dir,
  version,
  installedAt,
});

export const isSamePackage = (one: ModPackage, other: ModPackage) =>
  one.version === other.version && one.installedAt === other.installedAt && one.dir === other.dir;
