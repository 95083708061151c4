import { calledWith, NONE, type Program } from './program.ts';

/** A call with nothing but the argument that its name in a list holds. */
export const VERSION: Program = { first: 'texts', operands: NONE };

/**
 * Calls that only print a program's version, on all systems, whatever lies in the current folder. Launchers such as `py`
 * aren't here: they start another program for that.
 */
export const VERSIONS: Record<string, Program> = {
  ...calledWith(
    'git gcc g++ clang cmake make docker ffmpeg python python3 node ruby perl sqlite3 jq java',
    '--version',
    VERSION,
  ),
  ...calledWith('java ffmpeg', '-version', VERSION),
  ...calledWith('node', '-v', VERSION),
  ...calledWith('python python3', '-V', VERSION),
};
