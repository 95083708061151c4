import type { Node } from '../../powershell/tree.ts';
import { type Call, newCall, Unclear } from '../call.ts';
import { areData, type Argument, callsOf, inputOf, outputOf, wordsFor } from './arguments.ts';
import { Expressions, UNKNOWN_CODE } from './expressions.ts';
import { nameOf, programOf } from './programs.ts';
import { isRisky } from './types.ts';
import { ANYTHING, isData, known, listOf, PICTURE, TEXT, type Value } from './values.ts';

/** Methods of .NET's, and the cmdlets that use a file in the same way. */
const FILE_METHODS = new Map([
  ['io.file.readalltext', 'get-content'],
  ['io.file.readallbytes', 'get-content'],
  ['io.file.readalllines', 'get-content'],
  ['io.file.openread', 'get-content'],
  ['io.compression.zipfile.openread', 'get-content'],
  ['drawing.image.fromfile', 'get-content'],
  ['drawing.image.save', 'set-content'],
  ['drawing.bitmap.fromfile', 'get-content'],
  ['shell', 'get-childitem'],
  ['io.file.exists', 'test-path'],
  ['io.directory.exists', 'test-path'],
  ['io.directory.createdirectory', 'mkdir'],
  ['io.file.writealltext', 'set-content'],
  ['io.file.writealllines', 'set-content'],
  ['io.file.appendalltext', 'add-content'],
]);

/** Cmdlets that hand on or compare the properties that they are told, whatever these lead to. */
const TAKES_PROPERTIES = /^(select|where|group|measure)-object$/;

/** Their arguments that are no names of properties. */
const NO_PROPERTY =
  /-(first|last|skip|index):? \w+|^(-property:? )?known -[ci]?(eq|ne|g[te]|l[te]|(not)?(like|match|contains|in)) open$/gi;

const NO_COMPARISON = '把结果写进了一个文件，而不是比较大小';

/** The most programs that a command may run before it counts as unclear. */
const MOST_CALLS = 10_000;

/** Reads commands: names with arguments, in pipelines and elsewhere. */
export abstract class Commands extends Expressions {
  readonly #documents: readonly string[];
  /** The programs that were found. */
  protected calls: Call[] = [];
  /** Whether what is read may run several times, or while other parts do. */
  protected isConcurrent = false;
  /** Whether it stands within another statement, and so runs before that. */
  protected isNested = false;
  /** The parts of the command that write files. */
  protected readonly writers = new Set<object>();

  /** `documents` are the user's desktop and the like. */
  constructor(source: string, documents: readonly string[]) {
    super(source);
    this.#documents = documents;
  }

  protected command(node: Node, input: Value | undefined): Value | undefined {
    const isRedirection = ({ kind }: Node) => kind.endsWith('Redirection');
    const [first, ...rest] = node.children.filter((child) => !isRedirection(child)) as [Node, ...Node[]];
    const redirections = node.children.filter(isRedirection);
    const operator = node.get('InvocationOperator');
    if (operator === 'Ampersand' && first.kind === 'ScriptBlockExpression' && rest.length === 0) {
      return this.redirected(this.runBlock(first, ANYTHING), redirections);
    }
    if (
      operator !== 'Unknown' ||
      first.kind !== 'StringConstantExpression' ||
      first.get('StringConstantType') !== 'BareWord'
    )
      throw new Unclear('运行一个脚本或程序，无法确定它会做什么');
    const name = first.get('Value');
    const program = programOf(name);
    if (nameOf(name) === 'new-object') {
      const made = this.#made(rest);
      if (made) return this.redirected(made, redirections);
    }
    if (program?.enters && (this.isConcurrent || this.isNested)) throw new Unclear();
    if (/^(where|compare)-object$/.test(nameOf(name)) && rest.some((child) => child.kind === 'CommandParameter'))
      this.isComparing = true;
    const args = rest.flatMap((child) => this.#argumentsOf(child, input ?? ANYTHING, program?.isCmdlet));
    if (TAKES_PROPERTIES.test(nameOf(name)) && !isData(input ?? ANYTHING)) {
      const order = args.map(({ word, isOpen }) => (isOpen ? 'open' : word && !word.isValue ? word.text : 'known'));
      if (order.join(' ').replace(NO_PROPERTY, '').includes('open')) throw new Unclear(UNKNOWN_CODE);
    }
    if (nameOf(name) === 'add-member' && (input?.is !== 'data' || !areData(args)))
      throw new Unclear('改变一个已有的对象，可能影响文件或设置');
    const calls = callsOf(name, args);
    for (const call of calls) {
      if (input) call.input = inputOf(input);
      if (this.isConcurrent) call.isConcurrent = true;
    }
    if (program?.writes) this.writers.add(node);
    this.add(calls);
    return this.redirected(outputOf(nameOf(name), program, args, input), redirections);
  }

  /** Reads `New-Object Type(1, 2)`. Undefined if it is called in another way. */
  #made(args: readonly Node[]): Value | undefined {
    const isNamed = (arg: Node, index: number) =>
      arg.children.length === 0 && (index === 0 ? /^-typename$/i : /^-argumentlist$/i).test(this.textOf(arg));
    const [type, value, ...others] = args.filter((arg, index) => !isNamed(arg, index));
    const isOther = others.length > 0 || [type, value].some((arg) => arg?.kind === 'CommandParameter');
    if (isOther || type?.kind !== 'StringConstantExpression' || /^ps(custom)?object$/i.test(type.get('Value')))
      return undefined;
    // In brackets, there is a list.
    let list = value;
    while (list?.children.length === 1 && /^(ParenExpression|Pipeline|CommandExpression)$/.test(list.kind))
      list = list.children[0]!;
    return this.construct(type.get('Value'), list?.kind === 'ArrayLiteral' ? list.children : value ? [value] : []);
  }

  #argumentsOf(node: Node, input: Value, isCmdlet: boolean | undefined): Argument[] {
    const text = this.textOf(node);
    if (node.kind === 'CommandParameter') {
      const [value] = node.children;
      if (!isCmdlet) return value ? [{ value: ANYTHING }] : [{ word: { text } }];
      const word = { text: `-${node.get('ParameterName')}${value ? ':' : ''}` };
      return value ? [{ word }, ...this.#argumentsOf(value, input, isCmdlet)] : [{ word }];
    }
    if (
      node.kind === 'StringConstantExpression' &&
      node.get('StringConstantType') === 'BareWord' &&
      /^[-\u2013-\u2015]/.test(text)
    )
      return [{ word: { text } }];
    if (node.kind === 'ScriptBlockExpression')
      return [{ word: { text: '{}', isValue: true }, result: this.runBlock(node, input) }];
    if (node.kind === 'Hashtable') {
      const table = this.#table(node, input);
      return [{ word: { text: table, isValue: true }, isOpen: table.includes('=?;') }];
    }
    if (node.kind === 'ArrayLiteral') {
      const items = node.children.flatMap((child) => this.#argumentsOf(child, input, isCmdlet));
      // Programs get `a,b` as it stands.
      if (!isCmdlet && /^[\w,]+$/.test(text)) return [{ word: { text } }];
      return [
        { value: listOf(items.map(({ value }) => value ?? ANYTHING)), isOpen: items.some(({ isOpen }) => isOpen) },
      ];
    }
    const value = this.evaluate(node);
    // `Select-Object CommandLine`
    if (isCmdlet && value.texts?.some(isRisky)) throw new Unclear();
    return [{ value, isOpen: !value.texts }];
  }

  /** Reads a table in an argument. Its code runs there, as in `@{ Name = 'MB'; Expression = { $_.Length / 1MB } }`. */
  #table({ children }: Node, input: Value): string {
    const texts = children.map((child) => {
      const [value] = child.kind === 'Pipeline' ? child.children : [child];
      const [code] = value?.kind === 'CommandExpression' ? value.children : [];
      if (code?.kind !== 'ScriptBlockExpression') {
        const { texts } = this.run(child) ?? ANYTHING;
        if (texts?.some(isRisky)) throw new Unclear();
        return texts?.join() ?? '?';
      }
      this.runBlock(code, input);
      return '{}';
    });
    return `{}${texts.map((text, index) => text + (index % 2 === 0 ? '=' : ';')).join('')}`;
  }

  protected useFile(method: string, [path, ...values]: readonly Value[]): Value {
    const cmdlet = FILE_METHODS.get(method);
    // For .NET, another folder is the current one.
    const isWhole = path?.isText || path?.texts?.every((text) => /^([~\0]|[a-z]:)([\\/]|$)/i.test(text));
    if (!path || !isWhole || !cmdlet) throw new Unclear(UNKNOWN_CODE);
    this.writers.add(path);
    this.add(
      callsOf(
        cmdlet,
        [path, ...values.slice(0, cmdlet.endsWith('-content') && cmdlet !== 'get-content' ? 1 : 0)].map((value) => ({
          value,
        })),
      ),
    );
    if (method.endsWith('fromfile')) return PICTURE;
    if (method === 'io.file.openread') return { is: 'stream' };
    return cmdlet === 'get-content' && method.includes('all') ? TEXT : ANYTHING;
  }

  protected knownFolder(name: Value | undefined): Value {
    const folder = name?.texts?.length === 1 ? name.texts[0]!.toLowerCase() : '';
    if (folder === 'userprofile') return known('~');
    // Nobody may write there unasked, so it doesn't matter where the user has moved these.
    const media = /^my(videos|music)$/.exec(folder);
    if (media) return known(`~\\${media[1]}`);
    return /^(desktop(directory)?|mydocuments|mypictures|personal)$/.test(folder) && this.#documents.length > 0
      ? known(...this.#documents)
      : TEXT;
  }

  /** What is left of an output that may go to files. */
  protected redirected(output: Value | undefined, redirections: readonly Node[]): Value | undefined {
    const call = newCall();
    let rest = output;
    for (const redirection of redirections) {
      const [target] = redirection.children;
      if (redirection.kind === 'MergingRedirection') continue;
      if (!/^[2-6]/.test(this.textOf(redirection))) rest = ANYTHING;
      // `if ($size > 5)` was meant to compare.
      if (!target || target.kind === 'ConstantExpression') throw new Unclear(NO_COMPARISON);
      if (target.kind === 'VariableExpression' && /^null$/i.test(target.get('VariablePath'))) continue;
      const file = this.evaluate(target);
      if (file.is === 'number') throw new Unclear(NO_COMPARISON);
      this.writers.add(redirection);
      call.writes.push(...wordsFor(file));
    }
    if (call.writes.length > 0) this.add([call]);
    return rest;
  }

  protected add(calls: Call[]) {
    // Code that is kept may run later, when relative paths mean other files.
    if (this.isStored && calls.length > 0) throw new Unclear(UNKNOWN_CODE);
    this.calls.push(...calls);
    if (this.calls.length > MOST_CALLS) throw new Unclear();
  }
}
