/**
 * Installs the PowerShell in which tests run commands for Windows, unless there is one. Fails if there is none in the end.
 * Runs on the Node of `scripts/node`, which also reads the server's code.
 */
import { spawnSync } from 'node:child_process';
import { findPowerShell } from '../server/agent/commands/powershell/program.ts';

/** Where the network doesn't answer, .NET would go on trying for many minutes. */
const LIMITED = { timeout: 300_000, killSignal: 'SIGKILL', encoding: 'utf8' };

const dotnet = (command, ...options) =>
  spawnSync('dotnet', ['tool', command, '--global', 'PowerShell', ...options], LIMITED);

// .NET would take what is left of a deleted one for a whole one.
if (!findPowerShell() && !dotnet('uninstall').error) {
  console.log('正在安装 PowerShell（测试要用）……');
  // A later version may want a newer .NET.
  const { stderr } = dotnet('install', '--version', '7.6.9');
  const program = findPowerShell();
  if (!program) console.error(stderr);
  // It may not find the .NET that has installed it.
  else if (spawnSync(program, ['-Version'], LIMITED).status !== 0) dotnet('uninstall');
}
process.exit(findPowerShell() ? 0 : 1);
