/** Builds what every command needs. */
import { alone } from './alone.mjs';
import { buildWithVite } from './builder.mjs';
import { isBuilt, remember } from './built.mjs';
import { fail, ROOT } from './project.mjs';

/** Builds page and server, unless their sources haven't changed. */
export function build() {
  buildPage();
  buildFolder('dist-server', ['server', 'common'], ['--ssr'], '服务没有构建成功，原因见上。');
}
// Vitest calls this function by the name `setup` before all tests.
export { build as setup };

export function buildPage() {
  buildFolder('dist', ['client', 'common', 'store'], [], '页面没有构建成功，原因见上。');
}

function buildFolder(folder, folders, options, failure) {
  const sources = [...folders, 'vite.config.ts', 'tsconfig.json', 'package.json', 'package-lock.json'];
  if (isBuilt(ROOT, folder, sources)) return;
  alone(() => {
    if (isBuilt(ROOT, folder, sources)) return;
    // Vite first empties the folder, so that a killed build is repeated.
    remember(ROOT, folder, sources, () => buildWithVite(options) || fail(failure));
  });
}
