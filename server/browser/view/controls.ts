import type { View } from './prepare.ts';

/**
 * Has the library find the controls that it would pass over: checkboxes of which only a drawn stand-in is visible, and
 * what can't be pressed just now. Runs in the page.
 */
export function showControls({ replace, marks: { EDITOR, FOLD, TARGET } }: View) {
  const CONTROLS = 'input, textarea, select, button, [role=button], [role=tab], [role=switch], [role=option]';
  const PARTS = 'span, b, i, u, s, small, font, abbr, cite, kbd, samp, var, q';

  const styleOf = window.getComputedStyle.bind(window);
  const attributeOf = Element.prototype.getAttribute;
  HTMLElement.prototype.getAttribute = function (name) {
    const value = attributeOf.call(this, name);
    if (name !== 'role') return value;
    if (this.localName === 'summary') return FOLD;
    if ((attributeOf.call(this, 'contenteditable') ?? 'false') !== 'false') return EDITOR;
    // Many tables have code in their cells, whose rows are written in one line if there is no block in them.
    if (this.localName === 'pre') return 'paragraph';
    if (value === EDITOR || value === FOLD || value === TARGET) return null;
    return value ?? (isPartOfSentence(this) ? 'none' : null);
  };

  /** Whether an element has no other meaning than its words. As a node of its own, it would break their sentence. */
  function isPartOfSentence(element: HTMLElement): boolean {
    return element.matches(PARTS) && styleOf(element).display === 'inline';
  }

  /** Whether only something drawn in its place shows this checkbox. Others are hidden in a form to catch programs. */
  function isDrawn(element: Element): element is HTMLInputElement {
    if (!(element instanceof HTMLInputElement) || !/^(checkbox|radio)$/.test(element.type)) return false;
    const box = element.parentElement;
    const places = [...(element.labels ?? []), box?.querySelectorAll('input').length === 1 && box];
    return places.some((each) => each && each.getClientRects().length > 0);
  }

  window.getComputedStyle = (element, part) => {
    const style = styleOf(element, part);
    if (part || !element.matches(CONTROLS)) return style;
    const changed: Partial<CSSStyleDeclaration> = {};
    if (style.pointerEvents === 'none') changed.pointerEvents = 'auto';
    if (style.display === 'none' && isDrawn(element)) changed.display = 'inline';
    if (Object.keys(changed).length === 0) return style;
    return new Proxy(style, { get: (_, name) => Reflect.get(name in changed ? changed : style, name) });
  };
  const { checkVisibility, getBoundingClientRect } = Element.prototype;
  Element.prototype.checkVisibility = function (options) {
    return checkVisibility.call(this, options) || isDrawn(this);
  };
  HTMLInputElement.prototype.getBoundingClientRect = function () {
    const box = getBoundingClientRect.call(this);
    return box.width * box.height === 0 && isDrawn(this) ? new DOMRect(box.x, box.y, 1, 1) : box;
  };

  /** What a drawn list shows in the frame around its empty field. A label stands outside. */
  function chosenIn(field: Element): string {
    for (let box = field.parentElement; box && box.querySelectorAll('input').length === 1; box = box.parentElement) {
      const { borderTopWidth, boxShadow, backgroundColor } = styleOf(box);
      if (borderTopWidth === '0px' && boxShadow === 'none' && /, 0\)$/.test(backgroundColor)) continue;
      const words = box.innerText.split('\n');
      return words.filter((each) => each.trim()).join('、');
    }
    return '';
  }
  replace(HTMLInputElement.prototype, 'value', (field, value) =>
    value || attributeOf.call(field, 'role') !== 'combobox' ? value : chosenIn(field),
  );
}
