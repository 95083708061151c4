/** Which words of a step are an address, and of which site. */

const WITH_SCHEME = /\b(?:https?|wss?|ftp):\/\/[^\s"'`<>|\\，。；、！？）】」》]+/gi;
/** Whatever follows is part of it, blanks and Chinese marks as well. */
const BEGINS_AS_ADDRESS = /^\s*(?:https?|wss?|ftp):[\\/]/i;
/** An address without its scheme needs more than a host, which may as well be a file's name. */
const WITHOUT_SCHEME = /^[^\s/]+(?:\.[a-z]{2,}|(?:\.\d+){3})(?::\d+)?[/?#]\S*$/i;
/** A URI has its scheme: without one, it is a file's name. */
const NAMES_ADDRESS = /url|link|href|host|domain|site/i;
/** The folder of a website's files often has the site's name. */
const NAMES_FILE = /path|file|folder|director/i;

/** The addresses in a text. */
export const addressesIn = (text: string): string[] => text.match(WITH_SCHEME) ?? [];

/** Whether an argument is an address, by its value or else its name. */
const isAddress = (value: string, name = ''): boolean =>
  BEGINS_AS_ADDRESS.test(value) ||
  (WITHOUT_SCHEME.test(value.trim()) && !NAMES_FILE.test(name)) ||
  (NAMES_ADDRESS.test(name) && /^(?:[^\s/]*@)?[^\s:/]+\.\S/.test(value.trim()));

/** The arguments that are addresses, also within others. */
export function addressesAmong(value: unknown, name = ''): string[] {
  if (typeof value !== 'object' || value === null) return isAddress(String(value ?? ''), name) ? [String(value)] : [];
  return Object.entries(value).flatMap(([key, part]) => addressesAmong(part, Array.isArray(value) ? name : key));
}

/** Whether one of the arguments is a file by its name. */
export const namesFile = (value: unknown): boolean =>
  typeof value === 'object' &&
  value !== null &&
  Object.entries(value).some(([name, part]) => (!Array.isArray(value) && NAMES_FILE.test(name)) || namesFile(part));

/** All texts of a step's arguments, also the names that she has given to parts of them. */
export const textsIn = (value: unknown): string[] =>
  typeof value === 'object' && value !== null
    ? Object.entries(value).flatMap(([name, part]) => [...(Array.isArray(value) ? [] : [name]), ...textsIn(part)])
    : [String(value ?? '')];

/** The address as the browser reads it; null when it is none. */
export function readAddress(address: string): URL | null {
  const given = address.trim();
  // Browsers also take `http:/example.com` and `http:\\example.com`. In `localhost:80`, there is no scheme and so no host.
  const isWhole = /^\w+:\/\//.test(given) || (URL.canParse(given) && new URL(given).host !== '');
  const whole = isWhole ? given : `https://${given}`;
  return URL.canParse(whole) ? new URL(whole) : null;
}

/** The host without `www.`, which leads to the same site. */
export const siteOf = (host: string): string => host.replace(/^www\.(?=.+\.)/, '');
