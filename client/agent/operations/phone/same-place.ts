/**
 * Compares the screen with what the persona has read there, just before she touches it: meanwhile a list may have got a new
 * row, or the user may have opened another talk.
 */
import type { OperationResult } from '../../operation.ts';
import type { AgentRun } from '../../run.ts';
import type { PhoneOperation } from './grammar.ts';
import { noteShown, readingOf } from './reading.ts';
import { isCanvasLike, parseScreen, parseUiNodes, type ScreenItem } from './screen/nodes.ts';
import { canLookAtScreen, describePhoneScreenshot, summarizeUiDumpForModel } from './screen/report.ts';
import { isSamePage, isSameThing } from './screen/same-thing.ts';
import { placeOf, targetsOf } from './screen/targets.ts';
import type { Sight } from './sight.ts';

/** Whether a step may be taken on any screen: some keys do the same everywhere, and scrolling only shows more. */
const doesNoHarm = (step: PhoneOperation) =>
  step.action === '手机按键'
    ? /^(?:主页|返回|最近|音量)/.test(step.args)
    : step.action === '手机滑动' && !placeOf(step);

/** The result of a step that would meet something else than she has read; null when it may be taken. */
export async function changedSince(run: AgentRun, step: PhoneOperation, sight: Sight): Promise<OperationResult | null> {
  const { read, isRestless } = readingOf(run);
  const { items: before } = read;
  if (!before) return doesNoHarm(step) ? null : lookAgain(run, '你还没有看过现在的画面', sight);
  if (step.action === '手机输入' || step.args === '回车')
    return (await typesElsewhere(run, before, sight)) ? lookAgain(run, '文字可能会写到别处', sight) : null;

  const findIn = (items: readonly ScreenItem[]) => targetsOf(step, items).filter(({ isControl }) => isControl);
  const [thing, ...others] = findIn(before);
  // Games draw what they show, so that no list names it.
  if (!thing) return null;
  const isById = step.action === '手机按键';
  if (isById && others.length > 0) return SHARED_ID;
  const now = parseScreen(await sight.dump());
  const change = { before, now, isRestless };
  const found = isById ? findIn(now).slice(0, 1) : findIn(now);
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
async function lookAgain(run: AgentRun, reason: string, sight: Sight): Promise<OperationResult> {
  const dump = await sight.dump();
  noteShown(run, parseScreen(dump));
  const reading = readingOf(run);
  reading.isRestless = reading.read.items !== null;
  // Games draw what they show, so that the list says next to nothing.
  const shot = isCanvasLike(parseUiNodes(dump)) ? await sight.shot() : null;
  const { text, advice } = shot?.imageBase64
    ? await describePhoneScreenshot(run, shot, '', dump)
    : summarizeUiDumpForModel(dump, canLookAtScreen(run));
  return {
    ok: false,
    leadsOn: true,
    foreign: true,
    text: `屏幕变了，${reason}，所以没有执行。现在是这样：\n${text}`,
    advice: `照现在的界面重新决定，不要再用以前的坐标。\n${advice}`,
  };
}

/** Whether another page or app has come to the front. Which field has the focus, the phone doesn't say. */
async function typesElsewhere(run: AgentRun, before: readonly ScreenItem[], sight: Sight): Promise<boolean> {
  const { read, isRestless } = readingOf(run);
  if (read.touched !== null) return read.touched !== '' && sight.front !== null && sight.front.pkg !== read.touched;
  if (before.length === 0 || isRestless) return false;
  const now = parseScreen(await sight.dump());
  return now.length > 0 && !isSamePage({ before, now });
}
