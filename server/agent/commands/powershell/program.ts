import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { findProgram } from '../../../programs/environment.ts';
import { inSystem32 } from '../../../programs/system.ts';

/**
 * The PowerShell of this computer. Windows has one of its own, version 5.1; elsewhere the user may have installed one, also
 * as a tool of .NET, which lies outside PATH.
 */
export function findPowerShell(): string | undefined {
  if (process.platform === 'win32') return inSystem32('WindowsPowerShell/v1.0/powershell.exe');
  return findProgram(['pwsh'], [process.env.PATH, join(homedir(), '.dotnet/tools')].join(delimiter));
}
