/*
 * Runs the commands from the advice in a real shell, which shows whether paths and words reach the
 * programs unharmed. One test packs a small document, changes it and reads it back; the other has
 * a script called soffice print its arguments. Both share a temporary folder, and the one that
 * replaces PATH comes last, as the first needs zip and unzip from it.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { notMadeOfText, notText } from './formats.ts';

/**
 * The blank and the apostrophe break any command that doesn't quote its paths.
 */
const folder = mkdtempSync(join(tmpdir(), "ostrel it's "));
afterAll(() => rmSync(folder, { recursive: true }));

const isUnix = process.platform !== 'win32';
const canPack = isUnix && ['zip', 'unzip'].every((program) => !spawnSync(program, ['-h']).error);

const run = (command: string) => execFileSync('/bin/sh', ['-c', command], { cwd: folder }).toString();

// In a text, 13812 becomes 13912; in a table, only the whole cell 138 changes, and 13812 stays.
test.runIf(canPack).each([
  [
    '简历.docx',
    'word/document.xml',
    '<w:p><w:b/><w:t>电话</w:t><w:t>13812</w:t></w:p>',
    '<w:p><w:b/><w:t>电话</w:t><w:t>13912</w:t></w:p>',
  ],
  ['名单.xlsx', 'xl/sharedStrings.xml', '<t>138</t><t>13812</t>', '<t>139</t><t>13812</t>'],
])('the command that she is told changes the words of a document alone: %s', (name, part, before, after) => {
  const document = join(folder, name);
  mkdirSync(join(folder, dirname(part)));
  writeFileSync(join(folder, part), before);
  // Both search patterns would match here, so a command that reaches beyond the one part is
  // noticed.
  writeFileSync(join(folder, dirname(part), 'styles.xml'), '>138<');
  execFileSync('zip', ['-qr', document, dirname(part)], { cwd: folder });

  const change = notText(document).body.advice!.split('\n').at(-1)!;
  run(change.replace('旧', '138').replace('新', '139'));
  expect(execFileSync('unzip', ['-p', document, part]).toString()).toBe(after);
  expect(execFileSync('unzip', ['-p', document, '*/styles.xml']).toString()).toBe('>138<');
});

test.runIf(isUnix)('a program is named only where there is one', async () => {
  vi.stubEnv('PATH', folder);
  const wanted = join(folder, '表.xlsx');
  const workspace = join(folder, 'work');
  const without = (await notMadeOfText(wanted, workspace)).body.advice!;
  expect([without.includes('soffice'), without.includes('表.csv')]).toEqual([false, true]);

  // Ends each argument with a bar, so that the split below shows where the shell separated them.
  writeFileSync(join(folder, 'soffice'), '#!/bin/sh\nprintf "%s|" "$@"');
  chmodSync(join(folder, 'soffice'), 0o755);
  const command = (await notMadeOfText(wanted, workspace)).body.advice!.split('\n').at(-1)!;
  vi.stubEnv('PATH', [folder, '/bin'].join(delimiter));
  expect(run(command).split('|')).toEqual(expect.arrayContaining(['xlsx', folder, join(workspace, '表.csv')]));
});
