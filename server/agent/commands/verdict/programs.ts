import { each, HOST, NONE, PINGS, type Program } from './program.ts';

/**
 * The programs of Linux and macOS that run without a question at "auto", and in which ways. The user is asked about all
 * others.
 *
 * A program belongs here only if its manuals, those of GNU, BSD and BusyBox, show that called in this way it starts no
 * other program, deletes nothing, and reads no settings, no list of files and no variable that anybody but the user could
 * have set. `git`, `npm` and their like do all that, so there is no harmless way to call them.
 *
 * No program here makes or moves a link, or moves a folder. So no part of a command can change where the paths in the
 * other parts lead, and each part is judged by itself.
 */
export const PROGRAMS: Record<string, Program> = {
  ...each('echo true false : basename dirname realpath', { operands: 'texts' }),
  // Other placeholders calculate, and in some shells that runs commands.
  printf: { options: '', first: /^([^%]|%[%s])*$/, operands: 'texts' },
  seq: { options: '', operands: /^\d+$/ },
  sleep: { options: '', operands: /^\d+(\.\d+)?[smh]?$/ },
  exit: { options: '', operands: /^\d+$/ },
  // `-eq` and `-v` calculate, and in some shells that runs commands.
  ...each('test [', { options: '-f= -d= -e= -s= -r= -w= -x= -n= -z=', joins: 'nothing' }),

  cd: { options: '', enters: 'home' },
  pwd: { options: '-P -L', operands: NONE },
  ls: {
    options:
      '-a -A -l -h -t -r -R -S -d -F -i -s -p -n -1 --all --almost-all --human-readable --reverse --recursive ' +
      '--color[=] --sort= --time-style= --group-directories-first --full-time',
  },
  tree: { options: '-L= -a -d', joins: 'letters' },
  find: {
    options:
      '-name= -iname= -path= -ipath= -type= -size= -mtime= -mmin= -newer= -maxdepth= -mindepth= -empty -prune ' +
      '-print -print0 -ls -not -o -a -or -and',
    joins: 'nothing',
    otherwise: 'find 可能删除找到的文件，或对它们运行别的命令',
  },
  stat: { options: '-c= -f= -L -x --format=' },
  du: { options: '-s -h -a -c -k -m -b -d= --max-depth=' },
  df: { options: '-h -k -m -a -i -l' },

  cat: { options: '-n -b -s -A -e -t -v' },
  head: { options: '-# -n= -c= -q -v --lines= --bytes=' },
  tail: { options: '-# -n= -c= -q -v --lines= --bytes=' },
  wc: { options: '-l -w -c -m' },
  sort: { options: '-b -d -f -g -h -i -M -n -r -R -u -V -s -k= -t=' },
  // The second file would be written.
  uniq: { options: '-c -d -u -i -f= -s= -w=', operands: NONE },
  cut: { options: '-d= -f= -c= -b= -s' },
  tr: { options: '-d -s -c', operands: 'texts' },
  ...each('md5sum sha256sum tac nl rev paste comm cmp', { options: '' }),
  grep: {
    options:
      '-# -r -n -i -l -L -c -v -w -x -o -h -H -s -q -E -F -P -A= -B= -C= -m= ' +
      '--color[=] --include= --exclude= --exclude-dir=',
    first: /^/,
    searches: true,
  },
  sed: {
    options: '-n -E',
    first: /^(\d+|\$)?(,(\d+|\$))?p$/,
    otherwise: 'sed 可能改写文件或运行别的命令',
  },
  awk: {
    options: '-F=',
    first: /^\{ *print( *\$\w+([ ,]+\$\w+)*)? *\}$/,
    otherwise: '运行一段 awk 代码，无法确定它会做什么',
  },

  command: { options: '-v=', joins: 'nothing', operands: NONE },
  ...each('which type', { options: '', operands: /^[\w.+-]+$/ }),
  // BusyBox and macOS set the clock by a second operand, `+1` among them, but never by one with a placeholder.
  date: { options: '-u -R', operands: /^\+.*%/ },
  ...each('whoami uptime nproc lscpu lsblk sw_vers ifconfig', { options: '', operands: NONE }),
  id: { options: '-u -g -G -n', operands: NONE },
  uname: { options: '-a -s -r -m -n -v -p', operands: NONE },
  hostname: { options: '-s -f -I', operands: NONE },
  free: { options: '-h -m -g', operands: NONE },
  ip: { options: '', first: /^(a|addr|address|r|route)$/, operands: /^show$/ },
  ping: { options: '-c=', operands: HOST, otherwise: PINGS },

  mkdir: { options: '-p -v', writes: 'folders' },
  touch: { options: '', writes: 'files' },
  // Folders are never copied without a question: they may hold links, which would then lead elsewhere.
  cp: { options: '-v -n -p', writes: 'copy', otherwise: '复制整个文件夹，或可能覆盖已有的文件' },
  mv: { options: '-v -n', writes: 'move', otherwise: '移动文件夹，或可能覆盖已有的文件' },
};
