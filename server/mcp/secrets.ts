/** Keeps the user's keys out of what a tool server says: it reaches the user's screen, and the AI provider. */
import { recordIn } from '../../common/json.ts';
import { type McpServerConfig, texts } from '../../common/mcp.ts';

/** The end of a secret's name. "MAX_TOKENS" is none. */
const SECRET_NAME =
  /(?:key|token|secret|pass(?:w(?:or)?d|phrase)?|pwd|auth(?:orization)?|credentials?|cookie|(?:^|[_-])[as]k)[_-]?\d*$/i;
/** A value without a digit is an ordinary word, such as "ollama" or the name of a project, unless it is a password. */
const PASSWORD_NAME = /(?:pass[a-z]*|pwd)[_-]?\d*$/i;
/** The length from which a value counts as a secret: hiding each "true" would leave no result readable. */
const SHORTEST = 6;
/** The length from which even letters alone are no ordinary word. */
const LONG = 16;
/** Where a key lies, not the key itself. */
const PATH = /^(?:~|\.{1,2}|[a-zA-Z]:|\/[a-z]+|\/Users|\/Volumes)[\\/]/;
/** A part of an address that no person has made up: some makers put the key there. */
const PART_OF_ADDRESS = /[\w-]{20,}/g;

/** Keys that a longer word or number may hold by chance: 123456 may be part of a telephone number. */
const PLAIN = new RegExp(`^(?:\\d{1,${LONG - 1}}|[a-z]{1,${LONG - 1}})$`, 'i');
/** What may stand right before such a key: no letter or digit, unless it belongs to a sign, such as `%3D` or `\n`. */
const START = /(?:^|[^a-z\d]|%[\da-f]{2}|\\(?:[a-z]|u[\da-f]{4}))$/i;

/** Hides these keys in a text, also where they are written as in an address or in JSON. */
export const withoutKeys = (text: string, keys: readonly string[]): string =>
  keys
    .flatMap((key) => [key, encodeURIComponent(key.toWellFormed()), JSON.stringify(key).slice(1, -1)])
    .reduce((shown, key) => {
      const isApart = (from: number) =>
        START.test(shown.slice(Math.max(0, from - 6), from)) && !/[a-z\d]/i.test(shown[from + key.length] ?? '');
      return shown.replaceAll(key, (_, from) => (!PLAIN.test(key) || isApart(from) ? '•••' : key));
    }, text);

/**
 * The secrets in a server's configuration, for its results to leave out. All else that the user has written there, such
 * as folders, stays readable: the persona works with it. The longest come first.
 */
export function secretsOf(config: McpServerConfig): string[] {
  const named = namedTexts(config).flatMap(([name, text]) =>
    // A header such as "Bearer …" is often quoted without its first word.
    [text, text.replace(/^\S+\s+/, '')].filter((value) => isSecret(name, value)),
  );
  const parts = (URL.parse(config.url)?.pathname.match(PART_OF_ADDRESS) ?? []).filter((part) => /\d/.test(part));
  return [...new Set([...named, ...parts])].toSorted((a, b) => b.length - a.length);
}

const isSecret = (name: string, value: string) =>
  SECRET_NAME.test(name) &&
  value.length >= SHORTEST &&
  (value.length >= LONG || /\d/.test(value) || PASSWORD_NAME.test(name)) &&
  !PATH.test(value);

/** All texts that have a name: variables, headers, options, and what stands in addresses and JSON. */
function namedTexts({ url, args, env, headers }: McpServerConfig): [name: string, text: string][] {
  const options = args.flatMap((arg, at): [string, string][] => {
    const [, name, text] = /^([\w-]+)(?:=|:\s*)([^]+)$/.exec(arg) ?? [];
    if (name) return [[name, text!]];
    const next = args[at + 1] ?? '-';
    return arg.startsWith('-') && !next.startsWith('-') ? [[arg, next]] : [];
  });
  const inner = [url, ...args, ...Object.values(env)].flatMap((text) => {
    const address = URL.parse(text);
    const login = address?.password ? [['password', decoded(address.password)] as [string, string]] : [];
    return [...login, ...(address?.searchParams ?? []), ...Object.entries(texts(recordIn(text)))];
  });
  return [...Object.entries(env), ...Object.entries(headers), ...options, ...inner];
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
