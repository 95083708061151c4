/** Builds what every command needs. */
import { alone } from './alone.mjs';
import { buildWithVite } from './builder.mjs';
import { isBuilt, remember } from './built.mjs';
import { fail, ROOT } from './project.mjs';

const ADVICE = '没有改过代码的话，多半是文件不全：请重新下载，解压到一个新的文件夹，在那里运行 npm start。';

/** Builds page and server, unless their sources haven't changed. */
export function build() {
  buildPage();
  buildFolder('服务', 'dist-server', ['server', 'common'], ['--ssr']);
}
// Vitest calls this function by the name `setup` before all tests.
export { build as setup };

export function buildPage() {
  buildFolder('页面', 'dist', ['client', 'common', 'store'], []);
}

function buildFolder(what, folder, folders, options) {
  const sources = [...folders, 'vite.config.ts', 'tsconfig.json', 'package.json', 'package-lock.json'];
  if (isBuilt(ROOT, folder, sources)) return;
  alone(() => {
    if (isBuilt(ROOT, folder, sources)) return;
    console.log(`正在构建${what}……`);
    // Vite first empties the folder, so that a killed build is repeated.
    remember(ROOT, folder, sources, () => buildWithVite(options) || fail(`${what}没有构建成功，原因在上面。${ADVICE}`));
  });
}
