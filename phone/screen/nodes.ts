/** What is to be read and pressed on a display, as an accessibility service finds it. */
import { DENSITY, type Display, type Surface } from './display.ts';
import { TEXT_FIELDS } from './touch.ts';

const CONTROLS = 'a[href], button, summary, select, [role=button], [role=tab], [role=switch], input, textarea';
/** Android has a row pressed as a whole, and lists the texts and switches in it after it, as nodes of their own. */
const ROWS = 'button.row, label.row';
const MAX_TEXT = 100;

interface ScreenNode {
  element: Element;
  x: number;
  y: number;
}

/** All that is in sight between the system's bars: the controls, and texts outside of them. */
export function visibleNodes(display: Display): ScreenNode[] {
  return display.surfaces.flatMap((surface) => {
    const page = surface.frame.contentDocument;
    const elements = [...(page?.body.querySelectorAll('*:not([data-bar], [data-bar] *)') ?? [])].filter(
      (element) => element.matches(`${CONTROLS}, ${ROWS}`) || (ownText(element) && !isNameOfControl(element)),
    );
    return elements.flatMap((element) => locate(display, surface, element) ?? []);
  });
}

/** One line for each node, with its middle in the screen's own pixels. */
export const describeNodes = (nodes: ScreenNode[]) =>
  nodes.map((node, index) => {
    const place = `[${Math.round(node.x * DENSITY)},${Math.round(node.y * DENSITY)}]`;
    return ['#' + (index + 1), ...describe(node.element), place].join(' ');
  });

/** Whether the element's text is that of the control around it. */
const isNameOfControl = (element: Element) =>
  element.closest(`:is(${CONTROLS}):not(${ROWS})`) || element.closest<HTMLLabelElement>(`label:not(${ROWS})`)?.control;

/** What a node is and says, in words. */
function describe(element: Element): string[] {
  const isRow = element.matches(ROWS);
  const isControl = isRow || (element.matches(CONTROLS) && !element.closest(ROWS));
  const isField = element.matches(TEXT_FIELDS);
  const isSwitch = element.matches('[type=checkbox], [type=radio]');
  const labels = isControl ? [...((element as HTMLInputElement).labels ?? [])].map((label) => label.textContent) : [];
  const written = isControl && !isRow ? (element as HTMLElement).innerText : ownText(element);
  const text = isField ? typedText(element as HTMLInputElement) : labels.join(' ') || written;
  const description = element.getAttribute('aria-label') ?? element.getAttribute('placeholder');
  const words = [isField ? '输入框' : isSwitch ? '开关' : isControl ? '按钮' : '文字'];
  if (text?.trim()) words.push(quoted(text));
  if (description) words.push(`[描述]${quoted(description)}`);
  if (element.id) words.push(`id=${element.id}`);
  if (isSwitch) words.push((element as HTMLInputElement).checked ? '已打开' : '已关闭');
  const isChosen = element.ariaPressed ?? element.ariaSelected ?? element.ariaChecked;
  if (isChosen) words.push(isChosen === 'true' ? '已选中' : '未选中');
  if (isControl && !element.matches(':disabled')) words.push('可点');
  if (isField) words.push('可输入');
  return words;
}

/** Nobody reads a password or key off the screen. */
const typedText = ({ type, value }: HTMLInputElement) => (type === 'password' ? '•'.repeat(value.length) : value);

/** The text of an element without that of the elements in it. */
const ownText = (element: Element) =>
  [...element.childNodes]
    .filter((node) => node.nodeType === Node.TEXT_NODE)
    .map((node) => node.nodeValue)
    .join('')
    .trim();

/** Where to touch the element. Null if it is out of sight. */
function locate(display: Display, surface: Surface, element: Element): ScreenNode | null {
  const { left, top, width, height } = element.getBoundingClientRect();
  const x = surface.left + left + width / 2;
  const y = surface.top + top + height / 2;
  if (width === 0 || x < 0 || y < 0 || x >= display.width || y >= display.height) return null;
  const touched = display.at(x, y);
  return touched && element.contains(touched.element) ? { element, x, y } : null;
}

const quoted = (text: string) => `“${text.replaceAll(/\s+/g, ' ').replaceAll(/[“”]/g, '"').trim().slice(0, MAX_TEXT)}”`;
