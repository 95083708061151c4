/** The sampling parameters. Each has a slider, and a switch that leaves it to the provider. */
import { changes } from '../../state/changes.ts';
import { CHAT_SAMPLING_FIELDS, normalizeSamplingInput } from '../../state/config/sampling.ts';
import { savesItself, show } from '../save.ts';
import { settingsSections } from '../frame/sections.ts';
import { updateSliderFill } from './slider-fill.ts';
import { editSampling, storedSampling, type SamplingField } from './table.ts';

export function startSampling(page: Pick<Document, 'getElementById'>) {
  for (const field of CHAT_SAMPLING_FIELDS) startSamplingField(page, field);
}

function startSamplingField(page: Pick<Document, 'getElementById'>, field: SamplingField) {
  const toggle = page.getElementById(field.enableElement) as HTMLInputElement;
  const slider = page.getElementById(field.element) as HTMLInputElement;
  const label = page.getElementById(field.valueElement)!;

  /** What the two controls say; empty for the provider's own value. */
  const chosen = () => (toggle.checked ? normalizeSamplingInput(slider.value, field) : '');

  function followControls() {
    slider.disabled = !toggle.checked;
    updateSliderFill(slider);
    updateSamplingValueLabel(label, field, chosen());
  }

  function showStored() {
    const value = storedSampling(field);
    show(toggle, value !== '');
    show(slider, String(value === '' ? field.defaultValue : value));
    followControls();
  }

  for (const control of [toggle, slider]) {
    savesItself(control, () => editSampling(field, chosen()));
    control.addEventListener('input', followControls);
  }
  settingsSections.fill.add(showStored);
  // Until then, a slider that was switched off stays where it was, for who switches it on again.
  changes.settings.add(() => void (storedSampling(field) !== chosen() && showStored()));
  showStored();
}

function updateSamplingValueLabel(label: HTMLElement, { decimals }: SamplingField, value: number | '') {
  label.textContent = value === '' ? '服务商默认' : String(Number(value.toFixed(decimals)));
  label.style.opacity = value === '' ? '0.55' : '1';
}
