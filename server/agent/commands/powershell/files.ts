import { BATCH_FILES, CHOOSES_UTF_8, MARKED_FILES, WIDE_FILES } from '../../files/conventions.ts';

/**
 * Has PowerShell choose the encoding of each file that a command reads or writes. Windows PowerShell 5.1 writes UTF-8
 * only with a byte order mark, on which many programs that read JSON fail, and reads files without one in the system's
 * code page.
 *
 * The cmdlets still do the work. `Add-FileProxies` puts functions of the same names in front of those that a command names.
 * Before a cmdlet reads, they find out how the file is written; what it has written, they change if need be.
 */
export const FILES = String.raw`
# For cmdlets that get no function, and for computers where PowerShell may call no methods.
$PSDefaultParameterValues['*:Encoding'] = 'utf8'
# What is being written, by the functions that do it. No command can put something else in its place.
Set-Variable OstrelWrites @{} -Scope Global -Option Constant

# Puts functions in front of the cmdlets that a command names.
function Add-FileProxies($command) {
  if ($ExecutionContext.SessionState.LanguageMode -ne 'FullLanguage') { return }
  $reading = ', $Encoding, $Stream, [switch]$AsByteStream, $Delimiter, [switch]$Raw, [switch]$Wait'
  if ($command -match '\b(Get-Content|gc|cat|type)\b') { Add-Proxy Get-Content Read $reading }
  # However a command spells these names, they consist of the same letters.
  $letters = $command -replace '\W'
  if ($letters -match 'ImportCsv|ipcsv') { Add-Proxy Import-Csv Read }
  if ($letters -match 'ConvertFromCsv') { Add-TypeFilter }
  if ($command -match '\b(Select-String|sls)\b') { Add-Proxy Select-String Read }
  # On these drives, cmdlets change what belongs to their caller, which a function can't.
  if ($command -match '\b(alias|function|variable):') { return }
  $writing = ', $Encoding, $Stream, [switch]$AsByteStream, [switch]$NoNewline'
  if ($command -match '\b(Set-Content|sc)\b') { Add-Proxy Set-Content Write $writing }
  if ($command -match '\b(Add-Content|ac)\b') { Add-Proxy Add-Content Write $writing }
  if ($command -match '\b(Export-Csv|epcsv)\b') { Add-Proxy Export-Csv Write }
  if ($command -match '(?s)\b(New-Item|ni)\b.*\s-v') { Add-Proxy New-Item Write }
  # PowerShell runs Out-File for a redirection, too.
  if ($command -match '\b(Out-File|Tee-Object|tee)\b|>') { Add-Proxy Out-File Write }
  if ($command -match '(?s)\b(Tee-Object|tee)\b(?!.*\s-v)') { Add-Tee }
}

# A table from CSV may name any type as its own, by which it would open files or ask other computers once it is shown.
filter Clear-Type {
  $_.PSObject.TypeNames.Clear()
  $_.PSObject.TypeNames.Add('System.Management.Automation.PSCustomObject')
  $_
}

function Add-TypeFilter {
  $description = New-Object Management.Automation.CommandMetadata (Get-Command ConvertFrom-Csv -CommandType Cmdlet)
  $body = [Management.Automation.ProxyCommand]::Create($description)
  $body = $body.Replace('@PSBoundParameters }', '@PSBoundParameters | Clear-Type }')
  Set-Item Function:global:ConvertFrom-Csv ([scriptblock]::Create($body))
}

# Makes a function with a cmdlet's parameters. Those that it has for files alone aren't in its description.
function Add-Proxy($name, $verb, $fileParameters) {
  $cmdlet = Get-Command $name -CommandType Cmdlet
  $description = New-Object Management.Automation.CommandMetadata $cmdlet
  $binding = [Management.Automation.ProxyCommand]::GetCmdletBindingAttribute($description)
  # Which encodings there are, the cmdlet knows.
  $encoding = $description.Parameters['Encoding']
  if ($encoding) { $encoding.ParameterType = [object]; $encoding.Attributes.Clear() }
  $parameters = [Management.Automation.ProxyCommand]::GetParamBlock($description)
  $front = Get-ProxyBody
  if ($name -eq 'Import-Csv') { $front = $front.Replace('@options }', '@options | Clear-Type }') }
  $body = $front.Replace('CMDLET', "$($cmdlet.ModuleName)\$name").Replace('NAME', $name).Replace('VERB', $verb)
  Set-Item Function:global:$name ([scriptblock]::Create("$binding param($parameters$fileParameters) $body"))
}

# The body of these functions. The pipe brings either what one call of the cmdlet works on, or files, which get a call each.
# GetSteppablePipeline stands here, since errors then name the command's line and not one of ours.
function Get-ProxyBody {
  @'
begin {
  try {
    Set-StrictMode -Off
    Close-BrokenWrites
    $single = $null
    if (Test-SingleCall NAME $PSBoundParameters) {
      $single = Get-VERBCalls NAME $PSBoundParameters $PSCmdlet
      $options = $single.Options
      $PSDefaultParameterValues = @{ '*:Encoding' = $single.Encoding }
      $single.Pipeline = { & 'CMDLET' @options }.GetSteppablePipeline($MyInvocation.CommandOrigin)
      $single.Pipeline.Begin($PSCmdlet)
    }
  } catch { throw }
}
process {
  try {
    if ($single -and ('VERB' -eq 'Write' -or $_ -isnot [IO.FileInfo])) { $single.Pipeline.Process($_); return }
    $call = Get-VERBCalls NAME $PSBoundParameters $PSCmdlet
    # A loop would end at a 'break' that the command has further down the pipe.
    if ($call -is [array]) { $call | ForEach-Object { $options = $_.Options; NAME @options }; return }
    $options = $call.Options
    $PSDefaultParameterValues = @{ '*:Encoding' = $call.Encoding }
    $call.Pipeline = { & 'CMDLET' @options }.GetSteppablePipeline($MyInvocation.CommandOrigin)
    try {
      $call.Pipeline.Begin($false, $ExecutionContext)
      $call.Pipeline.Process()
      $call.Pipeline.End()
    } finally { Close-Call $call }
  } catch { throw }
}
end {
  try {
    if ($single) { $single.Pipeline.End(); Close-Call $single }
  } catch { throw }
}
'@
}

# Whether the pipe brings what a cmdlet writes or searches, and not files.
function Test-SingleCall($name, $given) {
  # A path in braces is worked out for each object.
  $hasPath = $false
  foreach ($key in 'Path', 'LiteralPath', 'FilePath') { if (@($given[$key])[0] -is [string]) { $hasPath = $true } }
  if ($name -eq 'Select-String') { return -not $hasPath }
  $hasPath -and $name -notin 'Get-Content', 'Import-Csv'
}

# What a function hands on to its cmdlet. PowerShell itself sees to -OutVariable and its like.
function Copy-Options($given) {
  $options = @{}
  foreach ($key in $given.Keys) { if ($key -notlike '*Variable') { $options[$key] = $given[$key] } }
  $options
}

# Whether the encoding is ours to choose: the command names none, or UTF-8. Version 5.1 doesn't know all of these names.
function Test-FreeEncoding($options) {
  -not $options.Stream -and -not $options.AsByteStream -and $options.Encoding -in $null, 'utf8', 'utf-8', 'utf8NoBOM'
}

# One call for all files, or one for each if they are written in different ways.
function Get-ReadCalls($name, $given) {
  $options = Copy-Options $given
  $call = @{ Options = $options; Encoding = 'UTF8' }
  if (-not (Test-FreeEncoding $options)) { return $call }
  $options.Remove('Encoding')
  $files = @(Get-NamedFiles $options)
  $encodings = @(foreach ($file in $files) { $own = Get-EncodingName $file; if ($own) { $own } else { 'UTF8' } })
  if ($encodings) { $call.Encoding = $encodings[0] }
  if (-not ($encodings -ne $call.Encoding)) { return $call }

  $others = $options.Clone()
  'Path', 'LiteralPath', 'Filter', 'Include', 'Exclude' | ForEach-Object { $others.Remove($_) }
  $calls = @(foreach ($at in 0..($files.Length - 1)) {
    @{ Options = $others + @{ LiteralPath = $files[$at].FullName }; Encoding = $encodings[$at] }
  })
  # The cmdlet itself says what is missing.
  $missing = @($options.Path) + @($options.LiteralPath) | Where-Object { $_ -and -not (Test-Path $_) }
  if ($missing) { $calls += @{ Options = $others + @{ Path = $missing }; Encoding = 'UTF8' } }
  if (-not $options.Quiet) { return $calls }
  # With -Quiet, one answer stands for all files.
  $found = $calls | Where-Object { $search = $_.Options; Select-String @search } | Select-Object -First 1
  if ($found) { $found } else { $calls[0] }
}

# One call, with what has to be known to tell afterwards what it has written.
function Get-WriteCalls($name, $given, $function) {
  $options = Copy-Options $given
  # Version 7 has to be asked for the mark that 5.1 always writes.
  $marked = if ($PSVersionTable.PSVersion.Major -lt 6) { 'UTF8' } else { 'utf8BOM' }
  $call = @{ Options = $options; Encoding = $marked; Function = $function }
  $global:OstrelWrites[$function] = $call
  # What is written to a new link is the path of another file.
  $isLink = $options.ItemType -and $options.ItemType -ne 'File'
  if ($isLink -or -not (Test-FreeEncoding $options)) { return $call }

  $options.Remove('Encoding')
  $files = @(Get-NamedFiles $options)
  $appends = $name -eq 'Add-Content' -or $options.Append
  # What is added to a text gets the encoding of that text.
  $own = if ($appends -and $files) { Get-EncodingName $files[0] }
  if ($own) { $call.Encoding = $own; return $call }
  $call.Appends = $appends
  $call.Folder = "$PWD"
  $call.Before = @{}
  foreach ($file in $files) { $call.Before[$file.FullName] = Get-Stamp $file }
  $call
}

function Close-Call($call) {
  if ($call.Pipeline) { $call.Pipeline.Dispose() }
  if (-not $call.Function) { return }
  $global:OstrelWrites.Remove($call.Function)
  # Elsewhere, the same names stand for other files.
  if ($call.Folder -ne "$PWD") { return }
  foreach ($file in Get-NamedFiles $call.Options) {
    $before = $call.Before[$file.FullName]
    if ($before -ne (Get-Stamp $file)) { Convert-WrittenFile $file.FullName ($before -and $call.Appends) }
  }
}

# Differs once a file has been written.
function Get-Stamp($file) { "$($file.Length) $($file.LastWriteTimeUtc.Ticks)" }

# An error elsewhere in a pipeline ends a function without a word to it, and its file would stay open, and half written.
function Close-BrokenWrites {
  foreach ($call in @($global:OstrelWrites.Values)) { if (-not $call.Function.CommandRuntime) { Close-Call $call } }
}

# The files that a command names and that exist. Drives such as Env: have none.
function Get-NamedFiles($options) {
  $where = @{}
  foreach ($key in 'Path', 'LiteralPath', 'Filter', 'Include', 'Exclude') {
    if ($options[$key]) { $where[$key] = $options[$key] }
  }
  if ($options.FilePath) { $where.LiteralPath = $options.FilePath }
  if ($options.Name) { $where.Path = Join-Path $(if ($options.Path) { $options.Path } else { '.' }) $options.Name }
  $items = if ($where.LiteralPath) { Get-Item @where -Force -ErrorAction Ignore }
  elseif (-not $where.Path) { $options.InputObject }
  else {
    foreach ($path in @($where.Path)) {
      $where.Path = $path
      # For cmdlets, a pattern leaves out hidden files, but a name doesn't.
      $isPattern = [Management.Automation.WildcardPattern]::ContainsWildcardCharacters($path)
      Get-Item @where -Force:($options.Force -or -not $isPattern) -ErrorAction Ignore
    }
  }
  foreach ($item in $items) { if ($item -is [IO.FileInfo]) { $item } }
}

# The name by which cmdlets know the encoding of a text. None for plain ASCII, which is the same in nearly all of them.
function Get-EncodingName($file) {
  try {
    # Other programs may go on writing to the file.
    $stream = [IO.File]::Open($file.FullName, 'Open', 'Read', 'ReadWrite, Delete')
    # It reads UTF-8, unless a mark says otherwise.
    $reader = New-Object IO.StreamReader $stream
    $text = New-Object char[] ([Math]::Min($stream.Length, 1MB))
    $length = $reader.ReadBlock($text, 0, $text.Length)
    $page = $reader.CurrentEncoding.CodePage
    $reader.Dispose()
  } catch {
    # The cmdlet will say that it can't be read.
    $Error.RemoveAt(0)
    return
  }
  switch ($page) { 1200 { return 'Unicode' } 1201 { return 'BigEndianUnicode' } }
  $broken = [char]0xFFFD
  $at = [Array]::IndexOf($text, $broken)
  if ($at -lt 0) { return $(if ($length -lt $file.Length) { 'UTF8' }) }

  # A few broken characters don't make another encoding of a text, such as a log that was cut.
  $from = [Math]::Max(0, $at - 1000)
  $near = New-Object string $text, $from, ([Math]::Min(2000, $length - $from))
  if (($near -creplace '[\x00-\x7F\uFFFD]').Length -ge $near.Split($broken).Length) { return 'UTF8' }
  # Version 5.1 has a name for the system's code page alone, 7 takes numbers.
  if ($PSVersionTable.PSVersion.Major -lt 6) { 'Default' } else { Get-CodePage ACP }
}

# The system's code page for programs with windows (ACP), or for those without (OEMCP).
function Get-CodePage($kind) {
  $pages = Get-ItemProperty HKLM:\SYSTEM\CurrentControlSet\Control\Nls\CodePage -ErrorAction Ignore
  if ($pages) { return [int]$pages.$kind }
  $culture = (Get-Culture).TextInfo
  if ($kind -eq 'ACP') { $culture.ANSICodePage } else { $culture.OEMCodePage }
}

# Gives a file that a cmdlet has written in UTF-8 the encoding that it should have.
function Convert-WrittenFile($path, $isAddedTo) {
  try {
    $text = [IO.File]::ReadAllText($path)
    # It isn't the cmdlet's work if it isn't UTF-8.
    if ($text.IndexOf([char]0xFFFD) -ge 0) { return }
    # Plain ASCII that was added to plain ASCII leaves nothing to decide.
    if ($isAddedTo -and $text -cnotmatch '[^\x00-\x7F]') { return }
    [IO.File]::WriteAllText($path, $text, (Get-NewEncoding $path $text))
  } catch {
    # Another program has opened the file, or it is too large. It stays as the cmdlet has written it.
    $Error.RemoveAt(0)
  }
}

# The encoding of a new file: what the programs expect that open files with such a name.
function Get-NewEncoding($path, $text) {
  $utf8 = New-Object Text.UTF8Encoding $false
  if ($text -and $path -match '${MARKED_FILES}') { return [Text.Encoding]::UTF8 }
  if ($text -cmatch '[^\x00-\x7F]' -and $path -match '${WIDE_FILES}') { return [Text.Encoding]::Unicode }
  if ($path -notmatch '${BATCH_FILES}' -or $text -match '${CHOOSES_UTF_8}') { return $utf8 }
  $page = [Text.Encoding]::GetEncoding((Get-CodePage OEMCP))
  # The code page may lack some symbols of the text, but not its letters.
  $letters = $page.GetString($page.GetBytes($text)) -creplace '\P{L}'
  if ($page.CodePage -eq 65001 -or $letters -cne ($text -creplace '\P{L}')) { $utf8 } else { $page }
}

# In version 5.1, Tee-Object can't be told an encoding, so Out-File writes in its place. This isn't for variables.
function Add-Tee {
  function global:Tee-Object {
    [CmdletBinding(DefaultParameterSetName = 'File')]
    param(
      [Parameter(ValueFromPipeline = $true)] $InputObject,
      [Parameter(Mandatory = $true, Position = 0, ParameterSetName = 'File')] [Alias('Path')] [string]$FilePath,
      [Parameter(Mandatory = $true, ParameterSetName = 'LiteralFile')] [Alias('PSPath', 'LP')] [string]$LiteralPath,
      [switch]$Append,
      $Encoding
    )
    begin {
      $options = Copy-Options $PSBoundParameters
      $options.Remove('InputObject')
      $file = { Out-File @options }.GetSteppablePipeline($MyInvocation.CommandOrigin)
      $file.Begin($true)
    }
    process { [void]$file.Process($InputObject); $InputObject }
    end { [void]$file.End() }
  }
}
`;
