import { html, type TemplateResult } from './template.ts';
import { build } from './build.ts';

/** Shows a stored time of day without its seconds. They stay in the element's text, which plug-ins read. */
export function showTimeOfDay(element: HTMLElement, time: unknown) {
  const [, minutes, seconds, rest] = /^(\D*\d+:\d+)(:\d+)(.*)$/.exec(String(time ?? '')) ?? [];
  if (minutes) element.replaceChildren(minutes, build('span', 'hidden', seconds!), rest!);
  else element.textContent = String(time ?? '');
}

/** The same in a template. */
export function timeOfDay(time: unknown): TemplateResult {
  const [, minutes, seconds, rest] = /^(\D*\d+:\d+)(:\d+)(.*)$/.exec(String(time ?? '')) ?? [];
  return minutes ? html`${minutes}<span class="hidden">${seconds}</span>${rest}` : html`${time ?? ''}`;
}
