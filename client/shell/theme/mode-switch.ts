/** Two switches between the system's look, light and dark: in the header and in the settings. */
import { choiceChanged, chooseDarkMode, darkMode } from './choice.ts';

export function startModeSwitches() {
  const segments = document.querySelectorAll<HTMLElement>('.theme-seg, [data-rd-mode]');
  const modeOf = ({ dataset }: HTMLElement) => dataset.mode ?? dataset.rdMode;
  const mark = () => {
    for (const segment of segments) {
      const isActive = modeOf(segment) === darkMode();
      segment.classList.toggle('is-active', isActive);
      segment.ariaPressed = String(isActive);
    }
  };
  for (const segment of segments) segment.addEventListener('click', () => chooseDarkMode(modeOf(segment)));
  choiceChanged.add(mark);
  mark();
}
