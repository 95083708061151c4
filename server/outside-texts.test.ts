/*
 * Feeds long, repetitive texts to functions that read what comes from outside, and fails if one
 * takes too much processor time. Each row of the table wraps a function so that it takes one text,
 * and `timeOf` measures it with every text of `HURTING`. Results are ignored: only the time
 * counts. A second test does the same for a deeply nested page.
 */
import { expect, test } from 'vitest';
import { keysOf, mcpServersOf } from '../common/mcp.ts';
import { idFromFileName, isInstallable } from '../common/plugins/package.ts';
import { redactText } from '../common/redaction.ts';
import { absolutePath } from './agent/files/paths.ts';
import { freePlace } from './agent/free-places.ts';
import { writeDown } from './browser/page-text.ts';
import { withoutPasswords } from './browser/snapshot.ts';
import type { Node } from './browser/tree.ts';
import { fromGnome, fromMac, fromWindows } from './egress/system-proxy.mjs';
import { reasonInWords } from './mcp/reasons.ts';
import { collectOutput } from './programs/output.ts';
import { readHead } from './skills/head.ts';

const LENGTH = 200_000;
/** Far more than any of these functions takes on a busy machine. What grows with the square of the length takes minutes. */
const MOST_MS = 1500;

/** Texts in which a careless pattern begins anew at each place, and reads on to the end each time. */
const PIECES = ['\r', '\n', ' ', '. ', '/', '*:', '-', 'auth', '?pwd', '&pwd=', '://', 'token="', '\x1b[', '(1'];
/**
 * Each text has about 200,000 characters whatever the piece: `*:` is repeated 100,000 times. The
 * `x` at the ends keeps trimming from emptying the text, and makes a pattern fail that wants the
 * piece at the very end.
 */
const HURTING = PIECES.map((piece) => `x${piece.repeat(LENGTH / piece.length)}x`);

const folders = {
  home: '/home/me',
  workspace: '/hers',
  documents: [],
  programs: [],
  dataDir: '/data',
  programDir: '/app',
};

// `test.for` hands over a row as one array, where `test.each` would spread it, so the callback
// takes the row apart itself.
test.for<[string, (text: string) => unknown]>([
  [
    'the output of a command',
    (text) => {
      const output = collectOutput();
      output.add(Buffer.from(text));
      return output.text();
    },
  ],
  ['the address of a web page', withoutPasswords],
  [
    'a web page',
    (text) =>
      writeDown({ nodes: [{ role: 'listitem', children: [text, { role: 'checkbox', ref: 'e1' }] }], at: 0 }, new Map()),
  ],
  ['the name of a package', idFromFileName],
  ['a path in a package', isInstallable],
  ['the head of a skill', (text) => readHead(Buffer.from(`---\nname: ${text}`))],
  [
    'a path for Windows',
    (text) => absolutePath(text, { ...folders, knownFolders: async () => ({}) }, 'win32').catch(() => {}),
  ],
  ['a path in the workspace', (text) => freePlace(`/hers/${text}`, 'file', { ...folders, platform: 'linux' })],
  ["a tool server's arguments", (text) => keysOf(mcpServersOf([{ args: [`-${text}`] }])[0]!)],
  ["a tool server's last words", reasonInWords],
  ["the system's settings", (text) => [fromWindows(text), fromMac(text), fromGnome(text)]],
  ['a line of the log', (text) => redactText(text, null)],
])('%s keeps nobody waiting, whatever is in it', async ([, read]) => {
  // Only the first ten characters name a failing text, as JSON, so that control characters can be
  // seen.
  for (const text of HURTING)
    expect(await timeOf(() => read(text)), JSON.stringify(text.slice(0, 10))).toBeLessThan(MOST_MS);
});

test('a web page keeps nobody waiting that has put hundreds of boxes around a long text', async () => {
  let box: Node = { role: 'generic', text: 'a b '.repeat(LENGTH / 4) };
  // 400 boxes around 200,000 characters: reading the whole text anew for each box would mean 80
  // million characters.
  for (let at = 0; at < 400; at++) box = { role: 'generic', ref: `e${at}`, cursor: 'pointer', children: [box] };
  expect(await timeOf(() => writeDown({ nodes: [box], at: 0 }, new Map()))).toBeLessThan(2 * MOST_MS);
});

/**
 * Counts the processor time of this process in milliseconds, from microseconds. Time spent
 * waiting, or taken by other programs, doesn't count. Work that returns a promise is awaited, so
 * its later steps are measured too.
 */
async function timeOf(work: () => unknown): Promise<number> {
  const started = process.cpuUsage();
  await work();
  return process.cpuUsage(started).user / 1000;
}
