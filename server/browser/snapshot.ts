import type { Page } from 'playwright-core';
import { cutText, MAX_MATERIAL } from '../../common/text.ts';

/** What can be used, by its role in the page's accessibility tree. */
const THINGS: Readonly<Record<string, string>> = {
  link: '链接',
  button: '按钮',
  textbox: '输入框',
  searchbox: '搜索框',
  combobox: '下拉框',
  spinbutton: '数字框',
  checkbox: '勾选框',
  radio: '单选框',
  switch: '开关',
  slider: '滑块',
  tab: '标签',
  option: '选项',
  menuitem: '菜单项',
  menuitemcheckbox: '菜单项',
  menuitemradio: '菜单项',
  treeitem: '树节点',
};

const STATES: Readonly<Record<string, string>> = {
  checked: '已选中',
  selected: '已选中',
  pressed: '已按下',
  expanded: '已展开',
  disabled: '不可用',
};

/** Parts of a sentence. */
const INLINE = new Set([
  'link',
  'emphasis',
  'strong',
  'code',
  'superscript',
  'subscript',
  'insertion',
  'deletion',
  'mark',
  'time',
]);

/** Their names stand on the page, but not among their contents. */
const TITLED = new Set(['group', 'radiogroup', 'listbox', 'figure']);
const BLOCKS =
  /^(list|listitem|table|row|heading|paragraph|iframe|article|form|group|textbox|searchbox|combobox|listbox)$/;

const SECRET =
  '[type=password], [autocomplete*=password], [autocomplete=one-time-code], [name*=passw i], [id*=passw i]';
const SECRET_NAME = /密\s*码|口令|passw|pwd|passphrase|\bpin\b/i;

/** Room for the note that something is missing. */
const NOTE_LENGTH = 100;

const MAX_LABEL = 200;
const MAX_VALUE = 2000;

export interface Snapshot {
  /** For the model. The page marks it as material. */
  text: string;
  /** By number: how the browser finds the thing. */
  refs: string[];
}

/** Of the page's accessibility tree, as the library gives it. */
interface Node {
  role: string;
  name?: string;
  text?: string;
  ref?: string;
  url?: string;
  placeholder?: string;
  cursor?: string;
  baseURI?: string;
  children?: (Node | string)[];
  [state: string]: unknown;
}

interface Line {
  text: string;
  isThing: boolean;
}

interface Limits {
  timeout: number;
  signal: AbortSignal;
}

/** What a page shows, in its order: its words, and each thing to use on a line of its own, with its number. */
export async function takeSnapshot(page: Page, limits: Limits): Promise<Snapshot> {
  // The tree tells neither an editor nor the head of a folded part from any other box.
  const editors = await refsOf(page, '[contenteditable]:not([contenteditable=false])', limits);
  const folds = await refsOf(page, 'summary', limits);
  const nodes = (await page.ariaSnapshotJSON({ mode: 'ai', ...limits })) as unknown as Node[];
  const secret = await secretFields(page, nodes, limits);
  const refs: string[] = [];
  const lines: Line[] = [];

  const say = (text: string) => text && lines.push({ text: plain(text), isThing: false });

  function kindOf(node: Node, isWithinThing: boolean): string | undefined {
    const { role, ref = '', cursor } = node;
    if (!ref) return undefined;
    if (editors.has(ref)) return '输入框';
    if (folds.has(ref)) return '折叠栏';
    if (THINGS[role]) return THINGS[role];
    // Some pages show the hand everywhere.
    return cursor && !isWithinThing && wordsOf(node).length <= MAX_LABEL ? '可点' : undefined;
  }

  function addThing(node: Node, kind: string) {
    const { name = '', ref = '', text = '', placeholder = '', url = '', children = [] } = node;
    refs.push(ref);
    const isField = editors.has(ref) || /box$|slider|spinbutton/.test(node.role);
    const label = name || placeholder || (isField ? '' : wordsOf(node)) || (url && `去 ${url}`);
    const options = children.filter((child) => typeof child !== 'string' && child.role === 'option') as Node[];
    const chosen = options.filter(({ selected }) => selected);
    const filled = text || (editors.has(ref) ? wordsOf(node) : namesOf(chosen));
    const value = secret.has(ref) ? filled && '（已填写，不显示）' : short(filled, MAX_VALUE);
    const states = Object.keys(STATES).filter((state) => node[state]);
    const parts = [
      `${kind}：${short(label, MAX_LABEL) || '（没有名字）'}`,
      isField && value && `＝ ${value}`,
      states.length > 0 && `（${states.map((state) => STATES[state]).join('、')}）`,
      options.length > 0 && `可选：${short(namesOf(options), MAX_VALUE)}`,
    ];
    lines.push({ text: `[${refs.length}] ${parts.filter(Boolean).join(' ')}`, isThing: true });
  }

  function add(node: Node, isWithinThing: boolean) {
    const { role, name = '', text = '', baseURI, children = [] } = node;
    if (baseURI?.startsWith('chrome-error:')) return void say('（这里嵌着另一个网页，它没有打开。）');
    const kind = kindOf(node, isWithinThing);
    if (kind) {
      addThing(node, kind);
      // A card that can be pressed may hold buttons of its own.
      if (!editors.has(node.ref!)) for (const child of thingsIn(children, true)) add(child, true);
      return;
    }
    const start = lines.length;
    const isLine = role === 'heading' || (role === 'row' && !children.some(holdsBlocks));
    if (role === 'heading') say(`# ${wordsOf(node)}`);
    else if (isLine) say(children.map(wordsOf).join(' | '));
    else if (role === 'img') say(name && `（图片：${name}）`);
    else if (role.endsWith('dialog')) say(`（弹窗${name && `：${name}`}）`);
    else say(text || (TITLED.has(role) ? name : ''));
    if (isLine) for (const child of thingsIn(children, isWithinThing)) add(child, isWithinThing);
    else addAll(children, isWithinThing);
    const first = lines[start];
    if (role === 'listitem' && first && !(first.isThing && lines.length === start + 1)) first.text = `- ${first.text}`;
  }

  /** Sentences stay whole, and their links follow them. */
  function addAll(children: readonly (Node | string)[], isWithinThing: boolean) {
    let sentence: (Node | string)[] = [];
    const labels = new Set(children.map((child) => (typeof child === 'string' ? '' : child.name)));
    const end = () => {
      const words = joined(sentence.map(wordsOf));
      // Links alone, and the label of the field beside it, say nothing more than their own lines.
      if (sentence.some((part) => typeof part === 'string' || part.role !== 'link') && !labels.has(words)) say(words);
      for (const thing of thingsIn(sentence, isWithinThing)) add(thing, isWithinThing);
      sentence = [];
    };
    for (const child of children) {
      if (typeof child === 'string' || (INLINE.has(child.role) && !holdsBlocks(child))) sentence.push(child);
      else {
        end();
        add(child, isWithinThing);
      }
    }
    end();
  }

  /** The outermost ones. */
  function thingsIn(nodes: readonly (Node | string)[], isWithinThing: boolean): Node[] {
    return nodes.flatMap((node) => {
      if (typeof node === 'string') return [];
      return kindOf(node, isWithinThing) ? [node] : thingsIn(node.children ?? [], isWithinThing);
    });
  }

  addAll(nodes, false);
  const title = await page.title();
  const head = `标题：${plain(title)}\n地址：${page.url()}\n\n`;
  return { text: head + fitted(lines, MAX_MATERIAL - head.length), refs };
}

const namesOf = (nodes: readonly Node[]) => nodes.map(({ name }) => name).join('、');

function wordsOf(node: Node | string): string {
  if (typeof node === 'string') return node;
  return node.name || node.text || (node.children ?? []).map(wordsOf).filter(Boolean).join(' ');
}

/** Chinese has no blanks between its words. */
const joined = (parts: readonly string[]) =>
  parts
    .filter(Boolean)
    .join(' ')
    .replace(/(?<=[\u3000-\u9fff\uff00-\uffef]) | (?=[\u3000-\u9fff\uff00-\uffef])/g, '');

const holdsBlocks = (node: Node | string): boolean =>
  typeof node !== 'string' &&
  (node.children ?? []).some((child) => typeof child !== 'string' && (BLOCKS.test(child.role) || holdsBlocks(child)));

/** One line, in which nothing looks like the number of a thing. */
const plain = (text: string) =>
  text
    .replace(/\s+/g, ' ')
    .replace(/\[(\s*\d+\s*)\]/g, '［$1］')
    .trim();

const short = (text: string, max: number) => (text.length > max ? `${plain(cutText(text, max))}…` : plain(text));

/** Of a page that is too long, things to use stay in sight for longer than its words. */
function fitted(lines: readonly Line[], max: number): string {
  const whole = lines.map(({ text }) => text).join('\n');
  if (whole.length <= max) return whole || '（页面上没有文字）';
  const shown: string[] = [];
  let left = max - NOTE_LENGTH;
  let lostWords = 0;
  let lostThings = 0;
  for (const { text, isThing } of lines) {
    const room = isThing ? left : lostWords > 0 ? 0 : left - max / 5;
    const part = isThing && text.length >= room ? '' : cutText(text, Math.max(0, room));
    if (part) {
      shown.push(part);
      left -= part.length + 1;
    }
    if (!isThing) lostWords += text.length - part.length;
    else if (!part) lostThings++;
  }
  const lost = [lostWords > 0 && `${lostWords} 个字的正文`, lostThings > 0 && `${lostThings} 个可以操作的元素`];
  return `${shown.join('\n')}\n\n（没有读完：页面太长，还有${lost.filter(Boolean).join('和')}没有列出。）`;
}

/** Of the elements that match. */
async function refsOf(page: Page, selector: string, limits: Limits): Promise<Set<string>> {
  const found = await Promise.all(page.frames().map((frame) => frame.locator(selector).all()));
  const options = { mode: 'ai', depth: 0, ...limits } as const;
  // One that is gone by now isn't in the tree either.
  const trees = await Promise.all(found.flat().map((each) => each.ariaSnapshotJSON(options).catch(() => [])));
  return new Set((trees.flat() as Node[]).flatMap(({ ref }) => ref ?? []));
}

/** Also where the page shows a password as plain text. */
async function secretFields(page: Page, nodes: readonly (Node | string)[], limits: Limits): Promise<Set<string>> {
  const fieldsIn = (list: readonly (Node | string)[]): Node[] =>
    list.flatMap((node) =>
      typeof node === 'string'
        ? []
        : [...(/box$|spinbutton/.test(node.role) && node.text ? [node] : []), ...fieldsIn(node.children ?? [])],
    );
  const refs = fieldsIn(nodes).map(async ({ ref, name = '', placeholder = '' }) => {
    const isSecret =
      SECRET_NAME.test(name + placeholder) ||
      (await page
        .locator(`aria-ref=${ref}`)
        .evaluate((field, selector) => field.matches(selector), SECRET, limits)
        .catch(() => true));
    return isSecret ? ref! : [];
  });
  return new Set((await Promise.all(refs)).flat());
}
