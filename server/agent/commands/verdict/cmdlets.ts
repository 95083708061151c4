import { each, HOST, NONE, PINGS, type Program } from './program.ts';

const FILES = '-Path< -LiteralPath<';
/**
 * CIM classes that only tell of the computer. Others start a repair of installed software, or show keys on command
 * lines.
 */
const CLASS =
  'win32_operatingsystem|win32_computersystem|win32_processor|win32_physicalmemory|win32_logicaldisk|' +
  'win32_diskdrive|win32_videocontroller|win32_bios|win32_battery';

/**
 * The cmdlets that run without a question at "auto", chosen as in `programs.ts`. Names in small letters. Code in braces
 * has been checked when the command was read.
 */
export const CMDLETS: Record<string, Program> = {
  // These cmdlets take what they are given, and print it.
  'write-output': { options: '', operands: 'texts' },
  'write-host': { options: '-NoNewline -ForegroundColor= -BackgroundColor=', operands: 'texts' },
  'select-object': {
    options: '-Property= -ExpandProperty= -ExcludeProperty= -First= -Last= -Skip= -Unique',
    operands: 'texts',
    takes: 'anything',
  },
  'where-object': {
    options: '-Property= -Value= -eq -ne -gt -ge -lt -le -like -notlike -match -notmatch',
    operands: 'texts',
    takes: 'anything',
    gives: 'files',
  },
  'sort-object': { options: '-Property= -Descending -Unique', operands: 'texts', takes: 'anything', gives: 'files' },
  'group-object': { options: '-Property= -NoElement', operands: 'texts', takes: 'anything' },
  'measure-object': {
    options: '-Property= -Sum -Average -Maximum -Minimum -Line -Word -Character',
    operands: 'texts',
    takes: 'anything',
  },
  'format-table': { options: '-Property= -AutoSize -Wrap -HideTableHeaders', operands: 'texts', takes: 'anything' },
  'format-list': { options: '-Property=', operands: 'texts', takes: 'anything' },
  'out-null': { options: '', operands: NONE, takes: 'anything' },
  'out-string': { options: '-Width=', operands: NONE, takes: 'anything' },
  'convertto-json': { options: '-Depth= -Compress', operands: NONE, takes: 'anything' },
  // `ForEach-Object Delete` would delete.
  'foreach-object': {
    options: '',
    operands: /^\{\}$/,
    takes: 'anything',
    otherwise: '对每一项运行一段代码，无法确定它会做什么',
  },

  'get-date': { options: '-Format= -UFormat= -Date=', operands: 'texts' },
  'get-process': { options: '-Name= -Id=', operands: 'texts' },
  ...each('get-ciminstance get-wmiobject', {
    options: `-ClassName=${CLASS} -Class=${CLASS}`,
    operands: new RegExp(`^(${CLASS})$`, 'i'),
    otherwise: '查询这一类系统信息，可能看到密钥或触发修复',
  }),
  ...each('get-psdrive get-volume', { options: '-PSProvider= -Name= -DriveLetter=', operands: 'texts' }),
  'start-sleep': { options: '-Seconds= -Milliseconds=', operands: /^\d+$/ },
  exit: { options: '', operands: /^\d+$/ },

  'set-location': { options: FILES, enters: true },
  'get-location': { options: '', operands: NONE },
  'test-path': { options: `${FILES} -PathType=` },
  // What these cmdlets find may go to those below, which open the files.
  'get-childitem': {
    options: `${FILES} -Filter< -Include< -Exclude< -Depth= -Recurse -Force -File -Directory -Hidden`,
    takes: 'files',
    gives: 'files',
    finds: true,
  },
  'get-item': { options: `${FILES} -Force`, takes: 'files', gives: 'files', finds: true },
  'get-content': {
    options: `${FILES} -TotalCount= -Head= -First= -Tail= -Encoding= -Raw`,
    takes: 'files',
    gives: 'lines',
    searches: true,
  },
  'get-filehash': { options: `${FILES} -Algorithm=`, takes: 'files', searches: true },
  'select-string': {
    options: `${FILES} -Pattern= -SimpleMatch -CaseSensitive -Context= -List -Quiet -AllMatches -NotMatch -Encoding=`,
    takes: 'files or lines',
    searches: true,
  },

  'new-item': { options: '-Path> -ItemType=file|directory -Type=file|directory -Force', writes: 'items' },
  mkdir: { options: '-Path> -Force', writes: 'folders' },
  ...each('set-content add-content', {
    options: '-Path> -LiteralPath> -Value= -Encoding= -NoNewline',
    writes: 'first',
    takes: 'anything',
  }),
  'out-file': {
    options: '-FilePath> -LiteralPath> -Encoding= -Width= -Append -NoClobber -NoNewline',
    writes: 'first',
    takes: 'anything',
  },
  'export-csv': {
    options: '-Path> -Encoding= -Delimiter= -NoTypeInformation -Append',
    writes: 'first',
    takes: 'anything',
  },
  'copy-item': {
    options: `${FILES} -Destination>`,
    writes: 'copy',
    otherwise: '复制整个文件夹，或可能覆盖已有的文件',
  },
  'move-item': {
    options: `${FILES} -Destination>`,
    writes: 'move',
    otherwise: '移动文件夹，或可能覆盖已有的文件',
  },
};

/** The programs of Windows that run without a question, without their ending. */
export const WINDOWS_PROGRAMS: Record<string, Program> = {
  ipconfig: { options: '', operands: /^\/all$/i },
  ...each('whoami hostname systeminfo tasklist', { options: '', operands: NONE }),
  tree: { options: '', operands: /^\/[af]$/i },
  where: { options: '', operands: /^[\w.+-]+$/ },
  ping: { options: '-n=', joins: 'nothing', operands: HOST, otherwise: PINGS },
};

/** The short names by which PowerShell runs a cmdlet, even if there is a program of that name. */
export const ALIASES: Record<string, string> = {
  ...each('ls dir gci', 'get-childitem'),
  ...each('cat type gc', 'get-content'),
  ...each('cd chdir sl', 'set-location'),
  ...each('pwd gl', 'get-location'),
  ...each('echo write', 'write-output'),
  ...each('? where', 'where-object'),
  ...each('% foreach', 'foreach-object'),
  ...each('rm del erase rd ri rmdir', 'remove-item'),
  ...each('cp copy cpi', 'copy-item'),
  ...each('mv move mi', 'move-item'),
  ...each('ren rni', 'rename-item'),
  ...each('curl wget iwr', 'invoke-webrequest'),
  ...each('start saps', 'start-process'),
  ...each('kill spps', 'stop-process'),
  ...each('ps gps', 'get-process'),
  ...each('man help', 'get-help'),
  gi: 'get-item',
  select: 'select-object',
  sort: 'sort-object',
  group: 'group-object',
  measure: 'measure-object',
  ft: 'format-table',
  fl: 'format-list',
  sls: 'select-string',
  gcim: 'get-ciminstance',
  gwmi: 'get-wmiobject',
  gdr: 'get-psdrive',
  gcm: 'get-command',
  sleep: 'start-sleep',
  ni: 'new-item',
  md: 'mkdir',
  sc: 'set-content',
  ac: 'add-content',
  clc: 'clear-content',
  epcsv: 'export-csv',
  sp: 'set-itemproperty',
  iex: 'invoke-expression',
  icm: 'invoke-command',
  irm: 'invoke-restmethod',
  ii: 'invoke-item',
  ipmo: 'import-module',
  sajb: 'start-job',
};

/** The name that a command has in these lists. */
export function nameOf(name: string): string {
  const plain = name.toLowerCase();
  return Object.hasOwn(ALIASES, plain) ? ALIASES[plain]! : plain.replace(/\.exe$/, '');
}

/** The harmless ways to call the cmdlet or program that PowerShell runs under a name. */
export function programOf(name: string): Program | undefined {
  const known = nameOf(name);
  if (Object.hasOwn(CMDLETS, known) && !/\.exe$/i.test(name)) return { ...CMDLETS[known], isCmdlet: true };
  return Object.hasOwn(WINDOWS_PROGRAMS, known) ? WINDOWS_PROGRAMS[known] : undefined;
}
