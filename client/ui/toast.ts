/** A short message that disappears by itself. A new one replaces the last. */
const MIN_DURATION_MS = 800;
const KINDS = ['toast-ok', 'toast-warn', 'toast-danger'];

let toast: HTMLElement | undefined;
let hideTimer: ReturnType<typeof setTimeout> | undefined;

interface ToastOptions {
  kind?: 'info' | 'ok' | 'warn' | 'danger';
  duration?: number;
  /** Whether screen readers are told elsewhere. */
  isHeard?: boolean;
  /** What a press on the message does, before that disappears. */
  onPress?: () => void;
}

/** Shows a message that disappears by itself. Returns a function that hides it early. */
export function showToast(
  text: string,
  { kind = 'info', duration = 3200, isHeard = false, onPress }: ToastOptions = {},
): () => void {
  if (!toast?.isConnected) toast = createToast();
  toast.ariaLive = isHeard ? 'off' : 'polite';
  toast.textContent = text;
  toast.classList.remove(...KINDS);
  if (kind !== 'info') toast.classList.add(`toast-${kind}`);
  toast.classList.toggle('is-pressable', onPress !== undefined);
  toast.classList.add('is-visible');
  const hide = () => toast?.classList.remove('is-visible');
  toast.onclick = () => {
    hide();
    onPress?.();
  };
  clearTimeout(hideTimer);
  const timer = setTimeout(hide, Math.max(MIN_DURATION_MS, duration));
  hideTimer = timer;
  return () => timer === hideTimer && hide();
}

function createToast(): HTMLElement {
  const element = document.createElement('div');
  element.id = 'storeSaveAlert';
  element.className = 'store-save-alert';
  element.role = 'status';
  document.body.append(element);
  return element;
}
