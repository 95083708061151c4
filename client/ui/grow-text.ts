import { Directive, directive } from 'lit-html/directive.js';

class GrowingText extends Directive {
  readonly #words = document.createTextNode('');

  override render(text: string): Text {
    const words = this.#words;
    if (text.startsWith(words.data)) words.appendData(text.slice(words.length));
    else words.data = text;
    return words;
  }
}

/**
 * A part of a template: a text that grows while it is read. Only what is new is added, so that selections in it stay.
 */
export const growingText = directive(GrowingText);
