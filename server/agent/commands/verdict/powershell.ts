import { parseTree } from '../powershell/tree.ts';
import { type Shell, Unclear } from './call.ts';
import { nameOf, programOf } from './powershell/programs.ts';
import { PowerShellReader } from './powershell/reader.ts';

/** Judges commands of Windows PowerShell by the syntax tree that its own parser makes of them. */
export const POWERSHELL: Shell = {
  read(command, _home, documents, tree = '') {
    const parsed = parseTree(tree);
    if (!parsed) throw new Unclear();
    return new PowerShellReader(command, documents).read(parsed);
  },
  nameOf,
  program: programOf,
};
