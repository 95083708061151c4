/** Colours a slider's track up to its thumb. */
export function updateSliderFill(slider: HTMLInputElement) {
  const min = Number(slider.min || 0);
  const max = Number(slider.max || 100);
  const share = max > min ? (Number(slider.value || min) - min) / (max - min) : 0;
  slider.style.setProperty('--slider-progress', `${Math.min(1, Math.max(0, share)) * 100}%`);
}
