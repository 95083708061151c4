/**
 * Keeps the persona off our own app, and off the pages and questions by which the system lets users decide what our app may
 * do: she would act in the user's name there, or give herself what they haven't allowed.
 */
import type { OperationResult } from '../../operation.ts';
import type { AgentRun } from '../../run.ts';
import { THIS_APP } from './apps.ts';
import type { PhoneOperation } from './grammar.ts';
import { readingOf } from './reading.ts';
import { parseScreen, type ScreenItem } from './screen/nodes.ts';
import { placeOf, targetsOf } from './screen/targets.ts';
import type { Sight } from './sight.ts';

const OWN_APP: OperationResult = {
  ok: false,
  leadsOn: true,
  foreign: false,
  text: '屏幕上是本应用自己的界面，AI 不在这里点击和输入，所以没有执行。',
  advice:
    '先用 [操作:手机打开 应用名] 打开你要操作的应用；这里只能看，或者按 主页、返回。要在本应用里做的事，请用户自己来。',
};
const USERS_DECISION: OperationResult = {
  ok: false,
  foreign: false,
  text: '这里决定的是本应用自己能做什么，只有用户能点，所以没有执行。',
  advice:
    '不要换别的办法去点。如实告诉用户需要打开哪一项权限，请他自己在「设置 → 能力 → 手机操作」里打开。要接着做别的事，就按 返回，或打开别的应用。',
};

/** The apps in which phones have their users decide what others may do. Each maker has its own, with such a name. */
const DECIDING_APPS = /settings|permission|installer|secur|safe|systemmanager|guard/i;
/** What stands on their pages, for the second display, of which nobody knows the app in front, and for other names. */
const HEADINGS =
  /^(?:应用(?:信息|详情).*|权限管理|应用权限|无障碍|自启动(?:管理)?|通知使用权|悬浮窗|显示在其他应用的?上层|.{0,6}(?:耗电|电池)(?:管理|优化))$/;
/** What can be pressed there. In a talk, somebody may just say so. */
const ANSWERS =
  /^(?:(?:始终|仅[^，。]{0,8}|本次(?:使用)?)?允许.{0,8}|(?:不允许|拒绝|禁止).{0,8}|卸载|强行停止|结束运行)$/;

/** What belongs to one row lies this close in height, in the screen's pixels. */
const SAME_HEIGHT = 40;

export async function keepOffOwnApp(
  run: AgentRun,
  step: PhoneOperation,
  { front, dump }: Pick<Sight, 'front' | 'dump'>,
): Promise<OperationResult | null> {
  if (leavesApp(step)) return null;
  if (front && THIS_APP.test(front.label + front.pkg)) return OWN_APP;
  const isDeciding = front !== null && DECIDING_APPS.test(front.pkg);
  // Reading the screen takes time. Elsewhere, what she has read last tells whether our app is a matter there at all.
  const { items: seen } = readingOf(run).shown;
  if (!isDeciding && !seen?.some(namesUs)) return null;
  const now = parseScreen(await dump());
  // When the phone fails to say what is there now, what she has read last counts.
  const screen = now.length > 0 ? now : (seen ?? []);
  if (!isDeciding && !screen.some(isDecision)) return null;
  const ours = screen.filter(namesUs);
  const isOurs = ours.some((name) => !isEntry(name, screen)) || pressesOneOf(ours, step, screen);
  return isOurs ? USERS_DECISION : null;
}

export const leavesApp = ({ action, args }: PhoneOperation) => action === '手机按键' && ['返回', '主页'].includes(args);

const isDecision = ({ label, isControl }: ScreenItem) => HEADINGS.test(label) || (isControl && ANSWERS.test(label));

const namesUs = ({ label }: ScreenItem) => THIS_APP.test(label);

/** Whether a name stands for one entry of a list, and not for the whole page or question. */
function isEntry({ label, id, y }: ScreenItem, screen: readonly ScreenItem[]): boolean {
  if (/允许|[?？]/.test(label)) return false;
  // Entries are built alike, and share their ids. Above a heading there is at most a bar with buttons.
  const isAlike = id !== '' && screen.some((item) => item.id === id && !namesUs(item));
  const above = screen.filter((item) => item.isControl && item.y < y - SAME_HEIGHT).map((item) => item.y);
  return isAlike || Math.max(...above) - Math.min(...above) > SAME_HEIGHT;
}

function pressesOneOf(entries: readonly ScreenItem[], step: PhoneOperation, screen: readonly ScreenItem[]): boolean {
  const controls = screen.filter(({ isControl }) => isControl);
  /** The height of the row to which something belongs: mere texts stand beside or in a control. */
  const rowOf = ({ y }: { y: number }) =>
    controls.reduce((nearest, one) => (Math.abs(one.y - y) < Math.abs(nearest - y) ? one.y : nearest), Infinity);
  const place = placeOf(step);
  return (place ? [place] : targetsOf(step, screen)).some((pressed) =>
    entries.some((entry) => Math.abs(rowOf(entry) - rowOf(pressed)) <= SAME_HEIGHT),
  );
}
