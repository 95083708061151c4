import { html, type TemplateResult } from './template.ts';
import { build } from './build.ts';

/** A time of day as it was formatted when something was said. Its seconds are there, but nobody needs to see them. */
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
