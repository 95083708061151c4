/**
 * Writes a page down for the persona, in its order: sentences whole, and each thing that can be used on a line of its
 * own, with the number by which she asks for it.
 *
 *     # 龙井
 *     产于杭州的绿茶。
 *     [1] 链接：杭州
 *     [2] 输入框：数量 ＝ 1
 */
import { cutText, inOneLine } from '../../common/text.ts';

/** A node of the page's accessibility tree, as the library gives it. */
export interface Node {
  role: string;
  name?: string;
  text?: string;
  /** The name by which the library finds the element. */
  ref?: string;
  url?: string;
  placeholder?: string;
  cursor?: string;
  baseURI?: string;
  children?: Content[];
  [state: string]: unknown;
}
type Content = Node | string;

/** What the tree doesn't tell of its elements, as their refs. */
interface Marks {
  editors: ReadonlySet<string>;
  /** The heads of folded parts. */
  folds: ReadonlySet<string>;
  secrets: ReadonlySet<string>;
  /** Why embedded pages haven't opened, by their refs. */
  failures: ReadonlyMap<string, string>;
}

export interface Line {
  text: string;
  isThing: boolean;
}

/** The names of things that can be used, by their roles. */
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
/** The name of anything else over which the pointer becomes a hand. */
const PRESSABLE = '可点';

const STATES: Readonly<Record<string, string>> = {
  checked: '已选中',
  selected: '已选中',
  pressed: '已按下',
  expanded: '已展开',
  disabled: '不可用',
};

/** The roles of parts of a sentence. */
const INLINE = /^(link|emphasis|strong|code|superscript|subscript|insertion|deletion|mark|time)$/;
const BLOCKS =
  /^(list|listitem|table|row|heading|paragraph|iframe|article|form|group|textbox|searchbox|combobox|listbox)$/;
/** The roles of groups whose names stand on the page, but not among their contents. */
const TITLED = /^(group|radiogroup|listbox|figure)$/;

const MAX_LABEL = 200;
const MAX_VALUE = 2000;

/** Writes the page down. Returns its text, and the refs of its things by their number. */
export function writeDown(nodes: readonly Node[], { editors, folds, secrets, failures }: Marks) {
  const lines: Line[] = [];
  const refs: string[] = [];

  const say = (text: string) => text && lines.push({ text: plain(text), isThing: false });

  /** Writes down contents in order. Sentences stay whole, and their links follow them. */
  function addAll(contents: readonly Content[]) {
    let sentence: Content[] = [];
    const labels = new Set(contents.map((each) => (typeof each === 'string' ? '' : each.name)));
    const end = () => {
      const words = joinTexts(sentence.map(wordsOf));
      // A line with nothing but links, or with the label of the field beside it, would repeat their own lines.
      if (sentence.some((part) => typeof part === 'string' || part.role !== 'link') && !labels.has(words)) say(words);
      addThings(sentence);
      sentence = [];
    };
    for (const each of contents) {
      if (typeof each === 'string' || (INLINE.test(each.role) && !holdsBlocks(each))) sentence.push(each);
      else {
        end();
        add(each);
      }
    }
    end();
  }

  function add(node: Node) {
    const { role, name = '', text = '', ref = '', baseURI, children = [] } = node;
    if (hasFailed(node)) return void say(`（这里嵌着另一个网页，没有打开 ${failures.get(ref) ?? ''}。）`);
    if (role === 'iframe' && baseURI === undefined) return void say('（这里嵌着另一个网页，它没有反应。）');
    if (kindOf(node)) return addThings([node]);
    if (role === 'heading' || (role === 'row' && !holdsBlocks(node))) {
      say(role === 'row' ? children.map(wordsOf).join(' | ') : `# ${wordsOf(node)}`);
      return addThings(children);
    }
    const start = lines.length;
    if (role === 'img') say(name && `（图片：${name}）`);
    else if (role.endsWith('dialog')) say(`（弹窗${name && `：${name}`}）`);
    else say(text || (TITLED.test(role) ? name : ''));
    addAll(children);
    const [first, second] = lines.slice(start);
    // Menus are lists of links, which need no other mark.
    if (role === 'listitem' && first && (second || !first.isThing)) first.text = `- ${first.text}`;
  }

  /** Writes down only the things in these contents, whose other words stand in a line above. */
  function addThings(contents: readonly Content[], isWithinThing = false) {
    for (const node of contents) {
      if (typeof node === 'string') continue;
      const kind = kindOf(node);
      const isThing = kind !== undefined && !(isWithinThing && kind === PRESSABLE);
      if (isThing) addThing(node, kind);
      // A card that can be pressed may hold buttons of its own.
      if (!editors.has(node.ref!)) addThings(node.children ?? [], isWithinThing || isThing);
    }
  }

  function kindOf(node: Node): string | undefined {
    const { role, ref, cursor } = node;
    if (!ref) return undefined;
    if (editors.has(ref)) return THINGS.textbox;
    if (folds.has(ref)) return '折叠栏';
    // Some pages show the hand everywhere, so long texts don't count.
    return THINGS[role] ?? (cursor && wordsOf(node).length <= MAX_LABEL ? PRESSABLE : undefined);
  }

  function addThing(node: Node, kind: string) {
    const { role, name = '', ref = '', text = '', placeholder = '', url = '', children = [] } = node;
    refs.push(ref);
    const isEditor = editors.has(ref);
    const isField = isEditor || /box$|slider|spinbutton/.test(role);
    const label = name || placeholder || (isField ? '' : wordsOf(node)) || (url && `去 ${url}`);
    const options = children.filter((child) => typeof child !== 'string' && child.role === 'option') as Node[];
    const value = text || (isEditor ? wordsOf(node) : namesOf(options.filter(({ selected }) => selected)));
    const shown = value && secrets.has(ref) ? '（已填写，不显示）' : short(value, MAX_VALUE);
    const states = Object.keys(STATES).filter((state) => node[state]);
    const parts = [
      `[${refs.length}] ${kind}：${short(label, MAX_LABEL) || '（没有名字）'}`,
      isField && shown && `＝ ${shown}`,
      states.length > 0 && `（${states.map((state) => STATES[state]).join('、')}）`,
      options.length > 0 && `可选：${short(namesOf(options), MAX_VALUE)}`,
    ];
    lines.push({ text: parts.filter(Boolean).join(' '), isThing: true });
  }

  addAll(nodes);
  return { lines, refs };
}

/** Whether a node is an embedded page of which only the browser's error shows. */
export const hasFailed = ({ baseURI }: Node) => baseURI?.startsWith('chrome-error:') === true;

/** These nodes and all that lie in them. */
export const everyNode = (contents: readonly Content[]): Node[] =>
  contents.flatMap((each) => (typeof each === 'string' ? [] : [each, ...everyNode(each.children ?? [])]));

const holdsBlocks = ({ children = [] }: Node) => everyNode(children).some(({ role }) => BLOCKS.test(role));

const namesOf = (nodes: readonly Node[]) => nodes.map(({ name }) => name).join('、');

function wordsOf(content: Content): string {
  if (typeof content === 'string') return content;
  return content.name || content.text || (content.children ?? []).map(wordsOf).filter(Boolean).join(' ');
}

/** Joins texts with blanks only where they are needed: Chinese has none between its words. */
const joinTexts = (parts: readonly string[]) =>
  parts
    .filter(Boolean)
    .join(' ')
    .replace(/(?<=[\u3000-\u9fff\uff00-\uffef]) | (?=[\u3000-\u9fff\uff00-\uffef])/g, '');

/** A text in one line, in which nothing looks like the number of a thing. */
export const plain = (text: string) => inOneLine(text).replace(/\[(\s*\d+\s*)\]/g, '［$1］');

const short = (text: string, max: number) => (text.length > max ? `${plain(cutText(text, max))}…` : plain(text));
