/** Two switches between the system's look, light and dark: in the header and in the settings. */
import { markChosen } from '../../ui/choice.ts';
import { choiceChanged, chooseDarkMode, darkMode } from './choice.ts';

export function startModeSwitches() {
  const segments = document.querySelectorAll<HTMLElement>('.theme-seg, [data-rd-mode]');
  const modeOf = ({ dataset }: HTMLElement) => dataset.mode ?? dataset.rdMode;
  const mark = () => markChosen(segments, (segment) => modeOf(segment) === darkMode());
  for (const segment of segments) segment.addEventListener('click', () => chooseDarkMode(modeOf(segment)));
  choiceChanged.add(mark);
  mark();
}
