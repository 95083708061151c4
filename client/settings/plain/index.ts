/** Binds the controls that are one setting each, wherever in the panel they are. */
import { IS_MOBILE_DEVICE } from '../../platform/edition.ts';
import { changes } from '../../state/changes.ts';
import { CHAT_SAMPLING_FIELDS, normalizeSamplingInput } from '../../state/config/sampling.ts';
import { controls } from '../../ui/controls.ts';
import { byId } from '../../ui/elements.ts';
import { fillSelect } from '../../ui/fill-select.ts';
import { settingsSections } from '../frame/sections.ts';
import { autoSave, show } from '../save.ts';
import { editSampling, FIELDS, memoryRounds, RADIOS, storedSampling, SWITCHES, type SamplingField } from './table.ts';

export function startPlainSettings() {
  for (const [id, { shows, writes, choices, note }] of Object.entries(FIELDS)) {
    const control = byId<HTMLInputElement>(id);
    const followControl = () => {
      if (control.type === 'range') updateSliderFill(control);
      if (note) byId<HTMLInputElement>(note.id).textContent = note.text(control.value);
    };
    autoSave(control, () => writes(control.value));
    control.addEventListener('input', followControl);
    drawOnChanges(() => {
      if (choices) fillSelect(byId<HTMLSelectElement>(id), choices(), shows());
      else show(control, shows());
      followControl();
    });
  }
  for (const [id, { shows, writes }] of Object.entries(SWITCHES)) {
    const control = byId<HTMLInputElement>(id);
    autoSave(control, () => writes(control.checked));
    drawOnChanges(() => show(control, shows()));
  }
  for (const [name, { shows, writes }] of Object.entries(RADIOS)) {
    for (const radio of document.querySelectorAll<HTMLInputElement>(`input[name="${name}"]`)) {
      autoSave(radio, () => writes(radio.value));
      drawOnChanges(() => show(radio, radio.value === shows()));
    }
  }
  for (const field of CHAT_SAMPLING_FIELDS) startSamplingField(field);

  byId<HTMLInputElement>('memoryEveryMinus').addEventListener('click', () =>
    step(byId<HTMLInputElement>('settingMemoryEvery'), -1),
  );
  byId<HTMLInputElement>('memoryEveryPlus').addEventListener('click', () =>
    step(byId<HTMLInputElement>('settingMemoryEvery'), 1),
  );
  byId<HTMLInputElement>('memoryNowBtn').addEventListener('click', () => controls.summariseMemory.press());
  syncAgentSectionsByDevice();
}

function drawOnChanges(draw: () => void) {
  changes.settings.add(draw);
  draw();
}

/** The change is dispatched as if it were typed, so that it is saved like any edit. */
function step(field: HTMLInputElement, by: 1 | -1) {
  const next = String(memoryRounds(field.value, by));
  if (next === field.value) return;
  field.value = next;
  for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }));
}

/** Shows the sections for phones or those for computers. That depends on the device and not on the window's width. */
function syncAgentSectionsByDevice() {
  for (const section of document.querySelectorAll<HTMLElement>('[data-device]'))
    section.classList.toggle('hidden', section.dataset.device !== (IS_MOBILE_DEVICE ? 'phone' : 'computer'));
}

/** A sampling parameter has a slider, and a switch. While that is off, the provider's default applies. */
function startSamplingField(field: SamplingField) {
  const toggle = byId<HTMLInputElement>(field.enableElement);
  const slider = byId<HTMLInputElement>(field.element);

  /** The value of the two controls; an empty text stands for the provider's default. */
  const chosen = () => (toggle.checked ? normalizeSamplingInput(slider.value, field) : '');

  function followControls() {
    slider.disabled = !toggle.checked;
    updateSliderFill(slider);
    updateSamplingValueLabel(field, chosen());
  }

  function showStored() {
    const value = storedSampling(field);
    show(toggle, value !== '');
    show(slider, String(value === '' ? field.defaultValue : value));
    followControls();
  }

  for (const control of [toggle, slider]) {
    autoSave(control, () => editSampling(field, chosen()));
    control.addEventListener('input', followControls);
  }
  settingsSections.fill.add(showStored);
  // A slider that is switched off keeps its position until the panel opens again, in case the user switches it back on.
  changes.settings.add(() => void (storedSampling(field) !== chosen() && showStored()));
  showStored();
}

function updateSamplingValueLabel({ valueElement, decimals }: SamplingField, value: number | '') {
  const label = byId<HTMLInputElement>(valueElement);
  label.textContent = value === '' ? '服务商默认' : String(Number(value.toFixed(decimals)));
  label.classList.toggle('text-dim', value === '');
}

/** The style sheet colours the track up to this point. */
function updateSliderFill(slider: HTMLInputElement) {
  const min = Number(slider.min || 0);
  const max = Number(slider.max || 100);
  const share = max > min ? (Number(slider.value || min) - min) / (max - min) : 0;
  slider.style.setProperty('--slider-progress', `${Math.min(1, Math.max(0, share)) * 100}%`);
}
