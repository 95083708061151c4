import { dirname, posix, resolve, win32 } from 'node:path';
import { parseJson } from '../../common/json.ts';
import { type McpServerConfig, mcpServersOf, STORED_SERVERS } from '../../common/mcp.ts';
import { withoutEnd } from '../../common/text.ts';
import { searchedFolders } from '../programs/environment.ts';
import { COPIES } from './files/copies.ts';
import { inHome } from './files/paths.ts';
import { soon } from './files/progress.ts';
import { configuredPath, identityOf } from './files/real-paths.ts';
import type { AgentSetting } from './setting.ts';

/** The folders by which it is decided where she may write. Like the path that is judged, they are real ones. */
export interface Folders {
  platform: NodeJS.Platform;
  home: string;
  /** The user's desktop, documents, downloads and pictures. */
  documents: readonly string[];
  workspace: string;
  dataDir: string;
  programDir: string;
  /** The folders that the user runs programs from: those in PATH, where they lead, and those of tool servers. */
  programs: readonly string[];
}

/** The same folders as the system and the settings name them, in plain data that any process can get. */
export interface NamedFolders extends Pick<Folders, 'home' | 'documents' | 'workspace' | 'dataDir' | 'programDir'> {
  toolServers: readonly Pick<McpServerConfig, 'command' | 'args' | 'cwd'>[];
}

export async function namedFolders(setting: AgentSetting): Promise<NamedFolders> {
  const { home, workspace, dataDir, programDir, values, knownFolders } = setting;
  const servers = mcpServersOf(parseJson(values.part(STORED_SERVERS) ?? ''));
  const toolServers = servers.map(({ command, args, cwd }) => ({ command, args, cwd }));
  return { home, workspace, dataDir, programDir, documents: Object.values(await knownFolders()), toolServers };
}

export async function realFolders(named: NamedFolders): Promise<Folders> {
  const [home, workspace, dataDir, programDir] = await Promise.all(
    [named.home, named.workspace, named.dataDir, named.programDir].map(configuredPath),
  );
  // From here on, the workspace's drive is awake, and links that lead there are found.
  const path = searchedFolders(process.env.PATH ?? '');
  const [documents, led] = await Promise.all([
    Promise.all(named.documents.map(promptPath)),
    toolFolders(named).then((tools) => Promise.all([...path, ...tools].map(promptPath))),
  ]);
  return {
    platform: process.platform,
    home: home!,
    documents,
    workspace: workspace!,
    dataDir: dataDir!,
    programDir: programDir!,
    programs: [...path, ...led.filter((folder) => isInside(folder, workspace!, process.platform))],
  };
}

const promptPath = (path: string) => soon(configuredPath(path), path);

const PROGRAM = /\.([cm]?[jt]s|py|rb|php|jar|sh|exe|bat|cmd|ps1)$/i;

/** The folders where the user's tool servers lie or start: they also load what else is there. */
async function toolFolders({ toolServers, workspace, home }: NamedFolders): Promise<string[]> {
  const folders = toolServers.map(async (server) => {
    const [command = '', cwd = '', ...args] = [server.command, server.cwd, ...server.args].map((text) =>
      inHome(text, home),
    );
    // The file may be named in two arguments, as in `--directory …/weather run weather.py`.
    const files = [cwd, ...args]
      .flatMap((folder) => args.map((name) => resolve(workspace, folder, name)))
      .filter((file) => PROGRAM.test(file));
    const found = await Promise.all(files.map((file) => soon(identityOf(file), '')));
    const programs = files.filter((_, at) => found[at] !== null);
    // A command without a folder is found by its name, in PATH.
    if (/[\\/]/.test(command)) programs.push(resolve(workspace, command));
    return [...programs.map(dirname), ...(cwd ? [resolve(cwd)] : [])];
  });
  return (await Promise.all(folders)).flat();
}

/** Whether a path leads into a folder; both are absolute. */
export function isInside(path: string, folder: string, platform: NodeJS.Platform): boolean {
  const { relative, isAbsolute, sep } = platform === 'win32' ? win32 : posix;
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith('..' + sep) && !isAbsolute(way);
}

/**
 * Files that are read as soon as a folder is entered, shown or listed: hidden settings, a git repository (a folder with
 * a HEAD), icons that Windows fetches from elsewhere, programs that a desktop takes note of, and names that `*` would
 * turn into options.
 */
export const LOADED = /^([.-].*|head|desktop\.ini|.*\.(lnk|pif|url|website|scf|app|desktop|[\w-]+-ms))$/i;

/** Files that only the user opens. */
export const DOCUMENT =
  /\.(txt|md|csv|tsv|srt|ics|vcf|html?|pdf|docx|xlsx|pptx|odt|ods|odp|png|jpe?g|gif|webp|bmp|svg|heic|mp3|m4a|wav|mp4)$/i;
/** Exceptions among the documents: texts that tools look for in a folder and all above it. */
export const INSTRUCTIONS =
  /^((cmakelists|conanfile|constraints|requirements\b.*)\.txt|skill\.md|(agents?|claude|codebuddy|crush|gemini|iflow|qwen|warp)\b.*\.md)$/i;

/**
 * Whether a command may write a file or folder without a question at the level "auto". A document of the user's may be
 * new, but not replaced: commands keep no copy of the old one.
 */
export function isFreePlace(path: string, kind: 'new' | 'file' | 'folder', folders: Folders): boolean {
  const place = freePlace(path, kind === 'folder' ? kind : 'file', folders);
  return place === 'workspace' || (place === 'documents' && kind !== 'file');
}

/**
 * Whether a file or folder lies in her workspace or among the user's documents. Null for all other places, and for what
 * programs load by themselves: whoever may write that could get past every other question.
 */
export function freePlace(path: string, kind: 'file' | 'folder', folders: Folders): 'workspace' | 'documents' | null {
  const { home, workspace, dataDir, programDir, platform } = folders;
  const { relative, basename, join } = platform === 'win32' ? win32 : posix;
  const holds = (folder: string, others: readonly string[]) =>
    others.some((other) => isInside(other, folder, platform));
  const isFree = (folder: string) =>
    isInside(path, folder, platform) &&
    !relative(folder, path)
      .split(/[\\/]/)
      .some((name) => LOADED.test(withoutEnd(name, /[. ]/)));

  // Commands could take away what is kept of old texts.
  if (isInside(path, join(workspace, COPIES), platform)) return null;
  // Some users give her a whole folder of theirs, where programs look for settings.
  const isOwn = !holds(workspace, [home, dataDir, programDir, ...folders.documents]);
  if (isOwn && isInside(path, workspace, platform))
    return isFree(workspace) && !folders.programs.some((folder) => holds(folder, [path])) ? 'workspace' : null;
  // Desktops without such a folder name the whole home in its place.
  const documents = folders.documents.filter((folder) => !holds(folder, [home]));
  const name = basename(path);
  const isDocument = kind === 'folder' || (DOCUMENT.test(name) && !INSTRUCTIONS.test(name));
  return isDocument && documents.some(isFree) ? 'documents' : null;
}
