/** How views are drawn. A view is a template of its records; `draw` renders it into a box and changes only what differs. */
import { html, render, type TemplateResult } from 'lit-html';
import { keepFocus } from './keep-focus.ts';

export { html, nothing, type TemplateResult } from 'lit-html';
export { repeat } from 'lit-html/directives/repeat.js';
/** Only for markup that our own renderer made. */
export { unsafeHTML } from 'lit-html/directives/unsafe-html.js';

export function draw(box: HTMLElement, view: unknown) {
  keepFocus(box, () => render(view, box));
}

/** A drawing from the page's sprite, by its name there without "i-". */
export const icon = (name: string, className = 'icon'): TemplateResult =>
  html`<svg class=${className}><use href="#i-${name}"></use></svg>`;
