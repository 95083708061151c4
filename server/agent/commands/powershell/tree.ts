import { parseJson } from '../../../../common/json.ts';

/**
 * What is asked of the nodes, by their kinds, beside their place in the text: properties of the parser's classes, which
 * 5.1 has under the same names.
 */
const ASKED = {
  AssignmentStatement: 'Operator',
  BinaryExpression: 'Operator',
  Command: 'InvocationOperator',
  CommandParameter: 'ParameterName',
  ExpandableStringExpression: 'StringConstantType',
  InvokeMemberExpression: 'Static',
  MemberExpression: 'Static',
  NamedBlock: 'BlockKind',
  Pipeline: 'Background',
  StringConstantExpression: 'Value StringConstantType',
  SwitchStatement: 'Flags',
  TypeConstraint: 'TypeName',
  TypeExpression: 'TypeName',
  UnaryExpression: 'TokenKind',
  VariableExpression: 'VariablePath Splatted',
};

/** Commands of people have a few hundred nodes at most. */
const MOST_NODES = 5000;

/**
 * A function in PowerShell that gives the syntax tree of a text, without running any of it: one row for each node. It fails
 * where PowerShell may only do what a company allows.
 */
export const READ_TREE = `
$askedOfNodes = @{
${Object.entries(ASKED)
  .map(([kind, names]) => `  ${kind}Ast = ${names.replace(/\w+/g, "'$&'").replaceAll(' ', ', ')}`)
  .join('\n')}
}
function Read-Tree($text) {
  $tokens = $null
  $errors = $null
  $tree = [Management.Automation.Language.Parser]::ParseInput($text, [ref]$tokens, [ref]$errors)
  if ($errors) { return 'null' }
  $nodes = @($tree.FindAll({ $true }, $true))
  if ($nodes.Count -gt ${MOST_NODES}) { return 'null' }
  $places = @{}
  $rows = foreach ($node in $nodes) {
    $kind = $node.GetType().Name
    $row = "\`"$kind\`"", $(if ($node.Parent) { $places[$node.Parent] } else { -1 }), $node.Extent.StartOffset, $node.Extent.EndOffset
    foreach ($name in $askedOfNodes[$kind]) {
      $row += '"' + [Convert]::ToBase64String([Text.Encoding]::Unicode.GetBytes([string]$node.$name)) + '"'
    }
    $places[$node] = $places.Count
    '[' + ($row -join ',') + ']'
  }
  '[' + ($rows -join ',') + ']'
}
`;

/** A part of a command, as PowerShell understands it. */
export interface Node {
  /** The name of the parser's class, without its end `Ast`. */
  kind: string;
  /** Where it stands in the command. */
  from: number;
  to: number;
  /** In the order in which they are written. */
  children: Node[];
  /** The properties that `ASKED` has for this kind. */
  get(name: string): string;
}

type Row = [kind: string, parent: number, from: number, to: number, ...values: string[]];

/** A PowerShell that calls one of our functions, and completes with what it prints. */
interface Answerer {
  ask(name: string, text: string): Promise<string | undefined>;
}

/** What PowerShell makes of a command. Undefined if there is no answer, or if it isn't safe to ask. */
export const readTree = async (command: string, powerShell: Answerer | undefined): Promise<string | undefined> =>
  reachesOut(command) ? undefined : powerShell?.ask('Read-Tree', command);

/** The syntax tree in PowerShell's answer. Undefined if there is none. */
export function parseTree(answer: string): Node | undefined {
  const rows = (parseJson(answer) as Row[] | null) ?? [];
  const nodes: Node[] = [];
  for (const [name, parent, from, to, ...values] of rows) {
    const kind = name.replace(/Ast$/, '');
    const names = ASKED[kind as keyof typeof ASKED]?.split(' ') ?? [];
    const get = (asked: string) => Buffer.from(values[names.indexOf(asked)]!, 'base64').toString('utf16le');
    const node = { kind, from, to, children: [], get };
    nodes[parent]?.children.push(node);
    nodes.push(node);
  }
  for (const { children } of nodes) children.sort((a, b) => a.from - b.from);
  return nodes[0];
}

/**
 * Whether the parser might go to files, or even other computers, while it reads a text: for `using module` and `using
 * assembly`, for `configuration` and `workflow`, and for a type's name with a comma, behind which a library may stand.
 * Letters that only resemble others, and escaped ones, don't make these words. This is about the text alone, so it also
 * finds them in quotes.
 */
function reachesOut(text: string): boolean {
  if (/\busing\b[^]*\b(module|assembly)\b|\b(configuration|workflow)\b/i.test(text)) return true;
  // Names in brackets are harmless without a comma. What is left may hold others, or comments.
  let rest = text;
  for (let depth = 0; depth < 3; depth++) rest = rest.replace(/\[[^[\],`#]*\]/g, '');
  // These can't begin a type's name: `[0, 1]`, `["a", "b"]`.
  const open = /\[\s*(?![\s\d'"$({@^\\+*?[\]-])/.exec(rest);
  return open !== null && rest.includes(',', open.index);
}
