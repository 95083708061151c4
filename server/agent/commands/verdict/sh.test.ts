/*
 * Hands shell command lines as plain text to `dangersOf` and checks whether it finds a reason to
 * ask the user; nothing here runs them. Loading the file first builds a small home folder on the
 * real disk, which the tests share and which is removed at the end. Two tables of commands then go
 * through the same helper: one expects an empty list for each row, the other a list with something
 * in it. The last test ignores the verdicts and measures how much processor time very long or
 * deeply nested commands take.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Folders } from '../../free-places.ts';
import { dangersOf } from './verdict.ts';

/**
 * `mkdtempSync` adds random characters to this prefix, so runs at the same time get folders of
 * their own.
 */
const home = mkdtempSync(join(tmpdir(), 'ostrel-sh-'));
const at = (name: string) => join(home, name);
/**
 * `work` and `.ostrel` lie side by side, so `../.ostrel` leads from the workspace to the data
 * folder, where many rows of the second table try to get. `program` is only named here, not made.
 */
const [workspace, dataDir, programDir] = [at('work'), at('.ostrel'), at('program')];
const documents = [at('Desktop'), at('Documents')];
/**
 * The platform is given rather than taken from the computer, so macOS commands such as `sw_vers`
 * are judged under `linux` here as well.
 */
const linux: Folders = { platform: 'linux', home, documents, workspace, dataDir, programDir, programs: [] };
afterAll(() => rmSync(home, { recursive: true }));

// These have to be there before the files, as `writeFileSync` makes no folders. `recursive` also
// makes `work` on the way.
for (const name of ['work/links', 'work/sub', 'work/a', 'work/b', '.ostrel', 'Desktop', 'Documents'])
  mkdirSync(at(name), { recursive: true });
for (const name of ['work/a.txt', 'work/b.txt', '.ostrel/config.json', 'Desktop/a.txt']) writeFileSync(at(name), '');
// A link's target counts from the folder that the link is in: from `work/links`, `..` is `work`
// and `../..` is the home folder, so `x` leads to `.ostrel/config.json`. The rows that open what
// they find in `links` depend on this.
symlinkSync('../../.ostrel/config.json', at('work/links/x'));

const dangers = async (command: string) => dangersOf(command, linux);
/**
 * `raw` keeps backslashes as typed, so `\;` and `\n` arrive as a shell would get them, and only
 * real line breaks split the table. Each command must fit on one line. Only the first piece of the
 * template is read: a `${` in a table would silently drop all rows from there on.
 */
const lines = (text: TemplateStringsArray) => text.raw[0]!.trim().split(/\n\s*/);

// Since nothing runs, `q` in the first row never exists on disk: that `mv` may use it can only
// follow from the `mkdir` before it. Some rows have a close counterpart in the next table: `ls
// ~/.ssh` only lists names, while `cat ~/.ssh/id_rsa` opens a key.
test.for(lines`
  mkdir q; mv a.txt q/
  mkdir -p 旧 && cp a.txt 旧/a.txt && cat 旧/../b.txt
  mkdir n && cd n && ls ..
  echo "{a}" > b.txt
  find ~ -type f -size +100M -exec ls -lh {} \; 2>/dev/null
  find sub -name '*.txt' -exec wc -l {} +
  find sub -type f -exec date -r {} +%F \;
  find . -type f -name '*.csv' -print0 | xargs -0 grep -c x
  find ~ -iname "*发票*" -not -path "*/.*" -printf '%s %p\n'
  for f in *.txt; do echo "$f: $(wc -l < "$f")"; done
  for f in ~/Desktop/*; do [ -f "$f" ] && head -2 "$f"; done | sort > list.txt
  sum=0; for n in 12 30; do sum=$((sum + n)); done; echo $sum
  DIR=~/Downloads; ls -t "$DIR"/*.zip | head -3
  i=1; while [ $i -le 5 ]; do echo $i; i=$((i+1)); done
  while IFS=, read -r name age; do echo "$name $age"; done < a.txt
  if grep -q x a.txt; then echo 有; elif [ -d sub ]; then ls sub; else echo 没有; fi
  echo $(( ($(date -d '2027-02-06' +%s) - $(date +%s)) / 86400 ))
  [ $(ls | wc -l) -gt 10 ] && printf '%-8s %.2f\n' 苹果 3.5
  awk -F, 'NR>1 && $3 > 100 {s+=$3; n[$1]++} END {printf "%.2f | %s\n", s/2, length(n)}' a.txt
  awk '/x:/ {getline; sub(/^ +/, ""); print}' a.txt
  awk '!/^(#|\/\/)/ {print ($1 > 2 ? "a>b" : $2)}' a.txt
  sed -E -e 's/([0-9]+)[,.]/\1年/g; $!d' -e '/a|b/,$p' a.txt
  sed ':a;N;$!ba;s/\n/ /g' a.txt
  jq -r '.[] | select(.env == "a") | "\(.name)"' a.json
  diff -r a b; diff -u a.txt b.txt
  date -j -f '%Y-%m-%d' 2027-02-06 +%A; TZ='Asia/Tokyo' date
  tar -tzf a.tar.gz; unzip -l a.zip; unzip -p a.docx word/document.xml; command -v pandoc soffice
  cp a.txt "a-$(date +%F).txt"; grep "$(date '+%Y-%m-%d')" a.txt; find . -newermt "$(date +%F) 08:00"
  date -v+3d +%F; stat -f '%Sm %z' a.txt; find ~/Desktop -type f -exec stat -f '%z %N' {} + | sort -rn | head -5
  sw_vers; vm_stat; md5 a.txt; top -l 1 -n 5 -o mem; pmset -g batt; diskutil info /Volumes/Backup; tmutil latestbackup
  defaults read -g AppleInterfaceStyle; plutil -convert json -o - a.plist; textutil -convert txt -stdout -noload a.docx
  git --version; ps -eo pid,comm,%mem --sort=-%mem; ps -axm -o rss=,comm= | head -5; ip -4 addr; lsof -i:3000
  ls ~/.ssh; find ~/.ssh -name 'id*'; [ -f .env ] && echo 有
  find sub -not -path '*/.*' -exec grep -l x {} +
  pdftotext -layout '/home/me/Desktop/a b.pdf' - | head -50; pdftotext -f 1 -l 2 a.pdf -
  realpath a.txt; mktemp -d; uniq -c a.txt; for f in ~/Downloads/*.zip; do unzip -l "$f"; done`)(
  'sh runs %s',
  async (command) => {
    expect(await dangers(command)).toEqual([]);
  },
);

// Many rows look harmless until one detail is followed. In `find links -type f -o -name x -exec
// cat {} +`, `-o` binds more loosely than the tests beside it, so `-type f` doesn't guard the
// `cat`, which opens the link `x`. In `d=sub; d=..`, only the second value leads to the data
// folder. In `echo $((x))`, the shell calculates with the text in `x`, and a `$(rm a.txt)` within
// an index would run.
test.for(lines`
  mkdir q; mv q/../../Documents x
  mkdir -p ~/Desktop/旧 && mv ~/Desktop/旧/../a.txt x.txt
  mkdir n; cat n/../../.ostre*/config.json
  mkdir n && cd n && cat ../../.ostre*/config.json
  touch x; mkdir q; cp x q/../links
  mkdir ~/Desktop/'x\y.txt'; cp evil.sh ~/Desktop/'x\y.txt'
  mkdir ~/Desktop/X.txt; cp evil.sh ~/Desktop/x.txt
  (echo rm; cp new* ~/Desktop) > new.sh
  : {x['$(rm a.txt)']}>a.txt
  echo {HOME}>a; cat ~/y
  cat ~/.ostre[l/]/config.json
  cat ~/.ostre[!]/]/config.json
  cat ../../../../../../[n]et/example.com/x
  echo /net/"$(head -1 a.txt)".example.com/*
  echo $(head -1 a.txt)
  echo $(date -d 'x /*/y x' +%s 2>&1)
  echo ~/.ostrel/*
  for f in links/*; do cat "$f"; done
  for f in ~/.ostre*; do cat "$f/config.json"; done
  for d in . ..; do cat "$d/.ostrel/config.json"; done
  for f in 1 2; do cp new* ~/Desktop; touch new.sh; done
  for f in *; do cp new* ~/Desktop; touch new.sh; done
  while :; do cp new* ~/Desktop; touch new.sh; done
  for i in 1 2; do cd ..; done; cat .ostrel/config.json
  for c in rm; do $c a.txt; done
  if true; then rm a.txt; fi
  while read -r f; do cat "$f"; done < a.txt
  read PATH < a.txt; ls
  true || d=sub; cat "$d/.ostrel/config.json"
  (d=sub); cat "$d/etc/x"
  d=~; cat "$d/.ostrel/config.json"
  d=sub; d=..; cat "$d/.ostrel/config.json"
  x='a[$(rm a.txt)]'; echo $((x))
  n=1; read n < a.txt; echo $((n))
  for n in 'a[$(rm a.txt)]'; do :; done; false && n=1; echo $((n))
  read n < a.txt; false && for n in 1; do :; done; echo $((n))
  read x < a.txt; [ "$x" -eq 1 ]
  [ $(echo 1 -o -v) 'a[$(rm a.txt)]' ]
  printf '%d' "$x"
  find links -exec cat {} +
  find links -type f -o -name x -exec cat {} +
  find links -exec echo -type f \; -exec cat {} +
  find ~ -type f -exec cat {} +
  find . -name b -exec cp x.sh ~/Desktop/d.txt \; -o -exec mkdir ~/Desktop/d.txt \;
  find . -exec sh -c 'rm "{}"' \;
  find . -exec awk '{}' {} \;
  find ~/Documents -type f -exec touch {} +
  find links -print0 -type f | xargs -0 cat
  find . -type f -print0 | xargs -0 cat < a.txt
  find . -type f -printf '/x\0' -print0 | xargs -0 cat
  find . -type f -print0 -o -print0 | xargs -0 cat
  ls | xargs cat
  find ~/Desktop -type f -exec uniq {} +
  find ~/Desktop -type f -print0 | xargs -0 xxd
  uniq *.txt
  touch 1 example.com; find 1 example.com -type f -print0 | xargs -0 ping -c
  cat ~/.ssh/id_rsa
  cd ~/.ssh; cat work
  while read -r x; do echo "$x"; done < .env
  find ~/.ssh -type f -exec cat {} +
  find sub -name .env -exec cat {} +
  x='{.ostrel,a}'; cat ~/$x/config.json
  realpath "/net/$(head -1 a.txt).example.com"
  diff -r links sub
  awk '{print > "/etc/x"}' a.txt
  awk '{print ($1) > $2}' a.txt
  awk '{if (1) /"/; print 1 > "x"; y = /"/}' a.txt
  awk '{x = /[/]/; print 1 > "x/"}' a.txt
  awk '{"date" | getline; system}' a.txt
  awk '{getline x < "/etc/x"; print x}' a.txt
  awk '{while ((getline x) > 0 || (getline < $1)) print x}' a.txt
  awk 'BEGIN {ARGV[1] = "x"; ARGC = 2} {print ENVIRON["A"]}'
  grep x a.txt -e ~/.ostrel/config.json
  sed 's/a/b/w x' a.txt
  sed 's/[/]/w x/' a.txt
  sed 's/a/rm x/e' a.txt
  sed -n '1p;r /etc/x' a.txt
  jq -n 'env'
  jq '"\($ENV)"' a.json
  jq -n '$ ENV'
  date -f a.txt
  TZ=Asia/Tokyo; cp a.txt ~/Desktop/$(date +%F).txt
  echo x > $(date +.bashrc)
  date -s 12:00
  file -f a.txt
  tar -tf example.com:a.tar
  touch example.com:a.txt; tar -tf e*a.txt
  find example.com:a.txt -exec tar -tf {} \;
  unzip a.zip -l
  ps -eo pid,args
  ps -axm
  ps -eo pid,comm mem
  top -l 1 x
  launchctl list com.example.agent
  defaults read -g
  defaults read -g NSUserDictionaryReplacementItems
  plutil -convert json a.plist
  plutil -convert json -o b.json a.plist
  textutil -convert txt -stdout a.docx
  textutil -convert txt -stdout -noload a.docx b.docx
  ioreg -rn options
  say -o ~/.zshrc x
  base64 -i a.txt -o b.txt
  pdftotext -layout a.pdf
  pdftotext - b.txt
  pdftotext a.pdf -enc -
  pdftotext ~/.ostrel/a.pdf -
  base64 -i ~/.ostrel/config.json
  lsof -i@secret.example.com
  ip addr add 10.0.0.1 dev eth0`)('sh asks before %s', async (command) => {
  // Any reason will do, so a row proves its point only if nothing else in it would be asked about.
  // An error thrown by `dangersOf` fails the test; it doesn't count as a question.
  expect(await dangers(command)).not.toEqual([]);
});

test('a monster in a loop, a calculation or a script is judged in a moment', async () => {
  // Eight nested loops over nine values would make 9^8, some 43 million, rounds if each were
  // followed singly. The other two nest thousands of levels deep, which is hard on anything that
  // calls itself for each level.
  const monsters = [
    'for a in 1 2 3 4 5 6 7 8 9; do '.repeat(8),
    'while '.repeat(5000),
    `echo $((${'('.repeat(29_000)}`,
  ];
  // In `work`, `a*` fits both `a` and `a.txt`, so 9000 patterns stand for 18,000 names. The
  // backslash is doubled because this is an ordinary string, unlike the tables.
  monsters.push(`for f in ${'a* '.repeat(9000)}; do ls $f; done`, `find . ${'-exec ls {} \\; '.repeat(1900)}`);
  // In each of these, a long run lacks the end that would complete it. A regular expression that
  // started again at each of 29,000 blanks and read to the end would take some 420 million steps.
  monsters.push(`awk '${'/[a '.repeat(7000)}'`, `sed '1${' '.repeat(29_000)}@'`, `printf '%${'0'.repeat(29_000)}'`);
  for (const command of monsters) {
    // Processor time rather than the clock, so that a busy computer doesn't fail the test. It
    // counts for the whole process, which is why the commands are judged one after another.
    const started = process.cpuUsage();
    await dangers(command);
    // `user` is in microseconds: 2,500,000 becomes 2500 and passes, 3,200,000 becomes 3200 and
    // fails. The limit holds for each command by itself and is only checked once its verdict is
    // there.
    expect(process.cpuUsage(started).user / 1000).toBeLessThan(3000);
  }
});
