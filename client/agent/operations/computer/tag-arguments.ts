/** Reads what follows the words of a tag about files or commands: a path, a path with the file's text, or a command. */
import type { TagWords } from '../../operation.ts';
import { WRITING_TAG } from '../../tag-grammar.ts';

type ReadTag = Required<TagWords>['read'];

/** The start of a path that can be told from the words before it. */
const CERTAIN_PATH = String.raw`["'“‘\`~%]|[a-z]:[\\/]|(?<=\s)[\\/]`;
const BEFORE_PATH = new RegExp(String.raw`^(?:到|在|至|于|文件)\s*(?=${CERTAIN_PATH})`, 'i');
/** The words that ask for a deletion. 文件 belongs to the path in 删除文件备份. */
export const DELETION = new RegExp(`^(?:删除|删掉|移除)(?:(?:文件夹|文件|目录)(?=\\s|${CERTAIN_PATH}|[:：]|$))?`, 'i');
/**
 * A path at the start of a text: in quotation marks, absolute and up to its file's extension, or up to the first blank.
 */
const LEADING_PATH = /^(?:"[^"]*"|'[^']*'|`[^`]*`|“[^”]*”|‘[^’]*’|(?:[a-z]:[\\/]|[\\/~%]).*?\.[a-z]\w*(?=\s|$)|\S*)/i;
/** A doubtful path: with a label or a preposition, a placeholder from our examples, or the desktop without a file. */
const DOUBTFUL_PATH =
  /^(?:$|<|(?:路径|文件名|path)(?:$|\s*[=:：])|[到在至于][\s\\/]|桌面(?:[上\s]|$)|[到在]桌面[上\s\\/])/i;
/** A path that may be glued to the content of the file, as in "a.txt，春眠". */
const GLUED_CONTENT = /\.[a-z]\w*[^\w\s.\\/-]/i;

/** What stands between a path and the file's text: empty lines or a blank. More blanks indent the first paragraph. */
const BEFORE_TEXT = /^(?:[ \t]*\r?\n)+|^[ \t](?![ \t])/;

export const readPath: ReadTag = (rest) => {
  const path = unquoted(rest.replace(BEFORE_PATH, ''));
  return { args: path ? { path } : {} };
};

/** Reads "路径|内容", or else a path and its content one after the other. */
export const readPathAndContent: ReadTag = (rest) => {
  const target = rest.replace(BEFORE_PATH, '').trim();
  const bar = target.search(/[|｜]/);
  let path = target.slice(0, Math.max(bar, 0)).trim();
  let content = target.slice(bar + 1);
  if (bar < 0 || path.includes('\n')) {
    path = target.match(LEADING_PATH)![0];
    content = target.slice(path.length);
    if (path === unquoted(path) && GLUED_CONTENT.test(path)) return WRITING_TAG;
  }
  if (DOUBTFUL_PATH.test(path)) return WRITING_TAG;
  return {
    args: { path: unquoted(path), content: plainText(content.replace(BEFORE_TEXT, '').trimEnd(), unquoted(path)) },
  };
};

/** A file's text as it is meant: models like to mark it as code, or write a tag in one line. */
function plainText(content: string, path: string): string {
  const isMarkdown = /\.md$/i.test(path);
  const [, language, code] = /^```(\w*)\n((?:(?!```)[^])*)```$/.exec(content) ?? [];
  if (code && (!isMarkdown || /^(md|markdown)$/i.test(language!))) return code.trimEnd();
  const isInOneLine = (isMarkdown || /\.(txt|csv)$/i.test(path)) && !content.includes('\n');
  // Before a small letter, it may belong to a formula or a folder's name.
  return isInOneLine ? content.replace(/\\n(?![a-z])/g, '\n') : content;
}

const unquoted = (path: string) => path.trim().replace(/^["'`“‘]|["'`”’]$/g, '');

/** Reads a command. Models like to mark it as code, which a shell would take for something else. */
export const readCommand: ReadTag = (rest) => {
  const command = rest.replace(/^(`{1,3})(?:\w*\n)?([^`]+)\1$/, '$2').trim();
  if (command) return { args: { command } };
  return { failure: '没有给出要执行的命令。', advice: '请用 [操作:电脑命令 <命令>] 的格式。' };
};
