/** Shows the model what is on the phone's screen: in words, by the user's vision model, or as the picture itself. */
import { cutText } from '../../../../base/text.ts';
import { refusesPictures } from '../../../../chat/roleplay/image-verdict.ts';
import type { DeviceExecResult } from '../../../../platform/phone/device.ts';
import { chatSettingsOf } from '../../../../providers/models/pairs.ts';
import { describeImageWithVision, visionConfigured } from '../../../../providers/vision.ts';
import { findConversation } from '../../../../state/app-state.ts';
import type { AgentRun } from '../../../run.ts';
import { noteScreenSize, screenSize } from './coordinates.ts';
import { formatNodeListForModel, listScreen } from './listing.ts';
import { isCanvasLike, parseScreen, parseUiNodes, type UiNode } from './nodes.ts';
import { annotateScreenshot, coloursOf, screenshotForModel } from './pictures.ts';

/** What the model reads of the phone's screen. */
interface ScreenReport {
  /** What stands there, in the words of others. */
  text: string;
  /** What she may do with it, in our words; may be empty. */
  advice: string;
  /** As in an `Outcome`. */
  news?: string;
}

const MAX_SUMMARISED = 40;
const INCOMPLETE =
  '⚠️ 这份清单可能不完整：游戏、视频这类画面应用里的东西大多没有控件节点。清单里找不到你要点的东西时，用 [操作:手机截图] 看画面（截图带坐标网格），照网格读坐标再点击 / 滑动。';
/** The same for a model that sees no pictures, and that nobody tells what is on them. */
const UNSEEN =
  '⚠️ 这份清单可能不完整，而你看不到画面：清单里没有的东西不要猜着点，也不用截图。非看图不可的事就停下来，如实告诉用户。';

/** Shortens the phone's list of all that is on the screen. Models copy the long one into their replies. */
export function summarizeUiDumpForModel(dump: string, canLook = true): ScreenReport {
  const nodes = parseUiNodes(dump);
  if (nodes.length === 0) return { text: dump, advice: '' };
  const left = nodes.length - MAX_SUMMARISED;
  const lines = [
    ...titleOf(dump),
    '当前界面可操作元素（括号里是可直接点击的屏幕坐标）：',
    ...listScreen(parseScreen(dump), MAX_SUMMARISED, () => '- '),
    ...(left > 0 ? [`…还有 ${left} 个没列出（需要时再读一次界面，或用截图看画面）。`] : []),
  ];
  return { text: lines.join('\n'), advice: isCanvasLike(nodes) ? (canLook ? INCOMPLETE : UNSEEN) : '' };
}

/** Some phones say first which app it is. */
function titleOf(dump: string): string[] {
  const [first = ''] = dump.trim().split('\n', 1);
  return first.startsWith('#') ? [] : [cutText(first, 100)];
}

const pictureOf = ({ imageMime = 'image/jpeg', imageBase64 = '' }: DeviceExecResult) =>
  `data:${imageMime};base64,${imageBase64}`;

const canSeePictures = ({ conversationId }: AgentRun) =>
  !refusesPictures(chatSettingsOf(findConversation(conversationId)));

/** Whether the persona learns what a picture of the screen shows. */
export const canLookAtScreen = (run: AgentRun) => visionConfigured() || canSeePictures(run);

/** Whether the persona's model sees the screen beside the list of its controls, since no vision model describes it. */
const seesScreen = (run: AgentRun) => !visionConfigured() && canSeePictures(run);

/** Whether a list needs a picture. The first is taken for any model, since the list is read by the screen's size. */
export const needsPicture = (run: AgentRun) => seesScreen(run) || !screenSize;

/** Adds the picture to the list for a model that sees it. */
export async function maybeStashScreenImage(
  run: AgentRun,
  dump: string,
  takeShot: () => Promise<DeviceExecResult | null>,
): Promise<void> {
  // The few words of a game stay the same while it goes on.
  const shot = needsPicture(run) || isCanvasLike(parseUiNodes(dump)) ? await takeShot() : null;
  if (shot) noteScreenSize(shot);
  const picture = shot?.imageBase64 ? pictureOf(shot) : '';
  await noteLook(run, picture, dump);
  if (picture && seesScreen(run)) run.attachPicture(await screenshotForModel(picture));
}

/** Notes what the screen shows, since she may not see that nothing has changed. */
async function noteLook({ progress }: AgentRun, picture: string, dump: string) {
  const colours = picture ? await coloursOf(picture).catch(() => null) : null;
  const lines = parseScreen(dump).map(({ words, label }) => words || label);
  progress.screen.noteLook({ words: lines.join('\n'), colours: colours ?? new Uint8ClampedArray() });
}

const LIST_ADVICE =
  '（要操作某个控件就用它后面的坐标写 [操作:手机点击 x y]；或按 id 用 [操作:手机按键 id:<id>] 直接点。不要把图片上的位置换算成像素。）';
const SHORT_LIST_ADVICE =
  '（这份清单不完整 —— 画布类界面里大部分东西读不到。清单里没有你要操作的目标时，就照截图的坐标网格读位置，再写 [操作:手机点击 x y] / [操作:手机滑动 x1 y1 x2 y2]。）';
const GRID_ADVICE =
  '（截图上叠了白色坐标网格：每 50px 一条线，每 100px 标一次数值，标的是屏幕坐标。控件清单里没有目标时，看图找到它，再从网格的标签读出 x 和 y。例如要把 450,700 处的方块往左移一格，就写 [操作:手机滑动 450 700 350 700]。坐标照标签读，不要换算。棋盘和列表的格子通常只有 80 到 100px 宽，所以要读格子的正中，也就是两条边线的中点：偏半格就会碰到旁边那格。滑动从格心到格心，只跨一格（约 90px）。）';
const PICTURE_ADVICE =
  '（已把这张截图直接附给你，请直接看图判断；如果收不到图片，说明当前主模型不支持图片，可改用界面清单或配置视觉模型。）';
const NOT_SEEN = '（已实测当前主模型不支持图片，看不到画面；先用下面的可点元素清单操作。）';

/** What the model reads of a screenshot. `text`: the phone's words about it. `dump`: the list of its controls. */
export async function describePhoneScreenshot(
  run: AgentRun,
  shot: DeviceExecResult,
  text: string,
  dump: string,
): Promise<ScreenReport> {
  noteScreenSize(shot);
  const nodes = parseUiNodes(dump);
  const isDrawn = isCanvasLike(nodes);
  const lines = formatNodeListForModel(parseScreen(dump));
  const list = lines && `\n\n${nodes.length > 0 ? '【可点元素（编号 → 控件 / 坐标）】' : '【屏幕上的文字】'}\n${lines}`;
  const listAdvice = nodes.length > 0 ? [isDrawn ? SHORT_LIST_ADVICE : LIST_ADVICE] : [];
  const report = (seen: string, ...advice: string[]) => ({
    text: text + seen + list,
    advice: [...advice, ...listAdvice].join('\n'),
  });

  const picture = pictureOf(shot);
  await noteLook(run, picture, dump);
  if (visionConfigured()) {
    const seen = await describe(run, await annotateScreenshot(picture, screenSize, nodes), nodes);
    return { ...report(seen), news: '' };
  }
  if (!canSeePictures(run)) return { ...report(`\n${NOT_SEEN}`), ...(isDrawn && { advice: UNSEEN }) };
  run.attachPicture(await (isDrawn ? annotateScreenshot(picture, screenSize) : screenshotForModel(picture)));
  return report('', ...(isDrawn ? [GRID_ADVICE] : []), PICTURE_ADVICE);
}

/** The words of the vision model, or why there are none. */
async function describe({ signal }: AgentRun, picture: string, nodes: readonly UiNode[]): Promise<string> {
  try {
    const words = (await describeImageWithVision(questionAbout(nodes), [picture], signal)).trim();
    return words && `\n\n【画面内容】\n${words}`;
  } catch (error) {
    console.warn('[Agent] 手机截图转述失败:', error);
    return `\n（截图拿到了，但视觉模型没能看：${cutText((error as Error).message, 200)}）`;
  }
}

const questionAbout = (nodes: readonly UiNode[]) =>
  [
    '这是手机当前屏幕的截图。',
    nodes.length > 0 && '图上用红色圆点标了可交互元素的编号（1、2、3…）。',
    '图上还叠了白色坐标网格：每 50px 一条线，上边和左边每 100px 标一次屏幕坐标。',
    '请回答：1) 这是什么应用、什么页面；2) 屏幕上主要有哪些文字和按钮；3) 有没有明显的输入框或弹窗。',
    isCanvasLike(nodes) &&
      '4) 这可能是游戏 / 棋盘这类靠图形互动的画面：列出主要图形元素的种类（颜色 / 形状）和各自的屏幕坐标（照网格标签读，精确到格心，最多列 40 个），然后给出你建议的下一步操作 —— 点击或滑动的起点与终点坐标，附一句理由。这一项要具体到坐标，其他项保持简短。',
    '只描述你真实看到的，不要编造。',
  ]
    .filter(Boolean)
    .join('');
