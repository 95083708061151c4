import { getCurrentConversation } from '../../state/app-state.ts';
import { build, icon } from '../../ui/build.ts';
import { elements } from '../../ui/elements.ts';
import { requestReply } from '../composer/submit.ts';

const reason = document.createTextNode('');
let line: HTMLElement | undefined;

/** Below a message that got no reply: asks again, so that nobody types it anew. */
export function resendLine(isStopped: boolean): HTMLElement {
  reason.data = isStopped ? '已停止回复' : '还没有收到回复';
  return (line ??= createResendLine());
}

function createResendLine(): HTMLElement {
  const button = build('button', 'btn btn-quiet btn-sm', icon('refresh'), '重新发送');
  button.type = 'button';
  button.addEventListener('click', () => {
    const conversation = getCurrentConversation();
    const message = conversation?.messages.at(-1);
    if (message) requestReply(message, conversation!);
    // The line goes, and the focus with it.
    elements.conversationHistory!.focus({ preventScroll: true });
  });
  return build('div', 'resend-line', reason, button);
}
