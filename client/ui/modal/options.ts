export interface ModalOptions {
  title?: string;
  /** May hold emphasis, code and links, as in a message. */
  message?: string;
  /** The message names something as the user wrote it, so no character of it has a meaning. */
  plain?: boolean;
  /** Shown below the message, character for character: a command, a path, whatever must be what it looks like. */
  literal?: string;
  /** Asks for a line of text, which then is the answer; null when it was cancelled. */
  input?: boolean;
  defaultValue?: string;
  placeholder?: string;
  /** With `input`: several lines with numbers, for JSON and the like. */
  editor?: boolean;
  rows?: number;
  presets?: { label: string; hint?: string; value: string }[];
  /** With `input`: Enter alone does not answer. */
  multiline?: boolean;
  confirmText?: string;
  cancelText?: string;
  showCancel?: boolean;
  /** A third button and its answer. */
  altText?: string;
  altValue?: unknown;
  /** A button that does something while the dialog stays. */
  extraAction?: { text: string; onClick?(text: string, controls: ExtraControls): unknown };
  /** Withdraws this question, open or still waiting; it then counts as cancelled. */
  signal?: AbortSignal;
}

export interface ExtraControls {
  /** Changes the button's words until its work is done. */
  setText(text: string): void;
  /** Answers with the text as it is. */
  close(): void;
}
