import { showCustomConfirm } from './dialogs.ts';

/**
 * Who writes or sends needn't wait: a later press on the same button would stop the reply. Nor does who opens a
 * conversation: what they write next would stay in the one before.
 */
const OPENING = '#newConversationBtn, .conversation-item, .mm-conv-row';
const AT_ONCE = `textarea, .send-btn, ${OPENING}`;

/** The button, of which a press may hit the icon or the edge. */
const pressedIn = ({ target }: MouseEvent) =>
  (target as Partial<Element>).closest?.('button, textarea, .conversation-item') ?? target!;

/**
 * Keeps all other presses until the page is whole, and then carries them out: what they are meant for may not have started.
 * If that fails, the user can load the page anew.
 */
export function keepPresses(whole: Promise<unknown>) {
  const kept: MouseEvent[] = [];
  const keep = (press: MouseEvent) => {
    const pressed = pressedIn(press);
    if (pressed instanceof Element && pressed.matches(AT_ONCE)) {
      // What they pressed before would lead them away again in the middle of a word.
      if (pressed.matches(OPENING)) kept.length = 0;
      return;
    }
    press.preventDefault();
    press.stopImmediatePropagation();
    // Who presses again has seen nothing happen, and means the same.
    if (kept.length === 0 || pressed !== pressedIn(kept.at(-1)!)) kept.push(press);
  };
  const end = () => removeEventListener('click', keep, { capture: true });
  addEventListener('click', keep, { capture: true });
  whole.then(
    () => {
      end();
      for (const press of kept) press.target!.dispatchEvent(new PointerEvent(press.type, press));
    },
    async (error) => {
      end();
      console.error('[Init] 页面没有加载完整', error);
      const options = { confirmText: '重新加载' };
      if (await showCustomConfirm('设置、记忆和插件现在打不开。', '页面没有加载完整', options)) location.reload();
    },
  );
}
