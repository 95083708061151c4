import type { Node } from '../../powershell/tree.ts';
import { HERE, SOME_NUMBER, Unclear } from '../call.ts';
import { isPlainMethod, isPlainStatic, isPlainType, isRisky, isTextMethod } from './types.ts';
import {
  ANYTHING,
  concatenated,
  DATA,
  FILES,
  flattened,
  formatted,
  handedOn,
  hasMark,
  isData,
  isSimple,
  itemOf,
  known,
  LINES,
  LIST,
  listOf,
  many,
  now,
  NUMBER,
  OBJECTS,
  oneOf,
  PICTURE,
  range,
  TABLE,
  TEXT,
  UNKNOWN_NUMBER,
  type Value,
} from './values.ts';
import { environmentValue, mayAssign, Variables } from './variables.ts';

export const UNKNOWN_CODE = '包含一段代码，无法确定它会做什么';

/**
 * Goes through a command as if it ran, with what is known of each value in its place: an abstract interpreter. Expressions
 * hold commands, commands hold expressions, and statements hold both, so it is one class in three files: this, `Commands`,
 * and `PowerShellReader` for statements. Throws `Unclear` at all that might do more than it knows.
 */
export abstract class Expressions {
  protected readonly source: string;
  protected readonly variables = new Variables();
  /** What `$_` is. */
  protected item: Value = ANYTHING;
  /** What code in braces is called with. */
  #parameters: Value = ANYTHING;
  /** Whether values are compared, for which one may be cast to the type of the other. */
  protected isComparing = false;
  /** Whether code is only kept, and may run anywhere later. */
  protected isStored = false;

  constructor(source: string) {
    this.source = source;
  }

  /** Reads statements, or one of them. Undefined if they print nothing. */
  protected abstract run(node: Node): Value | undefined;

  evaluate(node: Node): Value {
    const { children } = node;
    switch (node.kind) {
      case 'ConstantExpression': {
        const text = this.textOf(node);
        return /^(0|[1-9]\d*)$/.test(text) ? { ...NUMBER, texts: [text] } : NUMBER;
      }
      case 'StringConstantExpression': {
        const text = node.get('Value');
        return hasMark(text) ? TEXT : known(text);
      }
      case 'ExpandableStringExpression':
        return this.#expand(node);
      case 'VariableExpression':
        return this.#variable(node);
      case 'ParenExpression':
      case 'SubExpression':
        return children.length > 0 ? (this.run(children[0]!) ?? ANYTHING) : ANYTHING;
      case 'ArrayExpression':
        return this.#array(children[0]!);
      case 'ArrayLiteral':
        return listOf(children.map((child) => this.evaluate(child)));
      case 'Hashtable':
        children.forEach((child) => this.run(child));
        return TABLE;
      case 'ScriptBlockExpression':
        this.#keep(node);
        return ANYTHING;
      case 'IndexExpression':
        return this.#indexed(children.map((child) => this.evaluate(child)));
      case 'MemberExpression':
        return this.#member(node);
      case 'InvokeMemberExpression':
        return this.#call(node);
      case 'ConvertExpression':
        return this.#convert(node);
      case 'BinaryExpression':
        return this.#binary(node);
      case 'UnaryExpression':
        return this.#unary(node);
    }
    throw new Unclear(UNKNOWN_CODE);
  }

  protected textOf = ({ from, to }: Pick<Node, 'from' | 'to'>) => this.source.slice(from, to);

  /** Reads a text with variables in it. */
  #expand(node: Node): Value {
    const values = node.children.map((child) => this.evaluate(child));
    const type = node.get('StringConstantType');
    if (type !== 'BareWord' && type !== 'DoubleQuoted') return TEXT;
    const quotes = type === 'BareWord' ? 0 : 1;
    const pieces: Value[] = [];
    let at = node.from + quotes;
    for (const [index, { from, to }] of node.children.entries()) {
      pieces.push(known(this.source.slice(at, from)), values[index]!);
      at = to;
    }
    pieces.push(known(this.source.slice(at, node.to - quotes)));
    // Quotes and backticks stand for other characters, or none.
    const isPlain = pieces.every(({ texts }, index) => {
      const written = texts?.[0] ?? '';
      return index % 2 === 1 || (!/[`'"\u2018-\u201e]/.test(written) && !hasMark(written));
    });
    return isPlain ? concatenated(pieces) : TEXT;
  }

  #variable(node: Node): Value {
    const name = plainVariable(node);
    if (node.get('Splatted') === 'True') throw new Unclear();
    const drive = /^env:(.*)$/is.exec(name);
    if (drive) return environmentValue(drive[1]!);
    // `$c:name` would read a file.
    if (name.includes(':')) throw new Unclear();
    if (/^(_|psitem)$/i.test(name)) return this.item;
    if (/^args$/i.test(name)) return this.#parameters;
    if (/^home$/i.test(name)) return known('~');
    if (/^pwd$/i.test(name)) return known(HERE);
    return /^(matches|psversiontable)$/i.test(name) ? OBJECTS : this.variables.get(name);
  }

  #array(block: Node): Value {
    const value = this.run(block);
    return value ? many(value) : LIST;
  }

  /** Reads code that is kept as a value. Whatever runs it later may do so in another folder. */
  #keep(node: Node) {
    const [item, isStored] = [this.item, this.isStored];
    [this.item, this.isStored] = [ANYTHING, true];
    this.#called(ANYTHING, () => this.run(node.children[0]!));
    [this.item, this.isStored] = [item, isStored];
  }

  /** Reads code that is called with such parameters. */
  #called<T>(parameters: Value, work: () => T): T {
    const before = this.#parameters;
    this.#parameters = parameters;
    const result = work();
    this.#parameters = before;
    return result;
  }

  /** Reads `param($match)`. Types and other attributes may run code, and so do values to begin with. */
  protected parameters(node: Node) {
    for (const { kind, children } of node.children) {
      if (kind !== 'Parameter' || children.length !== 1) throw new Unclear(UNKNOWN_CODE);
      this.assign(children[0]!, this.#parameters, false);
    }
  }

  #indexed([list, ...indexes]: Value[]): Value {
    if (!list || indexes.length === 0) throw new Unclear();
    if (isOwn(list)) return ANYTHING;
    // An index behind a text takes a letter from it.
    if (!list.texts) return itemOf(list);
    if (!list.isList) return TEXT;
    const [index] = indexes;
    // `$a[0, 1]` are two items. And there may be none.
    return index!.is === 'number' && !index!.isList ? oneOf([itemOf(list), known('')]) : list;
  }

  #member(node: Node): Value {
    const [owner, name] = node.children as [Node, Node];
    // `$row.$subject`
    if (name.kind !== 'StringConstantExpression' && node.get('Static') !== 'True') {
      const { texts, isList } = this.evaluate(name);
      const value = this.evaluate(owner);
      if (texts && !isList && !texts.some(isRisky))
        return oneOf(texts.map((text) => propertyOf(value, text.toLowerCase())));
      return unknownProperty(value);
    }
    const property = memberName(name);
    // It tells of all properties, whatever their names.
    if (/^psobject$/i.test(property) && node.get('Static') !== 'True') return unknownProperty(this.evaluate(owner));
    if (isRisky(property)) throw new Unclear();
    if (node.get('Static') === 'True') {
      if (!isPlainStatic(typeOf(owner), property)) throw new Unclear(UNKNOWN_CODE);
      return /encoding|culture/i.test(typeOf(owner)) ? ANYTHING : OBJECTS;
    }
    // `$x.GetType().Name`
    if (owner.kind === 'InvokeMemberExpression' && /^gettype$/i.test(memberName(owner.children[1]!))) {
      if (!/^(full)?name$/i.test(property) || owner.get('Static') === 'True') throw new Unclear();
      this.evaluate(owner.children[0]!);
      return TEXT;
    }
    return propertyOf(this.evaluate(owner), property.toLowerCase());
  }

  #call(node: Node): Value {
    const [owner, name, ...args] = node.children as [Node, Node, ...Node[]];
    const method = memberName(name);
    if (node.get('Static') === 'True') {
      const type = typeOf(owner);
      if (/^new$/i.test(method)) return this.construct(type, args);
      if (/^(system\.)?(io\.(file|directory|compression\.zipfile)|drawing\.(image|bitmap))$/i.test(type))
        return this.useFile(
          `${type}.${method}`.toLowerCase().replace(/^system\./, ''),
          args.map((arg) => this.evaluate(arg)),
        );
      if (!isPlainStatic(type, method)) throw new Unclear(UNKNOWN_CODE);
      const values = args.map((arg) => {
        const isForMatches = /^regex$/i.test(type) && arg.kind === 'ScriptBlockExpression';
        return isForMatches ? this.#called(OBJECTS, () => this.runBlock(arg, ANYTHING)) : this.evaluate(arg);
      });
      if (/^getfolderpath$/i.test(method)) return this.knownFolder(values[0]);
      if (/^gettemppath$/i.test(method)) return environmentValue('TEMP');
      if (/^fromimage$/i.test(method)) return LIST;
      if (/math$/i.test(type)) return UNKNOWN_NUMBER;
      return /string|path$/i.test(type) || /^to\w*string$/i.test(method) ? TEXT : isPlainType(type) ? DATA : ANYTHING;
    }
    const value = this.evaluate(owner);
    if (/^(where|foreach)$/i.test(method) && args.length === 1 && args[0]!.kind === 'ScriptBlockExpression') {
      const result = this.runBlock(args[0]!, value);
      // Both give new lists.
      return many(handedOn(/^where$/i.test(method) ? value : (result ?? ANYTHING)));
    }
    if (/^(namespace|parsename)$/i.test(method) && args.length === 1)
      return this.#shellItem(method, this.evaluate(args[0]!));
    const isText = isData(value) || value.is === 'objects' || value.isText;
    const kind = isText ? 'text' : isOwn(value) ? 'table' : value.is === 'picture' ? 'picture' : 'other';
    if (!isPlainMethod(method, kind)) throw new Unclear(UNKNOWN_CODE);
    const values = args.map((arg) => this.evaluate(arg));
    if (/^save$/i.test(method)) return this.useFile('drawing.image.save', values);
    if (/^tostring$/i.test(method) && value.isNow) return now(values[0]);
    if (isSimple(value) || value.isText || isTextMethod(method)) return TEXT;
    return isText ? { is: value.is } : ANYTHING;
  }

  /** Makes an object of .NET's. Most types open files or start programs when they are given a text. */
  protected construct(type: string, args: readonly Node[]): Value {
    const values = args.map((arg) => this.evaluate(arg));
    const [first] = values;
    if (isPlainStatic(type, 'new') || (type.endsWith('[]') && isPlainType(type))) return LIST;
    if (/^(system\.)?io\.streamreader$/i.test(type) && first?.is === 'stream') return LIST;
    if (/^(system\.)?drawing\.(rectangle|size|imaging\.encoderparameters)$/i.test(type)) return PICTURE;
    if (/^(system\.)?drawing\.bitmap$/i.test(type) && first) {
      if (first.is === 'picture' || (values.length > 1 && values.every(isNumeric))) return PICTURE;
      if (values.length === 1) return this.useFile('drawing.image.fromfile', values);
    }
    throw new Unclear(UNKNOWN_CODE);
  }

  /** Finds a folder, or a file in it, by the program that shows them to the user. */
  #shellItem(method: string, name: Value): Value {
    if (/^namespace$/i.test(method))
      return name.is === 'number' || name.isLocal ? ANYTHING : this.useFile('shell', [name]);
    // With a whole path, it would leave the folder.
    if (!name.texts?.every((text) => !/[\\/:]/.test(text))) throw new Unclear(UNKNOWN_CODE);
    return ANYTHING;
  }

  /** Runs code in braces for each item of a value. */
  protected abstract runBlock(node: Node, items: Value): Value | undefined;

  /** Uses a file by a method of .NET's. */
  protected abstract useFile(method: string, values: readonly Value[]): Value;

  /** The folder of the user's that has this name for .NET. */
  protected abstract knownFolder(name: Value | undefined): Value;

  #convert(node: Node): Value {
    const [type, child] = node.children as [Node, Node];
    const name = typeOf(type);
    if (!isPlainType(name)) throw new Unclear(UNKNOWN_CODE);
    const value = this.evaluate(child);
    if (/^(system\.)?string$/i.test(name)) return isSimple(value) && !value.isList ? value : TEXT;
    if (makesObjects(name) && !isPlainTable(child)) throw new Unclear(UNKNOWN_CODE);
    if (/(list|array|\])$/i.test(name)) return isOwn(value) ? LIST : isData(value) ? DATA : ANYTHING;
    if (/(object|hashtable|ordered)$/i.test(name)) return isOwn(value) ? value : ANYTHING;
    // If it fails, there is no value.
    return /int|double|decimal|long/i.test(name) ? oneOf([NUMBER, known('')]) : /xml/i.test(name) ? OBJECTS : DATA;
  }

  #binary(node: Node): Value {
    const operator = node.get('Operator');
    const [left, right] = node.children as [Node, Node];
    if (/^(As|Is|IsNot)$/.test(operator)) {
      // A type that is only named in a text could be any.
      if (right.kind !== 'TypeExpression' || !isPlainType(typeOf(right))) throw new Unclear(UNKNOWN_CODE);
      if (operator === 'As' && makesObjects(typeOf(right)) && !isPlainTable(left)) throw new Unclear(UNKNOWN_CODE);
      this.evaluate(left);
      return ANYTHING;
    }
    if (/(eq|ne|g[et]|l[et]|in|contains)$/i.test(operator)) this.isComparing = true;
    if (operator === 'Format') {
      const values = right.kind === 'ArrayLiteral' ? right.children : [right];
      return formatted(
        this.evaluate(left),
        values.map((value) => this.evaluate(value)),
      );
    }
    const [one, other] = [this.evaluate(left), this.evaluate(right)];
    if (operator === 'DotDot') return range(numberIn(one), numberIn(other));
    const areNumbers = [one, other].every((value) => value.is === 'number' && !value.isList);
    if (areNumbers && /^(Plus|Minus|Multiply)$/.test(operator))
      return one.texts && other.texts ? NUMBER : UNKNOWN_NUMBER;
    if (/^(Minus|Divide|Rem)$/.test(operator)) return UNKNOWN_NUMBER;
    // Without a value on the left, the sum is what stands on the right.
    if (operator === 'Plus' && one.is === 'text' && !one.isList && one.texts)
      return isSimple(other) || !one.texts.includes('') ? concatenated([one, other]) : ANYTHING;
    if (operator === 'Plus' && (one.isList || one.is === 'files')) return flattened([one, other]);
    if (/^(Join|[IC]?(replace|split))$/i.test(operator)) return LINES;
    // A text may also be a list here, to which anything can be added.
    if (operator === 'Plus')
      return isSimple(one) && isSimple(other) ? LINES : isData(one) && isData(other) ? DATA : ANYTHING;
    // Compared with a value, a list gives those of its items that fit.
    return one.is === 'files' ? FILES : isData(one) ? DATA : ANYTHING;
  }

  #unary(node: Node): Value {
    const [child] = node.children as [Node];
    if (/PlusPlus|MinusMinus/.test(node.get('TokenKind'))) {
      this.assign(child, NUMBER, false);
      return NUMBER;
    }
    const value = this.evaluate(child);
    return /Join|split/i.test(node.get('TokenKind')) ? TEXT : value.is === 'number' ? UNKNOWN_NUMBER : ANYTHING;
  }

  /** Gives a value to a variable, or to a part of a table that is the command's own. */
  protected assign(target: Node, value: Value, isCertain: boolean) {
    const [owner] = target.children;
    if (target.kind === 'VariableExpression') {
      const name = plainVariable(target);
      if (target.get('Splatted') === 'True' || !mayAssign(name)) throw new Unclear('改变 PowerShell 自己的变量');
      this.variables.add(name, value, isCertain);
    } else if (target.kind === 'ConvertExpression' && isPlainType(typeOf(owner!)) && !makesObjects(typeOf(owner!))) {
      // From now on, the variable changes whatever it is given.
      this.assign(target.children[1]!, ANYTHING, isCertain);
    } else if (target.kind === 'ArrayLiteral') target.children.forEach((child) => this.assign(child, ANYTHING, false));
    else if (/^(Index|Member)Expression$/.test(target.kind)) {
      const before = this.evaluate(owner!);
      // `foreach ($cell in $row.PSObject.Properties) { $cell.Value = 1 }`
      const isCell = before.is === 'objects' && /\.value$/i.test(this.textOf(target));
      const mayHold = before.is === 'data' ? isData(value) : (before.isNew || isCell) && isSimple(value);
      if (!isOwn(before) && !mayHold) throw new Unclear('改变一个已有的对象，可能影响文件或设置');
      this.evaluate(target);
    } else throw new Unclear(UNKNOWN_CODE);
  }
}

/** The name of a variable: whichever part of the command has it, it counts as the same. */
const plainVariable = (node: Node) => node.get('VariablePath').replace(/^(global|script|local):/i, '');

/** The name of a type in brackets. */
function typeOf(node: Node): string {
  if (node.kind !== 'TypeExpression' && node.kind !== 'TypeConstraint') throw new Unclear(UNKNOWN_CODE);
  return node.get('TypeName');
}

/** The name behind a dot, if it is written there. */
function memberName(node: Node): string {
  if (node.kind !== 'StringConstantExpression') throw new Unclear(UNKNOWN_CODE);
  return node.get('Value');
}

const makesObjects = (type: string) => /^(system\.management\.automation\.)?pscustomobject(\[\])?$/i.test(type);

/**
 * Whether this is a table with fixed names, none of which makes its objects pass for others: PowerShell adds properties to
 * files that open what such an object names.
 */
function isPlainTable({ kind, children }: Node): boolean {
  if (kind === 'ConvertExpression') return isPlainTable(children[1]!);
  const names = children.filter((_child, index) => index % 2 === 0);
  return (
    kind === 'Hashtable' &&
    names.every((name) => name.kind === 'StringConstantExpression' && !/^pstypename$/i.test(name.get('Value')))
  );
}

/** Whether it is a number, or nothing. */
const isNumeric = ({ is, texts }: Value) =>
  is === 'number' || texts?.every((text) => /^\d*$/.test(text.replaceAll(SOME_NUMBER, ''))) === true;

const isOwn = ({ is }: Value) => is === 'table' || is === 'list';

/** What is known of a property. */
export function propertyOf(owner: Value, property: string): Value {
  if (property === 'path' && owner.texts && /^[~\0]$/.test(owner.texts.join())) return owner;
  if (owner.is === 'files') {
    if (/^(fullname|pspath|path)$/.test(property)) return { ...FILES, isText: true };
    if (property === 'name') return known('*');
    if (property === 'directoryname') return { ...TEXT, isLocal: true };
    if (/^(basename|extension|pschildname|line|filename|hash)$/.test(property)) return TEXT;
    return ANYTHING;
  }
  if (owner.is === 'picture' && /^(width|height)$/.test(property)) return UNKNOWN_NUMBER;
  if (owner.is === 'picture' && property === 'param') return LIST;
  if (owner.is === 'data' || (owner.is === 'objects' && property === 'name')) return DATA;
  return owner.is === 'objects' ? OBJECTS : ANYTHING;
}

/** What is known of any property. It does no harm itself, but what its own properties are told may. */
export function unknownProperty({ is }: Value): Value {
  if (is !== 'data' && is !== 'table') throw new Unclear(UNKNOWN_CODE);
  return is === 'data' ? OBJECTS : ANYTHING;
}

const numberIn = ({ is, texts }: Value) => (is === 'number' && texts?.length === 1 ? Number(texts[0]) : NaN);
