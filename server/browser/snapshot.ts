import type { Page } from 'playwright-core';
import { cutMaterial } from '../../common/text.ts';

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

export interface Snapshot {
  /** For the model. */
  text: string;
  /** By number: how the browser finds the thing. */
  refs: string[];
}

interface Node {
  role: string;
  name: string;
  marks: Record<string, string>;
  text: string;
  children: Node[];
}

/** What a page shows, in its order: its words, and each thing to use on a line of its own, with its number. */
export async function takeSnapshot(page: Page, limitMs: number): Promise<Snapshot> {
  const tree = await page.ariaSnapshot({ mode: 'ai', timeout: limitMs });
  const { parse } = await import('yaml');
  const nodes = readNodes(parse(tree, { schema: 'failsafe' }));
  const secret = await secretFields(page, nodes);
  const refs: string[] = [];
  const lines: string[] = [];

  function add(node: Node, isWithinThing: boolean) {
    const { role, name, marks, text, children } = node;
    const kind = THINGS[role] ?? (marks.cursor && !isWithinThing ? '可点' : undefined);
    if (!kind || !marks.ref) {
      if (text) lines.push(role === 'heading' ? `# ${text}` : text);
      else if (role === 'heading' || role === 'img') lines.push(role === 'img' ? `（图片：${name}）` : `# ${name}`);
      for (const child of children) add(child, isWithinThing);
      return;
    }
    refs.push(marks.ref);
    const label = name || wordsOf(node);
    const value = secret.has(marks.ref) ? text && '（已填写，不显示）' : text === label ? '' : text;
    const state = Object.keys(marks).flatMap((mark) => STATES[mark] ?? []);
    const options = children.filter((child) => child.role === 'option').map((option) => option.name);
    lines.push(
      [
        `[${refs.length}] ${kind}：${label || '（没有名字）'}`,
        value && `＝ ${value}`,
        state.length > 0 && `（${state.join('、')}）`,
        options.length > 0 && `可选：${options.join('、')}`,
      ]
        .filter(Boolean)
        .join(' '),
    );
    // A card that can be pressed may hold buttons of its own.
    for (const child of children) if (hasThings(child)) add(child, true);
  }

  for (const node of nodes) add(node, false);
  const head = `标题：${await page.title()}\n地址：${page.url()}`;
  const body = lines.join('\n') || '（页面上没有文字）';
  return { text: cutMaterial(`${head}\n\n${body}`), refs };
}

const hasThings = (node: Node): boolean => Boolean(THINGS[node.role]) || node.children.some(hasThings);

const wordsOf = ({ text, children }: Node): string =>
  [text, ...children.map((child) => child.name || wordsOf(child))].filter(Boolean).join(' ');

/** Each entry is "role "name" [mark] [mark=value]", alone or with its text or its children. */
function readNodes(entries: unknown): Node[] {
  if (!Array.isArray(entries)) return [];
  return entries.flatMap((entry): Node[] => {
    const [title, content] = typeof entry === 'string' ? [entry, ''] : (Object.entries(entry ?? {})[0] ?? ['', '']);
    const [, role = '', name = '""', rest = ''] = /^([\w-]+)(?: ("(?:[^"\\]|\\.)*"))?(.*)$/s.exec(title) ?? [];
    if (!role) return [];
    const marks = [...rest.matchAll(/\[([\w-]+)(?:=([^\]]*))?\]/g)].map(([, mark, value]) => [mark, value ?? 'true']);
    return [
      {
        role,
        name: JSON.parse(name),
        marks: Object.fromEntries(marks),
        text: typeof content === 'string' ? content : '',
        children: readNodes(content),
      },
    ];
  });
}

/** Of the filled ones, also where the page shows its password as plain text. */
async function secretFields(page: Page, nodes: Node[]): Promise<Set<string>> {
  const filled = (list: Node[]): string[] =>
    list.flatMap(({ role, text, marks, children }) => [
      ...(role === 'textbox' && text && marks.ref ? [marks.ref] : []),
      ...filled(children),
    ]);
  const checked = await Promise.all(
    filled(nodes).map(async (ref) => {
      const isSecret = await page
        .locator(`aria-ref=${ref}`)
        .evaluate((field) => field.matches('[type=password], [autocomplete*=password], [name*=passw i], [id*=passw i]'))
        .catch(() => true);
      return isSecret ? ref : [];
    }),
  );
  return new Set(checked.flat());
}
