/** Installs packages with the npm that has started this command. */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, unlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { proxyAddress, proxyInScript, systemProxy } from '../server/egress/system-proxy.mjs';
import { alone } from './alone.mjs';
import { findNode } from './find-node.mjs';
import { MACHINE, missingIn, packagesIn } from './lock-file.mjs';
import { explain } from './npm-failures.mjs';
import { fail, GET_NODE, ROOT, WINDOWS } from './project.mjs';

/** The exit status of commands that the user has stopped. */
const INTERRUPTED = 130;

/** A disk with less free space than this counts as full. */
const SPARE_BYTES = 2 ** 24;

/** The lock file decides. What the user has set for projects of their own would leave out packages here, or refuse them. */
const SETTINGS = [
  ...['dev', 'optional', 'peer'].map((kind) => `--include=${kind}`),
  '--install-strategy=hoisted',
  ...['legacy-peer-deps', 'strict-peer-deps', 'engine-strict', 'force', 'global'].map((name) => `--${name}=false`),
  ...['before', 'os', 'cpu', 'libc'].map((name) => `--${name}=null`),
  '--location=user',
  // By default, npm takes many minutes to report a network that is missing or doesn't answer.
  '--fetch-retry-mintimeout=1000',
  '--fetch-timeout=30000',
  ...['audit', 'fund', 'update-notifier', 'json'].map((name) => `--${name}=false`),
  // It names each download, and is read by its words.
  ...['--loglevel=http', '--heading=npm', '--color=false'],
];

/**
 * Has npm, running on the Node `runner`, install what a folder's lock file names, unless that was done for this kind of machine.
 * The user reads that `what` is being installed. Returns whether all is there, which `isWhole` decides in the end. If npm
 * fails, the command ends with the reason. `options` are further ones for `npm ci`.
 */
export function installFolder(what, folder, runner, isWhole, ...options) {
  const stamp = stampOf(folder);
  const content = createHash('sha256')
    .update(readFileSync(join(folder, 'package-lock.json')))
    .update(JSON.stringify(MACHINE))
    .digest('hex');
  const isInstalled = () => existsSync(stamp) && readFileSync(stamp, 'utf8').startsWith(content) && Boolean(findNode());
  const install = () => {
    console.log(`正在下载${what}（只有第一次和更新之后需要，网慢时要几分钟）……`);
    const isThere = installAll(folder, runner, isWhole, options);
    try {
      // Where the machine's own Node does, there may be no package.
      mkdirSync(dirname(stamp), { recursive: true });
      // On a full disk, npm leaves out packages without a word. What is written here shows it.
      writeFileSync(stamp, Buffer.alloc(SPARE_BYTES));
      if (isThere) writeFileSync(stamp, `${content} ${countFiles(dirname(stamp))}`);
      else unlinkSync(stamp);
    } catch (error) {
      fail(explain(error.code, error.message));
    }
    return isThere;
  };
  return isInstalled() || alone(() => isInstalled() || install());
}

/**
 * Installs a folder anew if it has lost files since, to a virus scanner for example. Returns whether it had, and all is there
 * again. Looking takes too long for every start, so this is for those who miss something.
 */
export function repairFolder(what, folder, runner, isWhole) {
  const stamp = stampOf(folder);
  const [, count] = existsSync(stamp) ? readFileSync(stamp, 'utf8').split(' ') : [];
  if (!(countFiles(dirname(stamp)) < Number(count))) return false;
  unlinkSync(stamp);
  return installFolder(what, folder, runner, isWhole);
}

const stampOf = (folder) => join(folder, 'node_modules/.installed');

/** Without hidden ones, which Vite keeps beside the packages. */
function countFiles(folder) {
  return readdirSync(folder, { withFileTypes: true })
    .filter(({ name }) => !name.startsWith('.'))
    .reduce((sum, entry) => sum + (entry.isDirectory() ? countFiles(join(folder, entry.name)) : 1), 0);
}

function installAll(folder, runner, isWhole, options) {
  // `npm install` would rewrite the lock file, each version of npm in its own way.
  const install = (...more) =>
    npm(runner, folder, ['ci', ...(holdsLinks(folder) ? [] : ['--bin-links=false']), ...options, ...more]);
  // Without a word, npm leaves out a package that isn't meant for all machines if its download fails. Asked for it alone, it
  // says why. Some registries would then have it download the package again.
  const installAlone = (packages) => {
    packages.forEach(({ name, version }) => npm(runner, folder, ['cache', 'add', `${name}@${version}`]));
    install('--prefer-offline');
  };
  const packages = packagesIn(folder);
  if (packages.length === 1 && !isWhole()) installAlone(packages);
  else install();
  if (isWhole()) return true;
  const missing = missingIn(folder);
  if (missing.length === 0) return false;
  installAlone(missing);
  return isWhole();
}

/** USB sticks and some network drives can't hold them. */
function holdsLinks(folder) {
  const link = join(folder, '.link');
  try {
    symlinkSync('.', link);
    unlinkSync(link);
  } catch {
    // On Windows, npm doesn't need them.
    return WINDOWS;
  }
  return true;
}

/**
 * The user's proxy in variables that npm understands: it knows nothing of ALL_PROXY and the system's settings. What they have
 * set for npm counts first.
 */
function proxyVariables() {
  const named = (name) => process.env[name] || process.env[name.toUpperCase()] || '';
  const [http, https, all] = ['http_proxy', 'https_proxy', 'all_proxy'].map((name) => proxyAddress(named(name)));
  if (http || https || all) return { HTTP_PROXY: http || all, HTTPS_PROXY: https || all };

  const { command, read } = systemProxy(process.platform);
  const { stdout } = spawnSync(command[0], command.slice(1), { encoding: 'utf8', timeout: 5000, windowsHide: true });
  const { http_proxy, https_proxy, no_proxy, script } = read(stdout || '');
  const scripted = http_proxy || https_proxy || !script ? '' : proxyInScript(textAt(script) || '');
  if (!http_proxy && !https_proxy && !scripted) return {};
  // A registry without a name on the web is in the user's own network.
  const [, registry] = /^https?:\/\/([\d.]+|[^./:]+)(?:[:/]|$)/.exec(process.env.npm_config_registry) || [];
  // npm understands ".example.com", but no "*.example.com".
  const exceptions = [registry, named('no_proxy'), no_proxy.replace(/\*\./g, '.')];
  return { HTTP_PROXY: http_proxy || scripted, HTTPS_PROXY: https_proxy || scripted, NO_PROXY: exceptions.join(',') };
}

/** What is at an address; empty if that can't be had. */
function textAt(url) {
  const print = "require(process.argv[1].split(':')[0]).get(process.argv[1], (reply) => reply.pipe(process.stdout))";
  return spawnSync(process.execPath, ['-e', print, url], { encoding: 'utf8', timeout: 5000, windowsHide: true }).stdout;
}

/** Runs npm. If it fails, the command ends with the reason. */
function npm(runner, folder, command) {
  const program = process.env.npm_execpath;
  if (!/npm-cli\.js$/.test(program)) fail('没有启动。请输入 npm start，按回车。');
  // They can't read the lock files.
  if (/^npm\/[1-6]\./.test(process.env.npm_config_user_agent)) {
    fail(`这台电脑上的 Node.js 太旧了（${process.versions.node}）。${GET_NODE}。`);
  }
  // After Ctrl+C, this waits for npm, too.
  const stay = () => {};
  process.on('SIGINT', stay);
  const args = ['--no-deprecation', join(ROOT, 'scripts/watch-npm.mjs'), program, ...SETTINGS, ...command];
  const { status, stdout, error } = spawnSync(runner, args, {
    cwd: folder,
    // Companies and virus scanners that read along have their certificates there.
    env: { ...process.env, ...proxyVariables(), NODE_USE_SYSTEM_CA: '1' },
    stdio: ['inherit', 'pipe', 'inherit'],
    encoding: 'utf8',
    maxBuffer: Infinity,
  });
  process.off('SIGINT', stay);
  if (error) fail(explain(error.code, error.message));
  if (status === INTERRUPTED) process.exit(status);
  const [, code = ''] = stdout.match(/^npm (?:ERR!|error) code (\S+)/m) || [];
  if (status !== 0) fail(explain(code, stdout));
}
