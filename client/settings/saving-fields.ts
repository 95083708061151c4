/**
 * Text fields without a save button. What the user types is saved by itself: when the field is
 * left, when the page goes away and, with `whileTyping`, a moment after the last key.
 */
import { leaving } from '../platform/store/index.ts';

const SAVE_DELAY_MS = 300;

type TextControl = Pick<HTMLInputElement, 'value' | 'addEventListener'>;

interface SavingFieldsOwner<Field extends string> {
  save(field: Field, text: string): void;
  /** The user is done with a field: what is shown may follow the record again. */
  done(): void;
  /** False for fields in which half a text could do harm. */
  whileTyping: boolean;
}

export function savingFields<Field extends string>(
  controls: Readonly<Record<Field, TextControl>>,
  { save, done, whileTyping }: SavingFieldsOwner<Field>,
) {
  /** The field in which the user has typed and still is. */
  let edited: Field | null = null;
  let isSaved = true;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function saveNow() {
    clearTimeout(timer);
    if (isSaved || !edited) return;
    isSaved = true;
    save(edited, controls[edited].value.trim());
  }

  function leave() {
    if (!edited) return;
    saveNow();
    edited = null;
    done();
  }

  for (const field of Object.keys(controls) as Field[]) {
    controls[field].addEventListener('input', () => {
      // A password manager fills several fields at once and leaves none.
      if (edited !== field) saveNow();
      edited = field;
      isSaved = false;
      clearTimeout(timer);
      if (whileTyping) timer = setTimeout(saveNow, SAVE_DELAY_MS);
    });
    controls[field].addEventListener('change', leave);
    controls[field].addEventListener('blur', leave);
  }
  leaving.add(saveNow);

  return {
    /** Writes what is still waiting and gives up the field, so that it can show something else. */
    leave,
    isEdited: () => edited !== null,
    /** Fills every field but the one that is being edited. */
    show(texts: Readonly<Record<Field, string>>) {
      for (const field of Object.keys(controls) as Field[]) {
        const control = controls[field];
        if (field !== edited && control.value.trim() !== texts[field]) control.value = texts[field];
      }
    },
  };
}
