/**
 * Writes a page down for the persona, in its order: sentences whole, and each thing that can be used on a line of its
 * own, with the number by which she asks for it.
 *
 *     # 龙井
 *     产于杭州的绿茶。
 *     [1] 链接：杭州
 *     [2] 输入框：数量 ＝ 1
 */
import { cutText } from '../../common/text.ts';
import { joinControls } from './join-controls.ts';
import { type Content, everyNode, hasFailed, INLINE, isIcon, type Node, plain, withoutIcons, wordsOf } from './tree.ts';
import { CHOSEN, EDITOR, FOLD, LINE_END, TARGET } from './view/marks.ts';

/** Something on the page that she can use. Its number is its place among all of them. */
export interface Thing {
  /** The name by which the browser finds the element. */
  ref: string;
  look: Look;
}

/** What a page showed at a time, in milliseconds. */
export interface Look {
  nodes: readonly Node[];
  at: number;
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
  [EDITOR]: '输入框',
  [FOLD]: '折叠栏',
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

const BLOCKS =
  /^(list|listitem|table|row|heading|paragraph|iframe|article|form|group|textbox|searchbox|combobox|listbox)$/;
/** The roles of groups whose names stand on the page, but not among their contents. */
const TITLED = /^(group|radiogroup|listbox|figure)$/;

/** How an entry of a list begins. */
const ENTRY = /^ *(-|\d+\.) /;

/** The label of what is chosen as a whole. */
const IS_CHOSEN = new RegExp(`^(\\s*${CHOSEN})+[^${CHOSEN}]*(${CHOSEN}\\s*)+$`);

const MAX_LABEL = 200;
const MAX_VALUE = 2000;

/**
 * Writes the page down. Returns its text, and its things by their number. `failures` tells why embedded pages haven't
 * opened, by their refs.
 */
export function writeDown(look: Look, failures: ReadonlyMap<string, string>) {
  const lines: Line[] = [];
  const things: Thing[] = [];
  const known = new Map<Node, string>();
  const wordsIn = (content: Content) => wordsOf(content, known);

  function say(text: string) {
    const said = text
      .split(LINE_END)
      .map(plain)
      .filter((line) => line.trim());
    lines.push(...said.map((line) => ({ text: line, isThing: false })));
  }

  /** Writes down contents in order. Sentences stay whole, and their links follow them. */
  function addAll(contents: readonly Content[]) {
    let sentence: Content[] = [];
    const labels = new Set(contents.map((each) => (typeof each === 'string' ? '' : plain(each.name ?? ''))));
    const end = () => {
      const words = sentence.map(inlineWords).join('');
      // A line with nothing but links, or with the label of the field beside it, would repeat their own lines.
      if (sentence.some((part) => typeof part === 'string' || part.role !== 'link') && !labels.has(plain(words)))
        say(words);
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
    if (role === 'heading' || (/^(row|cell|gridcell)$/.test(role) && !holdsBlocks(node))) {
      const words = role === 'row' ? children.map(wordsIn).join(' | ') : wordsIn(node);
      say(plain(role === 'heading' ? `# ${words}` : words));
      return addThings(children);
    }
    const start = lines.length;
    // Beside an icon stand words that tell more.
    if (role === 'img') say(name && !isIcon(name) ? `（图片：${name}）` : '');
    else if (role.endsWith('dialog')) {
      say(`（弹窗${name && `：${name}`}）`);
      say(text);
    } else say(text || (TITLED.test(role) || children.length === 0 ? name : ''));
    addAll(children);
    if (role === 'listitem') markEntry(start);
  }

  /** Marks the lines from `start` on as an entry of a list. */
  function markEntry(start: number) {
    // The number stands alone if a paragraph follows.
    const isNumber = lines.length > start + 1 && /^\d+\.$/.test(lines[start]!.text);
    const number = isNumber ? lines.splice(start, 1)[0]!.text : '';
    const [first, ...others] = lines.slice(start);
    for (const line of others) if (ENTRY.test(line.text)) line.text = `  ${line.text}`;
    // Menus are lists of links, which need no other mark.
    if (first && (others.length > 0 || !first.isThing || number) && !ENTRY.test(first.text))
      first.text = `${number || '-'} ${first.text}`;
  }

  /** Writes down only the things in these contents, whose other words stand in a line above. */
  function addThings(contents: readonly Content[], thing?: Node) {
    for (const node of contents) {
      if (typeof node === 'string') continue;
      const kind = kindOf(node);
      const isThing =
        kind !== undefined && !(kind === PRESSABLE && ((thing && isPartOf(node, thing)) || isFrame(node)));
      if (isThing) addThing(node, kind);
      // A card that can be pressed may hold buttons of its own.
      if (node.role !== EDITOR) addThings(node.children ?? [], isThing ? node : thing);
    }
  }

  /** Whether a press there does the same as on the thing around it. "删除" in a row that opens has the hand by itself. */
  const isPartOf = (node: Node, thing: Node) =>
    !isTarget(node) || isField(thing) || plain(wordsIn(node)) === plain(wordsIn(thing));

  function kindOf(node: Node): string | undefined {
    const { role, ref, cursor } = node;
    if (!ref) return undefined;
    if (isTarget(node)) return PRESSABLE;
    // Some pages show the hand everywhere, so long texts don't count.
    return THINGS[role] ?? (cursor && wordsIn(node).length <= MAX_LABEL ? PRESSABLE : undefined);
  }

  /** Whether the things in a box with the hand have all its words. */
  function isFrame(box: Node): boolean {
    const names = everyNode(box.children ?? []).flatMap((each) => (each.ref && THINGS[each.role] ? wordsIn(each) : []));
    const rest = names.reduce((words, name) => words.replace(name, ''), wordsIn(box));
    return names.length > 0 && !plain(rest);
  }

  function addThing(node: Node, kind: string) {
    const { role, name = '', ref = '', text = '', placeholder = '', url = '', children = [] } = node;
    things.push({ ref, look });
    const isEditor = role === EDITOR;
    const label = withoutIcons(name) || placeholder || (isField(node) ? '' : wordsIn(node)) || (url && `去 ${url}`);
    const options = children.filter((child) => typeof child !== 'string' && child.role === 'option') as Node[];
    const value =
      text || (isEditor ? wordsIn({ ...node, name: '' }) : namesOf(options.filter(({ selected }) => selected)));
    const shown = short(value, MAX_VALUE);
    // The name may come from an attribute.
    const isChosen = [label, wordsOf({ ...node, name: '' })].some((words) => IS_CHOSEN.test(words));
    const states = Object.keys(STATES).filter((state) => node[state] || (state === 'selected' && isChosen));
    const parts = [
      `[${things.length}] ${kind}：${short(label, MAX_LABEL) || '（没有名字）'}`,
      isField(node) && shown && `＝ ${shown}`,
      states.length > 0 && `（${[...new Set(states.map((state) => STATES[state]))].join('、')}）`,
      options.length > 0 && `可选：${short(namesOf(options), MAX_VALUE)}`,
    ];
    lines.push({ text: parts.filter(Boolean).join(' '), isThing: true });
  }

  /** The words of a part of a sentence, with the gaps around them, which its name doesn't have. */
  const inlineWords = (part: Content) =>
    typeof part !== 'string' && part.text && plain(part.text) === plain(part.name ?? '') ? part.text : wordsIn(part);

  addAll(look.nodes.map(joinControls));
  return { lines, things };
}

/** Whether the view has found that this can be pressed. */
const isTarget = ({ role, url }: Node) => role === TARGET || (role === 'link' && url === undefined);

const isField = ({ role }: Node) => role === EDITOR || /(?<!check)box$|slider|spinbutton/.test(role);

const holdsBlocks = ({ children = [] }: Node): boolean =>
  children.some((each) => typeof each !== 'string' && (BLOCKS.test(each.role) || holdsBlocks(each)));

const namesOf = (nodes: readonly Node[]) => nodes.map(({ name }) => name).join('、');

const short = (text: string, max: number) => (text.length > max ? `${plain(cutText(text, max))}…` : plain(text));
