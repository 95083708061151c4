/**
 * What PowerShell prints goes through this `Out-Default` in place of its own, which keeps tables back, loses them at `exit`,
 * cuts them at 80 columns, and prints what follows in the columns of the first. Here, everything is printed at once and
 * whole. Programs print by themselves: PowerShell leaves them alone in front of whatever has this name.
 */
export const OUTPUT = String.raw`
# What has been printed last, and how the command does. All variables are the command's, too, so there is only this one.
$OutputState = @{ Tables = @{}; Formatted = @{} }

function Out-Default {
  begin { Set-StrictMode -Off }
  process {
    if ($null -eq $_) { return }
    if ($_ -is [Management.Automation.ErrorRecord]) { return Write-Problem $_ }
    $OutputState.HasFound = $true
    if ($_ -is [string]) { Write-Text $_ }
    elseif ($_ -is [Management.Automation.WarningRecord]) { Write-Text "WARNING: $_" }
    else { Write-Object $_ }
  }
  # $? still tells of the command's last statement. It is false after an error that was silenced on purpose, too.
  end { if (-not $? -and $LASTEXITCODE) { $OutputState.ExitCode = $LASTEXITCODE } }
}

function Write-Text($text) {
  Close-Table
  Write-Host $text
}

# Leaves a line blank behind a table or a list.
function Close-Table {
  if ($OutputState.Header) { Write-Host '' }
  $OutputState.Header = $null
}

# An error whose only news is "no" or "already done" is an answer, and so is a list that lacks a closed folder.
function Write-Problem($problem) {
  # Windows PowerShell makes errors of what a program writes to stderr, if that is redirected.
  if ($problem.FullyQualifiedErrorId -like 'NativeCommandError*') { return Write-Text "$problem" }
  Write-Text ($problem | Out-String -Width 4096).Trim()
  switch -Regex ($problem.FullyQualifiedErrorId) {
    '^(NoProcessFoundForGiven|NoServiceFoundForGiven|DirectoryExist)' { return }
    '^DirUnauthorizedAccessError' { $OutputState.HasClosedFolder = $true; return }
    default { $OutputState.HasFailed = $true }
  }
}

function Get-ExitCode {
  if ($OutputState.ExitCode) { return $OutputState.ExitCode }
  [int]($OutputState.HasFailed -or ($OutputState.HasClosedFolder -and -not $OutputState.HasFound))
}

function Write-Object($object) {
  if ($object.PSTypeNames[0] -like 'Microsoft.PowerShell.Commands.Internal.Format.*') {
    return Write-Record $object $OutputState.Formatted
  }
  $table = Find-Table $object
  if ($table.Pipeline) { $records = $table.Pipeline.Process($object) }
  elseif ($table) { $records = $object | Format-Table }
  else { return Write-List ($object | Out-String -Width 4096) }
  foreach ($record in $records) { Write-Record $record $table }
}

# The table for objects of this kind. There is none if PowerShell shows them in another form.
function Find-Table($object) {
  $kind = $object.PSTypeNames[0]
  if ($object.PSTypeNames -contains 'System.Management.Automation.PSCustomObject') {
    $kind += $object.PSObject.Properties.Name -join ' '
  }
  $tables = $OutputState.Tables
  if (-not $tables.ContainsKey($kind)) {
    $hasTable = ($object | Out-String -Width 4096) -match '\n *-[- ]*\r?\n'
    $tables[$kind] = if ($hasTable) { New-Table }
  }
  $tables[$kind]
}

function New-Table {
  $table = @{}
  # Otherwise, each row is a table of its own, which takes longer.
  if ($ExecutionContext.SessionState.LanguageMode -eq 'FullLanguage') {
    $table.Pipeline = { Format-Table }.GetSteppablePipeline()
    $table.Pipeline.Begin($true)
  }
  $table
}

# The commands whose names begin with "Format" describe a table in records: its columns, a group of rows, a row.
function Write-Record($record, $table) {
  switch -Wildcard ($record.PSTypeNames[0]) {
    '*.FormatStartData' { $table.Start = $record }
    '*.GroupStartData' { $table.Group = $record }
    '*.FormatEntryData' {
      $cells = $record.formatEntryInfo.formatPropertyFieldList
      if ($cells) { Write-Row $cells.propertyValue $table }
      else { Write-List ($table.Start, $table.Group, $record | Out-String -Width 4096) }
    }
  }
}

function Write-List($text) {
  Close-Table
  $text = $text -replace '^(\s*\n)+|\s+$'
  Write-Host $text
  if ($text -match '\n') { $OutputState.Header = 'list' }
}

# Each statement has a table of its own, also if its columns are those of the one before.
function Write-Row($cells, $table) {
  $title = Get-Title $table.Group.groupingEntry
  $columns = @($table.Start.shapeInfo.tableColumnInfoList | ForEach-Object { if ($_.label) { $_.label } else { $_.propertyName } })
  $header = "$((Get-PSCallStack)[-2].Position.StartOffset) $title $columns"
  if ($header -ne $OutputState.Header) {
    Close-Table
    $OutputState.Header = $header
    if ($title) { Write-Host $title; Write-Host '' }
    if (-not $table.Start.shapeInfo.hideHeader) {
      Write-Host (Join-Cells $columns)
      Write-Host (Join-Cells ($columns -replace '.', '-'))
    }
  }
  Write-Host (Join-Cells $cells)
}

function Join-Cells($cells) { $cells -replace '\s*[\r\n]+\s*', ' ' -join [char]31 }

# The text above a group of rows, such as their folder.
function Get-Title($entry) {
  if ($entry) { "$($entry.text)$($entry.propertyValue)" + -join ($entry.formatValueList | ForEach-Object { Get-Title $_ }) }
}
`;
