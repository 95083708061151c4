import { html, type TemplateResult } from './template.ts';

/** A stored time of day, shown without its seconds. These stay in the element's text, which plug-ins read. */
export function timeOfDay(time: unknown): TemplateResult {
  const [, minutes, seconds, rest] = /^(\D*\d+:\d+)(:\d+)([^]*)$/.exec(String(time ?? '')) ?? [];
  return minutes ? html`${minutes}<span class="hidden">${seconds}</span>${rest}` : html`${time ?? ''}`;
}
