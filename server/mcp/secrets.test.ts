/*
 * Runs secretsOf and withoutKeys together, from a server's configuration to the text that is
 * shown. The tests hold both sides of the balance: keys vanish in each spelling, while ordinary
 * values and longer numbers stay readable.
 */
import { expect, test } from 'vitest';
import { mcpServersOf } from '../../common/mcp.ts';
import { secretsOf, withoutKeys } from './secrets.ts';

const hidden = (text: string, config: object) => withoutKeys(text, secretsOf(mcpServersOf([config])[0]!));

// The last column lists the spellings to hide. For key=abc%2B123 the address parser yields
// abc+123, and withoutKeys adds the encoded form again.
test.for<[where: string, config: object, secrets: string[]]>([
  ['a variable', { env: { AMAP_MAPS_API_KEY: 'abc123', API_KEY_2: 'def456' } }, ['abc123', 'def456']],
  ['a password, which may be a word', { env: { DB_PASSWORD: 'sunshine' } }, ['sunshine']],
  ['a header', { url: 'https://a.cn', headers: { Authorization: 'Bearer tok-123' } }, ['Bearer tok-123', 'tok-123']],
  ['an option', { args: ['--api-key=abc123', '--token', 'def456'] }, ['abc123', 'def456']],
  ['a variable of a container', { args: ['run', '-e', 'GITHUB_TOKEN=ghp_123', 'image'] }, ['ghp_123']],
  ['a header of a bridge', { args: ['https://a.cn', '--header', 'Authorization: Bearer tok-123'] }, ['tok-123']],
  ['headers in a variable', { env: { MCP_HEADERS: '{"Authorization":"Bearer ntn_12"}' } }, ['ntn_12']],
  ['an address', { url: 'https://a.cn/mcp?key=abc%2B123' }, ['abc+123', 'abc%2B123']],
  ['the path of an address', { url: 'https://a.cn/s/Zk3Zk3Zk3Zk3Zk3Zk3Zk3/mcp' }, ['Zk3Zk3Zk3Zk3Zk3Zk3Zk3']],
  ['the login of a database', { args: ['postgres://me:p%40ss12@db/x'] }, ['p@ss12', 'p%40ss12']],
  ['a key with quotation marks', { env: { SECRET: 'a"b"c1' } }, ['a"b"c1', 'a\\"b\\"c1']],
])('a result doesn’t quote the key in %s', ([, config, secrets]) => {
  // The signs = and & around the secret let even a letters-only one such as sunshine count as
  // standing apart. The pattern also demands that the rest of the text survives.
  for (const secret of secrets)
    expect(hidden(`失败：https://a.cn/v3?key=${secret}&city=北京`, config)).toMatch(
      /^失败：https:\/\/a\.cn\/v3\?key=(Bearer )?•••&city=北京$/,
    );
});

// 123456 is digits only, so it is hidden only where no letter or digit touches it; the n of \n and
// the D of %3D count as signs. hunter22 mixes letters and digits and goes even right after -p, as
// does the long key inside a longer word.
test.for([
  ['电话 13812345678，编号 A123456', '电话 13812345678，编号 A123456'],
  ['mysqldump -uroot -phunter22', 'mysqldump -uroot -p•••'],
  ['密码123456是对的', '密码•••是对的'],
  ['{"said":"key:\\n123456"}', '{"said":"key:\\n•••"}'],
  ['to=%2Fa%3Fkey%3D123456%26b', 'to=%2Fa%3Fkey%3D•••%26b'],
  ['dG9rZW4wMTIzNDU2Nzg5YWJj', 'dG•••Jj'],
])('of a short key and a long one in %s, %s is left', ([text, left]) => {
  expect(hidden(text!, { env: { PASSWORD: '123456', DB_PASSWORD: 'hunter22', TOKEN: '9rZW4wMTIzNDU2Nzg5YW' } })).toBe(
    left,
  );
});

test('what the persona works with stays readable', () => {
  // Each entry escapes by another rule: 1 and true are too short, ollama and GARDEN have no digit,
  // MAX_TOKENS and USER_EMAIL aren't secret names, and the last two are paths. --use-token has no
  // value, since an option follows it.
  const config = {
    command: 'npx',
    args: ['-y', '@a/files', '--no-auth', '/home/me/2026 文档', '--sort-key=created', '--use-token', '--verbose1'],
    env: {
      DEBUG_KEY: '1',
      AUTH: 'true',
      API_KEY: 'ollama',
      MAX_TOKENS: '100000',
      PROJECT_KEY: 'GARDEN',
      USER_EMAIL: 'me123@a.cn',
      GOOGLE_CREDENTIALS: '/home/me/key1.json',
      SSH_KEY: 'C:\\Users\\me\\id_1',
    },
  };
  // Line breaks set the values apart, so one wrongly taken for a secret would show up as hidden.
  const text = [...config.args, ...Object.values(config.env)].join('\n');
  expect(hidden(text, config)).toBe(text);
});
