import { existsSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

const MODULES = join(import.meta.dirname, '../node_modules');
const { version } = JSON.parse(readFileSync(join(MODULES, 'happy-dom/package.json'), 'utf8'));

/**
 * The file with all of happy-dom. Each test file loads it anew, and as 600 modules it takes more than twice as long.
 */
export const DOM_BUNDLE = join(MODULES, `.cache/happy-dom-${version}.mjs`);

/** Bundles happy-dom. Vitest calls this once, before all tests. */
export async function setup() {
  if (existsSync(DOM_BUNDLE)) return;
  const { build } = await import('vite');
  await build({
    configFile: false,
    logLevel: 'warn',
    ssr: { noExternal: true },
    build: {
      ssr: join(MODULES, 'happy-dom/lib/index.js'),
      outDir: dirname(DOM_BUNDLE),
      emptyOutDir: false,
      rolldownOptions: { output: { entryFileNames: basename(DOM_BUNDLE), codeSplitting: false } },
    },
  });
}
