/** Cleans up the addresses and keys that users type and paste. */
import { isLocalAddress } from '../../common/local-address.ts';
import { isMaskedKey, KEY_PREFIXES } from '../../common/services.ts';
import type { ProviderRef } from '../base/gap.ts';
import { withoutEnd } from '../base/text.ts';
import { withoutOperation } from '../providers/base-url.ts';
import { rightAddress } from '../providers/right-address.ts';

/** A URL among other words, in quotes, or pasted after a second "https://". */
const WEB_ADDRESS = /(?:https?:\/\/)*(https?:\/\/[^\s"'`“”‘’「」<>()#,;、]+)/i;

/** Replaces the full-width characters of Chinese input methods and removes invisible ones. */
const withPlainCharacters = (typed: string) => typed.normalize('NFKC').replace(/\p{Cf}/gu, '');

const QUOTES = /["'`“”‘’「」]/g;

/** Makes a URL of what was typed or pasted, as far as that is possible. */
export function tidyUrl(typed: string): string {
  const text = withPlainCharacters(typed).replaceAll('。', '.');
  const address =
    WEB_ADDRESS.exec(text)?.[1] ??
    withScheme(
      text
        .replace(QUOTES, '')
        .replace(/\s/g, '')
        .replace(/^(https?)(:\/*|\/\/)/i, '$1://'),
    );
  return withoutEnd(address, /\./);
}

/** Makes a base URL of what was typed or pasted, as far as that is possible. */
export function tidyAddress(typed: string, kind: ProviderRef['kind'] = 'chat'): string {
  const baseUrl = withoutOperation(tidyUrl(typed));
  // Speech has addresses of its own.
  return kind === 'asr' || kind === 'tts' ? baseUrl : rightAddress(baseUrl);
}

/** Adds the scheme to an address: mostly plain http for local services, else https. */
function withScheme(text: string): string {
  const lacksScheme = !text.includes('://') && /^[^/]*[.:]/.test(text);
  return lacksScheme ? `http${isLocalAddress(`http://${text}`) ? '' : 's'}://${text}` : text;
}

export const isWebAddress = (address: string) => /^https?:\/\//i.test(address) && URL.canParse(address);

/** A key that is known by its beginning, up to what is in no key. */
const KNOWN_KEY = new RegExp(
  `(?<![\\w.,/+-])(?:${KEY_PREFIXES.join('|')})[^\\s"'\`“”‘’「」<>()[\\]{}\\\\&、\\p{Script=Han}]+`,
  'giu',
);

/** What a key is called in headers, settings, commands and mails, such as "OPENAI_API_KEY=", "API Key:" or "Bearer ". */
const KEY_NAME =
  /(?:\w{0,40}_|(?:x-)?api[\s-]?|secret\s)?(?:key|token|sk|bearer|authorization)\s{0,2}(?:[:=](?!=)|[\s\p{Script=Han}])/u;

/** All that may stand before another key. Right keys begin with none of it, though many have ":", "/", "+" or "=" in them. */
const BEFORE_KEY = new RegExp(
  `^(?:[\\s:,、\\p{Script=Han}]|(?:export|set|api)(?=[\\s\\p{Script=Han}])|\\$env:|${KEY_NAME.source})+`,
  'iu',
);

/** The key in a command that users copy from a service's documentation. */
const KEY_IN_HEADER = /(?:bearer\s|x-(?:goog-)?api-key:)\s*([^\s"'\\]+)/i;

const AFTER_KEY = /[\s,;.。、\p{Script=Han}]/u;

/** Removes what was pasted along with a key. Of a masked one, nothing is left, so the key `before` stays. */
export function tidyKey(typed: string, before = ''): string {
  if (isMaskedKey(typed)) return before;
  const plain = withPlainCharacters(typed);
  const text = knownKey(plain) ?? (KEY_IN_HEADER.exec(plain)?.[1] ?? plain).replace(QUOTES, '').replace(BEFORE_KEY, '');
  const key = withoutEnd(text, AFTER_KEY).replace(/\s/g, '');
  // Phones begin a line with a capital.
  return key.replace(/^Sk-/, 'sk-');
}

/** The only known key among other words. */
function knownKey(text: string): string | undefined {
  const [found, another] = text.matchAll(KNOWN_KEY);
  if (!found || another) return;
  const rest = text.slice(found.index + found[0].length);
  // Where a long key was shown in several lines, it is copied with their ends.
  return /^[\w\s-]*$/.test(rest) ? found[0] + rest : found[0];
}
