import type { View } from './prepare.ts';

/** Marks what a page shows as chosen only by how it draws that. Runs in the page. */
export function markChosen({ remember, marks: { CHOSEN } }: View) {
  /** The words in classes by which pages mark what is chosen. */
  const CHOSEN_CLASS = /(?<![a-z])(?:active|selected|checked|current|chosen|cur|on)(?![a-z])/;

  const styleOf = window.getComputedStyle.bind(window);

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
    return (
      /absolute|fixed/.test(styleOf(element).position) ||
      isSuggested(element.parentElement ?? (element.getRootNode() as ShadowRoot).host)
    );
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

  /** Whether the page itself says what is chosen only by how it draws it. Links with addresses lead elsewhere. */
  const isThing = (element: Element) =>
    styleOf(element).cursor === 'pointer' ||
    element.matches('button, [role=button], a[href^="javascript:" i], a[href^="#"]');
  /** The style of what is drawn before or after a chosen thing, with the mark. */
  function drawnChosen(style: CSSStyleDeclaration): CSSStyleDeclaration {
    const content = `"${CHOSEN}" ${/^(none|normal)$/.test(style.content) ? '' : style.content}`;
    const changed: Partial<CSSStyleDeclaration> = { content, display: 'inline', visibility: 'visible' };
    return new Proxy(style, { get: (_, name) => Reflect.get(name in changed ? changed : style, name) });
  }
  window.getComputedStyle = (element, part) => {
    const style = styleOf(element, part);
    return part && isThing(element) && isChosen(element) ? drawnChosen(style) : style;
  };
}
