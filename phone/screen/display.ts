/** A display of the phone: what is in front on it, and what lies at a point. Positions are in CSS pixels. */
import { html, render, type TemplateResult } from 'lit-html';
import type { RunningApp } from './app.ts';
import { APPS, COMPANION, installed, LAUNCHER } from './apps.ts';
import { whenChanged } from './records.ts';

const SIZE = { width: 360, height: 800 };
/** The screen's own pixels in a CSS pixel. */
export const DENSITY = 3;

/** A frame whose page is on the display, and where it is there. */
export interface Surface {
  frame: HTMLIFrameElement;
  left: number;
  top: number;
}

export interface Touched {
  element: Element;
  surface: Surface;
}

export class Display {
  /** The packages that run, the one in front last. */
  readonly tasks: string[] = [];
  isTurned = false;
  isOn = true;
  /** What the system shows above the app in front. */
  panel: 'notices' | 'recents' | null = null;
  /** The text field that the persona has touched. The browser's focus is the user's, and stays on their own display. */
  field: Element | null = null;
  onDraw = () => {};
  readonly frame: HTMLIFrameElement;
  readonly #running = new Map<string, RunningApp>();
  readonly #decorate: (app: TemplateResult) => TemplateResult;
  readonly #companion: HTMLIFrameElement | null;

  /** `decorate` puts the system's bars and dialogs around the app in front. */
  constructor(
    frame: HTMLIFrameElement,
    companion: HTMLIFrameElement | null = null,
    decorate = (app: TemplateResult) => app,
  ) {
    this.frame = frame;
    this.#companion = companion;
    this.#decorate = decorate;
    whenChanged(() => this.draw());
  }

  /** Whether it is the one that the user looks at. */
  get isMain() {
    return this.#companion !== null;
  }

  get width() {
    return this.isTurned ? SIZE.height : SIZE.width;
  }

  get height() {
    return this.isTurned ? SIZE.width : SIZE.height;
  }

  /** Switches the display on or off. Off, no app is on it any more. */
  power(isOn: boolean) {
    this.isOn = isOn;
    if (!isOn) this.tasks.length = 0;
    this.draw();
  }

  /** The package of the app in front. */
  get front(): string {
    return this.tasks.at(-1) ?? LAUNCHER.package;
  }

  /** Brings an app to the front, and shows its page of this name. Going back leads to the app that was there before. */
  open(name: string, page?: string) {
    if (!installed.some((app) => app.package === name)) throw new Error(`没有安装 ${name}`);
    if (name === COMPANION.package && !this.#companion) throw new Error('同伴只能在主屏上打开');
    this.#bringToFront(name);
    const app = APPS.find((one) => one.package === name);
    if (app && !this.#running.has(name))
      this.#running.set(
        name,
        app.start(() => this.draw()),
      );
    if (page !== undefined) this.#running.get(name)?.show?.(page);
    this.draw();
  }

  home() {
    this.#bringToFront(LAUNCHER.package);
    this.draw();
  }

  /** Goes back within the app in front, or leaves it. */
  back() {
    if (this.front === LAUNCHER.package || this.#running.get(this.front)?.back?.()) return;
    this.tasks.pop();
    this.draw();
  }

  draw() {
    const body = this.frame.contentDocument?.body;
    if (!body) return;
    body.inert = !this.isOn;
    const app = this.#running.get(this.front)?.view() ?? (this.front === COMPANION.package ? BESIDE : this.#launcher());
    render(this.#decorate(html`<main>${app}</main>`), body);
    this.onDraw();
  }

  /** The pages on the display, from back to front. The companion's lies behind what the system shows. */
  get surfaces(): Surface[] {
    const own = { frame: this.frame, left: 0, top: 0 };
    const place = this.frame.contentDocument?.querySelector('[data-companion]')?.getBoundingClientRect();
    return this.#companion && place ? [{ frame: this.#companion, left: place.left, top: place.top }, own] : [own];
  }

  /** What a finger at this point touches. */
  at(x: number, y: number): Touched | null {
    const element = this.#ownElementAt(x, y);
    const [surface] = element?.closest('[data-companion]') ? this.surfaces : this.surfaces.slice(-1);
    if (!element || !surface) return null;
    if (surface.frame === this.frame) return { element, surface };
    const inside = surface.frame.contentDocument?.elementFromPoint(x - surface.left, y - surface.top);
    return inside ? { element: inside, surface } : null;
  }

  /** The bar on which the user watches the persona is out of her reach. */
  #ownElementAt(x: number, y: number): Element | undefined {
    return this.frame.contentDocument?.elementsFromPoint(x, y).find((element) => !element.closest('[data-user-only]'));
  }

  #bringToFront(name: string) {
    const index = this.tasks.indexOf(name);
    if (index >= 0) this.tasks.splice(index, 1);
    this.tasks.push(name);
    this.panel = null;
  }

  #launcher() {
    return html`
      <div class="home">
        ${installed
          .filter((app) => this.#companion || app !== COMPANION)
          .map(
            (app) =>
              html`<button @click=${() => this.open(app.package)}><span>${app.label[0]}</span>${app.label}</button>`,
          )}
      </div>
    `;
  }
}

const BESIDE = html`<div class="beside" data-companion></div>`;
