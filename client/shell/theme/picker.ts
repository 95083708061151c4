/** The controls for the look: the cards of the templates, and two switches between light and dark. */
import { markChosen } from '../../ui/choice.ts';
import { draw, html, nothing, repeat, type TemplateResult } from '../../ui/template.ts';
import {
  choiceChanged,
  chooseDarkMode,
  chooseTemplate,
  darkMode,
  TEMPLATES,
  templates,
  type ThemeTemplate,
} from './choice.ts';
import { shownTemplate, templateShown } from './look.ts';

/**
 * Background, accent and list, in the order in which `previewColours` unpacks them.
 */
const NO_DOTS = ['#8a8f98', '#b8bcc4', '#f4f4f5'];

export function startThemePicker() {
  // Redraws when the page has taken on a template, not when one is chosen: a transition makes the
  // change some frames later, and the cards read the template on the page.
  templateShown.add(renderPicker);
  renderPicker();
}

export function renderPicker() {
  draw(
    document.getElementById('themePickerBox')!,
    repeat(templates(), ({ id }) => id, templateCard),
  );
  // The lookup needs the shown id to be among `templates()`; otherwise there is no name to read.
  document.getElementById('rdCurrentTheme')!.textContent = templates().find(({ id }) => id === shownTemplate())!.name;
}

function templateCard({ id, name, dots, desc }: ThemeTemplate): TemplateResult {
  const isShown = id === shownTemplate();
  // A built-in template's preview is coloured by a class made of its id; any other template has to
  // carry its colours inline.
  const isBuiltIn = TEMPLATES.some((template) => template.id === id);
  return html`<button
    type="button"
    class="theme-tpl-card ${isShown ? 'is-active' : ''}"
    data-tpl=${id}
    aria-pressed=${isShown}
    @click=${() => chooseTemplate(id)}
  >
    <span
      class="theme-tpl-preview ${isBuiltIn ? `rd-pv-${id}` : ''}"
      style=${isBuiltIn ? nothing : previewColours(dots)}
      aria-hidden="true"
    >
      <span class="rd-tpl-rail"></span><span class="rd-tpl-list"></span
      ><span class="rd-tpl-main"><i></i><i></i><i></i></span>
    </span>
    <span class="theme-tpl-name">${name}</span>
    ${desc ? html`<span class="theme-tpl-desc">${desc}</span>` : nothing}
  </button>`;
}

function previewColours(dots: string[] | null): string {
  // Of three dots or more, the first three count; two dots, or null, give `NO_DOTS` whole, never a
  // mix.
  const [background, accent, list] = dots && dots.length >= 3 ? dots : NO_DOTS;
  return `--pv-bg: ${background}; --pv-list: ${list}; --pv-accent: ${accent}; --pv-rail: ${accent}; --pv-line: ${accent}`;
}

/** Starts both switches between light and dark: one is in the header, the other in the settings. */
export function startModeSwitches() {
  // Collected once: a segment added to the page later gets neither a listener nor a mark.
  const segments = document.querySelectorAll<HTMLElement>('.theme-seg, [data-rd-mode]');
  const modeOf = ({ dataset }: HTMLElement) => dataset.mode ?? dataset.rdMode;
  const mark = () => markChosen(segments, (segment) => modeOf(segment) === darkMode());
  for (const segment of segments) segment.addEventListener('click', () => chooseDarkMode(modeOf(segment)));
  choiceChanged.add(mark);
  mark();
}
