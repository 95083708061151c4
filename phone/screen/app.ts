/** What a small app of the phone consists of. */
import { html, type TemplateResult } from 'lit-html';

export interface App {
  package: string;
  label: string;
  /** Starts the app on a display. `redraw` is to be called when something has changed that the records don't hold. */
  start(redraw: () => void): RunningApp;
}

export interface RunningApp {
  view(): TemplateResult;
  /** Goes back within the app. False if there is nothing to go back to. */
  back?(): boolean;
  /** Shows the page of this name. */
  show?(page: string): void;
}

export const screen = (title: string, content: unknown, bar: unknown = '') => html`
  <header><h1>${title}</h1>${bar}</header>
  <div class="content">${content}</div>
`;
