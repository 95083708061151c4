import { ALIASES, CMDLETS, WINDOWS_PROGRAMS } from './cmdlets.ts';
import { addVariable, type Call, newCall, Reader, type Shell, Unclear, type Word } from './shell.ts';

/** Reads commands of Windows PowerShell: pipelines, and code that only reads properties, compares and calculates. */
export const POWERSHELL: Shell = {
  read: (command) => new PowerShellReader(command).read(),
  nameOf,
  program(name) {
    const known = nameOf(name);
    if (Object.hasOwn(CMDLETS, known) && !/\.exe$/i.test(name)) return { ...CMDLETS[known], isCmdlet: true };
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

/** A dollar sign in a text that begins neither a command, nor `$c:name`, which would read a file. */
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
    /[-+*/](?![-+=])/,
    // Where no value stands before it, `%` would be a command.
    /(?<=[\w)}'"][ \t]*)%(?![-+=])/,
    /\[(?:math\]::(?:Round|Floor|Ceiling|Truncate|Abs|Min|Max)|environment\]::GetFolderPath)\(/,
    /\(Get-Date\)/,
    // Right behind a name, a bracket would call a method.
    /(?<![\w.'"\])}])[({]|[)}]/,
    // `@{ Name = 'Size'; Expression = { $_.Length / 1KB } }`
    /@\{|(?<=@\{[^{}]{0,200})(?<![\w.$:-])(?:name|n|label|l|expression|e)\s*=(?!=)/,
  ]
    .map((piece) => piece.source)
    .join('|'),
  'iy',
);

class PowerShellReader extends Reader {
  /**
   * The command as it was written: `source` has plain quotes and dashes in place of typographic ones, as PowerShell
   * takes them.
   */
  readonly #given: string;

  constructor(command: string) {
    const given = command.replaceAll('\r\n', '\n');
    super(
      given
        .replace(/[\u2018-\u201b]/g, "'")
        .replace(/[\u201c-\u201e]/g, '"')
        .replace(/[\u2013-\u2015]/g, '-'),
    );
    this.#given = given;
  }

  read(): Call[] {
    // PowerShell takes other blanks for plain ones, too, but nobody types them.
    if (/[^\S \t\n]|\u0085/.test(this.source)) throw new Unclear();
    this.#readList();
    return this.calls;
  }

  /** Reads commands, up to the end or the closing bracket. */
  #readList(closing?: ')') {
    let call = newCall();
    /** Whether the command began with a value. That is printed, and nothing but a pipe may follow it. */
    let isValue = false;
    for (;;) {
      this.match(/(?:[ \t]|`\n)+|#[^\n]*/y);
      const char = this.peek();
      const separator = this.match(/\n|;|\|\|?|&&/y);
      // A pipe at the end of a line goes on in the next.
      if (separator?.[0] === '\n' && call.input && call.words.length === 0) continue;
      if (separator || char === closing) {
        if (call.words.length + call.writes.length > 0) this.calls.push(call);
        call = separator?.[0] === '|' ? { ...newCall(), input: isValue ? newCall() : call } : newCall();
        isValue = false;
        if (separator) continue;
        this.at++;
        return;
      }
      if (char === undefined || char === ')') throw new Unclear();
      if (/[ \t#]/.test(char)) continue;
      const redirection = this.match(/[1-6*]?>>?(?:&1)?/y);
      if (redirection) {
        if (!redirection[0].endsWith('&1')) this.#readTarget(call);
      } else if (isValue) throw new Unclear();
      else if (char === ',') this.#readMore(call);
      else if (call.words.length > 0) call.words.push(this.#readArgument());
      else if (/[\w.%?]/.test(char) && !/\d/.test(char)) call.words.push(this.#readWord());
      else {
        this.#readValue(char);
        isValue = true;
      }
    }
  }

  #readTarget(call: Call) {
    this.match(/[ \t]*/y);
    // `$null\a.txt` lies on the drive.
    if (this.match(/\$null(?=[\s;|)]|$)/iy)) return;
    call.writes.push(this.#readArgument());
  }

  /** Reads a value in place of a command: `$env:PATH`, `(Get-Date).Year`, `1 + 2`. */
  #readValue(char: string) {
    if (char === '&') throw new Unclear('运行一个脚本或程序，无法确定它会做什么');
    if (char === '(') this.#readBrackets();
    else this.#readExpression(/[;|\n)>]/);
  }

  /** Reads a command in brackets, and the properties that are taken from its result. */
  #readBrackets() {
    this.at++;
    this.#readList(')');
    while (this.match(new RegExp(`\\.\\w+(?![\\w(])|\\.(?:${METHOD})\\([^()$\`]*\\)`, 'iy')));
    if (!this.#isAtEnd()) throw new Unclear();
  }

  /** Reads code that does no harm, up to one of the characters in `end`, or to the end of its braces. */
  #readExpression(end?: RegExp) {
    let depth = 0;
    while (this.at < this.source.length) {
      if (depth === 0 && end?.test(this.peek()!)) return;
      const piece = this.match(EXPRESSION)?.[0];
      if (!piece) throw new Unclear('包含一段代码，无法确定它会做什么');
      if (/^[^'"]*[({]$/.test(piece)) depth++;
      if (piece === ')' || piece === '}') depth--;
      if (depth === 0 && !end) return;
    }
    if (depth !== 0 || !end) throw new Unclear();
  }

  /** Reads on at a comma. It continues the argument before it, also behind a blank. */
  #readMore({ words }: Call) {
    const last = words.at(-1);
    if (!last || words.length === 1) throw new Unclear();
    const { text, open } = this.#readWord();
    last.text += text;
    last.open ||= open;
  }

  #readArgument(): Word {
    const from = this.at;
    const word = this.#readAnyArgument();
    const written = this.source.slice(from, this.at);
    // In quotes, what looks like an option is a text.
    if (/^-[a-z?]/i.test(word.text) && !/^-[\w?]+(:|$)/.test(written)) throw new Unclear();
    // Within quotes, a typographic dash is one, and may be a part of a file's name.
    if (written !== this.#given.slice(from, this.at)) word.open = true;
    return word;
  }

  #readAnyArgument(): Word {
    const char = this.peek()!;
    if (char === '(') {
      this.#readBrackets();
      return { text: '', open: true };
    }
    if (this.match(/@?(?=\{)/y)) {
      if (this.source[this.at - 1] === '@') this.at--;
      this.#readExpression();
      // `{…}, Name`
      if (!this.#isAtEnd() && this.peek() !== ',') throw new Unclear();
      return { text: '{}' };
    }
    const document =
      this.match(/@'[ \t]*\n([^]*?)\n'@/y) ??
      this.match(new RegExp(`@"[ \\t]*\\n((?:[^$\`]|${PLAIN_DOLLAR})*?)\\n"@`, 'y'));
    if (document) return { text: document[1]! };
    return this.#readWord();
  }

  /** Reads a word, with the values after its commas. */
  #readWord(): Word {
    const word: Word = { text: '' };
    for (let start = this.at; ;) {
      const char = this.peek();
      if (char === undefined || /[\s;|)>]/.test(char) || (char === '{' && /^[%?]$/.test(word.text))) {
        // All that follows `--%` goes to the program as it stands, quotes and all.
        if (word.text === '--%') throw new Unclear();
        return word;
      }
      this.at++;
      if (char === ',') {
        this.match(/[ \t]*/y);
        // The value may stand in the next line.
        if (this.#isAtEnd()) throw new Unclear();
        start = this.at;
        word.text += ',';
        if (/[({@]/.test(this.peek() ?? '')) {
          const { text, open } = this.#readArgument();
          word.text += text;
          word.open ||= open;
        }
      } else if (char === "'" || char === '"') {
        const isWhole = this.at - 1 === start;
        if (char === '"') this.#readQuoted(word);
        else word.text += this.#readLiteral();
        // `"a"b` are two arguments.
        if (isWhole && !this.#isAtEnd() && this.peek() !== ',') throw new Unclear();
      } else if (char === ':' && /^-[\w?]+$/.test(word.text)) {
        // `-Encoding:"utf8"a.txt` are an option with its value, and one more argument.
        start = this.at;
        word.text += ':';
      } else if (char === '`') this.#readEscaped(word);
      else if (char === '$') this.#readVariable(word);
      else if ('(){}&<@#'.includes(char)) throw new Unclear();
      else word.text += char;
    }
  }

  /** Reads the rest of a text in single quotes. */
  #readLiteral(): string {
    const rest = this.match(/((?:[^']|'')*)'/y);
    if (!rest) throw new Unclear();
    return rest[1]!.replaceAll("''", "'");
  }

  /** Reads the rest of a text in double quotes. */
  #readQuoted(word: Word) {
    for (;;) {
      const char = this.take();
      if (char === undefined) throw new Unclear();
      if (char === '`') this.#readEscaped(word);
      else if (char === '$') this.#readVariable(word);
      else if (char !== '"') word.text += char;
      else if (this.peek() !== '"') return;
      else word.text += this.take();
    }
  }

  /** Reads the character after a backtick. Some letters make a special character there. */
  #readEscaped(word: Word) {
    const char = this.take() ?? '';
    if (char === '\n') throw new Unclear();
    if (/[0abefnrtuv]/.test(char)) word.open = true;
    word.text += char;
  }

  #readVariable(word: Word) {
    if (this.match(/\(/y)) {
      this.#readList(')');
      word.open = true;
      return;
    }
    const name = this.match(/(?:env:)?\w+(?!\w*:)|\{\w+\}/iy)?.[0];
    if (!name && /[\w{]/.test(this.peek() ?? '')) throw new Unclear();
    addVariable(word, (name ?? '').toUpperCase().replace('ENV:USERPROFILE', 'HOME'));
  }

  #isAtEnd(): boolean {
    const char = this.peek();
    return char === undefined || /[\s;|)]/.test(char);
  }
}
