/**
 * Words that the user writes with an input method, as in Chinese. Until such a word is there, its field holds the sound.
 * The browser leaves it at that if the page writes into the field or moves the focus, so what comes by itself waits.
 */

/** How long a word may rest. Not every browser says that one has ended, for instance when its window loses the focus. */
const LONGEST_REST_MS = 5000;

/** Keyboards on a screen write all words in this way, also those whose letters are the word itself. */
const touchScreen = matchMedia('(pointer: coarse)');

let composedIn: EventTarget | null = null;
/** What that field held before the word. */
let textBefore = '';
let ended = Promise.withResolvers<void>();
let resting: ReturnType<typeof setTimeout> | undefined;

for (const type of ['compositionstart', 'compositionupdate']) addEventListener(type, noteWord, { capture: true });
// Whoever presses something has turned away from the word, and may be waiting for a dialog.
for (const type of ['compositionend', 'focusout', 'pointerdown']) addEventListener(type, endWord, { capture: true });

function noteWord({ type, target }: Event) {
  if (type === 'compositionstart') textBefore = (target as HTMLInputElement).value;
  composedIn = target;
  clearTimeout(resting);
  resting = setTimeout(endWord, LONGEST_REST_MS);
}

function endWord() {
  if (!composedIn) return;
  clearTimeout(resting);
  composedIn = null;
  // The field's own listeners hear of the word first.
  setTimeout(ended.resolve);
  ended = Promise.withResolvers();
}

export const isComposedIn = (field: Element) => composedIn === field;

/** Waits until no word is being written. */
export async function wordEnd() {
  while (composedIn) await ended.promise;
}

/** The words to search for: without the one that is being written, since nothing has its sound for a name. */
export const searchedWords = (field: HTMLInputElement) =>
  isComposedIn(field) && !touchScreen.matches ? textBefore : field.value;

/** Calls back whenever these words change. */
export function onSearch(field: HTMLInputElement, changed: () => void) {
  field.addEventListener('input', (event) => {
    if (touchScreen.matches || !(event as InputEvent).isComposing) changed();
  });
  field.addEventListener('compositionend', changed);
}
