/*
 * Checks how console arguments and uncaught failures become text, and that no secret survives on
 * the way. Secrets are caught in two ways: by the names and forms around them, and by comparison
 * with the user's own keys, which a test hands in through `keysInUse`. The opposite cases matter
 * as much: ordinary text that resembles a secret must come through unchanged.
 */
import { expect, test } from 'vitest';
import { consoleText, keysInUse, rejectionText, uncaughtErrorText } from './text.ts';

/**
 * Never handed to `keysInUse`, so only its surroundings, such as a member's name or a header, can
 * give it away.
 */
const KEY = 'sEcReT0123456789';

test.each<[where: string, ...args: unknown[]]>([
  ['a member', { apiKey: KEY }],
  ['a provider of its own', { searchApiKey_tavily: KEY, visionApiKey: KEY }],
  ['a map of keys', { chatProviderKeys: { deepseek: KEY, other: { deep: [KEY] } } }],
  ['headers', { headers: { 'x-api-key': KEY, 'api-key': KEY, Authorization: `Bearer ${KEY}`, Cookie: `sid=${KEY}` } }],
  ['headers as pairs', [['Authorization', `Bearer ${KEY}`]]],
  ['JSON text', JSON.stringify({ model: 'm', asrApiKey: KEY, chatProviderKeys: { a: KEY, b: KEY } })],
  ['JSON text in an object', { body: JSON.stringify({ mimoApiKey: KEY, note: { password: `a"b${KEY}` } }) }],
  ['JSON text that was cut off', `raw: {"api_key": "${KEY}`],
  ['a header line', `Authorization: Bearer ${KEY}`],
  ['a cookie line', `Cookie: theme=dark; sid=${KEY}`],
  ['an address', `GET https://host/v1/models?key=${KEY}&page=2`],
  ['a longer address', `https://host/?page=2&access_token=${KEY}#top`],
  ['two arguments', 'apiKey =', KEY],
  ["a provider's answer", `Incorrect API key provided: sk-${KEY}`],
  ['an error', new Error(`401 for https://host/?key=${KEY}`)],
])('a key in %s stays out of the log', (_where, ...args) => {
  const text = consoleText(args);
  expect(text).not.toContain(KEY);
  // The first check alone would also pass if the value had failed to serialize or had been
  // dropped. The marker proves that it was recognized.
  expect(text).toContain('[已隐藏]');
});

test.each<[where: string, text: (key: string) => string]>([
  ['an answer', (key) => `Invalid token ${key}, see the docs`],
  ['an address', (key) => `https://host/${encodeURIComponent(key)}/models`],
  ['an address in small letters', (key) => encodeURIComponent(key).toLowerCase()],
  ['JSON that escapes slashes', (key) => JSON.stringify({ raw: JSON.stringify(key).replaceAll('/', '\\/') })],
  ['an answer that was cut off', (key) => `raw: Invalid token ${key.slice(0, -3)}`],
])('the page’s own keys stay out of the log without a name, and in any encoding: %s', (_where, text) => {
  // The first key holds characters that change in addresses and in JSON. The second is a prefix of
  // it: hiding only that part would leave the digits `6789` behind.
  const keys = ['abc/+"0123456789', 'abc/+"012345', 'none', ''];
  keysInUse.provide(() => keys);
  // No digit may remain on either side of the marker, so neither a piece of the key nor an escape
  // such as `%2F` can be left over.
  expect(consoleText([text(keys[0]!)])).toMatch(/^[^0-9]*\[已隐藏\][^0-9]*$/);
  // The entry `none` is in the list too, yet it must not blot out an ordinary word.
  expect(consoleText(['none left'])).toBe('none left');
  // The service is shared by the whole file, so later tests would otherwise run with these keys.
  keysInUse.provide(null);
});

test('name and password in a URL stay out of the log', () => {
  // The password itself contains an `@`, so hiding has to reach to the last one before the host.
  // An `@` without a scheme or after the path's slash stays, while slashes escaped as in JSON
  // still count as an address.
  expect(consoleText(['https://me:p@ss@host/v1 user@host https://host/@me https:\\/\\/me@host'])).toBe(
    'https://[已隐藏]@host/v1 user@host https://host/@me https:\\/\\/[已隐藏]@host',
  );
});

test('a key in an uncaught failure stays out of the log', () => {
  const message = `POST https://host/?key=${KEY} failed`;
  // Neither function goes through `consoleText`, so each has to hide keys itself.
  expect(uncaughtErrorText({ message, filename: '', lineno: 0 })).not.toContain(KEY);
  expect(rejectionText({ message })).not.toContain(KEY);
});

test.each([
  { max_tokens: 4096, maxTokens: 1, usage: { total_tokens: 12 } },
  { code: 'KEY_TOO_LARGE', key: 'ostrel_theme', keyboard: 'on' },
  { apiKey: '', token: null },
  `SyntaxError: Unexpected token '<', "<!doctype "... is not valid JSON`,
  '[Store] key: ostrel_open_conversations, max_tokens=4096',
])('what only resembles a secret stays readable: %j', (value) => {
  // Objects must equal their plain JSON: `max_tokens` is a count and `key: 'ostrel_theme'` names a
  // stored value, so a match on parts of a name would hide too much.
  expect(consoleText([value])).toBe(typeof value === 'string' ? value : JSON.stringify(value));
});

const cyclic: Record<string, unknown> = {};
// `JSON.stringify` throws on a cycle, which must not reach the caller of the console.
cyclic.self = cyclic;

test.each<[kind: string, value: unknown, text: string]>([
  ['nothing', undefined, 'undefined'],
  ['null', null, 'null'],
  ['a symbol', Symbol('s'), 'Symbol(s)'],
  ['an object', { a: [1, '二'] }, '{"a":[1,"二"]}'],
  ['a cyclic object', cyclic, '[无法序列化]'],
  [
    'a throwing getter',
    {
      get a() {
        throw new Error();
      },
    },
    '[无法序列化]',
  ],
  ['an error without a stack', Object.assign(new Error('坏了'), { stack: '' }), '坏了'],
  ['a stack without the message', Object.assign(new Error('坏了'), { stack: 'f@a.js:1' }), '坏了\nf@a.js:1'],
])('%s becomes text between its neighbours', (_kind, value, text) => {
  // The neighbours show that a value which can't be serialized costs only its own place, not the
  // whole line.
  expect(consoleText(['前', value, 1])).toBe(`前 ${text} 1`);
});

test('a console line is cut, the text of an uncaught failure is not', () => {
  const long = '长'.repeat(3000);
  // Only `consoleText` cuts, and it does so after hiding keys, so a key across the limit is still
  // recognized whole.
  expect(consoleText([long])).toBe('长'.repeat(2000));
  expect(rejectionText(new Error(long))).toBe(`未处理的 Promise 拒绝: ${long}`);
});

test('an uncaught error is located by file and line only', () => {
  // The query contains a slash. It has to go before the folders do, or the script's name would
  // come out as `2`.
  const event = { message: '坏了', filename: 'http://host/a/b/main.js?v=1/2', lineno: 7 };
  expect(uncaughtErrorText(event)).toBe('未捕获异常: 坏了  @main.js:7');
  expect(uncaughtErrorText({ message: '', filename: '', lineno: 0 })).toBe('未捕获异常:   @:0');
  expect(rejectionText(undefined)).toBe('未处理的 Promise 拒绝: undefined');
});
