/**
 * On a narrow page, a tap on the home view's composer opens a draft: an empty conversation that is stored with its first
 * message. On a wide page, and with the keyboard, one writes in that composer itself.
 */
import { getCurrentConversation } from '../../state/app-state.ts';
import { openDraft, switchConversation, view } from '../../state/view.ts';
import { elements } from '../../ui/elements.ts';
import { openLayers } from '../../ui/layers.ts';
import { prefersReducedMotion } from '../../ui/motion.ts';

const DRAFT_ANIM_MS = 280;
const EASING = 'cubic-bezier(.22, .75, .25, 1)';

const homeComposer = document.querySelector<HTMLElement>('.initial-composer-shell')!;
const conversationComposer = document.querySelector<HTMLElement>('.conversation-composer')!;
const field = elements.textInput as HTMLTextAreaElement;

export function startHomeComposer() {
  // The field would take the focus, and a phone show its keyboard, for a moment.
  homeComposer.addEventListener('mousedown', (event) => isForDraft(event) && event.preventDefault());
  homeComposer.addEventListener('click', (event) => isForDraft(event) && enterDraftChat());
}

/** Buttons in the composer, its menu, and the dock of a running recording keep their own actions. */
const isForDraft = ({ target }: Event) =>
  view.narrow && !(target as Element).closest('button, .composer-menu, .mic-dock');

function enterDraftChat() {
  // Whatever is open beside the composer, such as multi-select, is left first. It may ask before it closes.
  const open = openLayers().at(-1);
  if (open?.leave) return open.leave();
  const from = homeComposer.getBoundingClientRect();
  // On a wide page, the user may have begun a conversation here, and written something for it.
  const begun = getCurrentConversation();
  if (begun) switchConversation(begun.id);
  else openDraft();
  // A phone shows its keyboard only for a focus that the tap itself sets, and not for a field that is read-only.
  field.readOnly = false;
  field.focus();
  if (!prefersReducedMotion()) flyComposerToBottom(from);
}

/** Lets a copy of the home view's composer glide to the place of the conversation's. */
function flyComposerToBottom({ left, top, width, height }: DOMRect) {
  const ghost = document.createElement('div');
  ghost.className = 'mm-composer-ghost';
  ghost.ariaHidden = 'true';
  const text = document.createElement('span');
  text.textContent = field.value || field.placeholder;
  ghost.append(text);
  Object.assign(ghost.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, height: `${height}px` });
  document.body.append(ghost);
  const to = conversationComposer.getBoundingClientRect();
  const flight = ghost.animate(
    { transform: ['none', `translate(${to.left - left}px, ${to.top - top}px)`], opacity: [1, 0.25] },
    { duration: DRAFT_ANIM_MS, easing: EASING, fill: 'forwards' },
  );
  flight.onfinish = () => ghost.remove();
}
