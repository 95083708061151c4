/*
 * Checks what `dangersOf` says of shell commands: which read secrets, which need no question, and
 * which do more than read. The commands are judged against a real tree of files in the system's
 * temporary folder, built once while the module loads. Links in it make some secrets reachable
 * under harmless names. All cases share this tree and the `linux` folders, so their answers hold
 * only while both stay as they are.
 */
import fs, { linkSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, onTestFinished, test, vi } from 'vitest';
import { READS_SECRETS } from '../../common/protocol/agent.ts';
import { dangersOf } from './commands/verdict/verdict.ts';

const home = mkdtempSync(join(tmpdir(), 'ostrel-secrets-'));
afterAll(() => rmSync(home, { recursive: true }));
const at = (name: string) => join(home, name);

for (const name of [
  ...['.ssh/id_rsa', '.ssh/work', '.ssh/work.pub', '.ssh/config', 'settings/x', '.docker/config.json', '.bash_history'],
  ...['.config/gh/hosts.yml', '.config/app/a.json', '.config/chromium/Default/Login Data', '.bashrc', 'notes.txt'],
  ...['work/.env', 'work/p/.env.local', 'work/p/.env.example', 'work/p/a.ts', 'work/links/x', '.ostrel/config.json'],
  ...['work/p/.azure/pipeline.yml', 'work/p/.docker/Dockerfile'],
]) {
  // Several names share a folder; `recursive` also accepts one that exists already.
  mkdirSync(dirname(at(name)), { recursive: true });
  // The files are empty, so a verdict can rest only on names, places and links.
  writeFileSync(at(name), '');
}
// `.aws` leads to `settings`, so `cat ~/settings/x` reads a secret though nothing in the typed
// path tells of one.
symlinkSync(at('settings'), at('.aws'));
symlinkSync(at('.ssh/work'), at('work/links/y'));
// A hard link has no target to follow. Only the file's identity ties `z` to `.docker/config.json`.
linkSync(at('.docker/config.json'), at('work/links/z'));

/**
 * Relative paths in the commands start at the workspace: `.env` means `work/.env`, and
 * `../.SSH/work` leads to the home.
 */
const linux = {
  platform: 'linux',
  home,
  documents: [],
  workspace: at('work'),
  dataDir: at('.ostrel'),
  programDir: at('program'),
  programs: [],
} as const;
const lines = (text: TemplateStringsArray) => text.raw[0]!.trim().split(/\n\s*/);

test.for(lines`
  cat ~/.ssh/id_rsa
  cat ~/.ssh/*
  cat ../.SSH/work
  cd ~/.ssh && head work
  head -c 99 "$HOME"/.ssh/../.ssh/work
  cat links/y
  cat links/z
  cat ~/settings/x
  cat .env
  cat 'credentials (1).csv' 'id_rsa (2)'
  cat < .env
  cat .e*
  cat p/.en?.local
  grep -r KEY .env
  for f in .env; do tail "$f"; done
  find p -type f -name '*nv' -exec cat {} +
  find p -type f -path '*/.e*' -print0 | xargs -0 cat
  grep -r . p --include='.en?'
  grep -r . p --include='*.local'
  find . -type f -name '[.]*' -exec cat {} +
  find . -type f -regex '.*/\..*' -exec cat {} +
  find . -type f -regex '.*\.\(env\|txt\)' -print0 | xargs -0 cat
  grep -r . ~/.aws
  grep -r . ~/.config
  grep -r . ~/.config/chromium/Default
  cd ~/.config; grep -r token
  find ~/.config -type f -name '*.json' -exec cat {} +
  cat ~/.config/*/hosts.yml
  jq . ~/.docker/config.json
  sort ~/.bash_history
  cat p/server-key.pem
  cat p/tls.key
  find p -name '*.pem' -type f -exec cat {} +
  cat ~/.config/vivaldi/Default/Cookies
  cat /etc/shadow`)('%s asks, since it reads keys', (command) => {
  expect(dangersOf(command, linux)).toEqual([READS_SECRETS]);
});

// Patterns that fit every ordinary name count as no search for secrets: `*.*` becomes `^.*\..*$`,
// which also fits `x.xxx`, whereas `*nv` fits `.env` but not that.
test.for(lines`
  ls -la ~ ~/.ssh
  [ -f .env ] && stat .env
  find ~ -name '.env*'
  cat ~/.ssh/work.pub ~/.ssh/*.pub ~/.ssh/config
  cat ~/.bashrc ~/.config/app/a.json
  cat p/sample.env p/.env-example p/.env.defaults p/.env.d.ts
  cat p/i18n.key p/cookies p/public.pem p/public-key.pem /etc/ssl/certs/*.pem
  cat p/.env.example p/.azure/pipeline.yml p/.docker/Dockerfile
  cd ~ && grep foo notes.txt && ls | grep notes
  grep -rn TODO p
  grep -rn TODO . --include='*.ts'
  find p -type f -name '*.*' -exec grep -l x {} +
  find p -type f -name '[!.]*' -exec grep -l x {} +
  find p -type f -regex '.*/[^/]*\.\(md\|txt\)' -exec cat {} +
  find p -type f -iname '*发票*' -exec cat {} +
  grep -r x ~/.config/app`)('%s asks nothing', (command) => {
  expect(dangersOf(command, linux)).toEqual([]);
});

test('a command that also changes something is never said to read only', () => {
  for (const command of [
    'cp .env x.txt',
    'cat < .env > ~/x',
    'mv ~/.ssh/work ~/x',
    'find ~/.ssh -type f -exec cp {} x \\;',
    'cat .env; rm a',
  ])
    expect(dangersOf(command, linux).some((reason) => reason !== READS_SECRETS)).toBe(true);
});

test('a browser’s folder that only another account can open keeps nobody from the other files', () => {
  // Kept from before the spy is set, since the mock calls it for all other folders and would
  // otherwise call itself.
  const { readdirSync } = fs;
  const readsFolder = vi.spyOn(fs, 'readdirSync').mockImplementation(((path: string, options: undefined) => {
    if (path.startsWith(at('.config/chromium'))) throw Object.assign(new Error('EACCES'), { code: 'EACCES' });
    return readdirSync(path, options);
  }) as unknown as typeof readdirSync);
  // Carries the mock over to the named exports of `node:fs`; without this, modules that import
  // `readdirSync` by name would still get the real one.
  syncBuiltinESMExports();
  onTestFinished(() => {
    readsFolder.mockRestore();
    syncBuiltinESMExports();
  });
  expect(dangersOf('cat p/a.ts', linux)).toEqual([]);
  expect(dangersOf('cat .env', linux)).toEqual([READS_SECRETS]);
});
