/*
 * Tells, for each cmdlet under its lowercase name, which options, operands and pipeline input it
 * may have, as plain data that runs nothing itself. The patterns meet arguments in the form the
 * command reader gives them: code in braces as `{}`, a hashtable as `{}name=value;`. `pipeOutput`
 * of one entry is meant to fit `pipeInput` of the next, so `Get-ChildItem | Get-Content` hands on
 * `files`, found by the first and opened by the second. Of a program, the reader itself uses
 * `writes`, to note the node as a writer, and `enters`, to refuse a change of folder in nested or
 * concurrent code. Entries passed through `autoloaded` also get `isLoadedLate`.
 */
import { CALLED_WITH_NOTHING, each, HOST, NONE, PINGS, type Program } from '../program.ts';

/**
 * Shared start of the options of cmdlets that are given existing paths. The sign behind a name
 * belongs to the notation of `options`: `<` stands at paths that are there already, `>` at targets
 * such as `-Destination>`, and `=` at values like those of `Split-Path`, which only works on the
 * text. Templates put a space behind this constant before they add more options, while
 * `set-location` and `get-acl` use it alone. An option added here would be accepted at once by all
 * that use it, which includes `copy-item`, `move-item` and `remove-item`, so one that suits only
 * readers belongs in their own entries.
 */
const FILES = '-Path< -LiteralPath<';

/**
 * CIM classes that only tell of the computer. Others start a repair of installed software, or show keys on command
 * lines.
 */
export const CIM_CLASS =
  'win32_operatingsystem|win32_computersystem|win32_computersystemproduct|win32_systemenclosure|win32_baseboard|' +
  'win32_bios|win32_processor|win32_cachememory|win32_physicalmemory|win32_physicalmemoryarray|win32_logicaldisk|' +
  'win32_diskdrive|win32_diskpartition|win32_volume|win32_cdromdrive|win32_videocontroller|win32_desktopmonitor|' +
  'win32_sounddevice|win32_networkadapter|win32_networkadapterconfiguration|win32_battery|win32_portablebattery|' +
  'win32_timezone|win32_localtime|win32_quickfixengineering|win32_pnpentity|win32_usbcontroller|win32_usbhub|' +
  'win32_printer|win32_printjob|win32_share|win32_keyboard|win32_pointingdevice|win32_useraccount|softwarelicensingproduct|' +
  'antivirusproduct|win32_perfformatteddata_perfproc_process|win32_perfformatteddata_perfos_processor|' +
  'win32_perfformatteddata_tcpip_networkinterface|wmimonitorid|wmimonitorbrightness|wmimonitorbasicdisplayparams|' +
  'batterystatus|batterystaticdata|batteryfullchargedcapacity|msacpi_thermalzonetemperature';

/**
 * Used by both `get-wmiobject` and `get-ciminstance`, so a change here reaches both. A class can
 * be named behind `-ClassName`, behind `-Class` or as a bare operand, and all three take the same
 * list. The group in the pattern makes `^` and `$` hold for each name: `Win32_BIOS` fits in any
 * case of letters, but `Win32_Product` doesn't, though `win32_computersystemproduct` ends alike.
 * Names must stay free of spaces, which part the options, and of signs that mean something in a
 * pattern. The `map` writes each namespace with both slashes, as in `root/wmi|root\wmi`, since
 * Windows takes either, which makes six spellings.
 */
const SYSTEM_OBJECTS: Program = {
  options:
    `-ClassName=${CIM_CLASS} -Class=${CIM_CLASS} -Filter= -Property= -Namespace=` +
    ['wmi', 'cimv2', 'securitycenter2'].map((name) => `root/${name}|root\\${name}`).join('|'),
  operands: new RegExp(`^(${CIM_CLASS})$`, 'i'),
  otherwise: '查询这一类系统信息，可能看到密钥或触发修复',
};

/** Keys of the registry that tell of installed programs and of how Windows looks. */
const REGISTRY_KEYS = new RegExp(
  String.raw`^hk(lm|cu):\\(software\\(wow6432node\\)?microsoft\\windows\\` +
    String.raw`(currentversion\\(uninstall\\\*|internet settings|themes\\personalize|explorer\\(advanced|(user )?shell folders))|` +
    String.raw`shell\\associations\\urlassociations\\https?\\userchoice)|control panel\\[\w \\]+)$`,
  'i',
);

/** Logs that hold no commands, whose arguments may be keys. */
const EVENT_LOG =
  /^(system|application|(?=.*[{};]logname=(system|application);)\{\}((logname|level|id|providername|starttime|endtime)=[^;]*;)+)$/i;

/**
 * Switches of `Where-Object`, without `=` because the value behind one is an operand of its own:
 * `Where-Object Length -gt 5` has the operands `Length` and `5`. `NO_PROPERTY` in `Commands`
 * spells out the same operators and must keep step with this list. For input that is not plain
 * data, `Length -gt $n` with an unknown `$n` becomes `known -gt open`, which that pattern removes,
 * so the command is read on. `$p -gt 5` becomes `open -gt known`, which stays and throws
 * `Unclear`, as any property could be meant. An operator added only here would have its unknown
 * values refused in the same way.
 */
const COMPARED = '-eq -ne -gt -ge -lt -le -like -notlike -match -notmatch -contains -notcontains -in -notin';

/** Marks cmdlets whose module is loaded at their first use. */
const autoloaded = (programs: Record<string, Program>): Record<string, Program> =>
  Object.fromEntries(Object.entries(programs).map(([name, program]) => [name, { ...program, isLoadedLate: true }]));

/**
 * The cmdlets that run without a question at "auto", chosen as in `sh/programs.ts`. Names in small letters. Options are
 * written in full, but for a few short forms that everybody uses. Code in braces, which stands here as `{}`, was checked
 * when the command was read.
 */
export const CMDLETS: Record<string, Program> = {
  // These cmdlets take what they are given, and print it.
  'write-output': { options: '-InputObject=', operands: 'texts' },
  'write-host': {
    options: '-Object= -Separator= -NoNewline -ForegroundColor= -BackgroundColor=',
    operands: 'texts',
    pipeInput: 'anything',
  },
  ...each('write-warning write-error write-verbose', { options: '-Message=', operands: 'texts' }),
  'select-object': {
    options: '-Property= -ExpandProperty= -Expand= -ExcludeProperty= -First= -Last= -Skip= -Index= -Unique',
    operands: 'texts',
    pipeInput: 'anything',
  },
  'where-object': {
    options: `-Property= -Value= -FilterScript= ${COMPARED}`,
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'input',
  },
  'sort-object': {
    options: '-Property= -Descending -Desc -Unique -CaseSensitive -Culture=',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'input',
  },
  // Only for tables from CSV and JSON: on files, it would change where they lead.
  'add-member': {
    options: '-NotePropertyName= -NotePropertyValue= -PassThru -Force',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'input',
  },
  'get-unique': { options: '-AsString', operands: NONE, pipeInput: 'anything', pipeOutput: 'input' },
  'group-object': { options: '-Property= -NoElement -AsHashTable -AsString', operands: 'texts', pipeInput: 'anything' },
  'measure-object': {
    options: '-Property= -Sum -Average -Maximum -Minimum -Line -Word -Character -IgnoreWhiteSpace',
    operands: 'texts',
    pipeInput: 'anything',
  },
  'compare-object': {
    options: '-ReferenceObject= -DifferenceObject= -Property= -IncludeEqual -ExcludeDifferent -SyncWindow=',
    operands: 'texts',
    pipeInput: 'anything',
  },
  'format-table': {
    options: '-Property= -AutoSize -Auto -Wrap -HideTableHeaders -GroupBy=',
    operands: 'texts',
    pipeInput: 'anything',
  },
  'format-list': { options: '-Property= -GroupBy=', operands: 'texts', pipeInput: 'anything' },
  'format-wide': { options: '-Property= -Column= -AutoSize', operands: 'texts', pipeInput: 'anything' },
  ...each('out-null out-host out-default', { options: '', operands: NONE, pipeInput: 'anything' }),
  'out-string': { options: '-Width= -Stream', operands: NONE, pipeInput: 'anything', pipeOutput: 'lines' },
  'convertto-json': {
    options: '-InputObject= -Depth= -Compress',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'lines',
  },
  'convertfrom-json': {
    options: '-InputObject= -Depth=',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'data',
  },
  'convertto-csv': {
    options: '-InputObject= -Delimiter= -NoTypeInformation',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'lines',
  },
  'convertfrom-csv': {
    options: '-InputObject= -Delimiter= -Header=',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'data',
  },
  'convertto-html': {
    options: '-Property= -Title= -Head= -Body= -PreContent= -PostContent= -Fragment -As=',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'lines',
  },
  'get-member': { options: '-Name= -MemberType= -Static', operands: 'texts', pipeInput: 'anything' },
  // `ForEach-Object Delete` would delete.
  'foreach-object': {
    options: '-Process@ -Begin@ -End@',
    operands: /^\{\}$/,
    pipeInput: 'anything',
    otherwise: '对每一项运行一段代码，无法确定它会做什么',
  },
  'measure-command': { options: '-Expression@', operands: /^\{\}$/, otherwise: '运行一段代码，无法确定它会做什么' },

  'get-date': {
    options: '-Format= -UFormat= -Date= -Year= -Month= -Day= -Hour= -Minute= -Second= -DisplayHint=',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'objects',
  },
  'new-timespan': { options: '-Start= -End= -Days= -Hours= -Minutes= -Seconds=', operands: 'texts' },
  'get-random': {
    options: '-InputObject= -Minimum= -Maximum= -Count= -SetSeed=',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'input',
  },
  ...each('new-guid get-culture get-uiculture get-hotfix', CALLED_WITH_NOTHING),
  'get-timezone': { options: '-Id= -Name= -ListAvailable', operands: 'texts' },
  'get-alias': { options: '-Name= -Definition=', operands: 'texts' },
  'get-computerinfo': { options: '-Property=', operands: 'texts' },
  ...each('get-process get-service', { options: '-Name= -DisplayName= -Id=', operands: 'texts' }),
  'get-wmiobject': SYSTEM_OBJECTS,
  'get-psdrive': { options: '-PSProvider= -Name=', operands: 'texts' },
  'get-eventlog': {
    options: '-LogName@ -Newest= -EntryType= -Source= -After= -Before= -InstanceId= -Message=',
    operands: EVENT_LOG,
  },
  'start-sleep': { options: '-Seconds= -Milliseconds=', operands: /^\d+$/ },
  exit: { options: '', operands: /^\d+$/ },
  'test-connection': {
    options: '-ComputerName@ -TargetName@ -Count= -Quiet -Delay= -BufferSize=',
    operands: HOST,
    otherwise: PINGS,
  },
  // With other types, it is judged like `[type]::new()`.
  'new-object': {
    options: '-TypeName@ -Property@ -ComObject=shell.application',
    operands: /^(ps(custom)?object|\{\}(?!.*(pstypename|\?)=).*)$/is,
    otherwise: '运行另一段命令，无法确定它会做什么',
  },
  'add-type': {
    options:
      '-AssemblyName=system.io.compression|system.io.compression.filesystem|system.web|system.drawing|system.windows.forms|presentationcore|microsoft.visualbasic',
    operands: NONE,
    otherwise: '运行另一段命令，无法确定它会做什么',
  },

  ...each('set-location push-location', { options: FILES, enters: 'home' }),
  ...each('get-location pop-location', CALLED_WITH_NOTHING),
  'join-path': { options: '-Path= -ChildPath=', operands: 'texts' },
  'split-path': {
    options: '-Path= -LiteralPath= -Parent -Leaf -Qualifier -NoQualifier -IsAbsolute',
    operands: 'texts',
    pipeInput: 'anything',
    pipeOutput: 'lines',
  },
  'test-path': { options: `${FILES} -PathType=`, pipeInput: 'files', otherPaths: /^(hk(lm|cu)|env):/i },
  // What these cmdlets find may go to those below, which open the files.
  'get-childitem': {
    options:
      `${FILES} -Filter* -Include* -Exclude* -Depth= -Recurse -Force -File -Directory -Hidden -ReadOnly -System ` +
      '-Attributes= -Name',
    pipeInput: 'files',
    pipeOutput: 'files',
    finds: true,
  },
  ...each('get-item resolve-path convert-path', {
    options: `${FILES} -Force`,
    pipeInput: 'files',
    pipeOutput: 'files',
    finds: true,
  }),
  'get-itemproperty': { options: `${FILES} -Name=`, otherPaths: REGISTRY_KEYS },
  // Beside these stands the key of Windows.
  'get-itempropertyvalue': {
    options: '-Path@ -LiteralPath@ -Name@',
    operands:
      /^(hklm:\\software\\microsoft\\windows nt\\currentversion|displayversion|productname|releaseid|currentbuild|editionid|ubr)$/i,
  },
  'get-content': {
    options: `${FILES} -TotalCount= -Head= -First= -Tail= -Last= -ReadCount= -Encoding= -Raw`,
    pipeInput: 'files',
    pipeOutput: 'lines',
    opensFound: true,
  },
  'import-csv': {
    options: `${FILES} -Delimiter= -Header= -Encoding=`,
    pipeInput: 'files',
    pipeOutput: 'data',
    opensFound: true,
  },
  'get-filehash': { options: `${FILES} -Algorithm=`, pipeInput: 'files', pipeOutput: 'files', opensFound: true },
  'format-hex': { options: `${FILES} -Encoding=`, pipeInput: 'files', opensFound: true },
  'select-string': {
    options:
      `${FILES} -Pattern~ -SimpleMatch -CaseSensitive -Context= -List -Quiet -AllMatches -NotMatch -Encoding= ` +
      '-Include* -Exclude*',
    first: 'texts',
    pipeInput: 'files or lines',
    pipeOutput: 'files',
    opensFound: true,
  },

  'new-item': {
    options: '-Path> -ItemType=file|directory -Type=file|directory -Value= -Force',
    writes: 'items',
  },
  mkdir: { options: '-Path> -Force', writes: 'folders' },
  ...each('set-content add-content', {
    options: '-Path> -LiteralPath> -Value= -Encoding= -NoNewline -Force',
    writes: 'first',
    pipeInput: 'anything',
  }),
  'out-file': {
    options: '-FilePath> -LiteralPath> -InputObject= -Encoding= -Width= -Append -NoClobber -NoNewline -Force',
    writes: 'first',
    pipeInput: 'anything',
  },
  'tee-object': {
    options: '-FilePath> -LiteralPath> -Append',
    writes: 'first',
    pipeInput: 'anything',
    pipeOutput: 'input',
  },
  'export-csv': {
    options: '-Path> -LiteralPath> -Encoding= -Delimiter= -NoTypeInformation -Append -NoClobber -Force',
    writes: 'first',
    pipeInput: 'anything',
  },
  'copy-item': {
    options: `${FILES} -Destination> -Force -PassThru`,
    writes: 'copy',
    otherwise: '复制整个文件夹，或可能覆盖已有的文件',
  },
  'move-item': {
    options: `${FILES} -Destination> -Force -PassThru`,
    writes: 'move',
    otherwise: '移动文件夹，或可能覆盖已有的文件',
  },
  'rename-item': {
    options: `${FILES} -NewName> -PassThru`,
    writes: 'rename',
    otherwise: '重命名文件，可能覆盖已有的文件',
  },
  // With `-WhatIf`, it only tells what it would delete.
  'remove-item': {
    options: `${FILES} -Filter* -Include* -Exclude* -Recurse -Force -WhatIf!`,
    pipeInput: 'anything',
    otherwise: '删除文件',
  },

  ...autoloaded({
    'get-ciminstance': SYSTEM_OBJECTS,
    'compress-archive': {
      options: `${FILES} -DestinationPath> -CompressionLevel= -Update -Force`,
      opensFound: true,
      followsLinks: true,
      writes: 'copy',
      otherwise: '打包的文件里可能有别处的内容，或会覆盖已有的文件',
    },
    'get-counter': {
      // `\\server\…` would ask another computer.
      options: '-Counter@ -SampleInterval= -MaxSamples=',
      operands: /^\\[^\\]+\\[^\\]+$/,
    },
    'get-winevent': { options: '-FilterHashtable@ -LogName@ -MaxEvents= -Oldest', operands: EVENT_LOG },
    ...each('get-volume get-disk get-physicaldisk get-partition', {
      options: '-DriveLetter= -Number= -DiskNumber= -FriendlyName=',
      operands: 'texts',
    }),
    ...each('get-netadapter get-netipaddress get-netipconfiguration get-netroute get-dnsclientserveraddress', {
      options: '-Name= -InterfaceAlias= -InterfaceIndex= -AddressFamily= -Physical -Detailed -All -DestinationPrefix=',
      operands: 'texts',
    }),
    ...each('get-nettcpconnection get-netudpendpoint', {
      options: '-State= -LocalPort= -RemotePort= -LocalAddress= -OwningProcess=',
      operands: 'texts',
    }),
    ...each('get-netconnectionprofile get-netfirewallprofile', {
      options: '-Name= -InterfaceAlias=',
      operands: 'texts',
    }),
    ...each('get-netadapterstatistics get-storagereliabilitycounter', {
      options: '-Name=',
      operands: 'texts',
      pipeInput: 'objects',
      pipeOutput: 'objects',
    }),
    ...each('test-netconnection resolve-dnsname', {
      options: '-ComputerName@ -Name@ -Port= -InformationLevel= -Type=',
      operands: HOST,
      otherwise: PINGS,
    }),
    'get-printer': { options: '-Name=', operands: 'texts' },
    'get-printjob': { options: '-PrinterName=', operands: 'texts' },
    'get-appxpackage': { options: '-Name=', operands: 'texts' },
    'get-startapps': { options: '-Name=', operands: 'texts' },
    'get-pnpdevice': { options: '-Class= -Status= -FriendlyName= -PresentOnly', operands: 'texts' },
    'get-localuser': { options: '-Name=', operands: 'texts' },
    'get-executionpolicy': { options: '-List -Scope=', operands: 'texts' },
    'get-acl': { options: FILES, pipeInput: 'files' },
    ...each(
      'get-tpm confirm-securebootuefi get-mpcomputerstatus get-winsystemlocale get-winuserlanguagelist',
      CALLED_WITH_NOTHING,
    ),
  }),
};
