/** The page's only dialog for questions and notices: fills it, and waits for the answer. */
import { renderInline } from '../../base/markdown/inline.ts';
import { UNSEEN } from '../early-presses.ts';
import { elements } from '../elements.ts';
import { forgetTyping } from '../field-history.ts';
import { isComposingKey } from '../keyboard.ts';
import { closeOverlayPanel, focusDialog, giveFocusBack, layerOf, openOverlayPanel } from '../overlay.ts';
import { notePressedGone } from '../stray-input.ts';
import { draw, html, unsafeHTML } from '../template.ts';
import { literalContent, literalText } from './literal.ts';

export interface ModalOptions {
  title?: string;
  /** The text of the dialog, which may have emphasis, code and links, as in a message. */
  message?: string;
  /** Shows the message as it is. For names and paths, in which an asterisk is an asterisk. */
  plain?: boolean;
  /** A command or a path that the user must see exactly, below the message. */
  literal?: string;
  /** The text of a file, shown exactly below the literal that names it. */
  content?: string | undefined;
  /** What the user should know about the literal, shown below it. The same markup as in `message`. */
  note?: string;
  /** Whether the dialog asks for a line of text. The text is then the answer, or null when the user cancels. */
  input?: boolean;
  defaultValue?: string;
  /** The text that may be lost without a question, if it isn't `defaultValue`. */
  savedValue?: string;
  placeholder?: string;
  /** Whether the field has several lines with numbers, for JSON and the like. Only with `input`. */
  editor?: boolean;
  rows?: number;
  presets?: { label: string; hint?: string; value: string }[];
  /** Whether the field has several lines. Enter alone then doesn't answer. Only with `input`. */
  multiline?: boolean;
  confirmText?: string;
  cancelText?: string;
  showCancel?: boolean;
  /** A third button and its answer. */
  altText?: string;
  altValue?: unknown;
  /** A button that does something while the dialog stays open. */
  extraAction?: { text: string; onClick?(text: string, controls: ExtraControls): unknown };
  /** Whether the user has asked for the dialog, and may press at once. If this isn't given, the page finds it out. */
  isAskedFor?: boolean;
  /** Called when the dialog shows, with what changes its message from then on. */
  onShow?(say: (message: string) => void): void;
  /** Called when the user goes back from a question instead of answering it. */
  onLeave?(): void;
  /** Withdraws this question, open or still waiting; it then counts as cancelled. */
  signal?: AbortSignal;
}

interface ExtraControls {
  /** Changes the button's label until its work is done. */
  setText(text: string): void;
  /** Answers the question with the text as it is. */
  close(): void;
}

/** The delay before the field gets the focus. At once, a phone's keyboard would open while the dialog still moves. */
const FOCUS_DELAY_MS = 50;
const MIN_ROWS = 3;
const DEFAULT_ROWS = 12;

const modal = elements.customModal!;
const plainField = elements.customModalPlainInput as HTMLInputElement;
const editorField = elements.customModalInput as HTMLTextAreaElement;
const gutter = elements.customModalGutter!;
const extraButton = elements.customModalExtraBtn as HTMLButtonElement;

editorField.addEventListener('input', refreshCodeEditor);
// The line numbers have no scroll bar of their own.
editorField.addEventListener('scroll', () => (gutter.style.transform = `translateY(${-editorField.scrollTop}px)`));

export const cancelled = ({ input }: ModalOptions) => (input ? null : false);

let hasLeftQuestion = false;
for (const type of ['click', 'input']) addEventListener(type, () => (hasLeftQuestion = false), { capture: true });

/**
 * Whether the user has gone back from the question below, and done nothing else since. Who then goes back once more from
 * the form means it. This counts for one form.
 */
export function takeInsistence(): boolean {
  const insists = hasLeftQuestion;
  hasLeftQuestion = false;
  return insists;
}

/** Asks the user who leaves a form in which they have written something. */
export const DISCARD_QUESTION: ModalOptions = {
  title: '放弃填写的内容？',
  message: '内容还没有保存，现在离开就没有了。',
  confirmText: '放弃',
  cancelText: '继续填写',
  onLeave: () => (hasLeftQuestion = true),
};

/** The answer of a user who goes back. They may have written something. */
const LEFT = Symbol('left');

export async function openCustomModal(options: ModalOptions): Promise<unknown> {
  const focusedBefore = document.activeElement;
  const { signal } = options;
  let { defaultValue = '', isAskedFor } = options;
  if (options.input) forgetTyping(plainField, editorField);
  try {
    while (!signal?.aborted) {
      const { answer, text } = await ask({ ...options, defaultValue, isAskedFor });
      if (answer !== LEFT) return answer;
      if (!isLoss(text, options) || takeInsistence()) break;
      const { answer: isSure } = await ask({ ...DISCARD_QUESTION, ...(signal && { signal }) });
      if (isSure === true) break;
      defaultValue = text;
      isAskedFor = true;
    }
    return cancelled(options);
  } finally {
    closeOverlayPanel(modal);
    giveFocusBack(focusedBefore);
  }
}

/** Whether the user would lose more than a line, which is soon written again. */
function isLoss(text: string, { editor, multiline, defaultValue = '', savedValue, presets = [] }: ModalOptions) {
  const known = [savedValue ?? defaultValue, ...presets.map(({ value }) => value)];
  return Boolean(editor || multiline) && text.trim() !== '' && !known.includes(text);
}

/** Fills the dialog, and returns its answer and what is written in its field by then. */
async function ask(options: ModalOptions): Promise<{ answer: unknown; text: string }> {
  const settled = new AbortController();
  try {
    const field = fillModal(options);
    openOverlayPanel(modal, options.isAskedFor);
    notePressedGone();
    // The dialog may still be scrolled as for an earlier question.
    for (const part of modal.querySelectorAll('*')) part.scrollTop = 0;
    // Only a long message is worth a Tab stop.
    const text = elements.customModalMessage!;
    text.tabIndex = text.scrollHeight > text.clientHeight ? 0 : -1;
    takeFocus(options, field, settled.signal);
    options.onShow?.((message) => {
      if (!settled.signal.aborted) draw(text, unsafeHTML(renderInline(message)));
    });
    const answer = await nextAnswer(options, field, settled.signal);
    return { answer, text: field?.value ?? '' };
  } finally {
    settled.abort();
  }
}

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Fills the dialog. Returns the field for the answer; null when only buttons answer. */
function fillModal(options: ModalOptions): Field | null {
  const {
    title = '提示',
    message = '',
    literal = '',
    content,
    note = '',
    confirmText = '确定',
    cancelText = '取消',
    altText = '',
    showCancel = true,
    extraAction,
  } = options;
  fillPart(elements.customModalTitle, title);
  fillPart(elements.customModalCancelBtn, showCancel ? cancelText : '');
  fillPart(extraButton, extraAction?.text ?? '');
  extraButton.disabled = false;
  fillPart(elements.customModalAltBtn, altText);
  fillPart(elements.customModalConfirmBtn, confirmText);

  const body = elements.customModalMessage!;
  const text = options.plain ? message : unsafeHTML(renderInline(message));
  const exactly = (shown: string) => html`<pre class="modal-literal" translate="no" tabindex="0">${shown}</pre>`;
  const written =
    content === undefined ? '' : html`<div>${headingOf(content)}</div>${content && exactly(literalContent(content))}`;
  const withLiteral = () =>
    html`<div>${text}</div>${exactly(literalText(literal))}${written}<div>${unsafeHTML(renderInline(note))}</div>`;
  draw(body, literal ? withLiteral() : text);
  show(body, message !== '' || literal !== '');

  const isEditor = Boolean(options.input && options.editor);
  const presets = isEditor && Array.isArray(options.presets) ? options.presets : [];
  if (isEditor) fillEditor(options, presets);
  show(elements.customModalEditor, isEditor);
  show(elements.customModalPresets, presets.length > 0);
  show(plainField, Boolean(options.input && !isEditor));
  plainField.value = options.defaultValue ?? '';
  plainField.placeholder = options.placeholder ?? '';
  if (!options.input) return null;
  return isEditor ? editorField : plainField;
}

/** The line above the text of a file that is to be written. */
const headingOf = (content: string) =>
  content
    ? `写入的内容（${content.replace(/\n$/, '').split('\n').length} 行，${content.length} 个字符）：`
    : '写入的内容是空的。';

/** Writes a text into a part of the dialog. A part without a text is hidden. */
function fillPart(part: HTMLElement | null, text: string) {
  part!.textContent = text;
  show(part, text !== '');
}

const show = (part: HTMLElement | null, isShown: boolean) => part!.classList.toggle('hidden', !isShown);

function fillEditor(
  { defaultValue = '', placeholder = '', rows = 8 }: ModalOptions,
  presets: NonNullable<ModalOptions['presets']>,
) {
  editorField.rows = Math.max(MIN_ROWS, Number(rows) || DEFAULT_ROWS);
  editorField.placeholder = placeholder;
  setEditorText(defaultValue);
  const insert = (value: string) => {
    setEditorText(value);
    editorField.focus();
  };
  editorField.onpaste = ({ clipboardData }) => selectExample(presets, clipboardData?.getData('text/plain') ?? '');
  draw(
    elements.customModalPresets!,
    presets.map(
      ({ label, hint = '', value }) =>
        html`<button type="button" class="btn btn-quiet btn-sm" title=${hint} @click=${() => insert(value)}>
          ${label}
        </button>`,
    ),
  );
}

/**
 * Selects the example in the field before a paste, so that a whole text replaces it. A pasted word or address is only
 * added to it.
 */
function selectExample(presets: readonly { value: string }[], pasted: string) {
  const { value, selectionStart, selectionEnd } = editorField;
  const isWhole = selectionStart === value.length || pasted.trimStart()[0] === value[0];
  if (isWhole && selectionStart === selectionEnd && presets.some((example) => example.value === value))
    editorField.select();
}

function setEditorText(text: string) {
  editorField.value = text;
  editorField.scrollTop = 0;
  refreshCodeEditor();
}

function refreshCodeEditor() {
  const lines = editorField.value.split('\n');
  draw(
    gutter,
    lines.map((_, index) => html`<div>${index + 1}</div>`),
  );
}

function takeFocus({ editor, multiline }: ModalOptions, field: Field | null, settled: AbortSignal) {
  focusDialog(modal);
  if (!field) return;
  setTimeout(() => {
    if (settled.aborted) return;
    field.focus();
    if (editor || multiline) field.setSelectionRange(field.value.length, field.value.length);
    else field.select();
  }, FOCUS_DELAY_MS);
}

/** The answer of the first button or key that settles the dialog. */
function nextAnswer(options: ModalOptions, field: Field | null, signal: AbortSignal): Promise<unknown> {
  const { altValue = 'alt', editor, multiline, extraAction, showCancel = true, confirmText = '确定' } = options;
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
      extraButton,
      () => void runExtraAction(extraAction, field?.value ?? '', () => resolve(field?.value ?? ''), signal),
    );
    const layer = layerOf(modal);
    layer.leave = () => {
      // A phone's back key is no event of the page.
      if (modal.classList.contains(UNSEEN)) return;
      if (field) resolve(LEFT);
      else if (showCancel) {
        options.onLeave?.();
        resolve(false);
      }
      // A notice without buttons stays open.
      else if (confirmText) resolve(true);
    };
    // Escape answers only from the field, so that no key answers by accident.
    layer.hearsEscape = (target) => target === field;
    options.signal?.addEventListener('abort', () => resolve(cancelled(options)), { signal });

    field?.addEventListener(
      'keydown',
      (event) => {
        const { key, ctrlKey, metaKey } = event as KeyboardEvent;
        if (isComposingKey(event as KeyboardEvent)) return;
        if (key === 'Enter' && (ctrlKey || metaKey || !(editor || multiline))) {
          // Otherwise the same key press would also click the button that gets the focus back.
          event.preventDefault();
          resolve(confirmed());
        }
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
  // Once this question is settled, the button belongs to the next one.
  const label = (words: string, disabled: boolean) =>
    !settled.aborted && Object.assign(extraButton, { textContent: words, disabled });
  const hadFocus = document.activeElement === extraButton;
  label(action.text, true);
  try {
    await action.onClick(text, { setText: (words) => void label(words, true), close });
  } catch (error) {
    console.warn('[Modal] 附加操作失败:', error);
  }
  label(action.text, false);
  // While the button was disabled, it lost the focus.
  if (hadFocus && !settled.aborted && document.activeElement === document.body) extraButton.focus();
}
