/**
 * Keeps keys out of the log, which users read, copy and send to others. Values are hidden by their names:
 * `apiKey`, `x-api-key`, `searchApiKey_tavily` and `access_token` are secret, `max_tokens` and a plain `key` are not.
 * The user's own keys are hidden wherever they appear.
 */

/**
 * The length from which a value counts as a key. Shorter ones, such as "none" for a local service, are ordinary words.
 */
const SHORTEST_KEY = 8;

const HIDDEN = '[已隐藏]';

/** The end of a secret's name; anything may precede it. */
const NAME = String.raw`(?:(?:api|access|private|provider|secret)[-_ ]?keys?(?:_\w{1,30})?|authorization|(?:cookie|password|secret)s?|token)`;

const SECRET_NAME = new RegExp(`${NAME}$`, 'i');

/**
 * A secret with its name, as `name: value` or `name=value`: in JSON text, in JSON inside JSON, in headers and in
 * addresses.
 */
const NAMED_SECRET = new RegExp(
  String.raw`(?<name>${NAME}(?:\\*["'])?\s*[:=]\s*)` +
    '(?:' +
    // The value ends with the same quotation mark, with as many backslashes, or where the text was cut off.
    String.raw`(?<quote>\\*["'])(?:(?!(?<!\\)\k<quote>)[^])+` +
    String.raw`|[{[][^}\]]*[}\]]?` +
    String.raw`|(?!(?:null|undefined|false)\b)(?:(?:Bearer|Basic)\s+)?[\w.~+/=%:@-]+(?:;\s*[\w.~+/=%:@-]+)*` +
    ')',
  'gi',
);

/** The value of `key` in a URL, where it is a provider's key; elsewhere it usually names a record. */
const KEY_IN_ADDRESS = /([?&]key=)[^&#\s"'\\]+/gi;

/** Name and password in a URL. In JSON, some programs escape the slashes. */
const LOGIN_IN_ADDRESS = /(:(?:\\*\/){2})[^\s/?#"'\\]+@/g;

/** A key without a name before it, as providers quote a rejected one in their reply. */
const BARE_KEY = /\b(Bearer\s+|sk-)[\w.~+/=-]{8,}/gi;

/**
 * Hides everything under a secret name, as a replacer for `JSON.stringify`. Empty values stay, since they show that a
 * key is missing.
 */
export function hideSecrets(name: string, value: unknown): unknown {
  return value && SECRET_NAME.test(name) ? HIDDEN : value;
}

/** Hides these keys in a text, and nothing else. `keys` comes from `patternOfKeys`. */
export const hideKeys = (text: string, keys: RegExp | null): string => (keys ? text.replace(keys, HIDDEN) : text);

/** Hides these keys in a text, and all that looks like one. */
export function redactText(text: string, keys: RegExp | null): string {
  return hideKeys(text, keys)
    .replace(NAMED_SECRET, (_match, name: string, quote = '') => name + quote + HIDDEN)
    .replace(KEY_IN_ADDRESS, `$1${HIDDEN}`)
    .replace(LOGIN_IN_ADDRESS, `$1${HIDDEN}@`)
    .replace(BARE_KEY, `$1${HIDDEN}`);
}

/**
 * A pattern that finds these keys, even if they are escaped for a URL or JSON, and the beginning of one at the end of a
 * truncated text.
 */
export function patternOfKeys(keys: readonly string[]): RegExp | null {
  const long = [...new Set(keys)].filter((key) => key.length >= SHORTEST_KEY);
  if (long.length === 0) return null;
  // Longest first, since one key may be the beginning of another.
  const patterns = long
    .toSorted((a, b) => b.length - a.length)
    .map(
      (key) => `${inAnyEncoding(key.slice(0, SHORTEST_KEY))}(?:${inAnyEncoding(key.slice(SHORTEST_KEY))}|[^\\s"']*$)`,
    );
  return new RegExp(patterns.join('|'), 'gi');
}

/** A key with any number of backslashes: JSON inside JSON inside JSON has seven before a quotation mark. */
export const inAnyEncoding = (key: string) =>
  key.replace(/\W/g, (sign) => `(?:\\\\{0,7}\\${sign}|%${sign.charCodeAt(0).toString(16).padStart(2, '0')})`);
