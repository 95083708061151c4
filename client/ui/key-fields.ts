/** What the user copies from the fields of keys, and pastes into them. One key often serves several kinds of models. */
import { isMaskedKey } from '../../common/services.ts';
import { showToast } from './toast.ts';

export function startKeyFields() {
  const listen = <Type extends 'copy' | 'cut' | 'paste' | 'dragstart'>(
    type: Type,
    hear: (event: DocumentEventMap[Type], field: HTMLInputElement) => void,
  ) =>
    document.addEventListener(type, (event) => {
      if (event.target instanceof HTMLInputElement && event.target.matches('[data-key-field]'))
        hear(event, event.target);
    });

  listen('copy', copySelected);
  listen('cut', (event, field) => {
    // A script that changes the value would cost the user Ctrl+Z.
    if (copySelected(event, field)) document.execCommand('delete');
  });
  listen('dragstart', (event) => event.preventDefault());
  listen('paste', (event) => {
    if (!isMaskedKey(event.clipboardData?.getData('text/plain') ?? '')) return;
    event.preventDefault();
    showToast('这个 Key 有一部分被遮住了，请复制完整的 Key', { kind: 'warn' });
  });
}

/** Chromium and Safari would copy the dots that they show. */
function copySelected(event: ClipboardEvent, { value, selectionStart, selectionEnd }: HTMLInputElement): boolean {
  const text = value.slice(selectionStart!, selectionEnd!);
  if (!text || !event.clipboardData) return false;
  event.preventDefault();
  event.clipboardData.setData('text/plain', text);
  return true;
}
