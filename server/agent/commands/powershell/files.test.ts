/*
 * Runs commands in a real PowerShell and checks how it reads and writes text with the help of
 * `FILES`. A test fills a folder of its own with files in known encodings, has a shell run one
 * script there, and compares the lines printed or what `written` finds in the folder afterwards.
 * The locale has to be set before the first shell starts, because a process gets its environment
 * at its start. One test hands `FILES` to the program directly, so that it can change the language
 * mode first.
 */
import { spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { decodeText, encodeText, type Format, UTF_8 } from '../../files/encoding.ts';
import { FILES } from './files.ts';
import { findPowerShell } from './program.ts';
import { takePowerShell } from './shell.ts';

const MARKED: Format = { encoding: 'utf-8', mark: Buffer.from('\ufeff') };
const WIDE: Format = { encoding: 'utf-16le', mark: Buffer.from('\ufeff', 'utf16le') };
const GBK: Format = { encoding: 'gb18030', mark: Buffer.alloc(0) };

const aPowerShell = test.runIf(findPowerShell());
// Outside Windows, the system's code page is the one of its language.
beforeAll(() => void vi.stubEnv('LC_ALL', 'zh_CN.UTF-8'));

function folderWith(files: Record<string, [string, Format]>): string {
  const folder = mkdtempSync(join(tmpdir(), 'powershell-'));
  for (const [name, [text, format]] of Object.entries(files))
    writeFileSync(join(folder, name), encodeText(text, format));
  return folder;
}

/** The lines that a command prints in this folder. */
async function linesOf(command: string, folder: string): Promise<string[]> {
  const shell = takePowerShell()!;
  const output: Buffer[] = [];
  // Listening begins before the command runs. If the child closed before `run` was done, a later
  // `once` would wait for an event that had passed.
  const closed = once(shell.family.child, 'close');
  await shell.run(command, folder, (chunk) => output.push(chunk));
  await closed;
  // The chunks are joined before they are decoded, as one may end within a Chinese character,
  // which has three bytes in UTF-8.
  return Buffer.concat(output).toString().split(/\r?\n/).filter(Boolean);
}

/** How the files of a folder are written, and their texts. */
const written = (folder: string) =>
  Object.fromEntries(
    readdirSync(folder).map((name) => {
      const { text, format } = decodeText(readFileSync(join(folder, name)), false)!;
      const mark = format.mark.length > 0 ? ' with a mark' : '';
      return [name, `${format.encoding}${mark}: ${text.trim().replaceAll(/\r?\n/g, ' | ')}`];
    }),
  );

aPowerShell('files are written as the programs expect that open them', async () => {
  const folder = folderWith({
    'old diary.txt': ['晴\n', GBK],
    'wide diary.txt': ['晴\n', WIDE],
    'marked diary.txt': ['晴\n', MARKED],
  });
  // `start.bat` is written in three steps. The first line is plain ASCII and leaves the encoding
  // open. The second brings Chinese, so the file is changed to the system's code page, where `✅`
  // becomes `?`, and the third is added in that encoding. `utf8.cmd` stays in UTF-8 because it
  // chooses code page 65001 itself.
  const command = `
    '{ "城市": "北京" }' > plan.json
    Set-Content notes.md '你好' -Encoding UTF8
    '你好' | Tee-Object tee.txt | Out-Null
    '一' >> lines.txt; '二' >> lines.txt
    Write-Output '$a = 1' '"你好"' | Out-File tidy.ps1
    New-Item new.ps1 -Value '"你好"' | Out-Null
    [pscustomobject]@{ 名字 = '小明' } | Export-Csv friends.csv -NoTypeInformation
    '@echo off' > start.bat; 'echo 你好 ✅' >> start.bat; 'pause' >> start.bat
    Set-Content utf8.cmd 'chcp 65001', 'echo 你好'
    Set-Content hello.vbs 'MsgBox "你好"'
    Set-Content chosen.txt '你好' -Encoding Unicode
    Get-ChildItem *diary.txt | Add-Content -Value '雨'
    '雪' >> 'old diary.txt'
    '雪' | Tee-Object 'wide diary.txt' -Append | Out-Null
    $error.Count`;
  expect(await linesOf(command, folder)).toEqual(['0']);
  expect(written(folder)).toEqual({
    'plan.json': 'utf-8: { "城市": "北京" }',
    'notes.md': 'utf-8: 你好',
    'tee.txt': 'utf-8: 你好',
    'lines.txt': 'utf-8: 一 | 二',
    'tidy.ps1': 'utf-8 with a mark: $a = 1 | "你好"',
    'new.ps1': 'utf-8 with a mark: "你好"',
    'friends.csv': 'utf-8 with a mark: "名字" | "小明"',
    'start.bat': 'gb18030: @echo off | echo 你好 ? | pause',
    'utf8.cmd': 'utf-8: chcp 65001 | echo 你好',
    'hello.vbs': 'utf-16le with a mark: MsgBox "你好"',
    'chosen.txt': 'utf-16le with a mark: 你好',
    'old diary.txt': 'gb18030: 晴 | 雨 | 雪',
    'wide diary.txt': 'utf-16le with a mark: 晴 | 雨 | 雪',
    'marked diary.txt': 'utf-8 with a mark: 晴 | 雨',
  });
});

aPowerShell('every file is read as it is written', async () => {
  const folder = folderWith({
    '1.txt': ['今天\n晴', UTF_8],
    '2.txt': ['昨天\n雨', GBK],
    '3.txt': ['前天\n雪', WIDE],
    'old.csv': ['名字,城市\n小明,北京', GBK],
  });
  // A log that was cut within a character is still UTF-8.
  writeFileSync(join(folder, 'cut.log'), Buffer.from('今天天气很好').subarray(1));
  // `cut.log` lacks the first of the three bytes of `今`. The other two are read as two broken
  // characters, which `Substring(2)` skips; the five whole ones after them are enough for UTF-8.
  // For `2.txt`, `-Encoding UTF8` counts as no choice, so it is still read as GBK.
  const cases: [command: string, output: string][] = [
    ['Get-Content 2.txt', '昨天 雨'],
    ['Get-Content 2.txt -Encoding UTF8 -Raw', '昨天 雨'],
    ['Get-Content *.txt -Tail 1', '晴 雨 雪'],
    ['Get-Content 1.txt, 2.txt, no.txt -TotalCount 1 -ErrorAction SilentlyContinue', '今天 昨天'],
    ['Get-ChildItem *.txt | Get-Content | Select-Object -First 3', '今天 晴 昨天'],
    ['(Get-Content cut.log).Substring(2)', '天天气很好'],
    ['(Select-String 天 *.txt).Line', '今天 昨天 前天'],
    ['(Get-ChildItem *.txt | Select-String 天).Filename', '1.txt 2.txt 3.txt'],
    ['(Get-Content 2.txt | Select-String 雨).LineNumber', '2'],
    ['Select-String 雨 *.txt -Quiet', 'True'],
    ['Select-String 风 *.txt -Quiet', 'False'],
    ['(Import-Csv old.csv).城市', '北京'],
  ];
  // One shell runs the cases as lines of one script, and `-join` makes one line of each answer.
  // `linesOf` drops empty lines, so a case that printed nothing would shift those after it.
  const lines = await linesOf(
    cases.map(([command]) => `(${command}) -join ' ' -replace '\\n', ' '`).join('\n'),
    folder,
  );
  expect(lines).toEqual(cases.map(([, output]) => output));
});

aPowerShell('otherwise, the cmdlets do what they always do', async () => {
  const folder = folderWith({ 'a.txt': ['一\n二\n三', UTF_8], '.a.txt': ['密', WIDE], 'kept.txt': ['旧', MARKED] });
  symlinkSync('kept.txt', join(folder, 'link.txt'));
  // The expected `4` is the place of its case in this list, and changes if another is put before
  // it. In the case with `break`, the command's `foreach` must end at `二`: a loop within the
  // function would catch the `break`, and `more` would be printed.
  const cases: [command: string, output: string][] = [
    ['Get-Content a.txt | ForEach-Object { "$($_.ReadCount) $($_.PSChildName)" }', '1 a.txt 2 a.txt 3 a.txt'],
    [
      'try { Get-Content no.txt -ErrorAction Stop } catch { $_.FullyQualifiedErrorId }',
      'PathNotFound,Microsoft.PowerShell.Commands.GetContentCommand',
    ],
    ['Get-Content no.txt -ErrorAction SilentlyContinue; $?', 'False'],
    // Errors name the line of the command.
    ['try { Set-Content no/a.txt 1 -ErrorAction Stop } catch { $_.InvocationInfo.ScriptLineNumber }', '4'],
    ["Set-Content kept.txt '新' -WhatIf", 'What'],
    ["try { '新' | Out-File kept.txt -NoClobber } catch { 'refused' }", 'refused'],
    ['New-Item hard.csv -ItemType HardLink -Value kept.txt | ForEach-Object Name', 'hard.csv'],
    ["foreach ($all in 1) { Get-Content a.txt | ForEach-Object { if ($_ -eq '二') { break }; $_ }; 'more' }", '一'],
    // What came before an error is in the file.
    [
      'try { 1..5 | ForEach-Object { if ($_ -eq 3) { throw 1 }; $_ } > part.txt } catch { }; Get-Content part.txt',
      '1 2',
    ],
    // A pattern leaves out what is hidden.
    ["(Get-Item .a.txt -Force).Attributes = 'Hidden'; Get-Content *a.txt -TotalCount 1; Get-Content .a.txt", '一 密'],
    ['Set-Content Env:CITY 北京; Get-Content Env:CITY', '北京'],
    [
      "Set-StrictMode -Version Latest; Get-ChildItem a.txt | Set-Content -Path { $_.BaseName + '.md' } -Value 1 -PassThru",
      '1',
    ],
    ['Push-Location /; Pop-Location; 1..3 | Set-Content b.txt -NoNewline; Get-Content b.txt', '123'],
  ];
  const lines = await linesOf(cases.map(([command]) => `(& { ${command} }) -join ' '`).join('\n'), folder);
  // The message of `-WhatIf` goes to the host and not into the joined answer. Its beginning is all
  // that is compared, as the rest names a path.
  expect(lines.map((line) => line.replace(/^What if.*/, 'What'))).toEqual(cases.map(([, output]) => output));
  expect(written(folder)).toMatchObject({ 'kept.txt': 'utf-8 with a mark: 旧', 'a.md': 'utf-8: 1' });
});

aPowerShell('what a command has written before an error ended it is in the file', async () => {
  const folder = folderWith({});
  // Nothing follows the `throw`, so no later cmdlet in the command can finish the file. It is
  // first written with a mark and, left so, would be reported as `utf-8 with a mark`.
  await linesOf("'一', '二', '三' | ForEach-Object { if ($_ -eq '三') { throw 1 }; $_ } > list.txt", folder);
  expect(written(folder)).toEqual({ 'list.txt': 'utf-8: 一 | 二' });
});

aPowerShell('where PowerShell may call no methods, files are still written and read', () => {
  // In this mode `Add-FileProxies` returns without adding functions, so the default of `utf8` for
  // `-Encoding` has to be enough. PowerShell compares the text itself and prints `True`, so the
  // encoding of its output doesn't matter.
  const command = `
    $ExecutionContext.SessionState.LanguageMode = 'ConstrainedLanguage'
    ${FILES}
    Add-FileProxies 'Set-Content Get-Content >'
    Set-Content a.txt '你好'; '再见' >> a.txt
    (Get-Content a.txt) -join ' ' -eq '你好 再见'
    $error.Count`;
  const { stdout } = spawnSync(findPowerShell()!, ['-NoProfile', '-Command', command], { cwd: folderWith({}) });
  expect(stdout.toString().trim().split(/\r?\n/)).toEqual(['True', '0']);
});

aPowerShell('a table is no file, whatever type it names as its own', async () => {
  // By its first line, the rows would pass for files, and `VersionInfo` would look into `FILE`.
  // That file exists, so this would show as further lines.
  const table = '#TYPE System.IO.FileInfo\nName,FullName\na,FILE\n';
  const folder = folderWith({ 'a.csv': [table, UTF_8], FILE: ['', UTF_8] });
  const command = `
    Import-Csv a.csv | ForEach-Object { $_.Name; $_.VersionInfo.FileName }
    Import\`-Csv a.csv | ForEach-Object { $_.VersionInfo.FileName }
    Get-Content a.csv | ConvertFrom-Csv | ForEach-Object { $_.Name; $_.VersionInfo.FileName }
    (ConvertFrom-Csv 'a;b', '1;2' -Delimiter ';').b
    (Get-Item FILE).VersionInfo.FileName`;
  // The rows print nothing for `VersionInfo`, also where a backtick splits the cmdlet's name. The
  // real file at the end does, which shows that the property works here.
  expect(await linesOf(command, folder)).toEqual(['a', 'a', '2', join(folder, 'FILE')]);
});
