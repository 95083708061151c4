/*
 * Tells which calls of a command in PowerShell count as harmless, as tables of allowed options and
 * operands looked up by name. A name first goes through `nameOf`, which lowers its case and turns
 * a short name into that of its cmdlet, or else drops `.exe`. With the result, `programOf` looks
 * among the cmdlets and then among the Windows programs. The reader also uses `nameOf` alone, to
 * recognise a call however it was written. Keys in these tables must be lower-case and without
 * `.exe`, or no lookup reaches them.
 */
import { programIn, type Word } from '../call.ts';
import { CALLED_WITH_NOTHING, each, HOST, NONE, PINGS, type Program } from '../program.ts';
import { VERSIONS } from '../versions.ts';
import { CIM_CLASS, CMDLETS } from './cmdlets.ts';

/** The programs of Windows that run without a question, without their ending. */
const WINDOWS_PROGRAMS: Record<string, Program> = {
  ...VERSIONS,
  ipconfig: { options: '', operands: /^\/all$/i },
  ...each('hostname systeminfo getmac driverquery quser', CALLED_WITH_NOTHING),
  whoami: { options: '', operands: /^\/(user|groups|priv)$/i },
  // The arguments of other programs aren't shown.
  tasklist: {
    options: '',
    operands:
      /^(\/(v|svc|nh|fi|fo)|csv|table|list|(imagename|pid|status|memusage|windowtitle) (eq|ne|gt|lt|ge|le) [\w.* -]+)$/i,
  },
  tree: { options: '/f /a', joins: 'nothing' },
  where: { options: '', operands: /^[\w.+-]+$/ },
  // Only what comes through the pipe is searched.
  findstr: { options: '/i /n /v /r /l /x /b /e', joins: 'nothing', first: /^([^/]|\/c:)/i, operands: NONE },
  netstat: { options: '-a -n -o -r -s -e', operands: /^\/(a|n|o|r|s|e)+$/i },
  arp: { options: '-a', operands: NONE },
  route: { options: '', operands: /^(print|-4|-6)$/i },
  chcp: { options: '', operands: /^65001$/ },
  powercfg: {
    options: '/l /list /a /q /query /getactivescheme -l -list -a -q -query -getactivescheme',
    joins: 'nothing',
    operands: /^(scheme|sub)_[a-z]+$|idle$/i,
  },
  netsh: {
    options: '',
    first: /^(wlan|interface|int)$/i,
    operands: /^(ip|ipv4|ipv6|show|profiles?|interfaces?|networks?|drivers?|config|addresses|dns|mode=bssid)$/i,
    otherwise: '改变系统设置，或显示密码',
  },
  wmic: {
    options: '',
    first: /^(path|os|cpu|bios|baseboard|diskdrive|logicaldisk|memorychip|computersystem|csproduct|nic)$/i,
    operands: new RegExp(`^(${CIM_CLASS}|(?!(call|create|delete|set|where|assoc|commandline)$)[a-z]+(,[a-z]+)*)$`, 'i'),
    otherwise: '改变系统设置，或看到别的程序的参数',
  },
  certutil: { options: '-hashfile<', joins: 'nothing', operands: /^(md5|sha1|sha256|sha384|sha512)$/i },
  ping: { options: '-n= -4 -6', joins: 'nothing', operands: HOST, otherwise: PINGS },
  ...each('nslookup tracert', { options: '-d', operands: HOST, otherwise: PINGS }),
};

/** The short names by which PowerShell runs a cmdlet, even if there is a program of that name. */
const ALIASES: Record<string, string> = {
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
  ...each('fhx', 'format-hex'),
  ...each('diff compare', 'compare-object'),
  ...each('gp', 'get-itemproperty'),
  gi: 'get-item',
  pushd: 'push-location',
  popd: 'pop-location',
  rvpa: 'resolve-path',
  cvpa: 'convert-path',
  ipcsv: 'import-csv',
  tee: 'tee-object',
  gm: 'get-member',
  gu: 'get-unique',
  gal: 'get-alias',
  gsv: 'get-service',
  gtz: 'get-timezone',
  gin: 'get-computerinfo',
  gip: 'get-netipconfiguration',
  tnc: 'test-netconnection',
  oh: 'out-host',
  fw: 'format-wide',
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
  // PowerShell ignores case in command names, while the keys of the tables are matched exactly.
  const plain = name.toLowerCase();
  // The alias is sought while the ending is still there, because `where` and `where.exe` are
  // different things: the first becomes `where-object`, the second misses the aliases and becomes
  // `where`, the program. `hasOwn` keeps a name such as `constructor` from finding what every
  // object inherits. An alias is followed for one step only, so its value has to be the final
  // name.
  return Object.hasOwn(ALIASES, plain) ? ALIASES[plain]! : plain.replace(/\.exe$/, '');
}

/** The harmless ways to call the cmdlet or program that PowerShell runs under a name. */
export function programOf(name: string, first?: Word): Program | undefined {
  // The ending may be gone from `known`, so the test below has to look at `name` again.
  const known = nameOf(name);
  // A cmdlet goes before a program of the same name, as in PowerShell, unless `.exe` was written,
  // which always asks for a program. The entry is copied, so that the mark `isCmdlet` doesn't end
  // up in the shared table.
  if (Object.hasOwn(CMDLETS, known) && !/\.exe$/i.test(name)) return { ...CMDLETS[known], isCmdlet: true };
  // Only here does `first` matter; for a cmdlet it is ignored.
  return programIn(WINDOWS_PROGRAMS, known, first);
}
