/*
 * Checks the two steps that turn pasted text into MCP servers. readPasted finds out whether the
 * text holds one server or a list of named entries, and normalizeImportedMcp makes a complete
 * config of one entry, or null. The first step hands on what JSON entries contain as it was
 * written; splitting arguments, turning numbers into text and filling in defaults belong to the
 * second. Both are driven by tables, so another format needs only another row.
 */
import { expect, test } from 'vitest';
import { normalizeImportedMcp, readPasted } from './import.ts';

const fs = { command: 'npx', args: ['-y', 'fs'] };
/**
 * Entries are pairs in an array, so toEqual compares their order as well as their names.
 */
const list = (...entries: [string, unknown][]) => ({ list: entries });

test.for<[what: string, pasted: string, read: object]>([
  ['one server', JSON.stringify(fs), { single: fs }],
  [
    'a list',
    JSON.stringify({ mcpServers: { fs, web: { url: 'https://a' } } }),
    list(['fs', fs], ['web', { url: 'https://a' }]),
  ],
  ['an empty list', '{"mcpServers":{}}', list()],
  ['a list of an editor', JSON.stringify({ servers: { fs }, inputs: [] }), list(['fs', fs])],
  ['settings of an editor', JSON.stringify({ mcp: { servers: { fs } } }), list(['fs', fs])],
  ['settings that name their program', JSON.stringify({ 'amp.mcpServers': { fs } }), list(['fs', fs])],
  ['servers of a context', JSON.stringify({ theme: 'x', context_servers: { fs } }), list(['fs', fs])],
  [
    'servers that tell their names themselves',
    JSON.stringify({ mcpServers: [{ name: 'fs', ...fs }, fs] }),
    list(['fs', { name: 'fs', ...fs }], ['mcp2', fs]),
  ],
  ['such servers without a wrapper', JSON.stringify([{ name: 'fs', ...fs }]), list(['fs', { name: 'fs', ...fs }])],
  ['what stands in a list', JSON.stringify({ fs }), list(['fs', fs])],
  ['an entry without its braces', '"fs": {"command": "npx", "args": ["-y", "fs"]},', list(['fs', fs])],
  [
    'comments and last commas',
    '{ // ours\n "url": "https://a//b,}", /* "x": 1, */ "headers": { "a": "\\"/*", }, }',
    { single: { url: 'https://a//b,}', headers: { a: '"/*' } } },
  ],
  ['quotes that a chat has turned', '{“command”: “npx”, “args”: [“-y”, “fs”]}', { single: fs }],
  ['a code block', `\n\`\`\`json\n${JSON.stringify(fs)}\n\`\`\`\n`, { single: fs }],
  ['a line for the terminal', ' npx -y  fs \n', list(['fs', fs])],
  [
    'a line with quotes',
    String.raw`npx -y fs "C:\我的 文档" --name='a "b"' --say="\"c\""`,
    list(['fs', { command: 'npx', args: ['-y', 'fs', 'C:\\我的 文档', '--name=a "b"', '--say="c"'] }]),
  ],
  [
    'a package with its owner and version',
    'npx @a/fs@1.2 /w',
    list(['fs', { command: 'npx', args: ['@a/fs@1.2', '/w'] }]),
  ],
  [
    'an image',
    'docker run -e KEY a/fs:latest',
    list(['fs', { command: 'docker', args: ['run', '-e', 'KEY', 'a/fs:latest'] }]),
  ],
  ['an address', 'https://a.cn/mcp', list(['a.cn', { url: 'https://a.cn/mcp' }])],
  [
    'a template that nobody has filled in',
    '{"id":"","url":"","headers":{}}',
    { single: { id: '', url: '', headers: {} } },
  ],
])('reads %s', ([, pasted, read]) => {
  expect(readPasted(pasted)).toEqual(read);
});

// The reasons are taken from the message of JSON.parse, so they depend on the wording of the
// engine that runs the tests. The last row is a proper command line, but "rm" isn't among the
// programs that are read as one.
test.for<[pasted: string, reason: string]>([
  ['', '它没有写完，可能少复制了结尾'],
  ['{"command":', '它没有写完，可能少复制了结尾'],
  ['{\n  "command": "npx"\n  "args": []\n}', '第 3 行第 3 个字附近写错了'],
  ['{"command": npx}', '「{"command": npx}」这里写错了'],
  ['npx "a b', '「npx "a b」这里写错了'],
  ['rm -rf x', '「rm -rf x」这里写错了'],
])('refuses %j and says where it is wrong', ([pasted, reason]) => {
  expect(() => readPasted(pasted)).toThrow(reason);
});

/**
 * Rows spread their differences over this, so a field that should be empty but isn't fails them.
 */
const none = { command: '', args: [], env: {}, cwd: '', url: '', headers: {}, enabled: true };

// An address wins over a command: the row with both loses its command, args, env and cwd. Of two
// addresses, httpUrl goes before url.
test.for<[raw: unknown, server: object | null]>([
  [
    { command: ' npx ', args: ' -y   fs 1 ', env: { KEY: 1, NONE: null }, cwd: ' /w ', type: 'stdio' },
    { ...none, command: 'npx', args: ['-y', 'fs', '1'], env: { KEY: '1' }, cwd: '/w' },
  ],
  [
    { command: ['npx', '-y', 'fs'], environment: { KEY: 'a' } },
    { ...none, ...fs, env: { KEY: 'a' } },
  ],
  [{ command: { path: 'npx', args: ['-y', 'fs'], env: { KEY: 'a' } } }, { ...none, ...fs, env: { KEY: 'a' } }],
  [
    { httpUrl: 'https://a/mcp', url: 'https://a/sse' },
    { ...none, url: 'https://a/mcp' },
  ],
  [
    { serverUrl: 'https://a', command: 'npx', args: ['x'], env: { a: 'b' }, cwd: '/', httpHeaders: { Token: 1 } },
    { ...none, url: 'https://a', headers: { Token: '1' } },
  ],
  [
    { url: 'https://a', disabled: true },
    { ...none, url: 'https://a', enabled: false },
  ],
  [{ args: ['x'] }, null],
  ['npx', null],
])('an entry %o becomes a server', ([raw, server]) => {
  expect(normalizeImportedMcp('键', raw)).toEqual(server && { id: '键', name: '键', ...server });
});
