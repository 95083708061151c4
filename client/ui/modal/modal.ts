/** Puts one question into the page's dialog and waits for what settles it. */
import { renderInline } from '../../base/markdown/inline.ts';
import { isComposingKey } from '../composing.ts';
import { elements } from '../elements.ts';
import { closeOverlayPanel, focusDialog, giveFocusBack, openOverlayPanel } from '../overlay.ts';
import { fillEditor } from './editor.ts';
import { literalBlock } from './literal.ts';
import type { ModalOptions } from './options.ts';

/** A field takes the focus once the dialog stands; taken at once, it would pull up a phone's keyboard mid-way. */
const FOCUS_DELAY_MS = 50;

export const cancelled = ({ input }: ModalOptions) => (input ? null : false);

export async function openCustomModal(options: ModalOptions): Promise<unknown> {
  if (options.signal?.aborted) return cancelled(options);
  const modal = elements.customModal!;
  const focusedBefore = document.activeElement;
  const settled = new AbortController();
  try {
    const field = fillModal(options);
    openOverlayPanel(modal);
    takeFocus(options, field, settled.signal);
    return await nextAnswer(options, field, settled.signal);
  } finally {
    settled.abort();
    closeOverlayPanel(modal);
    giveFocusBack(focusedBefore);
  }
}

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Returns the field that is asked with; null when only buttons answer. */
function fillModal(options: ModalOptions): Field | null {
  const {
    title = '提示',
    message = '',
    literal = '',
    confirmText = '确定',
    cancelText = '取消',
    altText = '',
    showCancel = true,
    extraAction,
  } = options;
  const isEditor = Boolean(options.input && options.editor);
  const plain = elements.customModalPlainInput as HTMLInputElement;
  fill(elements.customModalTitle, title);
  fill(elements.customModalCancelBtn, showCancel ? cancelText : '');
  fill(elements.customModalExtraBtn, extraAction?.text ?? '');
  (elements.customModalExtraBtn as HTMLButtonElement).disabled = false;
  fill(elements.customModalAltBtn, altText);
  fill(elements.customModalConfirmBtn, confirmText);

  const body = elements.customModalMessage!;
  if (options.plain) body.textContent = message;
  else body.innerHTML = renderInline(message);
  if (literal) body.append(literalBlock(literal));
  show(body, message !== '' || literal !== '');

  const hasPresets = isEditor && fillEditor(options);
  show(elements.customModalPresets, hasPresets);
  show(elements.customModalEditor, isEditor);
  show(plain, Boolean(options.input && !isEditor));
  plain.value = options.defaultValue ?? '';
  plain.placeholder = options.placeholder ?? '';
  if (!options.input) return null;
  return isEditor ? (elements.customModalInput as HTMLTextAreaElement) : plain;
}

/** A part without a text isn't shown. */
function fill(part: HTMLElement | null, text: string) {
  part!.textContent = text;
  show(part, text !== '');
}

const show = (part: HTMLElement | null, isShown: boolean) => part!.classList.toggle('hidden', !isShown);

function takeFocus({ editor, multiline }: ModalOptions, field: Field | null, settled: AbortSignal) {
  focusDialog(elements.customModal!);
  if (!field) return;
  setTimeout(() => {
    if (settled.aborted) return;
    field.focus();
    if (editor || multiline) field.setSelectionRange(field.value.length, field.value.length);
    else field.select();
  }, FOCUS_DELAY_MS);
}

/** What the first button or key brings that settles the dialog. */
function nextAnswer(options: ModalOptions, field: Field | null, signal: AbortSignal): Promise<unknown> {
  const { altValue = 'alt', editor, multiline, extraAction } = options;
  const confirmed = () => field?.value ?? true;

  return new Promise<unknown>((resolve) => {
    const onClick = (button: HTMLElement | null, act: () => void) =>
      button!.addEventListener(
        'click',
        (event) => {
          // Layers below that close on a click outside of them stay open.
          event.stopPropagation();
          act();
        },
        { signal },
      );
    onClick(elements.customModalConfirmBtn, () => resolve(confirmed()));
    onClick(elements.customModalCancelBtn, () => resolve(cancelled(options)));
    onClick(elements.customModalAltBtn, () => resolve(altValue));
    onClick(
      elements.customModalExtraBtn,
      () => void runExtraAction(extraAction, field?.value ?? '', () => resolve(field?.value ?? ''), signal),
    );
    options.signal?.addEventListener('abort', () => resolve(cancelled(options)), { signal });

    field?.addEventListener(
      'keydown',
      (event) => {
        const { key, ctrlKey, metaKey } = event as KeyboardEvent;
        if (isComposingKey(event as KeyboardEvent)) return;
        if (key === 'Enter' && (ctrlKey || metaKey || !(editor || multiline))) {
          // Else the press would go on to the button that takes the focus back.
          event.preventDefault();
          resolve(confirmed());
        }
        if (key === 'Escape') resolve(cancelled(options));
      },
      { signal },
    );
  });
}

async function runExtraAction(
  action: ModalOptions['extraAction'],
  text: string,
  close: () => void,
  settled: AbortSignal,
) {
  if (!action?.onClick) return;
  const button = elements.customModalExtraBtn as HTMLButtonElement;
  // The next dialog has its own use for the button.
  const label = (words: string, disabled: boolean) =>
    !settled.aborted && Object.assign(button, { textContent: words, disabled });
  label(action.text, true);
  try {
    await action.onClick(text, { setText: (words) => void label(words, true), close });
  } catch (error) {
    console.warn('[Modal] 附加操作失败:', error);
  }
  label(action.text, false);
}
