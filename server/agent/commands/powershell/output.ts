/**
 * What PowerShell prints goes through this `Out-Default` in place of its own, which keeps tables back, loses them at `exit`,
 * cuts them at 80 columns, and prints what follows in the columns of the first. Here, everything is printed at once and
 * whole; `collectOutput` puts the cells of a table below each other. Programs print by themselves: PowerShell doesn't come
 * between them and whatever has this name.
 */
export const OUTPUT = String.raw`
# In a module, all names but the exported ones are ours alone: the command may have functions and variables of the same name.
$null = New-Module -Name Output {

# What was printed last.
$OutputState = @{ Tables = @{}; Formatted = @{}; Heading = '' }

# Forgets how whatever came before the command has ended.
function Reset-OstrelOutcome($command) {
  # Up to 7, robocopy's codes tell what it has copied.
  $OutputState.GoodCodes = @(if ($command -match '\brobocopy\b') { 0..7 } else { 0 })
  $OutputState.ExitCode = 0
  $OutputState.HasFailed = $OutputState.HasGap = $OutputState.HasFound = $false
}

function Out-Default {
  begin {
    # The command may have set these for itself.
    Set-StrictMode -Off
    $ErrorActionPreference = 'Continue'
  }
  process {
    if ($_ -is [Management.Automation.ErrorRecord]) { return Write-Problem $_ }
    if ($null -eq $_) { return }
    $OutputState.HasFound = $true
    if ($_ -is [string]) { Write-Text $_ }
    elseif ($_ -is [Management.Automation.WarningRecord]) { Write-Text "WARNING: $_" }
    else {
      $object = $_
      try { Write-Object $object } catch { Write-Block ($object | Out-String -Width 4096) }
    }
  }
  # $? still tells of the command's last statement. After an error that was silenced on purpose, it is false, too.
  end { $OutputState.ExitCode = if (-not $? -and $LASTEXITCODE -notin $OutputState.GoodCodes) { $LASTEXITCODE } }
}

# Errors whose only news is "no" or "already done". They are answers, and so is a list that lacks a closed or a missing
# folder.
$Answers = '^(No(Process|Service)FoundForGiven|CmdletizationQuery_NotFound.*,Get-|NoMatch(ingEvents)?Found|Get\w+NoEntriesFound' +
  '|TestConnectionException|DirectoryExist|CommandNotFoundException.*GetCommandCommand)'

function Write-Problem($problem) {
  $id = $problem.FullyQualifiedErrorId
  # Windows PowerShell makes errors of what a program writes to stderr, if that is redirected.
  if ($id -like 'NativeCommandError*') { return Write-Text "$problem" }
  $text = ($problem | Out-String -Width 4096).Trim() -replace '^Ostrel-Command ?: '
  # A loop may fail a thousand times in the same way.
  if ($text -ne $OutputState.Problem) { Write-Text $text }
  $OutputState.Problem = $text
  if ($id -match '^(DirUnauthorizedAccessError|PathNotFound,.*GetChildItemCommand)') { $OutputState.HasGap = $true }
  elseif ($id -notmatch $Answers) { $OutputState.HasFailed = $true }
}

function Get-OstrelExitCode {
  if ($OutputState.ExitCode) { return $OutputState.ExitCode }
  [int]($OutputState.HasFailed -or ($OutputState.HasGap -and -not $OutputState.HasFound))
}

function Write-Object($object) {
  # The command may have chosen a form by itself, by Format-List for example.
  if ($object.PSTypeNames[0] -like '*.Internal.Format.*') { return Write-Record $object $OutputState.Formatted }
  $table = Find-Table $object
  if (-not $table) { return Write-Block ($object | Out-String -Width 4096) }
  $records = if ($table.Pipeline) { $table.Pipeline.Process($object) } else { $object | Format-Table }
  foreach ($record in $records) { Write-Record $record $table }
}

# The table for objects of this kind; none if PowerShell shows them in another form.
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
  # Where a company has restricted the language, Format-Table has to begin anew for each row, which takes longer.
  if ($ExecutionContext.SessionState.LanguageMode -eq 'FullLanguage') {
    $table.Pipeline = { Format-Table }.GetSteppablePipeline()
    $table.Pipeline.Begin($true)
  }
  $table
}

# Format-Table and its like describe what they show in records: the columns, then for each group its title and its entries.
function Write-Record($record, $table) {
  $entry = $record.formatEntryInfo
  if ($entry.formatPropertyFieldList) { Write-Row $entry.formatPropertyFieldList $table }
  elseif ($entry.formatPropertyField) { Write-Row $entry.formatPropertyField $table }
  elseif ($entry.listViewFieldList) { Write-List $entry.listViewFieldList $table }
  elseif ($record.outOfBand) { Write-Block ($record | Out-String -Width 4096) }
  elseif ($record.PSTypeNames[0] -like '*.FormatEntryData') {
    # Some of these would fill the whole width with blanks.
    Write-Block (($table.Start, $table.Group, $record | Out-String -Width 4096) -replace ' {20,}', '  ')
  }
  elseif ($record.PSTypeNames[0] -like '*.FormatStartData') {
    $table.Start = $record
    $table.Columns = @($record.shapeInfo.tableColumnInfoList | ForEach-Object { Get-Label $_ })
  }
  elseif ($record.PSTypeNames[0] -like '*.GroupStartData') {
    $table.Group = $record
    $table.Title = (Get-Title $record.groupingEntry).Trim()
    $table.Heading = "$($table.Title) $($table.Columns)"
  }
}

function Write-Row($cells, $table) {
  if ((Write-Heading $table) -and $table.Columns -and -not $table.Start.shapeInfo.hideHeader) {
    Write-Cells $table.Columns
    Write-Cells ($table.Columns -replace '.', '-')
  }
  Write-Cells $cells.propertyValue
}

function Write-List($fields, $table) {
  if (-not (Write-Heading $table)) { Write-Host '' }
  foreach ($field in $fields) { Write-Cells (Get-Label $field), ": $($field.formatPropertyField.propertyValue)" }
}

# Begins a table or a group of its rows, and tells whether it had to. Each statement has tables of its own.
function Write-Heading($table) {
  $heading = "$((Get-PSCallStack)[-2].Position.StartOffset) $($table.Heading)"
  if ($heading -eq $OutputState.Heading) { return $false }
  Write-End
  $OutputState.Heading = $heading
  if ($table.Title) { Write-Host $table.Title; Write-Host '' }
  $true
}

# Leaves a line blank behind a table or a list.
function Write-End {
  if ($OutputState.Heading) { Write-Host '' }
  $OutputState.Heading = $OutputState.Problem = ''
}

function Write-Text($text) {
  Write-End
  Write-Host $text
}

function Write-Block($text) {
  $text = $text -replace '^(\s*\n)+|\s+$'
  if (-not $text) { return }
  Write-Text $text
  if ($text -match '\n') { $OutputState.Heading = 'block' }
}

function Write-Cells($cells) { Write-Host ($cells -join [char]31 -replace '\s*[\r\n]+\s*', ' ') }

function Get-Label($column) { if ($column.label) { $column.label } else { $column.propertyName } }

# The text above a group of rows, such as their folder.
function Get-Title($entry) {
  "$($entry.text)$($entry.propertyValue)" + -join ($entry.formatValueList | ForEach-Object { if ($_) { Get-Title $_ } })
}

Export-ModuleMember Out-Default, Reset-OstrelOutcome, Get-OstrelExitCode
}
Set-Alias Out-Host Out-Default
`;
