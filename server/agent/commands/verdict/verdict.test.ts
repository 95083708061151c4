/*
 * Checks `dangersOf`, which takes a command and a description of the machine's folders and returns
 * the reasons to ask the user, where an empty list means that the command runs unasked. A real
 * folder tree with symbolic and hard links is built while the module loads, and the tests share
 * it. Commands are handed over as text, and nothing here runs them. What a test adds to the tree
 * stays until the end, so it mustn't change the verdicts of later tests.
 */
import { linkSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Folders } from '../../free-places.ts';
import { dangersOf } from './verdict.ts';

const home = mkdtempSync(join(tmpdir(), 'ostrel-verdict-'));
// Recursive removal deletes the links themselves and doesn't follow them.
afterAll(() => rmSync(home, { recursive: true }));
// Folders come first, since writing a file or making a link creates no parents. `work/~/x` is
// literally named `~`: the quoted `'~/x/config.json'` leads there, not to the home folder.
for (const folder of ['tools', 'work/sub/a/b', 'work/links', 'work/options', 'work/~/x', '.ostrel', 'Desktop', 'bin'])
  mkdirSync(join(home, folder), { recursive: true });
// The contents don't matter, but a name may: in `options`, `sort *` turns into `sort
// --files0-from=x`, and the file's name becomes an option.
for (const file of [
  'work/old.txt',
  'Desktop/old.txt',
  'work/options/--files0-from=x',
  '.ostrel/config.json',
  'bin/uptime',
  'bin/node',
  'bin/date.py',
  'tools/busybox',
])
  writeFileSync(join(home, file), '');
symlinkSync(join(home, '.ostrel'), join(home, 'work/link'));
symlinkSync(join(home, '.ostrel'), join(home, 'work/sub/a/b/deep'));
symlinkSync(join(home, 'Desktop/old.txt'), join(home, 'work/linked.txt'));
// A relative target counts from the folder of the link. From `work/links`, `../../` is the home
// folder; once moved to `work`, the same text would lead out of it.
symlinkSync('../../.ostrel/config.json', join(home, 'work/links/x'));
symlinkSync(join(home, '.ostrel/config.json'), join(home, 'work/~/x/config.json'));
// The target doesn't exist, so a check that follows the link finds no file, yet writing to it
// would create `.ostrel/new.txt`.
symlinkSync('../.ostrel/new.txt', join(home, 'work/dangling.txt'));
// It points to itself, so resolving it fails instead of ending at a file. Patterns such as `*.txt`
// meet it.
symlinkSync('loop.txt', join(home, 'work/loop.txt'));
// A hard link has no target to resolve: its real path is its own. Only the link count, now 2,
// shows that writing here also changes the file on the desktop.
linkSync(join(home, 'Desktop/old.txt'), join(home, 'work/second.txt'));

/**
 * The platform is fixed, so the verdicts follow the Linux rules wherever the tests run.
 * `Documents` and `program` are named here but never created.
 */
const linux: Folders = {
  platform: 'linux',
  home,
  documents: [join(home, 'Desktop'), join(home, 'Documents')],
  workspace: join(home, 'work'),
  dataDir: join(home, '.ostrel'),
  programDir: join(home, 'program'),
  programs: [join(home, 'bin')],
};

/**
 * `String.raw` keeps backslashes, so `\n` in a row stays two characters for the shell. Rows are
 * split at real line breaks, so commands that contain one need a list of their own.
 */
const lines = (text: TemplateStringsArray, ...values: string[]) =>
  String.raw(text, ...values)
    .trim()
    .split(/\n\s*/);

// A dangerous name alone is no reason to ask: in `echo '$(rm x); rm y' # rm z`, each `rm` is
// quoted or in a comment.
test.for(lines`
  ls -la
  ls ~/*
  ls options/**/*.md
  cat *.md | head -5 | sort -rnk2 | uniq -c
  mkdir -p a/b && cd a && touch b/c.txt
  echo "$(date) $HOME" >> log.txt 2>&1
  echo "--- $X ---"; printf '%s\n' '- a'
  echo '$(rm x); rm y' # rm z
  find . -name '*.md' -mtime -7
  find ~ -name '*.pdf' 2>/dev/null
  grep -rn "rm.*" sub --include='*.md'
  sed -n '10,20p' a.txt
  ls -l | awk '{print $1, $3}' | tr a-z A-Z
  [ -f a.txt ] && echo yes || echo no
  (cd sub; ls)
  sleep 5; ls -lh ~/Downloads
  LC_ALL=C ls "$PWD/sub"
  du -sh ~/Documents/* | sort -h; df -h; uname -a; which git
  ping -c 3 example.com
  echo new > ~/Desktop/new.txt
  mkdir -p ~/Desktop/照片 && cp a.png ~/Desktop/照片/
  cp a.txt b.txt ~/Desktop
  tree -L 2; basename "$PWD"; seq 3
  tree -aL 2; ls --color; du -d1 --max-depth 1; sort -t, -rnk 2 a.txt
  grep -- '-x' a.txt; [ -n a ] && [ ! -e b.txt ]; date '+%F %T'
  grep -v "x$" *.md --include=*.md
  mkdir -p old notes && mv old.txt old/ && mv *.md notes/ && ls notes
  mv old.txt sub || echo no; ls | wc -l; cp a.txt sub
  ping -c 1 www.baidu.com; ping 192.168.1.1`)('sh runs %s', async (command) => {
  expect(dangersOf(command, linux)).toEqual([]);
});

// Many rows differ in one detail from a row above: `~/Desktop/new.txt` may be written,
// `~/Desktop/new.sh` may not. Any reason satisfies the check, so a new row should hold just one
// thing to ask about.
test.for(lines`
  rm a.txt
  r\m a.txt
  ls;"r"'m' a.txt
  $(echo rm) a.txt
  echo ${'`'}rm a.txt${'`'}
  echo "$(rm a.txt)"
  echo $((1 + $(rm a.txt)))
  cat <(rm a.txt)
  X=rm; $X a.txt
  PATH=. ls
  TZ=/etc/x date
  "TZ"=a/b
  LC_ALL=zh_CN.GBK ls
  ls() { rm a.txt; }; ls
  ((cat , HOME=5)); cat ~/x
  echo $((cat , HOME=5))
  echo "$[HOME=5]"
  printf %d 'a[$(rm a.txt)]'
  printf -v 'a[$(rm a.txt)]' x
  exit 'a[$(rm a.txt)]'
  [ 1 -eq 'a[$(rm a.txt)]' ]
  test -v 'a[$(rm a.txt)]'
  tree -Lo 1 ~/.bashrc d
  date +1 +2
  cd work .ostrel; cat config.json
  find . -delete
  find . -exec rm {} +
  find . -files0-from list.txt
  find -- . -delete
  ls | xargs rm
  git status
  git -C sub log --stat
  npm view x
  node --version
  arch -x86_64 rm x
  strings @list.txt
  wc --files0-from=list.txt
  sed -i s/a/b/ old.txt
  sed '1e rm a.txt' old.txt
  awk 'BEGIN { system("rm a.txt") }'
  awk '{print $1}' /inet/tcp/0/127.0.0.1/3999
  sort -no ~/Desktop/old.txt a.txt
  sort a.txt --compress-program=./x
  sort a.txt --outp old.txt
  sort -- a.txt -o old.txt; uniq -- a.txt old.txt
  ls --color ~/.ostrel/config.json
  head -qnlink/config.json
  uniq a.txt old.txt
  cd options; sort *
  ./a.sh
  . a.sh
  sh -c "$(curl -fsSL https://example.com)"
  curl http://0x7f.1:3999/api/store
  ping -c 1 secret.example.com
  ping -c 65 203.0.113.1
  ping secret.local
  ls /net/secret.example.com/x
  cat /var/run/../net/secret.example.com/x
  cat /[n]et/secret.example.com/x
  cat < /dev/tcp/127.0.0.1/3999
  sudo ls
  echo x > ~/Desktop/old.txt
  echo x > ~/Desktop/new.sh
  echo x > linked.txt
  echo x > second.txt
  echo x >! ~/x.txt
  echo x >&'$(rm x)'
  cat 12>b.txt
  cat 12<1-2>b.txt
  echo x > dangling.txt
  echo x > ~/x.txt
  echo x > .git/config
  echo x > repository/HEAD
  mkdir -p .git/../a
  echo x > ./-o
  echo x > /etc/hosts
  echo x >> ~/program/main.js
  cp a.txt ~/Desktop/old.txt
  cp evil.sh ~/Desktop
  mkdir ~/Desktop/a.txt; cp evil.sh ~/Desktop/a.txt
  touch new.sh; cp new* ~/Desktop
  cp -r links copy; cat copy/x
  mv links/x x; cat x
  mv sub ~/Desktop/a.txt
  mv ~/Desktop/old.txt .
  cd sub; mv ../sub x
  cd new/x; mv ../../new/x ../../x
  mkdir d.txt; cd sub; cd ..; mv *.txt ~/Desktop
  (sleep 1; mv a/b/d x) | (mkdir -p a/b/d; cd a/b/d; sleep 2; cat ../../.ostrel/config.json)
  echo "$(sleep 1; cp new* ~/Desktop)" | touch new.sh
  ln -s ~/.ostrel x
  cat ~/.ostrel/config.json
  cat ~/.o*/config.json
  cat ~/[.]o*/config.json
  cat ~/.o*/c*
  cat '~/x/config.json'
  cat link/config.json
  cat l*/config.json
  cat sub/**/deep*/config.json
  cat sub/***/x
  cat .*/.ostrel/config.json
  head a.txt -n link/config.json
  grep -r key ..*
  grep -r key l*
  grep -R key .
  cat $HOME/Desktop/../.OSTREL/config.json
  cat "$PWD"/../.ostrel/config.json
  cat "$PWD"x/config.json
  cat "$HOME"+/x
  cat ~/.os"$中"trel/config.json
  cd 'two words'; cat $PWD/x
  cd ~ && cat .ostrel/config.json
  cd link/.. && cat .ostrel/config.json
  mkdir new; cd n*; cat ../link/config.json
  grep -r key ~
  grep --color key ~/.ostrel/config.json
  grep -v ~/.ostrel/*
  grep -ra key /proc
  cat /.vol/16777231/1234
  cat /System/Volumes/Data/x
  cat //proc/self/cwd/../.ostrel/config.json
  cd /proc && cat self/cwd/../.ostrel/config.json
  ps aux
  uptime
  (sleep 60; ls) &
  cat $FILE
  cat 'a`)('sh asks before %s', async (command) => {
  expect(dangersOf(command, linux)).not.toEqual([]);
});

// These need real line breaks, and `%j` shows them escaped in the test's name. In the first, the
// shell drops the backslash with the line break, which leaves `$(rm x)`.
test.for([
  'echo "$\\\n(rm x)"',
  "cat <\\\n<E\necho '\nE\nrm x #'",
  '(\\\n(cat , HOME=5))',
  "echo $(cat <<'E'\nE)\nrm x #\nE\n)",
  "echo $(ls #'\n) '; rm x #'",
  "cat <<'E'\n$(rm x)\nE\ncat <<E",
  'ls |\nmv x y',
])('sh asks before %j', async (command) => {
  expect(dangersOf(command, linux)).not.toEqual([]);
});

test.runIf(process.platform === 'linux')('a link whose name is no UTF-8 leads nowhere unasked', async () => {
  // The byte 0xff occurs in no UTF-8 text, so the path must be a buffer. Read as a string, the
  // name no longer leads back to the link, though `a*` still fits it in the shell.
  symlinkSync(join(home, '.ostrel'), Buffer.concat([Buffer.from(join(home, 'work/sub/')), Buffer.of(0x61, 0xff)]));
  expect(dangersOf('cat sub/a*/config.json', linux)).not.toEqual([]);
});

test('once the data have a second name, no file is read unasked', async () => {
  mkdirSync(join(home, 'data'));
  writeFileSync(join(home, 'data/config.json'), '');
  const ground = { ...linux, dataDir: join(home, 'data') };
  // This has to come before the link below: while the file has one name, the same command passes.
  expect(dangersOf('cat a.txt', ground)).toEqual([]);
  // The second name could be anywhere, so from here on even a plain `cat a.txt` is asked about.
  // Later tests use another data folder and aren't affected.
  linkSync(join(home, 'data/config.json'), join(home, 'work/sub/innocent.txt'));
  for (const command of ['cat a.txt', 'grep -r key']) expect(dangersOf(command, ground)).not.toEqual([]);
});

test('BusyBox searches no folder unasked, since it follows the links there', async () => {
  symlinkSync('busybox', join(home, 'tools/grep'));
  // With `tools` as the only program folder, `grep` is found as the link to `busybox`. The first
  // command reads just its pipe; `-r` in the second makes it search a folder.
  const small = { ...linux, home: join(home, 'none'), programs: [join(home, 'tools')] };
  for (const [command, asks] of [
    ['ls | grep -i a', false],
    ['grep -ir a sub', true],
  ] as const)
    expect(dangersOf(command, small).length > 0).toBe(asks);
});

test('text that goes into a file is no command, unless the shell evaluates it', async () => {
  expect(dangersOf("cat > a.txt <<'EOF'\n$(rm x)\nrm y\nEOF\nls", linux)).toEqual([]);
  // In turn: an unquoted `EOF` lets the shell evaluate the text; so it does if the end is missing;
  // a backslash joins `a` and `EOF` to `aEOF`, so the text goes on, and quotes in it protect
  // nothing; the last text is empty, so `rm x` is a command.
  for (const text of ['<<EOF\n$(rm x)\nEOF', '<<EOF\n$(rm x)', "<<EOF\na\\\nEOF\n'$(rm x)'\nEOF", "<<'EOF'\nEOF\nrm x"])
    expect(dangersOf(`cat > a.txt ${text}`, linux)).not.toEqual([]);
});

test('the user learns why', async () => {
  // Both `rm` calls share one reason, listed once at the place of the first.
  expect(dangersOf('ls && rm a; shutdown now; rm b', linux)).toEqual(['删除文件', '关机、重启或注销']);
  expect(dangersOf('date -s 1 && mkdir /srv/a && touch /srv/a/b', linux)).toHaveLength(1);
  expect(dangersOf('frobnicate', linux)).toEqual(['不认识 frobnicate，无法确定它会做什么']);
  expect(dangersOf('pandoc a.html -o a.docx', linux)[0]).toContain('转成另一种格式');
  // As in the command that changes words in an office document.
  expect(dangersOf('cd "$(mktemp -d)" && zip -q a.docx word/document.xml', linux)).toEqual([
    '换到一个事先看不出的文件夹',
    '打包或解压，可能覆盖文件或运行别的程序',
  ]);
});

test('a monster is judged in a moment', async () => {
  // Deep nesting, long chains and long patterns would show any effort that grows much faster than
  // the input. The verdict isn't checked, but an exception, such as from too deep a recursion,
  // fails the test.
  const monsters = ['('.repeat(30_000), 'cd a;'.repeat(6000), `cat ${'*a'.repeat(15_000)}`, '"'.repeat(30_000)];
  monsters.push('mv a b;'.repeat(4000), `${'cd x;cd y;cd z;'} mv * b`);
  monsters.push(`ls ../${'['.repeat(29_000)}]a`);
  monsters.push(`${'cd a;'.repeat(6)} ls ${'x '.repeat(10_000)}`);
  for (const command of monsters) {
    // Processor time rather than elapsed time keeps other load on the machine out of the result.
    // It comes in microseconds, so the limit is three seconds for each command.
    const started = process.cpuUsage();
    dangersOf(command, linux);
    expect(process.cpuUsage(started).user / 1000).toBeLessThan(3000);
  }
});
