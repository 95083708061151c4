import { waitingPowerShell } from '../powershell/shell.ts';
import { readTree } from '../powershell/tree.ts';
import { type Shell, Unclear } from './call.ts';
import { nameOf, programOf } from './powershell/programs.ts';
import { PowerShellReader } from './powershell/reader.ts';

/** Judges commands of Windows PowerShell by the syntax tree that its own parser makes of them. */
export const POWERSHELL: Shell = {
  async read(command, _home, documents) {
    const tree = await readTree(command, waitingPowerShell());
    if (!tree) throw new Unclear();
    return new PowerShellReader(command, documents).read(tree);
  },
  nameOf,
  program: programOf,
};
