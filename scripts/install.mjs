/** Installs what every command needs. */
import { release } from 'node:os';
import { canBuild } from './builder.mjs';
import { findNode, isSafe, NODE_FOLDER, unsafeVersion } from './find-node.mjs';
import { packagesIn } from './lock-file.mjs';
import { installFolder } from './npm.mjs';
import { fail, GET_NODE, ROOT } from './project.mjs';

const OWN_VERSION = process.versions.node;

/** Installs Node and the dependencies, unless that was done before. */
export function installDependencies() {
  installNode();
  // npm leaves out packages that don't run on the Node that it runs on itself.
  if (!installFolder('其余的文件', ROOT, findNode(), canBuild)) {
    fail(
      `需要的文件下载好了，却用不了：多半是杀毒软件拦住了它们，也可能是磁盘满了。请让杀毒软件放行这个文件夹，再运行一次 npm start：\n${ROOT}`,
    );
  }
  const unsafe = unsafeVersion();
  if (unsafe) console.log(`提醒：Node.js ${unsafe} 有已知的安全漏洞，恶意的服务器可能利用它。${GET_NODE}。`);
}

function installNode() {
  const [packaged] = packagesIn(NODE_FOLDER);
  if (!packaged) {
    if (!findNode()) fail(`这台电脑上的 Node.js 太旧了（${OWN_VERSION}）。${GET_NODE}。`);
    return;
  }
  if (isSafe(OWN_VERSION) && !isSafe(packaged.version)) return;
  if (installFolder('运行环境', NODE_FOLDER, process.execPath, () => Boolean(findNode(true)))) return;
  fail(
    isOldMac()
      ? '这台 Mac 的系统太旧，运行不了这个程序：它要 macOS 13.5 或更新的版本。\n请点屏幕左上角的苹果图标 →「关于本机」→「软件更新」，看看能不能升级。'
      : `Node.js 下载好了，却运行不了：可能是杀毒软件拦住了它，也可能是这台电脑的系统不支持。${GET_NODE}。`,
  );
}

/** Darwin 22.6 is macOS 13.5, the oldest one on which Node 24 runs. */
const isOldMac = () => process.platform === 'darwin' && release().localeCompare('22.6', 'en', { numeric: true }) < 0;
