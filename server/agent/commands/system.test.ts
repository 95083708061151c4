import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { describeSystem } from './system.ts';

const folder = mkdtempSync(join(tmpdir(), 'ostrel-system-'));
afterAll(() => rmSync(folder, { recursive: true }));

function install(name: string, script: string) {
  writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
  chmodSync(join(folder, name), 0o755);
}

test.skipIf(process.platform === 'win32')(
  'on a Mac, git and Python count once the developer tools are there',
  async () => {
    vi.stubEnv('PATH', [folder, '/usr/bin', '/bin'].join(delimiter));
    install('sw_vers', 'echo 15.6');
    install('xcode-select', 'echo no developer tools >&2; exit 2');
    expect(await describeSystem('darwin')).toEqual({ name: 'macOS 15.6', missing: ['git', 'python3'] });
    // From elsewhere, such as Homebrew
    install('git', '');
    expect((await describeSystem('darwin')).missing).toEqual(['python3']);
  },
);
