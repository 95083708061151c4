import { CALLED_WITH_NOTHING, calledWith, each, NONE, type Program } from '../program.ts';
import { RISKS } from '../risks.ts';

/** Kinds of what a Mac tells of itself, without its logs and the profiles of a company, which may hold passwords. */
const PARTS =
  /^SP(AirPort|Applications|Audio|Bluetooth|Camera|Displays|Fonts|Hardware|InstallHistory|Memory|NVMe|Network|Power|Printers|SerialATA|Software|Storage|Thunderbolt|USB)DataType$/;

/** For a program that only tells something when it is called with nothing but its first argument. */
const ALONE: Program = { operands: /^/, mostOperands: 1 };

/** Programs that only macOS has. */
export const MAC: Record<string, Program> = {
  ...each('sw_vers vm_stat', CALLED_WITH_NOTHING),
  ...calledWith('sw_vers', '-productName -productVersion -buildVersion --productVersion', { operands: /^-/ }),
  system_profiler: { options: '-json -xml -detailLevel:', joins: 'nothing', first: PARTS, operands: PARTS },
  diskutil: { operands: /^(list|info|apfs|internal|external|physical|\/|(\/dev\/)?disk\w+|\/Volumes\/[^/]+)$/ },
  memory_pressure: { options: '-Q', operands: NONE },
  // Unlike the one of Linux, it shows no arguments of programs.
  ...calledWith('top', '-l', { options: '-l: -n: -o: -s: -stats: -u', joins: 'nothing', operands: NONE }),
  ...calledWith('pmset', '-g', { operands: /^(-g|batt|ps|stats|custom|cap|sched|assertions|therm|log)$/ }),
  // Elsewhere in there lies the token by which a lost Mac is found.
  ...calledWith('ioreg', '-rn -rc', { operands: /^(-rn|-rc|-l|-w0|AppleSmartBattery)$/ }),
  ...calledWith('csrutil fdesetup tmutil', 'status', ALONE),
  ...calledWith('tmutil', 'latestbackup listbackups destinationinfo', ALONE),
  ...calledWith('spctl', '--status', ALONE),
  ...calledWith('launchctl shortcuts', 'list', ALONE),
  ...calledWith('softwareupdate', '-l --list --history', ALONE),
  ...calledWith('sharing', '-l', ALONE),
  ...calledWith('xcode-select', '-p --print-path', ALONE),

  ...calledWith('ipconfig', 'getifaddr getsummary getoption', { operands: /^\w+$/ }),
  ...calledWith('scutil', '--get --dns --nwi --proxy', {
    operands: /^(--(get|dns|nwi|proxy)|ComputerName|LocalHostName|HostName)$/,
  }),
  ...calledWith(
    'networksetup',
    '-listallhardwareports -listallnetworkservices -listpreferredwirelessnetworks -getairportnetwork -getairportpower ' +
      '-getinfo -getdnsservers -getcomputername -getmacaddress -getwebproxy',
    { operands: /^(-(list|get)\w+|[\w][\w -]*)$/ },
  ),

  // Other settings may hold keys, or the texts that the user has short forms for.
  ...calledWith('defaults', 'read', {
    options: '-g!=appleinterfacestyle|applelanguages|applelocale',
    joins: 'nothing',
    operands: /^read$/,
    otherwise: RISKS.defaults!,
  }),
  ...calledWith('dscl', '.', { operands: /^(\.|-?list|\/(Users|Groups))$/ }),
  ...calledWith('osascript', '-e', { operands: /^(-e|(output volume of \()?get volume settings\)?)$/ }),
  say: { options: '-v: -r:', operands: /^[^-]/ },
  jot: { options: '-r', operands: /^[\d.]+$/ },

  mdfind: { options: '-name: -onlyin< -count -literal: -interpret', joins: 'nothing', operands: /^/ },
  mdls: { options: '-name= -raw', joins: 'nothing' },
  xattr: { options: '-l -p=' },
  ...calledWith('sips', '-g', { options: '-g=', joins: 'nothing' }),
  afinfo: { options: '-b' },
  ...calledWith('plutil', '-p', { options: '-p', joins: 'nothing' }),
  // Without `-o -`, the file itself is changed.
  ...calledWith('plutil', '-convert', { options: '-convert=json|xml1 -o!=-', joins: 'nothing' }),
  textutil: {
    options: '-convert!=txt -stdout! -noload!',
    joins: 'nothing',
    // Only the first file is printed.
    mostOperands: 1,
    otherwise: 'textutil 可能写入别的文件，或去网上取文档里的图片',
  },
  md5: { options: '-q -r -s=' },
  shasum: { options: '-a= -b -t' },
};
