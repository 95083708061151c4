import { isLocalAddress } from '../../base/gap.ts';
import { stripChatFunctionSuffix } from '../../chat/models/base-url.ts';

/** Paths of single operations that are pasted along with an address, besides those of the chat. */
const OPERATION = /\/(embeddings|rerank|audio\/speech|models)$/i;

/** A whole address among other words, in quotes, or pasted behind another "https://". */
const WEB_ADDRESS = /(?:https?:\/\/)*(https?:\/\/[^\s"'`<>()#,;、]+)/i;

/** Characters as they were meant: an input method for Chinese has its own, and pages hide some that nobody sees. */
const plain = (typed: string) => typed.normalize('NFKC').replace(/\p{Cf}/gu, '');

/** The address that is meant by what a person typed or pasted, as far as that is plain. */
export function tidyAddress(typed: string): string {
  const text = plain(typed).replaceAll('。', '.');
  const address =
    WEB_ADDRESS.exec(text)?.[1] ?? withScheme(text.replace(/\s/g, '').replace(/^(https?)(:\/*|\/\/)/i, '$1://'));
  return stripChatFunctionSuffix(address.replace(/\.+$/, '')).replace(OPERATION, '');
}

/** The key that is meant. */
export const tidyKey = (typed: string) =>
  plain(typed)
    .trim()
    .replace(/^bearer\s+/i, '')
    .replace(/\s/g, '');

/** Services at home mostly speak without encryption. */
function withScheme(text: string): string {
  const lacksScheme = !text.includes('://') && /^[^/]*[.:]/.test(text);
  return lacksScheme ? `http${isLocalAddress(`http://${text}`) ? '' : 's'}://${text}` : text;
}

export const isWebAddress = (address: string) => /^https?:\/\//i.test(address) && URL.canParse(address);
