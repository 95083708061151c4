import { closeSync, existsSync, fstatSync, mkdirSync, openSync, readFileSync, renameSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import { quoteTalk } from '../../common/log-quotations.ts';
import { overwriteSync } from '../disks.ts';

const MAX_BYTES = 5 * 1024 * 1024;
const OLD_FILES = 3;

/**
 * Appends to `server.log` in the directory. A full file is rotated to `server.1.log`, that one to
 * `server.2.log` and so on.
 *
 * Writes are synchronous, since the lines just before a crash matter most. When the disk fails,
 * lines are lost but the caller sees no error, and the next write opens the file again.
 */
export function openLogFile(directory: string) {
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
      // The old file won't be written to again, even if closing it fails.
    }
    file = undefined;
  }

  function rotate() {
    close();
    try {
      // The current file is renamed first: if another program locks it, the older ones must not move either.
      renameSync(current, older(0));
      for (let age = OLD_FILES; age > 0; age--) {
        if (existsSync(older(age - 1))) renameSync(older(age - 1), older(age));
      }
    } catch {
      // The current file grows until it can be renamed.
    }
    return open();
  }

  return {
    write(text: string) {
      try {
        let opened = file ?? open();
        if (bytes >= MAX_BYTES) opened = rotate();
        bytes += writeSync(opened, text);
      } catch {
        close();
      }
    },
    /** Leaves out these texts where lines quote them. */
    forget(texts: ReadonlySet<string>) {
      close();
      // Earlier versions wrote them between other marks.
      const quotations = new Set([...texts].flatMap((text) => [quoteTalk(text), `「${text}」`]));
      for (const path of [current, ...Array.from({ length: OLD_FILES + 1 }, (_, age) => older(age))]) {
        try {
          const text = readFileSync(path, 'utf8');
          const left = text.replace(/『[^』]*』|「[^「」]*」/g, (quote) => (quotations.has(quote) ? '「…」' : quote));
          if (left !== text) overwriteSync(path, left);
        } catch {
          // There are fewer files at first.
        }
      }
    },
    close,
  };
}
