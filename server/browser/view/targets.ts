import type { View } from './prepare.ts';

/**
 * Has the library find what a page lets people press without saying so, by the hand that the pointer becomes there: the
 * library passes over words in a sentence, and takes a drawn list for one thing. Runs in the page.
 */
export function showTargets({ remember, marks: { CHOSEN, TARGET } }: View) {
  const CONTROLS = `a[href], form, button, input, textarea, select, label, summary, [contenteditable], [role=button], [role=link],
    [role=tab], [role=switch], [role=checkbox], [role=radio], [role=option], [role^=menuitem], [role=treeitem]`;
  /** What has no meaning of its own around or beside words. */
  const WORDS = 'div, a, span, b, i, u, s, em, strong, small, font, del, svg, svg *';
  /** Some pages show the hand everywhere, so long texts don't count. */
  const MAX_WORDS = 200;
  /** The name of an icon, in the classes and addresses by which pages choose it. */
  const ICON =
    /(?:icon|\b(?:fa|bi|mdi))-((?!font|slot|wrap|btn|button|box|only)[a-z][\w-]*)|(?:__|-)(close|clear|delete|remove|minus|plus|password|switcher)/i;
  /** The words in classes by which pages mark what is chosen. */
  const CHOSEN_CLASS = /(?<![a-z])(?:active|selected|checked|current|chosen|cur|on)(?![a-z])/;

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

  /**
   * The words by which classes mark an element as chosen. While keys go to a field, the active one in a list that lies
   * over the page is only where they would choose.
   */
  const marksOf = remember((element) =>
    [...element.classList].flatMap((each) => {
      const [word] = CHOSEN_CLASS.exec(each.replace(/[A-Z]/g, '-$&').toLowerCase()) ?? [];
      return word && !(word === 'active' && isSuggested(element)) ? { word, name: each } : [];
    }),
  );
  const isSuggested = remember((element): boolean => {
    const field = document.activeElement;
    if (!field?.matches('input, textarea, [contenteditable]') || element.contains(field)) return false;
    return /absolute|fixed/.test(styleOf(element).position) || isSuggested(parentOf(element)!);
  });

  /** What an element looks like without its marks. */
  const kindUnmarked = (element: Element) => {
    const names = marksOf(element).map(({ name }) => name);
    return `${element.localName} ${[...element.classList].find((name) => !names.includes(name))}`;
  };
  /** How many elements of each kind lie right in a box, and how many of them are marked. */
  const kindsIn = remember((box) => {
    const kinds = new Map<string, { all: number; marked: number }>();
    for (const each of box.children) {
      const { all, marked } = kinds.get(kindUnmarked(each)) ?? { all: 0, marked: 0 };
      kinds.set(kindUnmarked(each), { all: all + 1, marked: marked + Number(marksOf(each).length > 0) });
    }
    return kinds;
  });

  /** Whether a page has marked a thing as chosen, or a box around it alone, but not all of its neighbours. */
  const isChosen = remember((element): boolean => {
    const box = element.parentElement;
    if (!box) return false;
    const marks = marksOf(element);
    if (marks.length > 0) {
      const { all, marked } = kindsIn(box).get(kindUnmarked(element))!;
      if (marked < all || (all === 1 && marks.some(({ word }) => word === 'checked'))) return true;
    }
    return box.childElementCount === 1 && isChosen(box);
  });

  /** The machine's name of an icon, which is no word of the page. */
  const iconNamed = (name: string) => `（图标 ${name}）`;
  /** The name that an element has been given. Libraries call their icons by the names in their classes. */
  function nameOf(element: Element, attribute: string): string {
    const name = attributeOf.call(element, attribute) ?? '';
    const isIcon = /^[a-z][a-z\d-]*$/.test(name) && attributeOf.call(element, 'role') === 'img';
    return isIcon && attributeOf.call(element, 'class')?.includes(name) ? iconNamed(name) : name;
  }

  /** What tells people the meaning of a control without words. Its name comes from there. */
  function iconOf(element: Element): string | null {
    if (isReadable(element.textContent)) return null;
    const parts = [element, ...element.querySelectorAll('*')].slice(0, 10);
    const attributes = (names: string[]) => parts.flatMap((each) => names.map((name) => nameOf(each, name)));
    const name = attributes(['title', 'aria-label', 'alt']).find(isReadable);
    if (name) return name;
    const icon = attributes(['class', 'href', 'xlink:href', 'data-icon'])
      .map((each) => ICON.exec(each))
      .find(Boolean);
    return icon ? iconNamed((icon[1] ?? icon[2])!) : null;
  }

  const attributeOf = Element.prototype.getAttribute;
  for (const { prototype } of [HTMLElement, SVGElement]) {
    const usual = prototype.getAttribute;
    prototype.getAttribute = function (name) {
      const value = usual.call(this, name);
      if (name === 'role') return roleOf(this, value);
      if (name !== 'aria-label') return value;
      if (value?.trim()) return nameOf(this, name);
      const isControl = this.matches('button, a[href], [role=button]') || (isTarget(this) && isWords(this));
      return isControl ? iconOf(this) : value;
    };
  }

  /** Whether the page itself says what is chosen only by how it draws it. Links with addresses lead elsewhere. */
  const isThing = (element: Element) =>
    isTarget(element) || element.matches('button, [role=button], a[href^="javascript:" i], a[href^="#"]');
  /** The style of what is drawn before or after a chosen thing, with the mark. */
  function drawnChosen(style: CSSStyleDeclaration): CSSStyleDeclaration {
    const content = `"${CHOSEN}" ${/^(none|normal)$/.test(style.content) ? '' : style.content}`;
    const changed: Partial<CSSStyleDeclaration> = { content, display: 'inline', visibility: 'visible' };
    return new Proxy(style, { get: (_, name) => Reflect.get(name in changed ? changed : style, name) });
  }
  window.getComputedStyle = (element, part) => {
    const style = styleOf(element, part);
    if (part) return isThing(element) && isChosen(element) ? drawnChosen(style) : style;
    if (!hasHand(element)) return style;
    const cursor = isList(element) ? 'auto' : 'pointer';
    if (cursor === style.cursor) return style;
    return new Proxy(style, { get: (_, name) => (name === 'cursor' ? cursor : Reflect.get(style, name)) });
  };
}
