/** What the phone says of the controls on its screen: she can tap and fill these, and all have coordinates. */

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
}

/** Controls are numbered up to this one, in the list and on the picture alike. */
export const MAX_NUMBERED = 60;
/** Games and videos draw their content, so the phone knows only a few controls around it. */
const FEWEST_ON_PLAIN_SCREENS = 4;

const LINE = /^#\d+\s(.*)\[(-?\d+),(-?\d+)\]$/;
const QUOTED = /“([^”]+)(?:”|$)/;

/** All that the phone lists of its screen, in its order: what can be tapped or filled, and texts. */
export const parseScreen = (dump: string): ScreenItem[] =>
  dump.split('\n').flatMap((line) => {
    const [, body = '', x, y] = LINE.exec(line.trim()) ?? [];
    if (!body) return [];
    // An app's own words may contain "id=" or "可点" as well. They may also open quotes that nothing closes.
    const marks = body.replace(/“[^”]*(?:”|$)/g, '');
    const id = /id=(\S*)/.exec(marks)?.[1] ?? '';
    const isControl = /可点|可输入/.test(marks);
    const isField = /可输入/.test(marks);
    return [{ label: QUOTED.exec(body)?.[1] ?? id, id, x: Number(x), y: Number(y), isControl, isField }];
  });

export const parseUiNodes = (dump: string): UiNode[] => parseScreen(dump).filter(({ isControl }) => isControl);

/** Whether much of the screen is probably drawn, and so missing among its controls. */
export const isCanvasLike = (nodes: readonly UiNode[]) => nodes.length < FEWEST_ON_PLAIN_SCREENS;

export const describeNode = ({ label, id, x, y }: UiNode) => `${label || '控件'} (${x},${y})${id && ` id=${id}`}`;

export const formatNodeListForModel = (nodes: readonly UiNode[]): string =>
  nodes
    .slice(0, MAX_NUMBERED)
    .map((node, at) => `#${at + 1} ${describeNode(node)}`)
    .join('\n');
