import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isAbsolute, join, parse, resolve } from 'node:path';
import type { McpServerConfig } from '../../common/mcp.ts';
import { makeFolder } from '../agent/files/make-folder.ts';
import { inHome } from '../agent/files/paths.ts';
import { findProgram } from '../programs/environment.ts';

/**
 * The folder in which programs start that name none. Runners such as `npx` follow settings and programs that lie where
 * they start, or in any folder above it. The persona writes in her workspace, and had more places once; here only an
 * administrator does.
 */
const START = parse(homedir()).root;
const ENDINGS = ['', '.exe', '.cmd', '.bat', '.com'];

/**
 * Says in full how a program is to be started. This goes to all places where the system will look for it: the server
 * stands still while a program starts, and so mustn't be the first to learn that a drive doesn't answer.
 */
export async function prepareProgram(config: McpServerConfig, workspace: string): Promise<McpServerConfig> {
  // The configuration may lead to the workspace, which is only created once she works there.
  await makeFolder(workspace);
  const prepared = withWholePaths(mapTexts(config, inOwnFolder), workspace);
  const { command, cwd, env } = prepared;
  if (!existsSync(cwd)) throw new Error(`没有文件夹 ${cwd}，请先建好它，或改掉配置里的 cwd`);
  const names = ENDINGS.map((ending) => command + ending);
  findProgram(names, env.PATH);
  return prepared;
}

const inOwnFolder = (text: string) =>
  text.replace(/^(--?[\w-]+=)?(.+)$/s, (_, option = '', path) => option + inHome(path, homedir()));

/** Changes all that names files in a configuration. */
function mapTexts(config: McpServerConfig, change: (text: string) => string): McpServerConfig {
  const { command, args, env, cwd } = config;
  const variables = Object.entries(env).map(([name, value]) => [name, change(value)]);
  return {
    ...config,
    command: change(command),
    args: args.map(change),
    env: Object.fromEntries(variables),
    cwd: cwd && change(cwd),
  };
}

/**
 * Replaces paths that begin with a dot by those in the workspace, where programs once started. Other names could be
 * those of packages: if the workspace has such a file too, the user has to say what is meant.
 */
function withWholePaths(config: McpServerConfig, workspace: string): McpServerConfig {
  if (config.cwd) return config;
  const find = (text: string) =>
    text.replace(/^(--?[\w-]+=)?(\.{1,2}(?:[\\/].*)?)$/s, (_, option = '', path) => option + resolve(workspace, path));
  const found = mapTexts(config, find);
  for (const arg of found.args) {
    const name = arg.replace(/^--?[\w-]+=/, '');
    const path = resolve(workspace, name);
    if (/\.[a-z]\w*$/i.test(name) && !isAbsolute(name) && existsSync(path))
      throw new Error(`args 里的 ${name} 在 AI 的工作区里，但 MCP 程序不从那里启动。请写出完整路径：${path}`);
  }
  return { ...found, cwd: START };
}

/**
 * Removes a program's package from npm's cache, if npx has put it there: when npx is killed while it installs a package,
 * it takes the half for the whole ever since. Tells whether the next start will install the package anew.
 */
export async function removePackage(cache: string, args: readonly string[]): Promise<boolean> {
  // This is how npx names the folder of a package.
  const nameOf = (wanted: string) => createHash('sha512').update(wanted).digest('hex').slice(0, 16);
  const folder = args.map((arg) => join(cache, '_npx', nameOf(arg))).find((each) => existsSync(each));
  if (folder) await rm(folder, { recursive: true });
  return folder !== undefined;
}
