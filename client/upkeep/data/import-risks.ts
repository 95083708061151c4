/** Asks about what a backup would let run on this computer, or allow the persona there. */
import type { BroughtByBackup } from '../../../common/protocol/backup.ts';
import { ACCESS_LABELS } from '../../agent/prompt-texts.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { showCustomModal } from '../../ui/dialogs.ts';

/** Null when the user would rather not import anything. */
export async function askAboutBrought(brought: BroughtByBackup): Promise<'all' | 'rest' | null> {
  const { plugins, programs, access, store } = brought;
  const runs = plugins.length + programs.length > 0;
  // Names the kinds for the opening sentence, with counts for programs and plugins. The
  // replacement below puts a space before a digit that starts the list, as in “还带来 1 个程序、2 个插件”.
  const kinds = [
    ...(access ? ['更高的 AI 权限'] : []),
    ...(programs.length > 0 ? [`${programs.length} 个程序`] : []),
    ...(plugins.length > 0 ? [`${plugins.length} 个插件`] : []),
    ...(store ? ['另一个插件商店'] : []),
  ];
  const answer = await showCustomModal({
    title: '这些要一起导入吗？',
    message: `除了你的数据，这份备份还带来${kinds.join('、').replace(/^\d/, ' $&')}：`,
    literal: linesOf(brought).join('\n'),
    note: `${runs ? '程序和插件导入后会自己运行，也读得到你的对话和密钥。' : ''}${access ? '权限提高后，她动手之前会少问你，甚至不再问你。' : ''}${store ? '以后插件和公告都从那个商店来。' : ''}**只有备份是你自己的，或来自你信得过的人，才一起导入。**
不带它们，其余内容照样导入${programs.length > 0 ? '；程序关着留在「设置 → 扩展 → MCP」里，以后也能打开' : ''}。`,
    confirmText: '不带它们导入',
    altText: '一起导入',
    altValue: 'all',
  });
  // The confirming button stands for the cautious choice: true means importing without these
  // things. Only the other button gives 'all', and whatever else closes the dialog imports
  // nothing.
  return answer === 'all' ? answer : answer === true ? 'rest' : null;
}

const LABELS = { ...ACCESS_LABELS, off: '关闭' };

/**
 * Gives one line for each thing, which the dialog joins with line breaks. This holds only while
 * texts from the backup go through short, which removes their own breaks.
 */
export const linesOf = ({ plugins, programs, access, store }: BroughtByBackup): string[] => [
  ...(access ? [`AI 权限从「${LABELS[access.now]}」变成「${LABELS[access.then]}」`] : []),
  ...programs.map(({ name, command, args, cwd, variables }) => {
    const place = cwd && `，在 ${short(cwd, 100)}`;
    const setting = variables.length > 0 ? `，带着变量 ${short(variables.join('、'), 100)}` : '';
    return `程序「${short(name)}」：${short([command, ...args].map(quoted).join(' '), 300)}${place}${setting}`;
  }),
  ...plugins.map(({ id, name, version }) => `插件「${short(name)}」：${id} ${short(version)}`.trim()),
  ...(store ? [`插件商店的地址变成 ${short(store, 200)}`] : []),
];

/** Others have chosen these texts: none may pass for another line, or push the others out of sight. */
function short(text: string, max = 40): string {
  // The breaks go first, so that the limit and the count refer to the line as shown. A line of 50
  // characters is cut to 40 and followed by “…（共 50 个字）”.
  const line = inOneLine(text);
  return line.length > max ? `${cutText(line, max)}…（共 ${line.length} 个字）` : line;
}

/**
 * Quoting shows where an argument begins and ends: -c and a b become -c "a b". An empty argument
 * fails the pattern too and appears as "" instead of vanishing.
 */
const quoted = (argument: string) => (/^[^\s"']+$/.test(argument) ? argument : JSON.stringify(argument));
