/**
 * Logged values can carry keys, and the server's log is read, copied and sent around.
 * What a secret is called decides: `apiKey`, `x-api-key`, `searchApiKey_tavily`, `access_token`
 * are secret; `max_tokens` and a plain `key` are not. Where nothing names it, a known key is
 * recognised by itself.
 */
import { port } from '../../base/port.ts';

/** Asks for the keys that the page holds, the empty ones included. Whoever holds some answers. */
export const keysInUse = port<[], readonly string[]>('[Log] 读取要隐藏的密钥时出错:');

/** Whatever is shorter, such as the "none" for a service at home, is a word and no secret. */
const SHORTEST_KEY = 8;

const HIDDEN = '[已隐藏]';

/** How a secret's name ends. Whatever precedes it doesn't matter. */
const NAME = String.raw`(?:(?:api|access|private|provider|secret)[-_ ]?keys?(?:_\w{1,30})?|authorization|(?:cookie|password|secret)s?|token)`;

const SECRET_NAME = new RegExp(`${NAME}$`, 'i');

/** `name: value` and `name=value`, in JSON text, in JSON inside JSON, in headers and in addresses. */
const NAMED_SECRET = new RegExp(
  String.raw`(?<name>${NAME}(?:\\*["'])?\s*[:=]\s*)` +
    '(?:' +
    // Up to the same quotation mark, with as many backslashes, or to where the text was cut off.
    String.raw`(?<quote>\\*["'])(?:(?!(?<!\\)\k<quote>)[^])+` +
    String.raw`|[{[][^}\]]*[}\]]?` +
    String.raw`|(?!(?:null|undefined|false)\b)(?:(?:Bearer|Basic)\s+)?[\w.~+/=%:@-]+(?:;\s*[\w.~+/=%:@-]+)*` +
    ')',
  'gi',
);

/** In an address `key` is the provider's key; elsewhere it mostly names a record. */
const KEY_IN_ADDRESS = /([?&]key=)[^&#\s"'\\]+/gi;

/** Also in JSON, where some programs escape the slashes. */
const LOGIN_IN_ADDRESS = /(:(?:\\*\/){2})[^\s/?#"'\\]+@/g;

/** Providers quote a refused key in their answer, without any name before it. */
const BARE_KEY = /\b(Bearer\s+|sk-)[\w.~+/=-]{8,}/gi;

/** For `JSON.stringify`: leaves out everything under a secret name. An empty value stays, since it tells of a missing key. */
export function hideSecrets(name: string, value: unknown): unknown {
  return value && SECRET_NAME.test(name) ? HIDDEN : value;
}

export function redactText(text: string): string {
  return withoutKnownKeys(text)
    .replace(NAMED_SECRET, (_match, name: string, quote = '') => name + quote + HIDDEN)
    .replace(KEY_IN_ADDRESS, `$1${HIDDEN}`)
    .replace(LOGIN_IN_ADDRESS, `$1${HIDDEN}@`)
    .replace(BARE_KEY, `$1${HIDDEN}`);
}

/** Also where an address or JSON has written them in its own way, and where a long answer was cut off within one. */
function withoutKnownKeys(text: string): string {
  const keys = keysInUse
    .call()
    .flat()
    .filter((key) => key.length >= SHORTEST_KEY);
  if (keys.length === 0) return text;
  // One key may begin like another.
  const patterns = keys.toSorted((a, b) => b.length - a.length).map(patternOf);
  const beginnings = keys.map((key) => `${patternOf(key.slice(0, SHORTEST_KEY))}[^\\s"']*$`);
  return text.replace(new RegExp([...beginnings, ...patterns].join('|'), 'gi'), HIDDEN);
}

const patternOf = (key: string) =>
  key.replace(/\W/g, (sign) => `(?:\\\\*\\${sign}|%${sign.charCodeAt(0).toString(16).padStart(2, '0')})`);
