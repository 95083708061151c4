/*
 * Sends real commands through `runCommand` with `win32` as the platform, and compares the text and
 * the `ok` that come back, down to blank lines and exit codes. The commands share one folder,
 * filled once before the tests, so a command added here must leave its files as they are: tests
 * that run at the same time list them. Without PowerShell the group is skipped, but the last tests
 * still run, as they put a missing or broken program in PATH themselves.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { findPowerShell } from './powershell/program.ts';
import { runCommand } from './run.ts';

const program = findPowerShell();
const never = new AbortController().signal;
const folder = mkdtempSync(join(tmpdir(), 'powershell-'));
/**
 * A Chinese character takes two columns, so this name is far wider than the 40 columns that the
 * expected table has for names. It must neither be cut nor widen the other rows.
 */
const LONG_NAME = '二〇二六年国庆节在西湖边给全家人拍的第一张照片（已经修过，还没有打印，要发给外婆）.jpg';
writeFileSync(join(folder, 'a.txt'), 'abc');
writeFileSync(join(folder, '发票.txt'), 'abcd');
mkdirSync(join(folder, 'photos'));
writeFileSync(join(folder, 'photos', LONG_NAME), '');

/** No bracket or quote in a command may pass for one of the line that carries it. */
const ODD = `('"$(1)")"; exit; \`"(`;

/** A program that runs some JavaScript. */
const node = (script: string) => `& '${process.execPath}' -e '${script}'`;
const run = (command: string, longestMs?: number) => runCommand(command, folder, never, longestMs, 'win32');
const failed = (code: number) => `（命令没有成功：退出码 ${code}）`;

afterEach(() => vi.unstubAllEnvs());

describe.runIf(program)('in PowerShell', { timeout: 60_000 }, () => {
  // In the table with the long name, `Length` starts after 42 columns: `Name` has 4 and 38 blanks,
  // `a.txt` 5 and 37, and `发票.txt` 8 and 34, as its two Chinese characters count twice.
  test.concurrent.for([
    [
      'what was found is there after a silenced error',
      'Get-Item 发票.txt, gone -ErrorAction SilentlyContinue | select Name',
      'Name\n----\n发票.txt\n',
    ],
    [
      'each statement has an output of its own',
      "Get-Item a.txt | select Name, Length; 'text'; [pscustomobject]@{ Used = 1; Free = 2 }; Get-Item a.txt | select Name; Get-Item 发票.txt | select Name",
      'Name   Length\n----   ------\na.txt  3\n\ntext\nUsed  Free\n----  ----\n1     2\n\nName\n----\na.txt\n\nName\n----\n发票.txt\n',
    ],
    [
      'no column vanishes beside a long name, and none is padded by it',
      'Get-ChildItem . -Recurse -File | Sort-Object Length | select Name, Length, @{ n = "Kind"; e = { $_.Extension } }',
      `Name${' '.repeat(38)}Length  Kind\n----${' '.repeat(38)}------  ----\n${LONG_NAME}  0       .jpg\na.txt${' '.repeat(37)}3       .txt\n发票.txt${' '.repeat(34)}4       .txt\n`,
    ],
    [
      'tables, programs and hosts print in order, and `exit` loses nothing',
      `foreach ($n in 1, 2) { [pscustomobject]@{ n = $n }; ${node('process.stdout.write(Buffer.from([214,208,10]))')}; Write-Host done }; Get-Item a.txt | Format-List Name; exit 3`,
      `n\n-\n1\n中\ndone\n2\n中\ndone\n\nName  : a.txt\n${failed(3)}`,
    ],
    ['variables and folders are the command’s own', '$table = 5; $table; [IO.File]::ReadAllText("a.txt")', '5\nabc\n'],
    ['programs find no input', node('process.stdin.pipe(process.stdout)'), ''],
    ['a comment at the end', "'a' # 'b'", 'a\n'],
    ['a backtick at the end', "'a' `", 'a\n'],
    [
      '`using` and `param` at the beginning',
      'using namespace System.IO\nparam($file = "/b/c")\n[Path]::GetFileName($file)',
      'c\n',
    ],
    ['a text of several lines', "@'\n  a\n'@", '  a\n'],
  ] as const)('%s', async ([, command, text]) => {
    expect((await run(command)).text).toBe(text);
  });

  // The number is the exit code to be reported, 0 for success. A program's code counts if it comes
  // last: 4 fails alone, but not with `'after'` behind it. Robocopy's codes below 8 mean success,
  // so 3 passes and 8 fails, and its name in a comment is enough for that. `Get-ChildItem a.txt,
  // gone` passes since it found something, `Get-ChildItem gone` doesn't.
  test.concurrent.for([
    ['Get-Item gone -ErrorAction SilentlyContinue', 0],
    ['try { Get-Item gone -ErrorAction Stop } catch { $null }', 0],
    ['Get-Process -Name no-such-program; Get-Command no-such-program', 0],
    ['New-Item -ItemType Directory photos', 0],
    [`${node('console.error(1)')} 2>&1`, 0],
    ['1, 2, 3 | ForEach-Object { if ($_ -eq 2) { break } }', 0],
    [`${node('process.exitCode = 4')}; 'after'`, 0],
    [node('process.exitCode = 4'), 4],
    [`${node('process.exitCode = 3')} # robocopy`, 0],
    [`${node('process.exitCode = 8')} # robocopy`, 8],
    ['Write-Error none -ErrorId "NoMatchingEventsFound,Microsoft.PowerShell.Commands.GetWinEventCommand"', 0],
    ['Write-Error none -ErrorId "CmdletizationQuery_NotFound_LocalPort,Get-NetTCPConnection"', 0],
    ['Write-Error closed -ErrorId DirUnauthorizedAccessError; Get-Item a.txt', 0],
    ['Write-Error closed -ErrorId DirUnauthorizedAccessError', 1],
    ['Get-ChildItem a.txt, gone', 0],
    ['Get-ChildItem gone', 1],
    ["Get-Item gone; 'after'", 1],
    ["no-such-program; 'after'", 1],
    ["1 / 0; 'after'", 1],
    ["throw 'up'", 1],
    ['if (1) {', 1],
  ] as const)('%s ends with %i', async ([command, code]) => {
    const { ok, text } = await run(command);
    expect(ok).toBe(code === 0);
    expect(text.includes(failed(code))).toBe(code !== 0);
  });

  test('errors name the lines of the command alone', async () => {
    const { text } = await run("'a'\nGet-Item gone; Write-Error bad");
    expect(text).toMatch(/gone[^]*bad/);
    // `Get-Item gone` is on the second line of the command. Lines that carry the command must not
    // be counted.
    expect(text).toMatch(/\b2\b/);
    expect(text).not.toMatch(/Out-Default|Ostrel/);
  });

  test('a loop that always fails in the same way says so once', async () => {
    const { text } = await run("1..3 | ForEach-Object { Write-Error bad }; 'after'; Write-Error bad");
    // Four errors say `bad`, but two are shown: the loop's three come from one statement, while
    // the last comes from another and is told although its text is the same.
    expect(text.match(/bad|after/g)).toEqual(['bad', 'after', 'bad']);
  });

  test('when the time is up, what was found until then is shown', async () => {
    expect((await run('Get-Item a.txt | select Name; Start-Sleep 99', 4000)).text).toBe(
      'Name\n----\na.txt\n（命令没有成功：超过 4 秒还没有结束，已经停止。要更久，就放到后台运行）',
    );
  });

  // Only there, `pwsh` is looked up in PATH.
  test.skipIf(process.platform === 'win32')('commands run where a company has restricted the language', async () => {
    const bin = mkdtempSync(join(tmpdir(), 'restricted-'));
    const restrict = `$ExecutionContext.SessionState.LanguageMode = "ConstrainedLanguage"`;
    // Commands reach PowerShell through its input, so the line printed ahead of `cat` runs before
    // them and sets the mode.
    const script = `#!/bin/sh\n{ echo '${restrict}'; cat; } | '${program}' "$@"\n`;
    writeFileSync(join(bin, 'pwsh'), script, { mode: 0o755 });
    // The rest of PATH stays, since the script needs `cat`.
    vi.stubEnv('PATH', bin + delimiter + process.env.PATH);
    const command = '$ExecutionContext.SessionState.LanguageMode; Get-Item a.txt | select Name, Length; gone';
    const { ok, text } = await run(command);
    expect(text).toMatch(/^ConstrainedLanguage\nName {3}Length\n---- {3}------\na.txt {2}3\n\n/);
    expect(ok).toBe(false);
  });

  test('a PowerShell that waits answers all who ask, and does not keep the server from ending', () => {
    // This takes a process of its own, because its end is tested too: `execFileSync` returns once
    // the child has ended, and throws after 30 seconds. The questions are asked together, and the
    // unknown function in the middle must not cost the third its answer.
    const script = `
      import { waitingPowerShell } from '${import.meta.dirname.replaceAll('\\', '/')}/powershell/shell.ts';
      const shell = waitingPowerShell();
      const questions = [['Write-Output', 'a'], ['no-such-function', 'b'], ['Write-Output', ${JSON.stringify(ODD)}]];
      const answers = await Promise.all(questions.map(([name, text]) => shell.ask(name, text)));
      console.log(JSON.stringify(answers.map((answer) => answer ?? null)));`;
    const options = { encoding: 'utf8', timeout: 30_000 } as const;
    expect(execFileSync(process.execPath, ['--input-type=module', '-e', script], options)).toBe(
      `${JSON.stringify(['a', null, ODD])}\n`,
    );
  });
});

test.skipIf(process.platform === 'win32').for([
  ['is missing', undefined],
  ['ends at once', '#!/bin/sh\nexit 1\n'],
] as const)('if PowerShell %s, the user hears so', async ([, script]) => {
  const bin = mkdtempSync(join(tmpdir(), 'no-powershell-'));
  // Without a script the folder stays empty, and no `pwsh` is found. The other one starts, but
  // ends before it runs anything.
  if (script) writeFileSync(join(bin, 'pwsh'), script, { mode: 0o755 });
  vi.stubEnv('PATH', bin);
  vi.stubEnv('HOME', bin);
  expect(await run('1')).toEqual({ ok: false, text: expect.stringContaining('PowerShell 没能启动') });
});
