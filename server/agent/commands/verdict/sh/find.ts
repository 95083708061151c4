import { type Call, newCall, Unclear, type Word } from '../call.ts';

/** Options by which `find` prints more than names. */
const PRINTS_MORE = /^-(printf|ls)$/;
/** Options behind which `find` may take a file that doesn't fit the ones before. */
const ALTERNATIVE = /^(-o|-or|-not|!|,)$/;

/**
 * The programs that a call starts: itself, and those that `find -exec` or `find -print0 | xargs -0` hands files to. These
 * are judged like any other, with a word for whatever is found. `before` is the part of the pipeline in front of the call.
 */
export function startedCalls(call: Call, before: Call[]): Call[] {
  const [name, option, ...command] = call.words;
  if (name?.text === 'find') return startedByFind(call);
  if (name?.text !== 'xargs' || command.length === 0 || !/^-(0|0r|r0)$/.test(option!.text)) return [call];

  const finding = before.length === 1 && before[0]!.words[0]?.text === 'find' ? before[0]!.words : [];
  // What stands behind `-print0` may print other files, too.
  const end = finding.findIndex(({ text }) => text === '-print0');
  if (end < 0 || end < finding.length - 1 || finding.some(({ text }) => PRINTS_MORE.test(text))) return [call];
  return [{ ...call, words: [...command, foundBy(finding.slice(0, end))] }];
}

function startedByFind(call: Call): Call[] {
  const { words } = call;
  const started: Call[] = [];
  const rest: Word[] = [];
  for (let at = 0; at < words.length; at++) {
    if (words[at]!.text !== '-exec') {
      rest.push(words[at]!);
      continue;
    }
    const end = words.findIndex(({ text }, index) => index > at && /^[;+]$/.test(text));
    const command = words.slice(at + 1, end);
    // Elsewhere, a plus sign ends the command in some versions only.
    if (end < 0 || (words[end]!.text === '+' && command.at(-1)?.text !== '{}')) throw new Unclear();
    // As a part of a word, a file's name could turn into code.
    if (command.some(({ text }) => text !== '{}' && text.includes('{}'))) throw new Unclear();
    const found = foundBy(rest);
    started.push({ ...newCall(), words: command.map((word) => (word.text === '{}' ? found : word)) });
    at = end;
  }
  // For the next file, each runs again, after all others.
  return [{ ...call, words: rest }, ...started, ...started];
}

/** A word for what `find` hands on to an action, by the words before that. */
function foundBy(words: Word[]): Word {
  const texts = words.map(({ text }) => text);
  const end = texts.findIndex((text) => /^[-(!]/.test(text));
  const folders = texts.slice(1, end < 0 ? undefined : end);
  const areFiles = texts[texts.indexOf('-type') + 1] === 'f' && !texts.some((text) => ALTERNATIVE.test(text));
  const isDenied = (at: number) => /^(-not|!)$/.test(texts[at - 2] ?? '');
  const conditions = texts
    .map((text, at) => (/^-i?regex$/.test(texts[at - 1] ?? '') ? namesFitting(text) : text))
    .filter((_, at) => end >= 0 && at >= end && !isDenied(at));
  return { text: '{}', foundIn: { folders: folders.length > 0 ? folders : ['.'], areFiles, conditions } };
}

/** The names that fit the end of a `-regex` for paths. Groups are written `(…)` or `\(…\)`, as its dialect has it. */
function namesFitting(regex: string): RegExp {
  const source = regex
    .replaceAll('[^/]', '.')
    .replace(/^.*\//s, '')
    .replace(/\\(?=[(){}|])/g, '');
  // Many repetitions could take forever to try.
  if (/\)[*+{]/.test(source) || source.split(/[*+?{]/).length > 6) throw new Unclear();
  return new RegExp(`^(${source})$`, 'i');
}
