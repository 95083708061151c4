/**
 * Stands in for browser and server in tests of the plug-in host: happy-dom runs no scripts. Installed packages are
 * listed, and their scripts run when the host adds them to the page.
 */
import { vi } from 'vitest';
import type { HostApi } from '../client/plugins/host/api/index.ts';
import { OstrelMods } from '../client/plugins/host/index.ts';
import { manifestOf, type ModManifest } from '../common/plugins/manifest.ts';
import { ROUTES } from '../common/protocol/routes.ts';

type Files = Record<string, string>;

interface Package {
  manifest: ModManifest;
  files: Files;
}

/** The installed packages by folder. */
const packages = new Map<string, Package>();
let installations = 0;

/** Installs a package as an upload does, in place of what is in the folder. */
export function install(manifest: object, files: Files, dir = (manifest as ModManifest).id): ModManifest {
  const installed = { ...manifestOf(manifest, dir), installedAt: (installations += 1) };
  packages.set(dir, { manifest: installed, files });
  return installed;
}

/** A plug-in of one script, which registers this factory. */
export function installFactory(
  manifest: Partial<ModManifest> & { id: string },
  factory: (host: HostApi) => unknown,
  dir?: string,
) {
  const name = `factory${installations}`;
  vi.stubGlobal(name, factory);
  return install(manifest, { 'index.js': `OstrelMods.register('${manifest.id}', ${name})` }, dir);
}

export const isInstalled = (dir: string) => packages.has(dir);
export const uninstall = (dir: string) => void packages.delete(dir);

/** Deletes all plug-ins, as the user does. */
export function uninstallAll() {
  packages.clear();
  for (const { id } of OstrelMods.list()) OstrelMods.forget(id);
}

const sampleFiles = import.meta.glob<string>('./plugins/*/*', { query: '?raw', import: 'default', eager: true });

/** One of the plug-ins in `test/plugins/`. */
export function installSample(name: string): ModManifest {
  const prefix = `./plugins/${name}/`;
  const own = Object.entries(sampleFiles).filter(([path]) => path.startsWith(prefix));
  const files = Object.fromEntries(own.map(([path, text]) => [path.slice(prefix.length), text]));
  return install(JSON.parse(files['manifest.json']!), files, name);
}

export const network = {
  /** The time in ms before the answer for this address. */
  delay: (_address: string) => 0,
  /** Answers for a script in place of the installed file: "lost" breaks the connection, "silent" never ends. */
  failure: (_address: string): 'lost' | 'silent' | undefined => undefined,
  /** Reads a script's file. Tests of the phone app read it from the phone. */
  readScript: (dir: string, file: string) => packages.get(dir)?.files[file],
};

const answer = (address: string) => new Promise((resolve) => setTimeout(resolve, network.delay(address)));

let currentScript: Element | null = null;

async function run(script: HTMLScriptElement) {
  const address = script.getAttribute('src')!;
  await answer(address);
  const failure = network.failure(address);
  if (failure === 'silent') return;
  const [, dir, file] = /\/mods\/([^/]+)\/([^?]+)/.exec(address) ?? [];
  const code = network.readScript(decodeURIComponent(dir!), file!);
  if (failure || code === undefined) return void script.dispatchEvent(new Event('error'));
  currentScript = script;
  try {
    // oxlint-disable-next-line typescript/no-implied-eval -- as a browser does
    new Function(`${code}\n//# sourceURL=${new URL(address, location.href).href}`)();
  } catch (error) {
    dispatchEvent(new ErrorEvent('error', { error: error as Error }));
  }
  currentScript = null;
  script.dispatchEvent(new Event('load'));
}

/** Puts the stand-ins in place. To be called once in a test file, before the host starts. */
export function standInForBrowser() {
  vi.stubGlobal('OstrelMods', OstrelMods);
  Object.defineProperty(document, 'currentScript', { get: () => currentScript });
  const append = document.head.append.bind(document.head);
  document.head.append = (...nodes) => {
    const [node] = nodes;
    if (node instanceof HTMLScriptElement) void run(node);
    else append(...nodes);
  };
  vi.stubGlobal('fetch', async (address: string) => {
    if (address !== `${ROUTES.pluginFiles}index.json`) throw new Error(`nobody answers at ${address}`);
    const list = [...packages.values()].map(({ manifest }) => ({ ...manifest }));
    await answer(address);
    return Response.json({ plugins: list });
  });
}
