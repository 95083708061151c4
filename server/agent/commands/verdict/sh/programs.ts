import { calledWith, each, NONE, type Program } from '../program.ts';
import { isHarmlessAwk } from './awk.ts';
import { COMPUTER } from './computer-programs.ts';
import { MAC } from './mac-programs.ts';
import { isHarmlessSed } from './sed.ts';

/**
 * Lists what is in an archive. Its name mustn't lead to another computer, or to a list of further arguments, and neither
 * may a name that fits a pattern.
 */
const ARCHIVE: Program = { fileNames: /^(-?[tvzjJ]+f|[^-@:*?[/][^:*?[/]*(\/[^:]*)?|\/[^:]*)$/ };

/** What shows the environment, names files or reads them, in a program for `jq`. */
const JQ_RISKS = /(?<![.\w])(env|ENV|__prog_args|input_filename|include|import|modulemeta|get_search_list)(?!\w)/;

/**
 * The programs of Linux and macOS that run without a question at "auto", and in which ways. The user is asked about all
 * others. A name with a first argument behind it stands for the calls that begin so.
 *
 * A program belongs here only if its manuals, those of GNU, BSD and BusyBox, show that called in this way it starts no
 * other program, deletes nothing, and reads no settings, no list of files and no variable that anybody but the user could
 * have set. `git`, `npm` and their like do all that, so there is hardly a harmless way to call them.
 *
 * No program here makes or moves a link, or moves a folder. So no part of a command can change where the paths in the
 * other parts lead, and each part is judged by itself.
 */
export const PROGRAMS: Record<string, Program> = {
  ...COMPUTER,
  ...MAC,

  ...each('echo printf true false : test [ basename dirname expr', { operands: 'texts' }),
  seq: { options: '', operands: /^\d+$/ },
  sleep: { options: '', operands: /^\d+(\.\d+)?[smh]?$/ },
  exit: { options: '', operands: /^\d+$/ },
  read: { options: '-r', operands: /^[a-z][a-z\d_]*$/ },

  cd: { options: '', enters: 'home', otherwise: '换到一个事先看不出的文件夹' },
  pwd: { options: '-P -L', operands: NONE },
  readlink: { options: '-f -n', onlyLists: true },
  realpath: { options: '-e -m -s -q', onlyLists: true },
  ls: {
    options:
      '-a -A -l -h -t -r -R -S -d -F -i -s -p -n -1 -c -u -U -C -x -m -Q -g -o -G -k -T -X -N --all --almost-all ' +
      '--human-readable --reverse --recursive --color[=] --sort= --time= --time-style= --group-directories-first ' +
      '--full-time --directory --inode --size',
    onlyLists: true,
  },
  tree: {
    options: '-L= -P= -I= -a -d -h -s -f -D -C -t -r -p -i -N --du --dirsfirst --noreport',
    joins: 'letters',
    onlyLists: true,
  },
  find: {
    options:
      '-name: -iname: -path: -ipath: -wholename: -regex: -iregex: -regextype: -type: -size: -perm: -user: -printf: ' +
      '-mtime: -mmin: -atime: -amin: -ctime: -cmin: -newer= -newermt: -newerBt: -maxdepth: -mindepth: -empty -prune -xdev ' +
      '-daystart -quit -print -print0 -ls -not -o -a -or -and',
    joins: 'nothing',
    onlyLists: true,
    otherwise: 'find 可能删除找到的文件，或对它们运行别的命令',
  },
  stat: { options: '-c= -f= -t= -L -x -s --format= --printf=', onlyLists: true },
  du: {
    options:
      '-s -h -a -c -k -m -b -x -d= -t= --max-depth= --apparent-size --summarize --human-readable --total --exclude= --time',
    onlyLists: true,
  },
  df: { options: '-h -H -k -m -a -i -l -T -P --human-readable --total --output[=]', onlyLists: true },
  file: { options: '-b -i -I -L -h -k --brief --mime --mime-type --mime-encoding' },

  cat: { options: '-n -b -s -A -e -t -v' },
  head: { options: '-# -n= -c= -q -v --lines= --bytes=' },
  tail: { options: '-# -n= -c= -q -v --lines= --bytes=' },
  wc: { options: '-l -w -c -m -L --lines --words --bytes --chars' },
  sort: {
    options:
      '-b -d -f -g -h -i -M -n -r -R -u -V -s -c -k= -t= --reverse --unique --numeric-sort --human-numeric-sort ' +
      '--key= --field-separator=',
  },
  // A second file would be written.
  uniq: { options: '-c -d -D -u -i -f= -s= -w= --count --repeated', mostOperands: 1 },
  xxd: { options: '-p -u -b -c= -g= -l= -s=', joins: 'letters', mostOperands: 1 },
  cut: { options: '-d= -f= -c= -b= -s --delimiter= --fields= --output-delimiter= --complement' },
  tr: { options: '-d -s -c', operands: 'texts' },
  ...each('tac rev factor', { options: '' }),
  ...each('md5sum sha1sum sha224sum sha256sum sha384sum sha512sum b2sum cksum sum', { options: '-b -t' }),
  ...each('zcat gzcat bzcat xzcat', { options: '' }),
  nl: { options: '-b= -n= -s= -w= -v=' },
  paste: { options: '-d= -s' },
  join: { options: '-t= -1= -2= -j= -a= -v= -o= -e= -i' },
  column: { options: '-t -x -s= -o= -c= -N= -R=' },
  fold: { options: '-w= -s -b' },
  fmt: { options: '-w= -#' },
  ...each('expand unexpand', { options: '-t=' }),
  comm: { options: '-# --nocheck-order' },
  cmp: { options: '-s -l -b -n=' },
  diff: {
    options:
      '-u -c -r -q -s -y -i -w -b -B -a -N -E -t -U= -C= -W= -x= --brief --recursive --side-by-side --color[=] ' +
      '--suppress-common-lines --unified[=] --ignore-case --ignore-all-space --ignore-space-change ' +
      '--ignore-blank-lines --strip-trailing-cr',
    opensFound: true,
    followsLinks: true,
  },
  shuf: { options: '-e -r -n= -i=' },
  iconv: { options: '-f= -t= -c -l --from-code= --to-code=' },
  od: { options: '-c -x -b -d -v -A= -t= -N= -j= -w=' },
  hexdump: { options: '-C -c -b -x -v -n= -s=' },
  base64: { options: '-d -D -i< -w= --decode --wrap=', mostOperands: 1 },
  bc: { options: '-l -q' },
  grep: {
    options:
      '-# -r -n -i -l -L -c -v -w -x -o -h -H -s -q -a -b -z -I -E -F -G -P -A= -B= -C= -m= -e~ --count --ignore-case ' +
      '--line-number --files-with-matches --only-matching --color[=] --include* --exclude= --exclude-dir=',
    first: /^/,
    opensFound: '-r',
  },
  sed: {
    options: '-n -E -r -e~ --quiet --expression~',
    first: { test: isHarmlessSed },
    otherwise: 'sed 可能改写文件或运行别的命令',
  },
  ...each('awk gawk mawk', {
    options: '-F= -v=',
    first: { test: isHarmlessAwk },
    otherwise: '这段 awk 代码可能写入别的文件，或运行别的命令',
  }),
  jq: {
    options: '-r -c -S -n -s -e -M -C -j -a --raw-output --compact-output --sort-keys --slurp --null-input --tab',
    first: { test: (program) => !JQ_RISKS.test(program) },
    otherwise: 'jq 的这种用法可能读取别的文件或环境变量',
  },

  ...calledWith('tar', '-tf -tvf -tzf -tzvf -tvzf -ztvf -ztf -tjf -tjvf -tJf -tJvf tf tvf tzf tzvf ztvf tjf', ARCHIVE),
  ...calledWith('7z 7za 7zz unrar', 'l', ARCHIVE),
  ...calledWith('unzip', '-l -v -Z -Z1 -lq -p -qp', { options: '-l -v -q -Z -1 -p' }),
  pdftotext: { options: '-layout -raw -nopgbrk -q -f= -l= -enc=', joins: 'nothing', last: '-' },
  zipinfo: { options: '-1 -l -s -m -h -t' },
  ...calledWith('gzip', '-l', { options: '-l' }),

  command: { options: '-v!', joins: 'nothing', operands: /^[\w.+-]+$/ },
  which: { options: '-a', operands: /^[\w.+-]+$/ },
  type: { options: '', operands: /^[\w.+-]+$/ },

  mkdir: { options: '-p -v', writes: 'folders' },
  mktemp: { options: '-d', operands: NONE },
  touch: { options: '', writes: 'files' },
  // Folders are never copied without a question: they may hold links, which would then lead elsewhere.
  cp: { options: '-v -n -p', writes: 'copy', otherwise: '复制整个文件夹，或可能覆盖已有的文件' },
  mv: { options: '-v -n', writes: 'move', otherwise: '移动文件夹，或可能覆盖已有的文件' },
};
