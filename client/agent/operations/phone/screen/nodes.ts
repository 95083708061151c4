/** What the phone says of its screen: the controls, which she can tap and fill, and the texts. All have coordinates. */

export interface UiNode {
  /** The control's text, or else its description or id; empty without any. */
  label: string;
  /** The id by which the control can be tapped; may be empty. */
  id: string;
  /** Its centre in the screen's own pixels. */
  x: number;
  y: number;
}

export interface ScreenItem extends UiNode {
  /** Whether it can be tapped or filled. Mere texts may stand beside it, or in it. */
  isControl: boolean;
  /** Whether it can be filled. Its text may then be what the user has written. */
  isField: boolean;
  /** What the user reads there, and whether it is on or chosen; empty if there is but an id. */
  words: string;
  /** What it is called beside its text; mostly empty. */
  description: string;
  /** What is written in a field. Some phones give what the field is for instead, as long as it is empty. */
  written: string;
}

/** Controls are numbered up to this one, in the list and on the picture alike. */
export const MAX_NUMBERED = 60;
/** Games and videos draw their content, so the phone knows only a few controls around it. */
const FEWEST_ON_PLAIN_SCREENS = 4;

const LINE = /^#\d+\s(.*)\[(-?\d+),(-?\d+)\]$/;
const QUOTED = /“([^”]+)(?:”|$)/g;
/** What phones say of a switch, a tab or a choice, such as 已打开, 未选中 or 已勾选. */
const STATE = /[已未]\p{Script=Han}+/gu;

/** All that the phone lists of its screen, in its order: what can be tapped or filled, and texts. */
export const parseScreen = (dump: string): ScreenItem[] =>
  dump.split('\n').flatMap((line) => {
    const [, body = '', x, y] = LINE.exec(line.trim()) ?? [];
    if (!body) return [];
    // An app's own words may contain "id=" or "可点" as well. They may also open quotes that nothing closes.
    const marks = body.replace(/“[^”]*(?:”|$)/g, '');
    const id = /id=(\S*)/.exec(marks)?.[1] ?? '';
    const [text = '', description = ''] = [...body.matchAll(QUOTED)].map(([, words]) => words!);
    const states = marks.match(STATE) ?? [];
    const isField = marks.includes('可输入');
    return {
      label: text || id,
      id,
      x: Number(x),
      y: Number(y),
      isControl: /可点|可输入/.test(marks),
      isField,
      words: [text, ...states].join(' ').trim(),
      description,
      written: isField && !/^[^“]*描述/.test(body) ? text : '',
    };
  });

export const parseUiNodes = (dump: string): ScreenItem[] => parseScreen(dump).filter(({ isControl }) => isControl);

/** Whether much of the screen is probably drawn, and so missing among its controls. */
export const isCanvasLike = (nodes: readonly UiNode[]) => nodes.length < FEWEST_ON_PLAIN_SCREENS;

export const describeNode = ({ label, id, x, y, isField }: ScreenItem) =>
  `${label || '控件'} (${x},${y})${id && ` id=${id}`}${isField ? ' 可输入' : ''}`;
