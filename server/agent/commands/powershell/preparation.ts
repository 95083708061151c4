import { delimiter, sep } from 'node:path';
import { FILES } from './files.ts';
import { OUTPUT } from './output.ts';
import { READ_TREE } from './tree.ts';

/** Where a module of PowerShell's own lies. By its name alone, it would first be searched for, which takes longer. */
const fileOf = (module: string) => `"${['$PSHOME', 'Modules', module, `${module}.psd1`].join(sep)}"`;

/**
 * The first line that PowerShell reads. Until its own modules are loaded, a script in a folder of PATH runs in place of a
 * cmdlet of that name, and modules in the user's folder come before the system's.
 */
export const LOAD_MODULES =
  `$env:PSModulePath = "$PSHOME${sep}Modules${delimiter}$env:PSModulePath"; ` +
  `Import-Module ${['Microsoft.PowerShell.Management', 'Microsoft.PowerShell.Utility'].map(fileOf).join(', ')}`;

/**
 * Runs the command that `Set-Command` has read, whose variables are global then. A stray `break` ends only the command.
 * Errors reach `Out-Default` by themselves. With `2>&1`, version 5.1 could make errors of all that programs write to stderr.
 */
export const RUN = `Clear-History; do { . Ostrel-Command 3>&1 | Out-Default } while ($false); Close-BrokenWrites; exit (Get-OstrelExitCode)`;

/** Our own functions, and how PowerShell behaves for every command. */
export const PREPARATION = `
# Only used if PowerShell refuses the module that comes next.
function Reset-OstrelOutcome { }
function Get-OstrelExitCode { [int]$LASTEXITCODE }
${OUTPUT}
$ProgressPreference = 'SilentlyContinue'
$FormatEnumerationLimit = 100
# Where a company has restricted the language, only its simplest commands work.
if ($ExecutionContext.SessionState.LanguageMode -eq 'FullLanguage') {
  $OutputEncoding = [Text.UTF8Encoding]::new($false)
}

# Makes a function of the command: PowerShell reads its text alone, and tells of its lines by their own numbers.
function Set-Command($folder, $text) {
  Set-Location -LiteralPath $folder
  if ($ExecutionContext.SessionState.LanguageMode -eq 'FullLanguage') { [Environment]::CurrentDirectory = $folder }
  try { Set-Item Function:Global:Ostrel-Command $text }
  catch {
    $Global:SyntaxError = $_.Exception.Message
    Set-Item Function:Global:Ostrel-Command { Write-Output $SyntaxError; exit 1 }
  }
  # Without these functions, the cmdlets still work.
  try { Add-FileProxies $text } catch { }
  # cmd reads batch files in the console's code page. They are written in the system's, as when the user opens them.
  if ($env:SystemRoot -and $text -match '\\.(bat|cmd)\\b') {
    $null = & "$env:SystemRoot\\System32\\chcp.com" (Get-CodePage OEMCP)
  }
  Reset-OstrelOutcome $text
  'ready'
}
${FILES}
${READ_TREE}`;
