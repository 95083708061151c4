/*
 * Checks that an exit code other than 0 counts as an answer where it only means "nothing found" or
 * "different", and as a failure elsewhere. The first two tables run real commands in a temporary
 * folder; the last one hands recorded output straight to `answerIn`.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { answerIn } from './answers.ts';
import { runCommand } from './run.ts';

/**
 * The concurrent cases share this folder, so none may change `a.txt` or `b.txt`, which others
 * read.
 */
const folder = mkdtempSync(join(tmpdir(), 'ostrel-answers-'));
afterAll(() => rmSync(folder, { recursive: true }));
mkdirSync(join(folder, 'sub'));
writeFileSync(join(folder, 'a.txt'), 'hello\n');
writeFileSync(join(folder, 'b.txt'), 'hello\nworld\n');
// For `-exec rm gone {} +`: `FRONT` strips the `find` part, so the call is judged as `rm`, which
// has no entry in `ANSWERS`.
writeFileSync(join(folder, 'old'), '');
// Prints and ends with 1, so `[ -f a.txt ] && ./build` can't pass for the "no" of `[`.
writeFileSync(join(folder, 'build'), '#!/bin/sh\necho "a.ts(1,1): error"; exit 1\n', { mode: 0o755 });

const run = (command: string) => runCommand(command, folder, new AbortController().signal);

// `ls *.docx` keeps the program's own words because its entry `speaks`; with `2>/dev/null` nothing
// is printed, and the meaning stands in.
test.concurrent.for([
  ['LC_ALL=C /usr/bin/env grep nothing a.txt # not there', '（没有找到）'],
  ['cd sub && grep -r "a;b" . 2>/dev/null', '（没有找到）'],
  ["find . -name '*.txt' | xargs grep -l nothing", '（没有找到）'],
  ['for f in *.txt; do\n  grep nothing "$f"\ndone', '（没有找到）'],
  ['command -v no-such-program && no-such-program --version', '（没有找到）'],
  ['which no-such-program && no-such-program --version 2>&1 | head -1', '（没有找到）'],
  ['d=sub && mkdir -p $d && cd $d && grep nothing ../a.txt', '（没有找到）'],
  ['ls *.docx *.pdf 2>/dev/null', '（没有找到）'],
  ['[ -f gone ] && make -f gone', '（答案是“否”）'],
  ['cmp -s a.txt b.txt', '（不相同）'],
  ['echo a; grep nothing a.txt', 'a\n（最后一步：没有找到）'],
  ['ls *.docx', /\*\.docx/],
  ['ls a.txt gone', /^a\.txt\n/m],
  ['grep hello *', /b\.txt:hello\n/],
  ['find . /gone -name a.txt', /\.\/a\.txt\n/],
  ['git diff --no-index --exit-code a.txt b.txt', /\+world\n$/],
] as const)('%s gives an answer', async ([command, text]) => {
  const outcome = await run(command);
  expect(outcome).toEqual({ ok: true, text: typeof text === 'string' ? text : expect.stringMatching(text) });
});

// In `cat gone | grep hello` the code 1 is grep's, but the complaint under cat's name makes it a
// failure. In `echo "; grep nothing"; exit 1` the quoted `;` separates nothing, so the last call
// is `exit 1`.
test.concurrent.for([
  'false && grep hello a.txt',
  'cd gone && grep hello a.txt',
  'cd gone 2>/dev/null && grep hello a.txt',
  'no-such-program | grep hello',
  'cat gone | grep hello',
  'grep hello gone',
  'ls gone',
  'ls --no-such-option',
  'find . -name old -exec rm gone {} +',
  'echo "; grep nothing"; exit 1',
  'ls && python3 -c "exit(1)"',
  './build && ls',
  '[ -f a.txt ] && ./build',
  'git init -q new && cd new && git commit -m x && ls',
])('%s has failed', async (command) => {
  const { ok, text } = await run(command);
  expect(ok).toBe(false);
  expect(text).toContain('命令没有成功');
});

// What programs print that this computer may not have.
test.for([
  ['find ~ -name 简历.docx', 'find: /Users/a/Library/Mail: Operation not permitted', true],
  ['find . -name *.txt', 'find: b.txt: unknown primary or operator', false],
  ['ls *.docx', "ls: 无法访问 '*.docx': 没有那个文件或目录", true],
  ['which python', '/usr/bin/which: no python in (/usr/bin:/bin)', true],
  ['where.exe python', '信息: 用提供的模式无法找到文件。', true],
  ['dir "C:\\a\\" | findstr "x y"', '', true],
  ['findstr x gone.txt', 'FINDSTR: 无法打开 gone.txt', false],
  ['where.exe a; ls gone', 'ls : 找不到路径“C:\\gone”。\n+ ls gone\n    + CategoryInfo : ObjectNotFound', false],
  ['cat gone.txt | findstr x', 'Get-Content : 找不到路径“C:\\gone.txt”，因为该路径不存在。', false],
] as const)('%s: %s', ([command, text, isAnswer]) => {
  // The last argument selects PowerShell's quoting. With a backslash as escape, the quote that
  // ends `"C:\a\"` would run on and hide the pipe before `findstr`.
  expect(answerIn(command, 1, text, /findstr|where/.test(command)) !== undefined).toBe(isAnswer);
});
