import { isLocalAddress } from '../../base/local-address.ts';
import { stripChatFunctionSuffix } from '../../chat/models/base-url.ts';

/** Paths of single operations that are pasted along with an address, besides those of the chat. */
const OPERATION = /\/(embeddings|rerank|audio\/speech)$/i;

/** The address that is meant by what a person typed or pasted, as far as that is plain. */
export function tidyAddress(typed: string): string {
  // An input method for Chinese also writes dots and colons in its own way.
  const text = typed.normalize('NFKC').replace(/\s/g, '').replaceAll('。', '.').replace(/^(https?)(:\/*|\/\/)/i, '$1://');
  return stripChatFunctionSuffix(text.includes('://') ? text : withScheme(text)).replace(OPERATION, '');
}

/** Services at home mostly speak without encryption. */
function withScheme(text: string): string {
  const hasHost = /^[^/]*[.:]/.test(text);
  return hasHost ? `http${isLocalAddress(`http://${text}`) ? '' : 's'}://${text}` : text;
}

export const isWebAddress = (address: string) => /^https?:\/\//i.test(address) && URL.canParse(address);
