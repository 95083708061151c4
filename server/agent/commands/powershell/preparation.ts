import { delimiter, sep } from 'node:path';
import { FILES } from './files.ts';
import { READ_TREE } from './tree.ts';

/**
 * The first line that PowerShell reads. Until its own modules are loaded, a script in a folder of PATH runs in place of a
 * cmdlet of that name, and modules in the user's folder come before the system's.
 */
export const LOAD_MODULES =
  `$env:PSModulePath = "$PSHOME${sep}Modules${delimiter}$env:PSModulePath"; ` +
  'Import-Module Microsoft.PowerShell.Management, Microsoft.PowerShell.Utility';

/** Our own functions, and how PowerShell behaves for every command. */
export const PREPARATION = `
$ProgressPreference = 'SilentlyContinue'
$OutputEncoding = New-Object Text.UTF8Encoding $false
function Start-Text($mark, $folder, $text) {
  Set-Location -LiteralPath $folder
  Start-Files $text
  $mark
  . ([scriptblock]::Create($text))
  Close-BrokenWrites
  if ($LASTEXITCODE) { exit $LASTEXITCODE }
  exit 0
}
${FILES}
${READ_TREE}`;
