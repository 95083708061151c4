/** Binds the controls that are one setting each, wherever in the settings they stand. */
import { IS_MOBILE_DEVICE } from '../../platform/runtime.ts';
import { changes } from '../../state/changes.ts';
import { controls } from '../../ui/controls.ts';
import { fillSelect } from '../../ui/fill-select.ts';
import { savesItself, show } from '../save.ts';
import { startSampling } from './sampling.ts';
import { updateSliderFill } from './slider-fill.ts';
import { FIELDS, memoryRounds, RADIOS, SWITCHES } from './table.ts';

type Page = Pick<Document, 'getElementById' | 'getElementsByName' | 'querySelectorAll'>;

export function startPlainSettings(page: Page = document) {
  const byId = <T extends HTMLElement = HTMLInputElement>(id: string) => page.getElementById(id) as T;

  for (const [id, { shows, writes, choices, note }] of Object.entries(FIELDS)) {
    const control = byId(id);
    const followControl = () => {
      if (control.type === 'range') updateSliderFill(control);
      if (note) byId(note.id).textContent = note.text(control.value);
    };
    savesItself(control, () => writes(control.value));
    control.addEventListener('input', followControl);
    keepDrawn(() => {
      if (choices) fillSelect(byId<HTMLSelectElement>(id), choices(), shows());
      else show(control, shows());
      followControl();
    });
  }
  for (const [id, { shows, writes }] of Object.entries(SWITCHES)) {
    const control = byId(id);
    savesItself(control, () => writes(control.checked));
    keepDrawn(() => show(control, shows()));
  }
  for (const [name, { shows, writes }] of Object.entries(RADIOS)) {
    for (const radio of page.getElementsByName(name) as NodeListOf<HTMLInputElement>) {
      savesItself(radio, () => writes(radio.value));
      keepDrawn(() => show(radio, radio.value === shows()));
    }
  }
  startSampling(page);

  byId('memoryEveryMinus').addEventListener('click', () => step(byId('settingMemoryEvery'), -1));
  byId('memoryEveryPlus').addEventListener('click', () => step(byId('settingMemoryEvery'), 1));
  byId('memoryNowBtn').addEventListener('click', () => controls.summariseMemory.press());
  syncAgentSectionsByDevice(page);
}

function keepDrawn(draw: () => void) {
  changes.settings.add(draw);
  draw();
}

/** Counts as typed, so that it is saved like an edit. */
function step(field: HTMLInputElement, by: 1 | -1) {
  const next = String(memoryRounds(field.value, by));
  if (next === field.value) return;
  field.value = next;
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
}

/** A phone can't do what needs a computer, nor the other way round, however wide the window is. */
function syncAgentSectionsByDevice(page: Page) {
  for (const section of page.querySelectorAll<HTMLElement>('[data-device]')) {
    section.classList.toggle('hidden', section.dataset.device !== (IS_MOBILE_DEVICE ? 'phone' : 'computer'));
  }
}
