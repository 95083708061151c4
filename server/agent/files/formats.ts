/** What the persona can do with files that aren't text instead of reading or writing them. */
import { basename, extname, join } from 'node:path';
import { formatOf } from '../../../common/file-formats.ts';
import { Refused } from '../../http.ts';
import { commandToChange, commandToMake, commandToRead } from './format-commands.ts';

/** What Excel would get wrong in the table to begin with. */
const LONG_NUMBERS = '（身份证号、卡号和 0 开头的号码写成 ="0123"，否则会变样）';

/** Says why a file isn't read, and which command reads it. */
export async function unreadable(path: string): Promise<Refused> {
  const [read, format] = [await commandToRead(path), formatOf(path)];
  return refusal(
    `${path} 不是文本文件，不能这样读。`,
    read && `要看里面的字，就执行：\n${read}`,
    !read && format && `没有找到能读它的程序，要照实告诉用户。他把文件另存为 ${format.ending}，你就能读。`,
  );
}

const isTable = (path: string) => /\.xlsx$/i.test(path);
const WORDS = '要改里面的几个字，就把“旧”“新”换成真正的字（“旧”要长到只有要改的地方才有），';
const CELLS = '数字不能改，要照实告诉用户。要改一格文字，就把“旧”“新”换成整格的字，';

/** Says why a text doesn't replace a file, and which command changes words in it. */
export function notText(path: string): Refused {
  const change = commandToChange(path);
  return refusal(
    `${path} 不是文本文件，不能用文字覆盖。`,
    '要写新的内容，就换一个文件名。',
    change && `${isTable(path) ? CELLS : WORDS}执行下面这条，再读一遍，看改成了没有：\n${change}`,
  );
}

/** What she has to know of a document whose text she has read. */
export function aboutDocument(path: string): string {
  const what = isTable(path) ? '一格文字（数字改不了）' : '几个字';
  const change = `要改其中${what}，就把改好的字保存到这个路径：不会写进去，但结果会说明怎么改。`;
  return `（以上是文档里的文字，不能用文字覆盖它。${commandToChange(path) ? change : ''}）`;
}

/**
 * Says why a new file isn't made of a text, and what makes it or can take its place. The text to begin with goes to the
 * workspace: the user has only asked for the other file.
 */
export async function notMadeOfText(path: string, workspace: string): Promise<Refused> {
  const reason = `没有写：${extname(path)} 文件不是文本，直接写进文字会打不开。`;
  const format = formatOf(path);
  if (!format) return refusal(reason, '能写的是文本，例如 .txt、.md、.csv、.html 和 .svg。');
  const { ending, from, use } = format;
  const start = path.slice(0, path.length - extname(path).length);
  const source = join(workspace, basename(start) + from);
  const command = await commandToMake(start + ending, source);
  const hint = from === '.csv' ? LONG_NUMBERS : '';
  return refusal(
    reason,
    command
      ? `要做 ${ending} 文件，先把全部内容存成 ${source}${hint}，再执行：\n${command}`
      : `这台电脑上没有找到能做 ${ending} 的程序，要照实告诉用户。可以把内容存成 ${start}${from}${hint}：${use}。`,
  );
}

const refusal = (reason: string, ...advice: (string | false | undefined)[]) =>
  new Refused(415, 'NOT_TEXT', reason, { advice: advice.filter(Boolean).join('\n') });
