import { each, type Program } from './program.ts';

/** What PowerShell brings along, in the way of `programs.ts`. Names in small letters. */
export const CMDLETS: Record<string, Program | string> = {
  // These take what they are given, and print it. Code in braces has been checked when the command was read.
  ...each(
    'write-output write-host select-object group-object measure-object format-table ' +
      'format-list format-wide out-string out-null out-default get-member get-unique compare-object convertto-json ' +
      'convertfrom-json convertto-csv convertfrom-csv convertto-html get-date get-random get-culture get-timezone ' +
      'get-host get-history get-alias get-process get-service get-computerinfo get-hotfix ' +
      'get-ciminstance get-wmiobject get-volume get-disk get-partition get-psdrive get-netipaddress ' +
      'get-netadapter get-nettcpconnection get-eventlog get-location get-clipboard get-variable get-executionpolicy ' +
      'new-timespan start-sleep test-connection resolve-dnsname join-path split-path test-path resolve-path ' +
      'get-itemproperty get-acl clear-host exit',
    { prints: true },
  ),
  ...each('where-object sort-object', { prints: true, gives: 'files' }),
  // `ForEach-Object Delete` would delete.
  'foreach-object': { options: '', operands: /^\{\}$/, otherwise: '对每一项运行一段代码，无法确定它会做什么' },
  // What they find may go to those below, which open the files.
  ...each('get-childitem get-item', { takes: 'files', gives: 'files', moves: true }),
  'get-content': { takes: 'files', gives: 'lines', searches: true },
  ...each('get-filehash import-csv', { takes: 'files', searches: true }),
  'select-string': { takes: 'files or lines', searches: true },
  'set-location': { options: '-Path< -LiteralPath<', moves: true },

  'new-item': {
    takes: 'files',
    options: '-Path> -Name> -ItemType=file|directory -Type=file|directory',
    writes: 'empty',
  },
  mkdir: { takes: 'files', options: '-Path> -Name> -Force', writes: 'empty' },
  ...each('set-content add-content', {
    options: '-Path> -LiteralPath> -Value= -Encoding= -NoNewline',
    writes: 'first',
  }),
  ...each('out-file tee-object', {
    options: '-FilePath> -LiteralPath> -Path> -Encoding= -Width= -Append -NoClobber -NoNewline',
    writes: 'first',
  }),
  'export-csv': { options: '-Path> -Encoding= -Delimiter= -NoTypeInformation -Append', writes: 'first' },
  'copy-item': {
    takes: 'files',
    options: '-Recurse -Path< -Destination>',
    writes: 'copy',
    searches: true,
    otherwise: '复制可能覆盖已有的文件',
  },
  'move-item': { takes: 'files', options: '', writes: 'move', otherwise: '移动可能覆盖已有的文件' },
  'start-process': {
    options: '',
    operands: /^(notepad|calc|mspaint)(\.exe)?$/i,
    otherwise: '打开别的程序，无法确定它会做什么',
  },

  ...each('remove-item clear-content clear-recyclebin clear-item', '删除文件'),
  ...each('format-volume clear-disk initialize-disk remove-partition', '格式化或改写磁盘'),
  ...each('set-itemproperty new-itemproperty remove-itemproperty rename-itemproperty', '修改注册表或文件的属性'),
  ...each('stop-computer restart-computer', '关机、重启或注销'),
  ...each('stop-process stop-service', '结束正在运行的程序'),
  ...each(
    'invoke-expression invoke-command new-object add-type start-job import-module .',
    '运行另一段命令，无法确定它会做什么',
  ),
  ...each('invoke-webrequest invoke-restmethod start-bitstransfer', '访问网络，也可能访问本机的服务'),
  ...each('new-service set-service register-scheduledtask set-scheduledtask', '改变会自己启动的程序'),
  ...each('set-acl set-executionpolicy', '改变权限'),
  // They load the module that has the command, and so run it.
  ...each('get-command get-help', '可能运行装在用户目录里的模块'),
  // On Windows, it starts from the folder that a file of settings names.
  npm: '安装软件包，或运行项目里的脚本',
  'sort.exe': 'sort.exe 可能覆盖文件',
  'invoke-item': '打开别的程序，无法确定它会做什么',
  'rename-item': '重命名文件，可能覆盖已有的文件',
};

/** Short names that PowerShell runs a cmdlet by, even if there is a program of that name. */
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
  ...each('diff compare', 'compare-object'),
  ...each('cls clear', 'clear-host'),
  ...each('h history', 'get-history'),
  ...each('man help', 'get-help'),
  gi: 'get-item',
  gp: 'get-itemproperty',
  select: 'select-object',
  sort: 'sort-object',
  group: 'group-object',
  measure: 'measure-object',
  ft: 'format-table',
  fl: 'format-list',
  fw: 'format-wide',
  gm: 'get-member',
  sls: 'select-string',
  gsv: 'get-service',
  gcim: 'get-ciminstance',
  gwmi: 'get-wmiobject',
  gcm: 'get-command',
  gal: 'get-alias',
  sleep: 'start-sleep',
  ni: 'new-item',
  md: 'mkdir',
  sc: 'set-content',
  ac: 'add-content',
  clc: 'clear-content',
  tee: 'tee-object',
  epcsv: 'export-csv',
  ipcsv: 'import-csv',
  sp: 'set-itemproperty',
  iex: 'invoke-expression',
  icm: 'invoke-command',
  irm: 'invoke-restmethod',
  ii: 'invoke-item',
  ipmo: 'import-module',
  sajb: 'start-job',
};
