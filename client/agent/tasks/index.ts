/** Scheduled tasks: what the persona has promised to remind the user of. */
import { cutText, DAY_MS } from '../../base/text.ts';
import { UNTITLED } from '../../conversation/lifecycle/auto-title.ts';
import { serverTime } from '../../platform/server/clock.ts';
import { state } from '../../state/app-state.ts';
import { conversationBotName } from '../../state/cards/binding.ts';
import { switchConversation, view } from '../../state/view.ts';
import { showToast } from '../../ui/toast.ts';
import { checkScheduledTasks, followReminders, messageIdOf, missedTime, reminded, type Reminder } from './reminders.ts';
import { startTaskSection } from './section.ts';
import { listScheduledTasks, scheduledTasksChanged } from './tasks.ts';

const POLL_MS = 30_000;
/** How long a page that nobody sees or hears leaves a reminder to the others: the one that takes it also speaks it. */
const SILENT_MS = 3000;
/** A clock that leaps so far between two checks is wrong, mostly only until the computer has asked for the time. */
const LEAP_MS = 60 * DAY_MS;
/** How long reminders wait after a leap. Otherwise all would come at once. */
const SETTLING_MS = 5 * 60_000;
const TOAST_MS = 12_000;
/** The same for a reminder in a conversation that isn't open, where nothing else tells of it. */
const TOAST_ELSEWHERE_MS = 30_000;
/** The longest text of a toast, about three lines. */
const MAX_TOAST = 80;

/** Draws the list in the settings, and from now on reminds the user while the page is open. */
export function startScheduledTasks() {
  startTaskSection();
  reminded.add(showReminder);
  followReminders();
  let checkedAt = serverTime();
  let settledAt = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const poll = async () => {
    timer = undefined;
    const now = serverTime();
    if (Math.abs(now - checkedAt) > LEAP_MS) settledAt = performance.now() + SETTLING_MS;
    checkedAt = now;
    if (performance.now() >= settledAt)
      await checkScheduledTasks().catch((error) => console.error('[任务] 到点的任务没能提醒:', error));
    timer = setTimeout(poll, untilNextCheck());
  };
  timer = setTimeout(poll, POLL_MS);
  scheduledTasksChanged.add(() => {
    if (timer === undefined) return;
    clearTimeout(timer);
    timer = setTimeout(poll, untilNextCheck());
  });
}

/** Whoever has asked to be reminded in a minute doesn't wait for half a minute more. */
function untilNextCheck(): number {
  const now = serverTime();
  const next = listScheduledTasks().find(({ nextAt }) => nextAt > now);
  // Browsers keep a page silent until it was pressed.
  const isSilent = document.hidden || navigator.userActivation?.hasBeenActive === false;
  return next ? Math.min(POLL_MS, next.nextAt - now + (isSilent ? SILENT_MS : 0)) : POLL_MS;
}

/** When the last toasts end. Each takes the place of the one before, and many reminders may come at once. */
let toastEnds: number[] = [];

/** Shows a notice beside the message, which the user may not have before their eyes. */
function showReminder({ task, conversation, text }: Reminder) {
  const name = conversationBotName(conversation);
  // Screen readers hear all that is new in the open conversation, whatever covers it.
  const isHeard = state.currentConversationId === conversation.id;
  const isInSight = view.mainPart === 'conversation' && !view.cover && isHeard;
  if (!isInSight) {
    const now = Date.now();
    const duration = isHeard ? TOAST_MS : TOAST_ELSEWHERE_MS;
    toastEnds = toastEnds.filter((end) => end > now);
    const others = toastEnds.length > 0 ? `（对话里还有 ${toastEnds.length} 条提醒）` : '';
    toastEnds.push(now + duration);
    const place = isHeard ? '' : `在「${conversation.title || UNTITLED}」里`;
    showToast(`${name}${place}：${cutText(text, MAX_TOAST)}${others}`, {
      duration,
      isHeard,
      onPress: () => switchConversation(conversation.id),
    });
  }
  try {
    const missed = missedTime(task);
    const body = task.content + (missed && `（原定 ${missed}）`);
    // With the same tag, the notifications of several tabs are one.
    const options = { body, tag: messageIdOf(task) };
    if (Notification.permission === 'granted') new Notification(`DidevuRude · ${name}`, options);
  } catch {
    // Some browsers have no notifications, or allow them only to service workers.
  }
}
