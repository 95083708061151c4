/** The cards from which the person chooses a template. */
import { build } from '../../ui/build.ts';
import { markChosen } from '../../ui/choice.ts';
import { choiceChanged, chooseTemplate } from './choice.ts';
import { shownTemplate } from './look.ts';
import { TEMPLATES, templates, templatesChanged, type ThemeTemplate } from './templates.ts';

const NO_DOTS = ['#8a8f98', '#b8bcc4', '#f4f4f5'];

const box = document.getElementById('themePickerBox')!;

export function startThemePicker() {
  box.addEventListener('click', ({ target }) => {
    const id = (target as Element).closest<HTMLElement>('[data-tpl]')?.dataset.tpl;
    if (id) chooseTemplate(id);
  });
  templatesChanged.add(renderPicker);
  // The change may be shown a moment later than it is made.
  choiceChanged.add(() => requestAnimationFrame(() => requestAnimationFrame(markPicker)));
  renderPicker();
}

export function renderPicker() {
  box.replaceChildren(...templates().map(templateCard));
  markPicker();
}

export function markPicker() {
  const shown = shownTemplate();
  markChosen(document.querySelectorAll<HTMLElement>('.theme-tpl-card'), (card) => card.dataset.tpl === shown);
  document.getElementById('rdCurrentTheme')!.textContent = templates().find(({ id }) => id === shown)!.name;
}

function templateCard({ id, name, dots, desc }: ThemeTemplate): HTMLElement {
  const main = build('span', 'rd-tpl-main', build('i', ''), build('i', ''), build('i', ''));
  const preview = build('span', 'theme-tpl-preview', build('span', 'rd-tpl-rail'), build('span', 'rd-tpl-list'), main);
  preview.ariaHidden = 'true';
  if (TEMPLATES.some((template) => template.id === id)) {
    preview.classList.add(`rd-pv-${id}`);
  } else {
    const [background, accent, list] = dots && dots.length >= 3 ? dots : NO_DOTS;
    const colours = { bg: background, accent, list, rail: accent, line: accent };
    for (const [part, colour] of Object.entries(colours)) preview.style.setProperty(`--pv-${part}`, colour!);
  }
  const card = build(
    'button',
    'theme-tpl-card',
    preview,
    build('span', 'theme-tpl-name', name),
    ...(desc ? [build('span', 'theme-tpl-desc', desc)] : []),
  );
  card.type = 'button';
  card.dataset.tpl = id;
  return card;
}
