import type { Node } from '../../powershell/tree.ts';
import { type Call, Unclear } from '../call.ts';
import { callsOf } from './arguments.ts';
import { Commands } from './commands.ts';
import { UNKNOWN_CODE } from './expressions.ts';
import { nameOf, programOf } from './programs.ts';
import { ANYTHING, flattened, handedOn, isSimple, itemOf, many, NUMBER, range, TEXT, type Value } from './values.ts';

/** Settings that change nothing but what is shown. */
const HARMLESS_SETTING =
  /^(\$(ErrorAction|Progress|Warning)Preference\s*=\s*(['"])(SilentlyContinue|Continue|Stop)\3|((\$|\[(System\.)?Console\]::)(Input|Output)Encoding\s*=\s*)+\[(System\.)?Text\.Encoding\]::UTF8)$/i;

/** Reads the syntax tree of a command, and finds the programs that it runs. */
export class PowerShellReader extends Commands {
  /** All programs that the command runs, in their order. */
  read(tree: Node): Call[] {
    while (this.variables.begin()) {
      this.calls = [];
      this.#run(tree);
    }
    // What runs at the same time changes nothing if only one part of the command writes.
    if (this.writers.size < 2) this.calls.forEach((call) => delete call.isConcurrent);
    const has = (name: string, text = /(?:)/) =>
      this.calls.some(
        ({ words }) => nameOf(words[0]?.text ?? '') === name && words.some((word) => text.test(word.text)),
      );
    // To be compared, a text would be cast to such an object, which may lie on another computer.
    if (this.isComparing && has('get-wmiobject')) throw new Unclear();
    // Deep within a process are the variables that it was started with.
    if (
      has('get-process') &&
      (has('convertto-json', /^-depth/i) ||
        (has('convertto-json') && (has('select-object', /[*?[]/) || has('compare-object'))))
    )
      throw new Unclear();
    return this.calls;
  }

  protected run(node: Node): Value | undefined {
    const before = this.isNested;
    this.isNested = true;
    const value = this.#run(node);
    this.isNested = before;
    return value;
  }

  #run(node: Node): Value | undefined {
    const { kind, children } = node;
    switch (kind) {
      case 'ScriptBlock':
        return this.#runAll(children);
      case 'ParamBlock':
        this.parameters(node);
        return undefined;
      case 'NamedBlock':
        if (node.get('BlockKind') !== 'End') throw new Unclear(UNKNOWN_CODE);
        return this.variables.within(() => this.#runAll(children));
      case 'StatementBlock':
        return this.variables.within(() => this.#runAll(children));
      case 'TryStatement':
        return this.#runAll(children);
      case 'IfStatement':
        return this.#runParts(children);
      case 'ReturnStatement':
      case 'ExitStatement':
      case 'ThrowStatement':
        return children[0] && this.run(children[0]);
      case 'BreakStatement':
      case 'ContinueStatement':
        return undefined;
      case 'CatchClause':
        return this.#withItem(ANYTHING, () =>
          this.#runAll(children.filter((child) => child.kind !== 'TypeConstraint')),
        );
      case 'ForStatement':
        return this.#for(children);
      case 'WhileStatement':
      case 'DoWhileStatement':
      case 'DoUntilStatement':
        return this.#repeat(() => this.#runParts(children));
      case 'ForEachStatement':
        return this.#forEach(children as [Node, Node, Node]);
      case 'SwitchStatement':
        return this.#switch(node);
      case 'AssignmentStatement':
        this.#assignment(node);
        return undefined;
      case 'Pipeline':
        return this.#pipeline(node);
      case 'CommandExpression': {
        const [value, ...redirections] = children as [Node, ...Node[]];
        // `$i++` prints nothing.
        const isSilent = value.kind === 'UnaryExpression' && /^\S+(\+\+|--)$/.test(this.textOf(value));
        const result = this.redirected(this.evaluate(value), redirections);
        return isSilent ? undefined : result;
      }
    }
    return this.evaluate(node);
  }

  #runAll(nodes: readonly Node[]): Value | undefined {
    const values = nodes.map((node) => this.#run(node)).filter((value) => value !== undefined);
    return values.length > 1 ? flattened(values) : values[0] && handedOn(values[0]);
  }

  /** Reads blocks, and the conditions before them. */
  #runParts(nodes: readonly Node[]): Value | undefined {
    const blocks: Value[] = [];
    for (const node of nodes) {
      const value = node.kind === 'StatementBlock' ? this.#run(node) : this.run(node);
      if (value && node.kind === 'StatementBlock') blocks.push(value);
    }
    return blocks.length > 1 ? flattened(blocks) : blocks[0];
  }

  #withItem<T>(item: Value, work: () => T): T {
    const before = this.item;
    this.item = item;
    const result = work();
    this.item = before;
    return result;
  }

  /** Reads code that may run several times, or in turns with other code. */
  #repeat(work: () => Value | undefined): Value | undefined {
    const before = this.isConcurrent;
    this.isConcurrent = true;
    const result = this.#interlock(work);
    this.isConcurrent = before;
    return result && many(result);
  }

  /** Reads parts of which an earlier one may open what a later one finds. So all searches also come first. */
  #interlock<T>(work: () => T): T {
    const start = this.calls.length;
    const result = work();
    const searches = this.calls.slice(start).filter(({ words }) => programOf(words[0]?.text ?? '')?.finds);
    if (searches.length > 0) this.calls.splice(start, 0, ...searches);
    this.add([]);
    return result;
  }

  #forEach([variable, list, body]: [Node, Node, Node]): Value | undefined {
    const items = itemOf(this.run(list) ?? ANYTHING);
    return this.#repeat(() =>
      this.variables.within(() => {
        this.assign(variable, items, true);
        return this.#run(body);
      }),
    );
  }

  #for(children: readonly Node[]): Value | undefined {
    const header = children.slice(0, -1).map(this.textOf).join(';');
    // `for ($i = 1; $i -le 12; $i++)`
    const counted = /^\$(\w+)\s*=\s*(\d+);\s*\$\1\s+-l([et])\s+(\d+);\s*\$\1\+\+$/i.exec(header);
    if (!counted) return this.#repeat(() => this.#runParts(children));
    const [, , first, end, last] = counted;
    // When the loop ends, the variable has gone one further.
    const numbers = range(Number(first), Number(last) + (end!.toLowerCase() === 'e' ? 1 : 0));
    const variable = children[0]!.children[0]!;
    return this.#repeat(() =>
      this.variables.within(() => {
        this.assign(variable, itemOf(numbers), true);
        return this.#run(children.at(-1)!);
      }),
    );
  }

  #switch(node: Node): Value | undefined {
    const [condition, ...clauses] = node.children as [Node, ...Node[]];
    const value = this.run(condition) ?? ANYTHING;
    const isFile = node.get('Flags').includes('File');
    this.isComparing = true;
    if (isFile) this.add(callsOf('get-content', [{ value }]));
    // A condition may be code that runs for the comparison.
    const parts = clauses.map((clause) => (clause.kind === 'ScriptBlockExpression' ? clause.children[0]! : clause));
    return this.#repeat(() => this.#withItem(isFile ? TEXT : itemOf(value), () => this.#runAll(parts)));
  }

  #assignment(node: Node) {
    if (HARMLESS_SETTING.test(this.textOf(node))) return;
    const [target, source] = node.children as [Node, Node];
    const start = this.calls.length;
    const value = this.run(source) ?? ANYTHING;
    const isPlain = node.get('Operator') === 'Equals';
    // After an error, the variable keeps its value. These don't make any.
    const isCertain =
      isPlain &&
      !this.isNested &&
      this.calls
        .slice(start)
        .every(({ words }) => /^(join-path|get-location|get-date|write-output)$/i.test(words[0]!.text));
    this.assign(target, isPlain ? value : this.#changed(target, value), isCertain);
  }

  /** What a variable is after `+=` and the like. */
  #changed(target: Node, value: Value): Value {
    const before = target.kind === 'VariableExpression' ? this.evaluate(target) : ANYTHING;
    if (before.isList || before.is === 'files') return flattened([before, value]);
    // A text may also be a list here, to which anything can be added.
    if (before.is === 'number') return before.texts ? NUMBER : before;
    return isSimple(before) && isSimple(value) ? TEXT : ANYTHING;
  }

  #pipeline(node: Node): Value | undefined {
    if (node.get('Background') === 'True') throw new Unclear(UNKNOWN_CODE);
    const { children } = node;
    if (children.length === 1) return this.#element(children[0]!, undefined);
    const before = this.isConcurrent;
    // What stands in brackets in a later part runs before the first.
    return this.#interlock(() => {
      this.isConcurrent = true;
      const output = children.reduce<Value | undefined>(
        (input, child, index) => this.#element(child, index === 0 ? undefined : handedOn(input ?? ANYTHING)),
        undefined,
      );
      this.isConcurrent = before;
      return output;
    });
  }

  #element(node: Node, input: Value | undefined): Value | undefined {
    return node.kind === 'Command' ? this.command(node, input) : this.#run(node);
  }

  protected runBlock(node: Node, items: Value): Value | undefined {
    return this.#repeat(() => this.#withItem(itemOf(items), () => this.#run(node.children[0]!)));
  }
}
