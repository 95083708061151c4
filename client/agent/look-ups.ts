/** Tells what goes out from what stays here: which words are an address, and which steps only look something up. */

/** What may follow the host in a text, up to the end of the address. */
export const ADDRESS_END = /[\s"'`<>|\\，。；、！？）】」》]|$/;

const WITH_SCHEME = /\b(?:https?|wss?|ftp):\/\/[^\s"'`<>|\\，。；、！？）】」》]+/gi;
/** An address without its scheme needs more than a host, which may as well be a file's name. */
const WITHOUT_SCHEME = /^[^\s/]+\.[a-z]{2,}(?::\d+)?[/?#]\S*$/i;
const NAMES_ADDRESS = /ur[il]|link|href|host|domain|site/i;

/** The addresses in a text. */
export const addressesIn = (text: string): string[] => text.match(WITH_SCHEME) ?? [];

/** Whether an argument, by its value or else its name, is one address and nothing more. */
export const isAddress = (value: string, name = ''): boolean =>
  addressesIn(value)[0] === value.trim() ||
  WITHOUT_SCHEME.test(value.trim()) ||
  (NAMES_ADDRESS.test(name) && /^\S+\.\S+$/.test(value.trim()));

/** All texts of a step's arguments, also the names that she has given to parts of them. */
export const textsIn = (value: unknown): string[] =>
  typeof value === 'object' && value !== null
    ? Object.entries(value).flatMap(([name, part]) => [...(Array.isArray(value) ? [] : [name]), ...textsIn(part)])
    : [String(value ?? '')];

/** The address as the browser reads it; null when it is none. */
export function readAddress(address: string): URL | null {
  const whole = /^\w+:\/\//.test(address.trim()) ? address.trim() : `https://${address.trim()}`;
  return URL.canParse(whole) ? new URL(whole) : null;
}

/**
 * Commands that show what is there, one thing at a time. Whoever puts two texts together, or formats one, can compose an
 * address from them.
 */
const SHOWING = new RegExp(
  String.raw`^\s*(?:git remote(?: -v| get-url [\w-]+)?|git status|pwd|ls|dir|date|whoami|` +
    String.raw`(?:cat|type|head|tail|ls|dir|get-content|gc|get-childitem|gci)(?: -[a-z]+)*(?: "[^"$\x60*?]+"| [^\s"'$\x60*?|&;<>(){}]+))\s*$`,
  'i',
);

export const onlyShows = (command: unknown): boolean => typeof command === 'string' && SHOWING.test(command);
