import { calledWith, each, HOST, NONE, PINGS, type Program } from '../program.ts';
import { RISKS } from '../risks.ts';
import { VERSION, VERSIONS } from '../versions.ts';

/** What `ps` may show of each program: not its arguments, which may hold keys. */
const FIELDS = 'pid ppid user comm ucomm %cpu pcpu cpu %mem pmem mem rss vsz etime time stat nice start'.split(' ');

/** Programs that tell of the computer: its clock, its parts, its network, and what is installed. */
export const COMPUTER: Record<string, Program> = {
  // BusyBox and macOS set the clock by a second operand, `+1` among them, but never by one with a placeholder.
  date: { options: '-u -R -I -d: -v: -r= --date: --iso-8601[=] --rfc-3339: --utc', operands: /^\+.*%/ },
  // With `-j`, a Mac only calculates. Others don't know that, and refuse the call.
  ...calledWith('date', '-j', { options: '-j -u -f: -v:', operands: 'texts' }),
  numfmt: { options: '--to: --from: --suffix: --format:', operands: /^\d+\w?$/ },
  ...each('cal ncal', { options: '-# -y -m -j -h -w -M -S', operands: /^\w+$/ }),

  ...each('whoami nproc lscpu lsmem lsmod lsusb users groups hostnamectl timedatectl arch uuidgen', {
    options: '',
    operands: NONE,
  }),
  ...each('mount findmnt iwconfig xrandr', { options: '', operands: NONE }),
  uptime: { options: '-p -s', operands: NONE },
  last: { options: '-# -n:', operands: /^(reboot|shutdown)$/ },
  who: { options: '-b -q -u -H', operands: NONE },
  id: { options: '-u -g -G -n', operands: NONE },
  uname: { options: '-a -s -r -m -n -v -p -o', operands: NONE },
  hostname: { options: '-s -f -I', operands: NONE },
  free: { options: '-h -m -g -k -b -t -w', operands: NONE },
  locale: { options: '-a', operands: NONE },
  sysctl: { options: '-n -a', operands: /^[\w.]+$/ },
  getconf: { options: '', operands: /^[A-Z_]+$/ },
  lsb_release: { options: '-a -d -s -r -c -i', operands: NONE },
  lsblk: { options: '-f -a -d -p -n -b -l -o: --output:', operands: NONE },
  lspci: { options: '-v -k -n -m', operands: NONE },
  lshw: { options: '-short -C: -class:', joins: 'nothing', operands: NONE },
  sensors: { options: '-f -u -j -A', operands: NONE },
  'nvidia-smi': { options: '-L --query-gpu: --format:', operands: NONE },
  acpi: { options: '-b -a -t -i -V', operands: NONE },
  'fc-list': { options: '', operands: /^:?[\w=:-]*$/ },
  ...calledWith('openssl', 'rand', { options: '-base64 -hex', joins: 'nothing', operands: /^(rand|\d+)$/ }),
  lpstat: { options: '-p -d -a -r', operands: NONE },
  upower: { options: '-e -d -i=', operands: NONE },
  dpkg: { options: '-l -s -L', operands: /^[\w.+*-]+$/ },
  ...VERSIONS,
  ...calledWith('bash', '--version', VERSION),
  // What stands there without a dash may be options, too, as in `ps aux`.
  ps: {
    options:
      `-A -e -a -x -c -m -r -p: -o!=${FIELDS.flatMap((field) => [field, `${field}=`]).join('|')} ` +
      `--sort=${FIELDS.flatMap((field) => [field, `-${field}`]).join('|')}`,
    operands: NONE,
    otherwise: RISKS.ps!,
  },
  pgrep: { options: '-l -x -c -i', operands: /^[\w.+-]+$/ },

  ifconfig: { options: '-a', operands: /^(en|eth|wl|lo)\w*$/, mostOperands: 1 },
  ip: {
    options: '-4 -6 -s -o -c -br -brief -color',
    joins: 'nothing',
    first: /^(a|addr|address|r|route|l|link|n|neigh)$/,
    operands: /^(show|dev|default|(en|eth|wl|lo)\w*)$/,
  },
  ss: { options: '-t -u -l -n -a -p -s -4 -6', operands: NONE },
  netstat: { options: '-a -b -n -t -u -l -p -r -i -s', operands: /^(tcp|udp)$/ },
  lsof: { operands: /^(-[nPti]+|(-i)?(tcp|udp)?:\d+|-iTCP|-sTCP:LISTEN)$/i },
  ...calledWith('route', '-n get', { operands: /^(-n|get|default)$/ }),
  arp: { options: '-a -n', operands: NONE },
  iwgetid: { options: '-r', operands: NONE },
  nmcli: { options: '', operands: /^(device|dev|connection|con|general|status|show)$/ },
  ping: { options: '-c= -W= -4 -6 -n -q', operands: HOST, otherwise: PINGS },
  ...each('nslookup host traceroute', { options: '', operands: HOST, otherwise: PINGS }),
};
