/**
 * Finds what a backup brings that would run on this computer, be allowed there or be asked from there, and isn't now.
 * The user decides about it.
 */
import { createHash, hash } from 'node:crypto';
import { createReadStream, mkdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { finished } from 'node:stream/promises';
import { accessIn, stricterAccess } from '../../common/agent-access.ts';
import { parseJson } from '../../common/json.ts';
import { type McpServerConfig, mcpServersOf } from '../../common/mcp.ts';
import type { ModManifest } from '../../common/plugins/manifest.ts';
import {
  areModsEnabled,
  isModEnabledIn,
  MARKET_URL_KEY,
  MOD_ENABLED_KEY_PREFIX,
  MODS_ENABLED_KEY,
} from '../../common/plugins/switches.ts';
import type { BroughtByBackup } from '../../common/protocol/backup.ts';
import { SETTINGS_KEY } from '../../common/protocol/store-keys.ts';
import { renameSync } from '../patience.ts';
import { readInstalled } from '../plugins/installed.ts';
import type { Mods } from '../plugins/mods.ts';
import type { PartRows } from '../store/rows.ts';
import type { Values } from '../store/values.ts';
import { filesIn, severalAtOnce } from './export.ts';
import { type Secrets, startChecksum } from './format.ts';
import { watchServices } from './own-services.ts';

export interface Brought {
  brings: BroughtByBackup;
  /** A digest of all that the user agrees to, to the letter. */
  subject: string;
}

/** The plug-ins of a backup, unpacked in `folder`, beside those that are here. */
export interface PluginsBeside {
  folder: string;
  installed: ModManifest[];
  /** The plug-ins whose code isn't here, with a digest of it. */
  unknown: Map<ModManifest, string>;
}

/** `checksums` has the SHA-256 of the backup's files, by their paths. */
export async function comparePlugins(
  mods: Mods,
  folder: string,
  checksums: ReadonlyMap<string, string>,
): Promise<PluginsBeside> {
  const { plugins: installed } = await mods.list();
  const unknown = new Map<ModManifest, string>();
  const read = (plugin: string) => digestOf(plugin, checksums);
  for (const plugin of await readInstalled(folder)) {
    const digest = await read(join(folder, plugin.dir));
    const known = await mods.folderOf(plugin.dir).then(read, () => null);
    if (digest !== known) unknown.set(plugin, digest);
  }
  return { folder, installed, unknown };
}

async function digestOf(folder: string, known: ReadonlyMap<string, string>): Promise<string> {
  const files: [path: string, sha256: string][] = [];
  await severalAtOnce((await filesIn(folder)).values(), async ([path, file]) => {
    files.push([path, known.get(file) ?? (await checksumOf(file))]);
  });
  return hash('sha256', JSON.stringify(files.toSorted()));
}

async function checksumOf(file: string): Promise<string> {
  const reading = createReadStream(file);
  const sum = startChecksum(reading);
  await finished(reading);
  return sum().sha256;
}

/** Whether a server runs here. One at an address runs elsewhere. */
const runsHere = ({ enabled, url }: McpServerConfig) => enabled && !url;

const programOf = ({ command, args, cwd, env }: McpServerConfig) =>
  JSON.stringify([command, args, cwd, Object.entries(env).toSorted()]);

type Settings = Readonly<Record<string, unknown>>;

/** The settings that let the persona operate something, with what a missing one means. */
const OPERATED = [
  { name: 'browser', setting: 'agentBrowserEnabled', byDefault: false },
  { name: 'phone', setting: 'agentPhoneEnabled', byDefault: true },
] as const;

/** What the persona may operate with the settings `then`, and not with `now`. */
function newlyOperated(now: Settings, then: Settings) {
  const mayUse = (settings: Settings, { setting, byDefault }: (typeof OPERATED)[number]) => {
    const chosen = settings[setting];
    return typeof chosen === 'boolean' ? chosen : byDefault;
  };
  return OPERATED.filter((each) => mayUse(then, each) && !mayUse(now, each));
}

/**
 * Compares the values before and after an import. To be called before those of the backup are taken over, in the same
 * transaction.
 */
export function watchImport(
  values: Values,
  { folder, installed, unknown }: PluginsBeside,
  backup: PartRows,
  fromPhone: Secrets,
) {
  const services = watchServices(values, backup, fromPhone);
  const read = (key: string) => values.part(key);
  const isOn = (plugin: ModManifest) => areModsEnabled(read) && isModEnabledIn(read, plugin);
  function current() {
    const settings = parseJson(values.texts([SETTINGS_KEY])[SETTINGS_KEY] ?? '') ?? {};
    const store = (read(MARKET_URL_KEY) ?? '').trim();
    return { settings, access: accessIn(settings), servers: mcpServersOf(settings.mcpServers), store };
  }

  const before = current();
  const programs = new Set(before.servers.filter(runsHere).map(programOf));
  const isNew = (server: McpServerConfig) => runsHere(server) && !programs.has(programOf(server));
  const incoming = [...unknown.keys()];
  const off = installed.filter((plugin) => !isOn(plugin) && !incoming.some(({ id }) => id === plugin.id));
  const switches = [...incoming, ...off].map(({ id }) => MOD_ENABLED_KEY_PREFIX + id);
  const switched = new Map([MODS_ENABLED_KEY, MARKET_URL_KEY, ...switches].map((key) => [key, read(key)]));

  const newPlugins = () => [...incoming, ...off.filter(isOn)];

  return {
    /**
     * What the backup brings that the user has to decide about; null when there is nothing. To be called once its
     * values have been taken over.
     */
    brought(): Brought | null {
      const { settings, access, servers, store } = current();
      const operates = newlyOperated(before.settings, settings).map(({ name }) => name);
      const [plugins, started] = [newPlugins(), servers.filter(isNew)];
      const isHigher = stricterAccess(access, before.access) !== access;
      const isOtherStore = store !== '' && store !== before.store;
      const asked = services.added();
      const hosts = [...new Set(asked.map(({ url }) => url.host))].toSorted();
      if (plugins.length + started.length + hosts.length + operates.length === 0 && !isHigher && !isOtherStore)
        return null;
      return {
        brings: {
          plugins: plugins.map(({ id, name, version }) => ({ id, name, version })),
          programs: started.map(({ name, command, args, cwd, env }) => {
            return { name, command, args, cwd, variables: Object.keys(env) };
          }),
          ...(isHigher && { access: { now: before.access, then: access } }),
          ...(operates.length > 0 && { operates }),
          ...(isOtherStore && { store }),
          ...(hosts.length > 0 && { services: hosts }),
        },
        subject: createHash('sha256')
          .update(
            JSON.stringify([
              plugins.map((plugin) => [plugin.id, unknown.get(plugin)]),
              started,
              isHigher && access,
              operates,
              isOtherStore && store,
              asked,
            ]),
          )
          .digest('hex'),
      };
    },

    /** Takes back what `brought` has found. Whatever was here before stays. */
    withhold() {
      const { settings, access, servers, store } = current();
      const known = (server: McpServerConfig) => before.servers.find(({ id }) => id === server.id);
      const hasServices = services.added().length > 0;
      if (hasServices) services.putBack();
      const newPrograms = servers.filter((server) => !server.url && !known(server));
      const listed = hasServices ? [...before.servers, ...newPrograms] : servers;
      const kept = {
        // The settings are about models and services, and refer to each other.
        ...(hasServices ? before.settings : settings),
        ...Object.fromEntries(newlyOperated(before.settings, settings).map(({ setting }) => [setting, false])),
        agentAccess: stricterAccess(access, before.access),
        mcpServers: listed.map((server) => (isNew(server) ? (known(server) ?? { ...server, enabled: false }) : server)),
      };
      const keys = newPlugins().map(({ id }) => MOD_ENABLED_KEY_PREFIX + id);
      if (switched.get(MODS_ENABLED_KEY) === '0') keys.push(MODS_ENABLED_KEY);
      if (store) keys.push(MARKET_URL_KEY);
      // Deleting large plug-ins takes many seconds, and nobody gets an answer before the import is over. What a killed server
      // leaves of a folder with such a name, the next start deletes.
      const refused = `${folder}-refused`;
      mkdirSync(refused);
      for (const { dir } of incoming) renameSync(join(folder, dir), join(refused, dir));
      void rm(refused, { recursive: true, force: true }).catch(() => {});
      values.write({
        data: {
          [SETTINGS_KEY]: JSON.stringify(kept),
          ...Object.fromEntries(keys.map((key) => [key, switched.get(key) ?? null])),
        },
      });
    },
  };
}
