import { posix, win32 } from 'node:path';

interface System {
  platform: NodeJS.Platform;
  /** The folders that programs are found in, as the variable PATH has them. */
  path: string;
}

/** Whether a path leads into a folder; both are absolute. */
export function isInside(path: string, folder: string, platform: NodeJS.Platform): boolean {
  const { relative, isAbsolute, sep } = platform === 'win32' ? win32 : posix;
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith('..' + sep) && !isAbsolute(way);
}

/** Where programs are found, or start by themselves. */
export function isProgramPlace(path: string, { platform, path: folders }: System): boolean {
  const { delimiter } = platform === 'win32' ? win32 : posix;
  return (
    /[\\/](Library|AppData|(Windows)?PowerShell|Start Menu)([\\/]|$)/i.test(path) ||
    folders.split(delimiter).some((folder) => folder && isInside(path, folder, platform))
  );
}

/**
 * Whether a file there may run by itself later, or say what others run: like `~/.bashrc`, or the hooks of git. Who may
 * write there without a question could get past every other one.
 */
export function mayRunLater(path: string, home: string, system: System): boolean {
  const { relative, sep } = system.platform === 'win32' ? win32 : posix;
  const isSetting = isInside(path, home, system.platform) && relative(home, path).startsWith('.');
  return isSetting || path.split(sep).includes('.git') || isProgramPlace(path, system);
}
