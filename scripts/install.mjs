/** Installs what every command needs. */
import { canBuild } from './builder.mjs';
import { findNode, NODE_FOLDER, NODE_VERSION } from './find-node.mjs';
import { installFolder, npm } from './npm.mjs';
import { fail, ROOT } from './project.mjs';

/** Installs Node and the dependencies, unless the lock files haven't changed since the last time. */
export function installDependencies() {
  const hasEnded = installFolder(' Node.js', NODE_FOLDER, process.execPath, () => true);
  if (!hasEnded || !findNode()) {
    // npm doesn't say why a package is missing that is there for some machines only. Here it does.
    if (hasEnded) npm(process.execPath, NODE_FOLDER, ['cache', 'add', `node@${NODE_VERSION}`]);
    const own = `这台电脑上的是 ${process.versions.node}`;
    fail(
      `没能装好 Node.js。请检查网络后再试一次，或者到 https://nodejs.org 安装 ${NODE_VERSION} 以上的版本（${own}）。`,
    );
  }
  // npm leaves out packages that don't run on the Node that it runs on itself.
  if (!installFolder('依赖', ROOT, findNode(), canBuild)) fail('依赖没有装好。请再试一次；还是不行，就检查一下网络。');
}
