import { posix, win32 } from 'node:path';

interface System {
  platform: NodeJS.Platform;
  /** The folders that programs are found in, as the variable PATH has them. */
  path: string;
}

/** Real paths, as the one that is judged. */
interface Folders {
  home: string;
  workspace: string;
}

/** Whether a path leads into a folder; both are absolute. */
export function isInside(path: string, folder: string, platform: NodeJS.Platform): boolean {
  const { relative, isAbsolute, sep } = platform === 'win32' ? win32 : posix;
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith('..' + sep) && !isAbsolute(way);
}

/** Where a system keeps its programs and their settings. On macOS, clouds keep the user's documents among them. */
const SYSTEM_PLACE =
  /^\/(private\/)?(etc|lib\w*|usr|var\/spool)\/|[\\/](Library(?![\\/](CloudStorage|Mobile Documents)[\\/])|AppData|(Windows)?PowerShell|Start Menu)([\\/]|$)/i;

/** Where programs are found, or start by themselves. */
export function isProgramPlace(path: string, { platform, path: folders }: System): boolean {
  const { delimiter } = platform === 'win32' ? win32 : posix;
  return (
    SYSTEM_PLACE.test(path) || folders.split(delimiter).some((folder) => folder && isInside(path, folder, platform))
  );
}

/**
 * Whether a file there may run by itself later, or say what others run: like `~/.bashrc`, or the hooks of git. Who may
 * write there without a question could get past every other one.
 */
export function mayRunLater(path: string, { home, workspace }: Folders, system: System): boolean {
  const { relative } = system.platform === 'win32' ? win32 : posix;
  if (/[\\/]\.git([\\/]|$)/i.test(path)) return true;
  const isIn = (folder: string) => isInside(path, folder, system.platform);
  // Her own folder may lie in a hidden one. But some give her their whole home.
  if (isIn(workspace) && !isInside(home, workspace, system.platform)) return false;
  return (isIn(home) && relative(home, path).startsWith('.')) || isProgramPlace(path, system);
}
