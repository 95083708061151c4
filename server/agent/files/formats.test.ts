import { execFileSync, spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { notMadeOfText, notText } from './formats.ts';

const folder = mkdtempSync(join(tmpdir(), "ostrel it's "));
afterAll(() => rmSync(folder, { recursive: true }));

const isUnix = process.platform !== 'win32';
const canPack = isUnix && ['zip', 'unzip'].every((program) => !spawnSync(program, ['-h']).error);

const run = (command: string) => execFileSync('/bin/sh', ['-c', command], { cwd: folder }).toString();

test.runIf(canPack)('the command that she is told changes the words of a document alone', () => {
  const document = join(folder, '简历.docx');
  mkdirSync(join(folder, 'word'));
  writeFileSync(join(folder, 'word/document.xml'), '<w:p><w:b/><w:t>电话</w:t><w:t>138</w:t></w:p><w:p>地址</w:p>');
  writeFileSync(join(folder, 'word/styles.xml'), '138');
  execFileSync('zip', ['-qr', document, 'word'], { cwd: folder });

  const change = notText(document).body.advice!.split('\n').at(-1)!;
  run(change.replace('旧', '138').replace('新', '139'));
  expect(execFileSync('unzip', ['-p', document]).toString()).toContain('<w:b/><w:t>电话</w:t><w:t>139</w:t>');
  expect(execFileSync('unzip', ['-p', document, 'word/styles.xml']).toString()).toBe('138');
});

test.runIf(isUnix)('a program is named only where there is one', async () => {
  vi.stubEnv('PATH', folder);
  const wanted = join(folder, '表.xlsx');
  const workspace = join(folder, 'work');
  const without = (await notMadeOfText(wanted, workspace)).body.advice!;
  expect([without.includes('soffice'), without.includes('表.csv')]).toEqual([false, true]);

  writeFileSync(join(folder, 'soffice'), '#!/bin/sh\nprintf "%s|" "$@"');
  chmodSync(join(folder, 'soffice'), 0o755);
  const command = (await notMadeOfText(wanted, workspace)).body.advice!.split('\n').at(-1)!;
  vi.stubEnv('PATH', [folder, '/bin'].join(delimiter));
  expect(run(command).split('|')).toEqual(expect.arrayContaining(['xlsx', folder, join(workspace, '表.csv')]));
});
