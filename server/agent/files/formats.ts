/** Files that aren't text: which these are, and what the persona can do with them instead of reading or writing them. */
import { basename, extname, join } from 'node:path';
import { Refused } from '../../http.ts';
import { commandToChange, commandToMake, commandToRead } from './format-commands.ts';

/** A format that programs make of a text. */
interface Made {
  names: RegExp;
  ending: string;
  /** The ending of the text to begin with. */
  from: string;
  /** What the user can do with that text where no program makes the format. */
  use: string;
}

const MADE: Made[] = [
  {
    names: /\.(docx?|docm|dotx?|odt|rtf|wps|pages)$/i,
    ending: '.docx',
    from: '.html',
    use: '用户能用 Word 或 WPS 打开它，再另存为 .docx',
  },
  {
    names: /\.(xls[xmb]?|ods|et|numbers)$/i,
    ending: '.xlsx',
    from: '.csv',
    use: '用户能用 Excel 或 WPS 直接打开它',
  },
  { names: /\.(pp[st][xm]?|odp|dps)$/i, ending: '.pptx', from: '.html', use: '用户能用浏览器打开它' },
  { names: /\.pdf$/i, ending: '.pdf', from: '.html', use: '用户能用浏览器打开它，再打印成 PDF' },
];

const PICTURES = 'png|jpe?g|gif|webp|bmp|ico|tiff?|hei[cf]|avif|psd';
const RECORDINGS = 'mp[34]|m4a|wav|flac|ogg|aac|wma|mov|avi|mkv|wmv|webm';
const ARCHIVES = 'zip|rar|7z|tar|t?gz|bz2|xz|jar|apk|iso|dmg|epub|mobi|azw3';
const OTHERS = new RegExp(`\\.(${PICTURES}|${RECORDINGS}|${ARCHIVES}|exe|dll|msi)$`, 'i');

/** What Excel would get wrong in the table to begin with. */
const LONG_NUMBERS = '（身份证号、卡号和 0 开头的号码写成 ="0123"，否则会变样）';

const formatOf = (path: string) => MADE.find(({ names }) => names.test(path));

/** Whether files of this name are never text. */
export const isNeverText = (path: string) => OTHERS.test(path) || formatOf(path) !== undefined;

/** Says why a file is neither read nor written, and which commands read and change it. */
export async function notText(path: string): Promise<Refused> {
  const [read, change] = [await commandToRead(path), commandToChange(path)];
  return refusal(
    `${path} 不是文本文件，不能这样读，也不能用文字覆盖。`,
    '要写新的内容，就换一个文件名。',
    read && `要看里面的字，就执行：\n${read}`,
    !read && formatOf(path) && '没有找到能读它的程序，要照实告诉用户。',
    change && `要改里面的几个字，就把“旧”“新”换成真正的字，执行下面这条，再读一遍，看改成了没有：\n${change}`,
  );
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
