/**
 * Has Vite build with WebAssembly in place of native modules. Preloaded into its process, and so into the threads that it
 * starts.
 */
import { createRequire, registerHooks } from 'node:module';
import { pathToFileURL } from 'node:url';

const require = createRequire(import.meta.url);
const addresses = new Map(
  ['@rolldown/binding-wasm32-wasi', 'lightningcss'].map((name) => [name, pathToFileURL(require.resolve(name)).href]),
);
registerHooks({
  resolve(specifier, context, next) {
    const url = addresses.get(specifier);
    return url ? { url, shortCircuit: true } : next(specifier, context);
  },
});
// Rolldown's and Tailwind's loaders go by this.
process.env.NAPI_RS_FORCE_WASI = 'error';
if (process.platform === 'win32') await import('./windows.mjs');
