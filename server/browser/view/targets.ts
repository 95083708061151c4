import type { View } from './prepare.ts';

/**
 * Has the library find what a page lets people press without saying so, by the hand that the pointer becomes there: the
 * library passes over words in a sentence, and takes a drawn list for one thing. Runs in the page.
 */
export function showTargets({ remember, marks: { TARGET } }: View) {
  const CONTROLS = `a[href], form, button, input, textarea, select, label, summary, [contenteditable], [role=button], [role=link],
    [role=tab], [role=switch], [role=checkbox], [role=radio], [role=option], [role^=menuitem], [role=treeitem]`;
  /** What has no meaning of its own around or beside words. */
  const WORDS = 'div, a, span, b, i, u, s, em, strong, small, font, del, svg, svg *';
  /** Some pages show the hand everywhere, so long texts don't count. */
  const MAX_WORDS = 200;
  /** The name of an icon, in the classes and addresses by which pages choose it. */
  const ICON =
    /(?:icon|\b(?:fa|bi|mdi))-((?!font|slot|wrap|btn|button|box|only)[a-z][\w-]*)|__(close|clear|delete|remove|minus|plus|password)/i;

  const styleOf = window.getComputedStyle.bind(window);
  const parentOf = (node: Node) => node.parentElement ?? (node.getRootNode() as Partial<ShadowRoot>).host ?? null;
  /** What gets the hand only once the pointer is there, by the page's own styles. */
  const onHover = remember(() => {
    const handsIn = ({ cssRules }: CSSStyleSheet | CSSGroupingRule): string[] =>
      [...cssRules].flatMap((rule) => {
        if (!(rule instanceof CSSStyleRule)) return rule instanceof CSSGroupingRule ? handsIn(rule) : [];
        const selector = rule.selectorText.replaceAll(':hover', '');
        const isHand = rule.style.cursor === 'pointer' && selector !== rule.selectorText;
        return isHand && CSS.supports(`selector(${selector})`) ? selector : [];
      });
    return [...document.styleSheets].flatMap((sheet) => {
      try {
        return handsIn(sheet);
      } catch {
        // Another site's styles can't be read.
        return [];
      }
    });
  });
  const hasHand = remember((element) => {
    const { cursor } = styleOf(element);
    if (cursor !== 'auto') return /\bpointer$/.test(cursor);
    return onHover(document.documentElement).some((each) => element.matches(each));
  });
  const isReadable = (text: string | null) => /[^\s\ue000-\uf8ff]/.test(text ?? '');

  /** Whether a box with the hand does something else in each of its entries, which look alike. */
  const isList = remember((box): boolean => {
    if (box.matches(CONTROLS)) return false;
    const [first, ...others] = box.querySelectorAll(':scope > *');
    if (!first || [...box.childNodes].some((each) => each instanceof Text && isReadable(each.data))) return false;
    if (others.length === 0) return isList(first);
    const kindOf = ({ localName, classList }: Element) => (localName === 'li' ? 'li' : `${localName} ${classList[0]}`);
    return [first, ...others].every((each) => kindOf(each) === kindOf(first) && isReadable(each.textContent));
  });
  const isWithinList = remember((element): boolean => {
    const box = parentOf(element);
    return !box || !hasHand(box) || (isList(box) && isWithinList(box));
  });
  const isTarget = remember((element) => hasHand(element) && isWithinList(element) && !isList(element));

  /** Whether an element has no other meaning than its few words, or its icon. */
  const isWords = (element: Element) =>
    element.matches(WORDS) &&
    !element.querySelector(`:not(${WORDS}), [contenteditable]`) &&
    element.textContent!.length <= MAX_WORDS;

  function roleOf(element: Element, role: string | null): string | null {
    if (!isTarget(element) || (role && role !== 'none' && role !== 'presentation') || element.matches(CONTROLS))
      return role;
    if (element.localName === 'img') return 'img';
    if (!isWords(element)) return null;
    // What stands in a sentence is read like a link there.
    return styleOf(element).display.startsWith('inline') && !element.querySelector('div') ? 'link' : TARGET;
  }

  /** What tells people the meaning of a control without words. Its name comes from there. */
  function iconOf(element: Element): string | null {
    if (isReadable(element.textContent)) return null;
    const parts = [element, ...element.querySelectorAll('*')].slice(0, 10);
    const attributes = (names: string[]) =>
      parts.flatMap((each) => names.map((name) => attributeOf.call(each, name) ?? ''));
    const name = attributes(['title', 'aria-label', 'alt']).find(isReadable);
    if (name) return name;
    const icon = attributes(['class', 'href', 'xlink:href', 'data-icon'])
      .map((each) => ICON.exec(each))
      .find(Boolean);
    return icon ? `（图标 ${icon[1] ?? icon[2]}）` : null;
  }

  const attributeOf = Element.prototype.getAttribute;
  for (const { prototype } of [HTMLElement, SVGElement]) {
    const usual = prototype.getAttribute;
    prototype.getAttribute = function (name) {
      const value = usual.call(this, name);
      if (name === 'role') return roleOf(this, value);
      if (name !== 'aria-label' || value?.trim()) return value;
      const isControl = this.matches('button, a[href], [role=button]') || (isTarget(this) && isWords(this));
      return isControl ? iconOf(this) : value;
    };
  }
  window.getComputedStyle = (element, part) => {
    const style = styleOf(element, part);
    if (part || !hasHand(element)) return style;
    const cursor = isList(element) ? 'auto' : 'pointer';
    if (cursor === style.cursor) return style;
    return new Proxy(style, { get: (_, name) => (name === 'cursor' ? cursor : Reflect.get(style, name)) });
  };
}
