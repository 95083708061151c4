/** What a task knows of its screen: what the persona has read there, for which reply, and whether she has touched it since. */
import type { Progress } from '../../progress.ts';
import type { AgentRun } from '../../run.ts';
import { kindOf, type PhoneOperation } from './grammar.ts';
import type { ScreenItem } from './screen/nodes.ts';
import { targetsOf } from './screen/targets.ts';

interface View {
  /** What stood there; null as long as she hasn't seen what an app shows that was opened, or what another task has left. */
  items: readonly ScreenItem[] | null;
  /** The package of the app that she has touched since, empty when the phone doesn't say; null when she hasn't. */
  touched: string | null;
}

interface Reading {
  /** The reply whose steps are being taken. */
  reply: string;
  /** What she had read when she wrote it. */
  read: View;
  /** What she has been shown last. She reads it before her next reply. */
  shown: View;
  /** Whether she has just had to look again, and nothing was touched since. */
  isRestless: boolean;
  /** What is written in the field that she has tapped last, as far as she has read it. */
  written: string;
}

/** By the progress of a run, which it shares with the one that takes up its task. */
const readings = new WeakMap<Progress, Reading>();

export function readingOf({ progress, reply }: AgentRun): Reading {
  const last = readings.get(progress);
  if (last?.reply === reply) return last;
  const { shown = { items: [], touched: null }, isRestless = false, written = '' } = last ?? {};
  const reading = { reply, read: shown, shown, isRestless, written };
  readings.set(progress, reading);
  return reading;
}

export function noteShown(run: AgentRun, items: readonly ScreenItem[]) {
  readingOf(run).shown = { items, touched: null };
}

/** To be called before a touch, since one that fails may have done a part. `app`: the package in front. */
export function noteTouch(run: AgentRun, app: string) {
  const reading = readingOf(run);
  reading.read.touched = reading.shown.touched = app;
  reading.isRestless = false;
  run.progress.screen.noteTouch();
}

/** Another app or task has come to the screen. Plug-ins know the app that they open, and read nothing. */
export function noteOtherScreen(run: AgentRun, { isKnown = false } = {}) {
  const reading = readingOf(run);
  reading.read = reading.shown = { items: isKnown ? [] : null, touched: null };
}

/** To be called after each step but a look. Returns the words in a field that a text has replaced; mostly empty. */
export function noteField(run: AgentRun, step: PhoneOperation): string {
  const { action, args } = step;
  const reading = readingOf(run);
  if (action === '手机输入') {
    const before = reading.written;
    reading.written = args;
    // A time or a number is replaced as a whole.
    return !/\p{L}/u.test(before) || essence(args).includes(essence(before)) ? '' : before;
  }
  // A field keeps the focus while the page scrolls.
  if (kindOf(action) !== 'screen' || action === '手机滑动') return '';
  const fields = reading.shown.items?.filter(({ isField }) => isField) ?? [];
  reading.written = targetsOf(step, fields)[0]?.written ?? '';
  return '';
}

/** A text without what phones change when they list it. */
const essence = (text: string) => text.replace(/[\s“”"]/g, '');
