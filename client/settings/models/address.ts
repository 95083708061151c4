import { isLocalAddress } from '../../base/gap.ts';
import { stripChatFunctionSuffix } from '../../providers/base-url.ts';

/** Endpoint paths that users paste along with a base URL, besides those of the chat formats. */
const OPERATION = /\/(embeddings|rerank|audio\/speech|models)$/i;

/** A URL among other words, in quotes, or pasted after a second "https://". */
const WEB_ADDRESS = /(?:https?:\/\/)*(https?:\/\/[^\s"'`<>()#,;、]+)/i;

/** Replaces the full-width characters of Chinese input methods and removes invisible ones. */
const plain = (typed: string) => typed.normalize('NFKC').replace(/\p{Cf}/gu, '');

/** Makes a base URL of what was typed or pasted, as far as that is possible. */
export function tidyAddress(typed: string): string {
  const text = plain(typed).replaceAll('。', '.');
  const address =
    WEB_ADDRESS.exec(text)?.[1] ?? withScheme(text.replace(/\s/g, '').replace(/^(https?)(:\/*|\/\/)/i, '$1://'));
  return stripChatFunctionSuffix(address.replace(/\.+$/, '')).replace(OPERATION, '');
}

/** Removes what was pasted along with a key. */
export const tidyKey = (typed: string) =>
  plain(typed)
    .trim()
    .replace(/^bearer\s+/i, '')
    .replace(/\s/g, '');

/** Local services mostly use plain http. */
function withScheme(text: string): string {
  const lacksScheme = !text.includes('://') && /^[^/]*[.:]/.test(text);
  return lacksScheme ? `http${isLocalAddress(`http://${text}`) ? '' : 's'}://${text}` : text;
}

export const isWebAddress = (address: string) => /^https?:\/\//i.test(address) && URL.canParse(address);
