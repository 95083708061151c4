/** An element with its classes and content. Texts stay texts, whatever they hold. */
export function build<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className: string,
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  element.className = className;
  element.append(...content);
  return element;
}

/** A button, and by data attributes what it stands for. */
export function buildButton(className: string, data: DOMStringMap, ...content: (Node | string)[]): HTMLButtonElement {
  const button = build('button', className, ...content);
  button.type = 'button';
  Object.assign(button.dataset, data);
  return button;
}

const SVG = 'http://www.w3.org/2000/svg';

/** A drawing from the page's sprite, by its name there without "i-". */
export function icon(name: string, className = 'icon'): SVGSVGElement {
  const svg = document.createElementNS(SVG, 'svg');
  const use = document.createElementNS(SVG, 'use');
  svg.setAttribute('class', className);
  use.setAttribute('href', `#i-${name}`);
  svg.append(use);
  return svg;
}
