/** What the phone's system shows around the apps: bars, keys, notices, dialogs, and the bar of the persona's operations. */
import { html, nothing, type TemplateResult } from 'lit-html';
import type { Question } from '../contract.ts';
import { COMPANION, installed } from './apps.ts';
import { Display } from './display.ts';
import { changed, clockTime, records } from './records.ts';

/** The bar that floats above other apps while the persona operates them. */
interface OperationBar {
  text: string;
  /** What she asks the user to allow. */
  question?: string;
}

/**
 * Owns the user's main display and wraps its apps in the system's own layers. State lives in the
 * panel, the queue of questions and the operation bar; whatever changes one of them here calls
 * `screen.draw()` to make it visible.
 */
export class System {
  readonly screen: Display;
  /**
   * Both handlers do nothing until the owner of this object assigns its own; the operation bar's
   * buttons call them.
   */
  onStop = () => {};
  onApproval = (_allowed: boolean) => {};
  readonly #companion: HTMLIFrameElement;
  /**
   * A queue of which only the first entry is shown and can be answered. The rest wait until it is
   * removed.
   */
  readonly #questions: { question: Question; answer(answer: string | null): void }[] = [];
  #bar: OperationBar | null = null;

  constructor(frame: HTMLIFrameElement, companion: HTMLIFrameElement) {
    this.#companion = companion;
    this.screen = new Display(frame, companion, (app) => this.#around(app));
  }

  get bar() {
    return this.#bar;
  }

  set bar(bar: OperationBar | null) {
    // Drawing is part of setting, so callers replace the whole object; changing a field of the
    // current one would not show by itself.
    this.#bar = bar;
    this.screen.draw();
  }

  /** Whether notices, tasks or a question lie above the app in front. */
  get coversApp() {
    return this.screen.panel !== null || this.#questions.length > 0;
  }

  /** Shows one question at a time. */
  ask(question: Question): Promise<string | null> {
    return new Promise((resolve) => {
      const answer = (chosen: string | null) => {
        // Removing the first entry is right because only that one is ever offered for an answer.
        // The redraw then shows the next question, if there is one.
        this.#questions.shift();
        this.screen.draw();
        resolve(chosen);
      };
      this.#questions.push({ question, answer });
      this.screen.draw();
    });
  }

  back() {
    // Back closes the topmost thing first: a question, which resolves to null, then a panel. After
    // that the companion may handle it inside its own page if it is in front. If it doesn't, or
    // offers no `systemBack`, the display goes back itself.
    const { screen } = this;
    const [open] = this.#questions;
    if (open) return open.answer(null);
    if (screen.panel) return this.show(null);
    const isHandled = screen.front === COMPANION.package && this.#companion.contentWindow?.OstrelHost?.systemBack?.();
    if (!isHandled) screen.back();
  }

  show(panel: Display['panel']) {
    this.screen.panel = panel;
    this.screen.draw();
  }

  #around(app: TemplateResult) {
    const [open] = this.#questions;
    // A pointer that merely hovers has `buttons` 0 and opens nothing; moving across the bar while
    // pressed counts as pulling the notices down.
    const pull = (event: PointerEvent) => event.buttons && this.show('notices');
    return html`
      <button data-bar="status" aria-label="状态栏，点开看通知" @click=${() => this.show('notices')} @pointermove=${pull}>
        <span>${clockTime(Date.now())}</span><span>${network()}　${BATTERY}%</span>
      </button>
      ${app}
      ${this.screen.panel === 'notices' ? this.#notices() : nothing}
      ${this.screen.panel === 'recents' ? this.#recents() : nothing}
      ${this.#bar ? this.#operationBar(this.#bar) : nothing}
      ${open ? dialog(open.question, open.answer) : nothing}
      <nav data-bar>
        <button aria-label="返回" @click=${() => this.back()}>◁</button>
        <button aria-label="主页" @click=${() => this.screen.home()}>○</button>
        <button aria-label="最近任务" @click=${() => this.show('recents')}>□</button>
      </nav>
    `;
  }

  #notices() {
    const clear = () => {
      records.notices = [];
      changed();
    };
    return html`
      <section class="panel" aria-label="通知">
        ${records.notices.map(
          (notice) => html`
            <button class="row" @click=${() => this.screen.open(notice.package)}>
              <b>${notice.title}</b><small>${clockTime(notice.at)}　${notice.text}</small>
            </button>
          `,
        )}
        ${records.notices.length > 0 ? html`<button @click=${clear}>全部清除</button>` : html`<p>没有通知</p>`}
      </section>
    `;
  }

  #recents() {
    // Filtering `installed` gives the rows its order, not the order in which the apps were used.
    const running = installed.filter((app) => this.screen.tasks.includes(app.package));
    return html`
      <section class="panel" aria-label="最近任务">
        ${running.map((app) => html`<button class="row" @click=${() => this.screen.open(app.package)}>${app.label}</button>`)}
        ${running.length === 0 ? html`<p>没有最近的任务</p>` : nothing}
      </section>
    `;
  }

  #operationBar({ text, question }: OperationBar) {
    const decide = (allowed: boolean) => () => {
      // The question is dropped from the bar before the handler runs. Its buttons can't be pressed
      // twice, and a new bar that the handler sets isn't overwritten afterwards.
      this.bar = { text };
      this.onApproval(allowed);
    };
    const stop = () => {
      this.bar = { text };
      this.onStop();
    };
    return html`
      <aside data-user-only aria-label="操作悬浮窗">
        <p>${question ? `允许这一步吗？${question}` : text}</p>
        ${
          question
            ? html`<button @click=${decide(false)}>拒绝</button><button @click=${decide(true)}>允许</button>`
            : nothing
        }
        <button class="stop" @click=${stop}>停止</button>
      </aside>
    `;
  }
}

export const BATTERY = 76;

/**
 * WLAN wins even in flight mode, while mobile data counts only without it. With WLAN off, mobile
 * data on and flight mode on, there is no network.
 */
export function network(): string {
  const { WLAN, 移动数据, 飞行模式 } = records.switches;
  if (WLAN) return 'WLAN';
  return 移动数据 && !飞行模式 ? '5G' : '无网络';
}

/**
 * Answers with the text of the chosen button. No button gives null; that comes from the back key.
 */
const dialog = ({ title, text, answers }: Question, answer: (chosen: string) => void) => html`
  <div class="backdrop">
    <div class="dialog" role="alertdialog" aria-label=${title}>
      <h2>${title}</h2>
      <p>${text}</p>
      ${answers.map((choice) => html`<button @click=${() => answer(choice)}>${choice}</button>`)}
    </div>
  </div>
`;
