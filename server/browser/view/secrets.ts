import type { View } from './prepare.ts';

/** Hides what stands in fields for secrets, also where the page shows a password as plain text. Runs in the page. */
export function hideSecrets({ replace }: View) {
  const HIDDEN = '（已填写，不显示）';
  // Drawn lists say that they are for a password, so that the browser doesn't fill them in.
  const SECRET =
    '[type=password], [autocomplete*=password]:not([role=combobox]), [autocomplete=one-time-code], [autocomplete=cc-csc], [name*=passw i], [id*=passw i]';
  const NAME =
    /密\s*[码碼](?![学學登])|口令|(验证|驗證|校验|校驗|动态|動態|安全)[码碼]|passw|passcode|pwd|passphrase|\b(pin|otp|cvv|cvc)\b/i;
  const SEARCH = '[type=search], [role=searchbox]';
  const SEARCH_NAME = /搜[索寻尋一]|^\s*查找|\bsearch/i;
  const FIELDS = 'input:not([type=hidden]), textarea, select';
  const EDITORS = '[contenteditable], [role=textbox], [role=searchbox]';
  /** The most elements in a box that may hold a field and its name, and the most characters that count as that. */
  const MAX_PARTS = 10;
  const MAX_NAME = 50;

  const textOf = Object.getOwnPropertyDescriptor(Node.prototype, 'textContent')!.get!;
  const attributeOf = Element.prototype.getAttribute;
  /** Fields that have held a password. */
  const passwords = new WeakSet<Element>();

  function isSecret(field: Element): boolean {
    // The value of a button is its label.
    if (/^(button|submit|reset)$/.test((field as HTMLInputElement).type)) return false;
    try {
      if (field.matches(SECRET)) passwords.add(field);
      const style = getComputedStyle(field) as CSSStyleDeclaration & { webkitTextSecurity?: string };
      return passwords.has(field) || (style.webkitTextSecurity ?? 'none') !== 'none' || isCalledSecret(field);
    } catch {
      return true;
    }
  }

  /** Whether the words at a field ask for a secret. People also search for what to do about their passwords. */
  function isCalledSecret(field: Element): boolean {
    const names = namesOf(field);
    if (field.matches(SEARCH) || SEARCH_NAME.test(names)) return false;
    if (NAME.test(names)) return true;
    // What stands before a search may be a notice.
    return !field.matches('[role=search] *, search *') && NAME.test(wordsBefore(field).split(SEARCH_NAME).at(-1)!);
  }

  function namesOf(field: Element): string {
    const root = field.getRootNode() as Document | ShadowRoot;
    const ids = attributeOf.call(field, 'aria-labelledby')?.split(/\s+/) ?? [];
    const labels = [...ids.map((id) => root.getElementById(id)), ...((field as HTMLInputElement).labels ?? [])];
    const names = ['aria-label', 'placeholder', 'title'].map((name) => attributeOf.call(field, name));
    return [...names, ...labels.map((label) => label && textOf.call(label))].join(' ');
  }

  /** Many pages have the name in front of the field without saying that it belongs there. */
  function wordsBefore(field: Element): string {
    if (field.localName !== 'input') return '';
    let words = '';
    for (let part = field, box = boxOf(part); box && words.length <= MAX_NAME; part = box, box = boxOf(part)) {
      const isForField =
        !part.shadowRoot && box.childElementCount <= MAX_PARTS && box.querySelectorAll(FIELDS).length <= 1;
      for (let before = part.previousSibling; before; before = before.previousSibling) {
        // Among several fields, only the words right before one are its own.
        if (!isForField && (words.trim() || !isLabel(before))) break;
        if (!(before instanceof Element && before.matches('a, button')))
          words = `${textOf.call(before).trim()} ${words}`;
      }
      if (!isForField) break;
    }
    return words.slice(-MAX_NAME);
  }

  const boxOf = (part: Element) => part.parentElement ?? (part.getRootNode() as ShadowRoot).host;

  const isLabel = (node: Node) =>
    !(node instanceof Element) || (node.matches('label, span, b, dt, td, th, br') && !node.querySelector(FIELDS));

  // An empty field may hold a password later, when the page shows it as text.
  const shown = (field: Element, value: string) => (isSecret(field) && value ? HIDDEN : value);
  replace(HTMLInputElement.prototype, 'value', shown);
  replace(HTMLTextAreaElement.prototype, 'value', shown);
  // Numbers are read from the attributes.
  HTMLInputElement.prototype.getAttribute = function (name) {
    const value = attributeOf.call(this, name);
    return value && /value/.test(name) ? shown(this, value) : value;
  };

  const edited = (node: Node, text: string | null) => {
    const field = text && (node instanceof Element ? node : node.parentElement)?.closest(EDITORS);
    return field ? shown(field, text) : text;
  };
  replace(Node.prototype, 'textContent', edited);
  replace(Text.prototype, 'nodeValue', edited);
}
