import { closeSync, existsSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs';
import { join } from 'node:path';

export interface LogFile {
  write(text: string): void;
  close(): void;
}

/**
 * `server.log` in the directory; a full one moves on to `server.1.log` and so forth, `kept` of them.
 *
 * Writes at once, since the lines before a crash are the ones that matter. A failing disk
 * costs lines, never the caller: the next line tries anew.
 */
export function openLogFile(directory: string, maxBytes = 5 * 1024 * 1024, kept = 3): LogFile {
  const current = join(directory, 'server.log');
  const older = (age: number) => join(directory, `server.${age}.log`);
  let file: number | undefined;
  let bytes = 0;

  function open() {
    mkdirSync(directory, { recursive: true });
    file = openSync(current, 'a', 0o600);
    bytes = fstatSync(file).size;
    return file;
  }

  function close() {
    try {
      if (file !== undefined) closeSync(file);
    } catch {
      // Closed or not, it won't be written to again.
    }
    file = undefined;
  }

  function startAfresh() {
    close();
    try {
      // The current file first: when another program holds it, the older ones stay where they are.
      renameSync(current, older(0));
      for (let age = kept; age > 0; age--) {
        if (existsSync(older(age - 1))) renameSync(older(age - 1), older(age));
      }
    } catch {
      // Then the current file grows until it can be moved.
    }
    return open();
  }

  return {
    write(text) {
      try {
        let opened = file ?? open();
        if (bytes >= maxBytes) opened = startAfresh();
        bytes += writeSync(opened, text);
      } catch {
        close();
      }
    },
    close,
  };
}
