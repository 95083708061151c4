/** What a finger and a keyboard do on a display. */
import type { Display, Touched } from './display.ts';

interface Point {
  x: number;
  y: number;
}

type TextField = HTMLInputElement | HTMLTextAreaElement;

export const TEXT_FIELDS =
  'textarea, input:not([type=checkbox], [type=radio], [type=range], [type=file], [type=button], [type=submit])';

/** Presses what lies at the point. */
export function tap(display: Display, point: Point) {
  const touched = display.at(point.x, point.y);
  if (!touched) return;
  const finger = fingerOn(touched, point);
  if (finger.touch('down', point)) focus(display, touched.element);
  finger.touch('up', point);
  finger.click();
}

/** Draws a finger across the display. True if that scrolled something or was taken by the app. */
export async function swipe(display: Display, from: Point, to: Point, ms: number): Promise<boolean> {
  const touched = display.at(from.x, from.y);
  if (!touched) return false;
  const finger = fingerOn(touched, from);
  const isVertical = Math.abs(to.y - from.y) >= Math.abs(to.x - from.x);
  const scroller = scrollerOf(touched.element, isVertical);
  const start = { left: scroller?.scrollLeft ?? 0, top: scroller?.scrollTop ?? 0 };
  finger.touch('down', from);
  const steps = Math.max(2, Math.round(ms / 16));
  for (let step = 1; step <= steps; step++) {
    await new Promise((wait) => setTimeout(wait, ms / steps));
    const moved = { x: ((to.x - from.x) * step) / steps, y: ((to.y - from.y) * step) / steps };
    finger.touch('move', { x: from.x + moved.x, y: from.y + moved.y });
    scroller?.scrollTo({ left: start.left - moved.x, top: start.top - moved.y, behavior: 'instant' });
  }
  finger.touch('up', to);
  return !scroller || scroller.scrollLeft !== start.left || scroller.scrollTop !== start.top;
}

/** Writes into the field that has the focus, in place of what stands there. */
export function type(display: Display, text: string) {
  const field = focusedField(display);
  if (!field) throw new Error('没有正在输入的输入框，请先点一下要输入的地方');
  fill(field, text);
}

function fill(field: TextField, text: string) {
  field.value = text;
  const { InputEvent } = windowOf(field);
  field.dispatchEvent(new InputEvent('input', { bubbles: true, data: text, inputType: 'insertReplacementText' }));
}

/** Presses the keyboard's Enter. */
export function pressEnter(display: Display) {
  const field = focusedField(display);
  if (!field) throw new Error('没有正在输入的输入框，回车没有作用');
  const { KeyboardEvent } = windowOf(field);
  const isFree = field.dispatchEvent(
    new KeyboardEvent('keydown', { key: 'Enter', code: 'Enter', bubbles: true, cancelable: true }),
  );
  if (!isFree) return;
  if (field.matches('textarea')) fill(field, `${field.value}\n`);
  else field.form?.requestSubmit();
}

/** Gives the focus to the text field that was touched, or takes it from the one that had it. */
function focus(display: Display, touched: Element) {
  const control = touched.closest('label')?.control ?? touched;
  if (!display.isMain) display.field = control;
  else if (control.matches(TEXT_FIELDS)) (control as TextField).focus({ preventScroll: true });
  else (touched.ownerDocument.activeElement as HTMLElement | null)?.blur();
}

function focusedField({ isMain, surfaces, field }: Display): TextField | undefined {
  const focused = isMain ? surfaces.map(({ frame }) => frame.contentDocument?.activeElement) : [field];
  return focused.find((element) => element?.isConnected && element.matches(TEXT_FIELDS)) as TextField | undefined;
}

const windowOf = (element: Element) => element.ownerDocument.defaultView as Window & typeof globalThis;

/** A finger on the display, whose events all go to the element on which it came down. */
function fingerOn({ element, surface }: Touched, start: Point) {
  const { PointerEvent, MouseEvent } = windowOf(element);
  const init = ({ x, y }: Point) => ({
    bubbles: true,
    cancelable: true,
    composed: true,
    view: windowOf(element),
    clientX: x - surface.left,
    clientY: y - surface.top,
  });
  const showMark = ({ x, y }: Point) => {
    const mark = document.createElement('i');
    mark.className = 'touch';
    mark.style.translate = `${x - surface.left}px ${y - surface.top}px`;
    surface.frame.after(mark);
    setTimeout(() => mark.remove(), 900);
  };
  return {
    /** False if the app has taken the touch for itself. */
    touch(phase: 'down' | 'move' | 'up', point: Point): boolean {
      showMark(point);
      const buttons = phase === 'up' ? 0 : 1;
      const pointer = { ...init(point), buttons, pointerId: 1, pointerType: 'touch', isPrimary: true };
      element.dispatchEvent(new PointerEvent(`pointer${phase}`, pointer));
      return element.dispatchEvent(new MouseEvent(`mouse${phase}`, { ...init(point), buttons }));
    },
    click: () => element.dispatchEvent(new MouseEvent('click', { ...init(start), detail: 1 })),
  };
}

/** The nearest box around the element that scrolls in this direction. None if the app reads swipes itself. */
function scrollerOf(element: Element, isVertical: boolean): Element | null {
  for (let box: Element | null = element; box; box = box.parentElement) {
    const style = windowOf(box).getComputedStyle(box);
    if (style.touchAction === 'none') return null;
    const canScroll = isVertical ? box.scrollHeight > box.clientHeight : box.scrollWidth > box.clientWidth;
    if (canScroll && /auto|scroll/.test(isVertical ? style.overflowY : style.overflowX)) return box;
  }
  return element.ownerDocument.scrollingElement;
}
