import { homedir } from 'node:os';

/** What programs mean by an exit code that tells of no failure. */
interface Answer {
  /** How a call of theirs begins. */
  call: RegExp;
  codes: readonly number[];
  meaning: string;
  /** With these codes, they mostly say in their own words what they mean. */
  speaks?: true;
}

const NOT_FOUND = '没有找到';
const GIT = 'git(?: -[Cc] \\S+| -(?![Cc] )\\S+)*';

const ANSWERS: readonly Answer[] = [
  // `xargs` ends with 123 if any program that it has run ended with another code than 0.
  { call: /^([efz]?grep|rg|ag|findstr|pgrep|pidof|pkill|lsof|locate)\b/i, codes: [1, 123], meaning: NOT_FOUND },
  { call: new RegExp(`^${GIT} (grep|config)\\b`), codes: [1], meaning: NOT_FOUND },
  { call: /^(test|\[)\s/, codes: [1], meaning: '答案是“否”' },
  // Some of the places are missing or closed.
  { call: /^(ls|find(?!.* -delete)|du|stat|tree|[efz]?grep|rg)\b/, codes: [1, 2], meaning: NOT_FOUND, speaks: true },
  { call: /^(command -v|type|hash)\b/, codes: [1, 127], meaning: NOT_FOUND, speaks: true },
  { call: /^(which|where|dir|ps|crontab -l|dpkg -[ls])\b/i, codes: [1], meaning: NOT_FOUND, speaks: true },
  { call: /^(pip3? show|npm (ls|list|outdated)|brew (ls|list))\b/, codes: [1], meaning: NOT_FOUND, speaks: true },
  { call: new RegExp(`^(diff|cmp|fc\\.exe|${GIT} diff)\\b`, 'i'), codes: [1], meaning: '不相同', speaks: true },
  { call: /^ping\b/i, codes: [1, 2], meaning: '没有回应', speaks: true },
  { call: /^systemctl (is-active|status)\b/, codes: [3, 4], meaning: '没有运行', speaks: true },
];

/** Scripts end as they like, also without a word. */
const MUTE =
  /^(false|exit|return|(python|py|node|deno|bun|perl|ruby|php|java)[\d.]*|(ba|z|da|fi)?sh)\b|^\.|\.(sh|py|js|rb|pl)\b/;
/** Calls that can't fail without saying so, with their own name in front. What others print may be such a failure. */
const OUTSPOKEN = new RegExp(
  '^($|(true|cd|pwd|echo|printf|export|date|sleep|cat|head|tail|wc|cut|sort|sed|mkdir|touch|cp|mv|rm|tar|curl)( |$)|' +
    '\\S+ --?version\\b|(node|npm|python3?) -[vV]\\b)',
);
const SILENCED = /2> *(\/dev\/null|\$null)|> *\/dev\/null 2>&1|&>/;

/** What a program says that was called in a wrong way, and Windows PowerShell of each error. */
const MISTAKE = /^usage:|--help|^ *\+ CategoryInfo/im;

/**
 * What a command tells by an exit code that means no failure: there is no such thing, files differ, some of them were
 * found. Undefined if it has failed. `text` is what it has printed.
 */
export function answerIn(command: string, code: number, text: string, isPowerShell: boolean): string | undefined {
  const plain = withoutQuotes(command, isPowerShell);
  const calls = lastCalls(plain);
  const answers = calls.map((call) => ANSWERS.find((answer) => answer.call.test(call) && answer.codes.includes(code)));
  const answer = answers.findLast(Boolean);
  const mayHaveFailed = (call: string) =>
    SILENCED.test(call) || (text.trim() ? !OUTSPOKEN.test(call) : MUTE.test(call));
  const isClear = calls.every((call, i) => answers[i] || !mayHaveFailed(call));
  if (!answer || !isClear) return undefined;
  if (MISTAKE.test(text) || tellsOfError(text, command, plain)) return undefined;
  if (/^0?\s*$/.test(text)) return `（${answer.meaning}）`;
  return answer.speaks ? text : `${text.trimEnd()}\n（最后一步：${answer.meaning}）`;
}

/** The command without comments, and without what separates calls where it stands in quotes or in `$(…)`. */
function withoutQuotes(command: string, isPowerShell: boolean): string {
  const escape = isPowerShell ? '`' : '\\\\';
  const quoted = new RegExp(`(?<=^|\\s)#.*|${escape}[^]|'[^']*'|"(?:${escape}[^]|[^"${escape}])*"`, 'gm');
  const hide = (part: string) => (part.startsWith('#') ? '' : part.replace(/[;&|\n()<>]/g, '_'));
  return command.replace(quoted, hide).replace(/\$\([^()]*\)/g, hide);
}

/** The calls whose exit code may be the command's: its last one, and those that `&&` joins to it. */
function lastCalls(plain: string): string[] {
  const lists = plain.split(/[;\n]/).filter((list) => !/^([\s})]|done\b|fi\b)*$/.test(list));
  const calls = lists.at(-1)?.split('||').at(-1)!.split('&&') ?? [];
  return calls.map((call) => withoutFront(call.split('|').at(-1)!));
}

/** What may stand before a program whose exit code counts all the same. */
const FRONT =
  /^([\s({]|(then|else|do|sudo|env) |\w+=\S* |timeout \S+ |xargs( -\S+| \d+| \{\}| '[^']*')* |find .* -exec(dir)? |cmd(\.exe)? \/c "?|\S*\/(?=\w))+/;

const withoutFront = (call: string) => call.replace(FRONT, '').trim();

/** Whether a program complains in the output, other than a search that has found something or had nowhere to look. */
function tellsOfError(text: string, command: string, plain: string): boolean {
  const programs = new Set(plain.split(/[;&|\n]/).map((call) => withoutFront(call).split(' ')[0]!.toLowerCase()));
  const lines = text.split('\n').filter(Boolean);
  const complaints = lines.flatMap((line) => {
    const [, name, problem] = COMPLAINT.exec(line) ?? [];
    const program = name?.toLowerCase();
    return program && (programs.has(program) || SHELL.test(name!)) ? [{ program, problem: problem! }] : [];
  });
  const hasFound = complaints.length < lines.length;
  const named = command.replace(/~|\$\{?HOME\b\}?/g, homedir());
  return complaints.some(
    ({ program, problem }) => !SEARCHES.test(program) || !(hasFound || isIncidental(problem, program, named)),
  );
}

/** `program: problem`. Three programs answer in this form: `which: no x in …`, `cmp: EOF on …`, `sh: type: x: not found`. */
const COMPLAINT = /^(?!\S*which: |cmp: |\S*sh: .*\btype: )(?:\S*[/\\])?([\w.-]+) ?:(?: (.*)|$)/;
/** What the shell names for a missing program, and PowerShell for its cmdlets. */
const SHELL = /^(sh|[A-Z][a-z]+-[A-Z]\w+)$/;
/** Programs that go on when one of several places is missing or closed. */
const SEARCHES = /^(ls|find|du|stat|tree|[efz]?grep|rg)$/;

/** Whether a search complains of a pattern that nothing fits, or of a place that the command doesn't name itself. */
function isIncidental(problem: string, program: string, command: string): boolean {
  const place = /^(?:.*['"‘“])?([^'"‘“]+?)['"’”]?: [^:]+$/.exec(problem)?.[1];
  if (!place || (program === 'find' && !place.includes('/'))) return false;
  return /[*?]/.test(place) || !command.includes(place);
}
