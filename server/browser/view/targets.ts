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

  const styleOf = window.getComputedStyle.bind(window);
  const parentOf = (node: Node) => node.parentElement ?? (node.getRootNode() as Partial<ShadowRoot>).host ?? null;
  function isSelector(text: string): boolean {
    try {
      return document.documentElement.matches(text) || true;
    } catch {
      return false;
    }
  }
  /** What gets the hand only once the pointer is there, by the page's own styles. */
  const onHover = remember(() => {
    const handsIn = ({ cssRules }: CSSStyleSheet | CSSGroupingRule): string[] =>
      [...cssRules].flatMap((rule) => {
        if (!(rule instanceof CSSStyleRule)) return rule instanceof CSSGroupingRule ? handsIn(rule) : [];
        const selector = rule.selectorText.replaceAll(':hover', '');
        const isHand = rule.style.cursor === 'pointer' && selector !== rule.selectorText;
        return isHand && isSelector(selector) ? selector : [];
      });
    const selectors = [...document.styleSheets].flatMap((sheet) => {
      try {
        return handsIn(sheet);
      } catch {
        // Another site's styles can't be read.
        return [];
      }
    });
    // As one selector, since there may be a thousand, and each element is asked.
    return selectors.join() || ':not(*)';
  });
  const hasHand = remember((element) => {
    const { cursor } = styleOf(element);
    if (cursor !== 'auto') return /\bpointer$/.test(cursor);
    return element.matches(onHover(document.documentElement));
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
  /**
   * What has the hand by itself within a box that has it, too, and does something else there. It keeps the hand while the
   * boxes have none. Unlike a style, an animation leaves no trace, and nothing is drawn meanwhile.
   */
  const ownHands = remember((page) => {
    const hands = [...page.querySelectorAll('*')].filter(hasHand);
    const isInside = (element: Element) => hasHand(parentOf(element)!);
    const boxes = hands.filter((each) => each.firstElementChild && !isInside(each));
    const changes = boxes.map((box) => box.animate({ cursor: 'none' }, { fill: 'forwards' }));
    const isOff = (element: Element) => styleOf(element).cursor === 'none';
    const found = new Set(hands.filter((each) => isInside(each) && !isOff(each) && isOff(parentOf(each)!)));
    for (const change of changes) change.cancel();
    return found;
  });
  /** A link without an address that isn't there to be jumped to either. */
  const isScripted = (element: Element) =>
    element.matches('a:not([href], [name], [id])') && isReadable(element.textContent);
  const isTarget = remember((element) => {
    if (isScripted(element)) return true;
    if (!hasHand(element) || isList(element)) return false;
    return (
      isWithinList(element) ||
      (isWords(element) &&
        !parentOf(element)!.closest(`:is(${CONTROLS}):not(form)`) &&
        ownHands(document.documentElement).has(element))
    );
  });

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

  for (const { prototype } of [HTMLElement, SVGElement]) {
    const usual = prototype.getAttribute;
    prototype.getAttribute = function (name) {
      const value = usual.call(this, name);
      return name === 'role' ? roleOf(this, value) : value;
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
