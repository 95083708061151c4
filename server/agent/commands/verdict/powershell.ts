import { ALIASES, CMDLETS, WINDOWS_PROGRAMS } from './cmdlets.ts';
import { addVariable, type Call, newCall, type Shell, Unclear, type Word } from './shell.ts';

/** Windows PowerShell: pipelines of commands, and code that only reads properties, compares and calculates. */
export const POWERSHELL: Shell = {
  read: readPowerShell,
  nameOf,
  program(name) {
    const known = nameOf(name);
    if (Object.hasOwn(CMDLETS, known) && !/\.exe$/i.test(name)) return { ...CMDLETS[known], anyCase: true };
    return Object.hasOwn(WINDOWS_PROGRAMS, known) ? WINDOWS_PROGRAMS[known] : undefined;
  },
};

function nameOf(name: string): string {
  const plain = name.toLowerCase();
  return Object.hasOwn(ALIASES, plain) ? ALIASES[plain]! : plain.replace(/\.exe$/, '');
}

/** Methods and functions that only calculate. */
const METHOD = 'ToString|ToUpper|ToLower|Trim|Substring|StartsWith|EndsWith|Add(?:Days|Hours|Minutes|Months|Years)';
const OPERATOR =
  'eq|ne|gt|ge|lt|le|like|notlike|match|notmatch|contains|notcontains|in|notin|and|or|xor|not|is|isnot|replace|split|join|f';

/** In a text: neither a command, nor `$c:name`, which would read a file. */
const PLAIN_DOLLAR = String.raw`\$(?!\(|\{|(?!env:)\w+:)`;

/** Each piece of code that can do no harm. A bare word isn't among them: it would be a command. */
const EXPRESSION = new RegExp(
  [
    /\s+|[,;!]/,
    new RegExp(`'(?:[^']|'')*'|"(?:[^"$\`]|""|${PLAIN_DOLLAR})*"`),
    // `7.exe` would be a command.
    /\d[\d.]*(?:[kmgtp]b)?(?![\w.])/,
    // `$c:name` would read a file.
    /\$(?:env:)?\w+(?!\w*:)/,
    /(?<=[\w)}'"])\.\w+(?![\w(])/,
    new RegExp(`\\.(?:${METHOD})\\(`),
    new RegExp(`-(?:[ci]?(?:${OPERATOR}))(?!\\w)`),
    /[-+*/%](?![-+=])/,
    /\[(?:math\]::(?:Round|Floor|Ceiling|Truncate|Abs|Min|Max)|environment\]::GetFolderPath)\(/,
    /\(Get-Date\)/,
    // Right behind a name it would call a method.
    /(?<![\w.'"\])}])[({]|[)}]/,
    // `@{ Name = 'Size'; Expression = { $_.Length / 1KB } }`
    /@\{|(?<=@\{[^{}]{0,200})(?<![\w.$:-])(?:name|n|label|l|expression|e)\s*=(?!=)/,
  ]
    .map((piece) => piece.source)
    .join('|'),
  'iy',
);

function readPowerShell(command: string): Call[] {
  // PowerShell takes typographic quotes and dashes for plain ones.
  const given = command.replaceAll('\r\n', '\n');
  const source = given
    .replace(/[\u2018-\u201b]/g, "'")
    .replace(/[\u201c-\u201e]/g, '"')
    .replace(/[\u2013-\u2015]/g, '-');
  // It takes other blanks for plain ones, too, but nobody types them.
  if (/[^\S \t\n]|\u0085/.test(source)) throw new Unclear();
  const calls: Call[] = [];
  let at = 0;

  function match(pattern: RegExp): RegExpExecArray | null {
    pattern.lastIndex = at;
    const found = pattern.exec(source);
    if (found) at = pattern.lastIndex;
    return found;
  }

  const isAtEnd = () => at >= source.length || /[\s;|)]/.test(source[at]!);

  /** Commands, up to the end or the closing bracket. */
  function readList(closing?: ')') {
    let call = newCall();
    /** A value at the beginning is printed, and nothing but a pipe may follow it. */
    let isValue = false;
    for (;;) {
      match(/(?:[ \t]|`\n)+|#[^\n]*/y);
      const char = source[at];
      const separator = match(/\n|;|\|\|?|&&/y);
      // A pipe at the end of a line goes on in the next.
      if (separator?.[0] === '\n' && call.input && call.words.length === 0) continue;
      if (separator || char === closing) {
        if (call.words.length + call.writes.length > 0) calls.push(call);
        call = separator?.[0] === '|' ? { ...newCall(), input: isValue ? newCall() : call } : newCall();
        isValue = false;
        if (separator) continue;
        at++;
        return;
      }
      if (char === undefined || char === ')') throw new Unclear();
      if (/[ \t#]/.test(char)) continue;
      const redirection = match(/[1-6*]?>>?(?:&1)?/y);
      if (redirection) {
        if (!redirection[0].endsWith('&1')) readTarget(call);
      } else if (isValue) throw new Unclear();
      else if (call.words.length > 0) call.words.push(readArgument());
      else if (/[\w.%?]/.test(char) && !/\d/.test(char)) call.words.push(readWord());
      else {
        readValue(char);
        isValue = true;
      }
    }
  }

  function readTarget(call: Call) {
    match(/[ \t]*/y);
    // `$null\a.txt` lies on the drive.
    if (match(/\$null(?=[\s;|)]|$)/iy)) return;
    call.writes.push(readArgument());
  }

  /** What stands in place of a command: `$env:PATH`, `(Get-Date).Year`, `1 + 2`. */
  function readValue(char: string) {
    if (char === '&') throw new Unclear('运行一个脚本或程序，无法确定它会做什么');
    if (char === '(') readBrackets();
    else readExpression(/[;|\n)>]/);
  }

  /** A command in brackets, and the properties that are taken from its result. */
  function readBrackets() {
    at++;
    readList(')');
    while (match(new RegExp(`\\.\\w+(?![\\w(])|\\.(?:${METHOD})\\([^()$\`]*\\)`, 'iy')));
    if (!isAtEnd()) throw new Unclear();
  }

  /** Code that does no harm, up to one of the characters in `end`, or to the end of its braces. */
  function readExpression(end?: RegExp) {
    let depth = 0;
    while (at < source.length) {
      if (depth === 0 && end?.test(source[at]!)) return;
      const piece = match(EXPRESSION)?.[0];
      if (!piece) throw new Unclear('包含一段代码，无法确定它会做什么');
      if (/^[^'"]*[({]$/.test(piece)) depth++;
      if (piece === ')' || piece === '}') depth--;
      if (depth === 0 && !end) return;
    }
    if (depth !== 0 || !end) throw new Unclear();
  }

  function readArgument(): Word {
    const from = at;
    const word = readAnyArgument();
    const written = source.slice(from, at);
    // In quotes, what looks like an option is a text.
    if (/^-[a-z?]/i.test(word.text) && !/^-[\w?]+(:|$)/.test(written)) throw new Unclear();
    // Within quotes, a typographic dash is one, and may be a part of a file's name.
    if (written !== given.slice(from, at)) word.open = true;
    return word;
  }

  function readAnyArgument(): Word {
    const char = source[at]!;
    if (char === '(') {
      readBrackets();
      return { text: '', open: true };
    }
    if (match(/@?(?=\{)/y)) {
      if (source[at - 1] === '@') at--;
      readExpression();
      // `{…}, Name`
      if (!isAtEnd() && source[at] !== ',') throw new Unclear();
      return { text: '{}' };
    }
    const document =
      match(/@'[ \t]*\n([^]*?)\n'@/y) ?? match(new RegExp(`@"[ \\t]*\\n((?:[^$\`]|${PLAIN_DOLLAR})*?)\\n"@`, 'y'));
    if (document) return { text: document[1]! };
    return readWord();
  }

  /** A word, with the values after its commas. */
  function readWord(): Word {
    const word: Word = { text: '' };
    for (let start = at; ;) {
      const char = source[at];
      if (char === undefined || /[\s;|)>]/.test(char) || (char === '{' && /^[%?]$/.test(word.text))) {
        // What follows goes to the program as it stands, quotes and all.
        if (word.text === '--%') throw new Unclear();
        return word;
      }
      at++;
      if (char === ',') {
        match(/[ \t]*/y);
        start = at;
        word.text += ',';
        if (/[({@]/.test(source[at] ?? '')) {
          const { text, open } = readArgument();
          word.text += text;
          word.open ||= open;
        }
      } else if (char === "'" || char === '"') {
        const isWhole = at - 1 === start;
        if (char === '"') readQuoted(word);
        else word.text += readLiteral();
        // `"a"b` are two arguments.
        if (isWhole && !isAtEnd() && source[at] !== ',') throw new Unclear();
      } else if (char === '`') readEscaped(word);
      else if (char === '$') readVariable(word);
      else if ('(){}&<@#'.includes(char)) throw new Unclear();
      else word.text += char;
    }
  }

  function readLiteral(): string {
    const rest = match(/((?:[^']|'')*)'/y);
    if (!rest) throw new Unclear();
    return rest[1]!.replaceAll("''", "'");
  }

  /** The rest of a text in double quotes. */
  function readQuoted(word: Word) {
    for (;;) {
      const char = source[at++];
      if (char === undefined) throw new Unclear();
      if (char === '`') readEscaped(word);
      else if (char === '$') readVariable(word);
      else if (char !== '"') word.text += char;
      else if (source[at] !== '"') return;
      else word.text += source[at++];
    }
  }

  /** Before some letters, a backtick makes a special character. */
  function readEscaped(word: Word) {
    const char = source[at++] ?? '';
    if (char === '\n') throw new Unclear();
    if (/[0abefnrtuv]/.test(char)) word.open = true;
    word.text += char;
  }

  function readVariable(word: Word) {
    if (match(/\(/y)) {
      readList(')');
      word.open = true;
      return;
    }
    const name = match(/(?:env:)?\w+(?!\w*:)|\{\w+\}/iy)?.[0];
    if (!name && /[\w{]/.test(source[at] ?? '')) throw new Unclear();
    addVariable(word, (name ?? '').toUpperCase().replace('ENV:USERPROFILE', 'HOME'));
  }

  readList();
  return calls;
}
