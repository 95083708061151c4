import { expect, test } from 'vitest';
import { keysOf, mcpServersOf } from './mcp.ts';

test.for<[object, string[]]>([
  [{ env: { API_KEY: 'abc-defg', DEBUG: 'true' } }, ['abc-defg']],
  [{ headers: { Authorization: 'Bearer abcdefg' } }, ['Bearer abcdefg', 'abcdefg']],
  [
    { command: 'npx', args: ['-y', 'some-server', '--api-key', 'hunter', '--token=secret', '/home/me'] },
    ['hunter', 'secret'],
  ],
  [{ command: 'npx', args: ['-y', '@modelcontextprotocol/server-filesystem@2025.12.18', '/home/me/notes'] }, []],
  [{ command: 'npx', args: ['postgresql://me:pass=word@localhost/mydb'] }, ['pass=word']],
  [{ url: 'https://mcp.example.com/s/0a1b2c3d4e5f6a7b8c9d/mcp?profile=me' }, ['0a1b2c3d4e5f6a7b8c9d']],
])('keys are found wherever makers of servers have them put: %o', ([server, keys]) => {
  expect(keysOf(mcpServersOf([server])[0]!)).toEqual(keys);
});

test('an entry with something odd in it does not cost the whole list', () => {
  const odd = JSON.parse(
    '{"id":"a","command":"npx","args":[{"toString":1}],"env":{"A":{"toString":1}},"enabled":true}',
  );
  expect(mcpServersOf([odd, { id: 'b' }])).toMatchObject([{ id: 'a', args: [''], env: { A: '' } }, { id: 'b' }]);
});
