/**
 * Compares the screen with what the persona has read there, just before she touches it: meanwhile a list may have got a new
 * row, or the user may have opened another talk.
 */
import type { OperationResult } from '../../operation.ts';
import type { Progress } from '../../progress.ts';
import type { AgentRun } from '../../run.ts';
import type { PhoneOperation } from './grammar.ts';
import { phoneWorkOf } from './run-mode.ts';
import { itemsCalled, type ScreenItem } from './screen/nodes.ts';
import { summarizeUiDumpForModel } from './screen/report.ts';
import { isSamePage, isSameThing, itemsAt } from './screen/same-thing.ts';
import type { Sight } from './sight.ts';

/** What can also be shown to her. */
interface FullSight extends Sight {
  /** All that stands there, in the phone's words. */
  dump(): Promise<string>;
}

/** What she goes by in one reply. */
interface Reading {
  reply: string;
  /** What she had read when she wrote the reply. What its own steps show her, she reads only afterwards. */
  items: readonly ScreenItem[];
  /** Whether a step of hers may have led to another page since. */
  hasMovedOn: boolean;
  /** What had been read last when it did. */
  lastBefore: readonly ScreenItem[] | null;
  /** The package of the app in front at that step; empty when the phone doesn't say. */
  app: string;
  /** Whether she has just had to look again, and nothing was touched since. */
  isRestless: boolean;
}

const readings = new WeakMap<Progress, Reading>();

function readingOf(run: AgentRun): Reading {
  const last = readings.get(run.progress);
  if (last?.reply === run.reply) return last;
  const { seen } = phoneWorkOf(run);
  const { lastBefore = null, app = '', isRestless = false } = last ?? {};
  const reading = { reply: run.reply, items: seen, hasMovedOn: lastBefore === seen, lastBefore, app, isRestless };
  readings.set(run.progress, reading);
  return reading;
}

/** To be called before each step that is taken. `app`: the package in front; missing for steps that only look. */
export function noteStep(run: AgentRun, app?: string) {
  const reading = readingOf(run);
  if (app === undefined) return;
  Object.assign(reading, { hasMovedOn: true, lastBefore: phoneWorkOf(run).seen, app, isRestless: false });
}

/** The result of a step that would meet something else than she has read; null when it may be taken. */
export async function changedSince(
  run: AgentRun,
  step: PhoneOperation,
  sight: FullSight,
): Promise<OperationResult | null> {
  const reading = readingOf(run);
  if (step.action === '手机输入' || step.args === '回车')
    return (await typesElsewhere(reading, sight)) ? lookAgain(run, '文字可能会写到别处', sight) : null;

  const [id, place] = [idOf(step), placeOf(step)];
  const findIn = (items: readonly ScreenItem[]) =>
    (place ? itemsAt(place, items) : itemsCalled(id, items)).filter((item) => item.isControl);
  const [thing, ...others] = findIn(reading.items);
  // Games draw what they show, so that no list names it.
  if (!thing) return null;
  if (id && others.length > 0) return SHARED_ID;
  const now = await sight.items();
  const change = { before: reading.items, now, isRestless: reading.isRestless };
  // By an id, the phone takes the first that has it.
  const found = place ? findIn(now) : findIn(now).slice(0, 1);
  const isThere = found.some((each) => isSameThing(thing, each, change));
  if (isThere || now.length === 0) return null;
  const name = thing.label === thing.id ? '那一项' : `「${thing.label}」`;
  return lookAgain(run, `那里已经不是刚才的${name}`, sight);
}

const SHARED_ID: OperationResult = {
  ok: false,
  leadsOn: true,
  foreign: false,
  text: '屏幕上有几个控件共用这个 id，不知道是哪一个，所以没有执行。',
  advice: '用清单里的坐标点你要的那一个。',
};

/** Has her read what the screen shows now. */
async function lookAgain(run: AgentRun, reason: string, { dump, items }: FullSight): Promise<OperationResult> {
  phoneWorkOf(run).seen = await items();
  readingOf(run).isRestless = true;
  const { text, advice } = summarizeUiDumpForModel(await dump());
  return {
    ok: false,
    leadsOn: true,
    foreign: true,
    text: `屏幕变了，${reason}，所以没有执行。现在是这样：\n${text}`,
    advice: `照现在的界面重新决定，不要再用以前的坐标。\n${advice}`,
  };
}

/** Whether another page or app has come to the front. Which field has the focus, the phone doesn't say. */
async function typesElsewhere({ items, hasMovedOn, app, isRestless }: Reading, sight: Sight): Promise<boolean> {
  if (hasMovedOn) return app !== '' && sight.front !== null && sight.front.pkg !== app;
  if (items.length === 0 || isRestless) return false;
  const now = await sight.items();
  return now.length > 0 && !isSamePage({ before: items, now });
}

const idOf = ({ action, args }: PhoneOperation) => (action === '手机按键' && args.startsWith('id:') ? args : '');

/** Where a step touches a thing. A finger that moves up or down only scrolls, wherever it begins. */
function placeOf({ action, args }: PhoneOperation) {
  const [x = NaN, y = NaN, endX = x, endY = y] = args.split(/\s+/).map(Number);
  const isTouch = action === '手机点击' || (action === '手机滑动' && Math.abs(endX - x) > Math.abs(endY - y));
  return isTouch ? { x, y } : null;
}
