import { Directive, directive } from 'lit-html/directive.js';

class GrowingText extends Directive {
  #words = new Text();

  override render(text: string): Text {
    const words = this.#words;
    if (text === words.data) return words;
    // A browser that translates the page has put its own words in the place of these.
    if (!words.parentNode) this.#words = new Text(text);
    else if (text.startsWith(words.data)) words.appendData(text.slice(words.length));
    else words.data = text;
    return this.#words;
  }
}

/**
 * A part of a template: a text that grows while it is read. Only what is new is added, so that selections in it stay.
 */
export const growingText = directive(GrowingText);
