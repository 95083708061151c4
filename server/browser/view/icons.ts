import type { View } from './prepare.ts';

/** Gives names to controls that show an icon and no words. Runs in the page. */
export function nameIcons({ marks: { TARGET } }: View) {
  /** The name of an icon, in the classes and addresses by which pages choose it. */
  const ICON =
    /(?:icon|\b(?:fa|bi|mdi))-((?!font|slot|wrap|btn|button|box|only)[a-z][\w-]*)|(?:__|-)(close|clear|delete|remove|minus|plus|password|switcher)/i;

  const attributeOf = Element.prototype.getAttribute;
  const isReadable = (text: string | null) => /[^\s\ue000-\uf8ff]/.test(text ?? '');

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

  for (const { prototype } of [HTMLElement, SVGElement]) {
    const usual = prototype.getAttribute;
    prototype.getAttribute = function (name) {
      const value = usual.call(this, name);
      if (name !== 'aria-label') return value;
      if (value?.trim()) return nameOf(this, name);
      const isControl =
        this.matches('button, a[href], [role=button]') || [TARGET, 'link'].includes(this.getAttribute('role') ?? '');
      return isControl ? iconOf(this) : value;
    };
  }
}
