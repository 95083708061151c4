/** The persona's greeting on the home view, typed out letter by letter. */
import { cutText } from '../../base/text.ts';
import { state } from '../../state/app-state.ts';
import { DEFAULT_CHARACTER_CARD } from '../../state/cards/default-card.ts';
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { prefersReducedMotion } from '../../ui/motion.ts';

const LETTER_MS = 45;
/** The longest greeting: two lines of the large type. */
const MAX_HEADING = 32;

let greeting = '';
let timer: ReturnType<typeof setTimeout> | undefined;

const currentGreeting = () => state.characterCard.greeting || DEFAULT_CHARACTER_CARD.greeting;

/** Types the greeting each time the home view is shown or the greeting has changed. */
export function startGreeting() {
  let wasShown = false;
  changes.view.add(() => {
    const isShown = view.mainPart === 'home';
    if (isShown && !wasShown) startGreetingTyping();
    wasShown = isShown;
  });
  changes.cards.add(() => {
    if (view.mainPart === 'home' && currentGreeting() !== greeting) startGreetingTyping();
  });
}

function startGreetingTyping() {
  greeting = currentGreeting();
  clearTimeout(timer);
  document.getElementById('greetingText')!.classList.toggle('is-long', greeting.length > MAX_HEADING);
  showLetters(prefersReducedMotion() ? greeting.length : 0);
}

function showLetters(letters: number) {
  const isComplete = letters >= greeting.length;
  const title = document.getElementById('greetingText')!;
  title.textContent = cutText(greeting, letters);
  title.classList.toggle('typing-cursor', !isComplete);
  if (!isComplete) timer = setTimeout(showLetters, LETTER_MS, letters + 1);
}
