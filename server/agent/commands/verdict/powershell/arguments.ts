import { type Call, HERE, newCall, SOME_NUMBER, Unclear, type Word } from '../call.ts';
import type { Program } from '../program.ts';
import { propertyOf, unknownProperty } from './expressions.ts';
import { nameOf, programOf } from './programs.ts';
import {
  ANYTHING,
  concatenated,
  DATA,
  FILES,
  flattened,
  isData,
  isSimple,
  itemOf,
  known,
  LINES,
  LIST,
  now,
  OBJECTS,
  oneOf,
  TEXT,
  type Value,
} from './values.ts';

/** An argument of a command: either the word that stands there, or what is known of a value. */
export interface Argument {
  word?: Word;
  value?: Value;
  /** What code in braces gives. */
  result?: Value | undefined;
  /** Whether it may be the name of any property. */
  isOpen?: boolean;
}

/** The most calls that one may stand for, as its arguments may have several values. */
const MOST_CALLS = 3000;

/** `New-Item -Path a -Name b` makes `a\b`. */
function withWholePath(args: readonly Argument[]): readonly Argument[] {
  const placeOf = (option: string) =>
    args.findIndex(({ word }) => word && !word.isValue && word.text.toLowerCase().replace(':', '') === option);
  const [folder, name] = [placeOf('-path'), placeOf('-name')];
  if (name < 0) return args;
  const isPart = (index: number, start: number) => start >= 0 && (index === start || index === start + 1);
  const others = args.filter((_argument, index) => !isPart(index, folder) && !isPart(index, name));
  // A folder that stands alone.
  const isLoose = others.some(
    ({ value }, index) => value && !/^-(item)?type:?$|^-value:?$/i.test(others[index - 1]?.word?.text ?? ''),
  );
  const parts = [
    isLoose ? TEXT : folder < 0 ? known(HERE) : (args[folder + 1]?.value ?? TEXT),
    known('\\'),
    args[name + 1]?.value ?? TEXT,
  ];
  return [...others, { word: { text: '-Path' } }, { value: concatenated(parts) }];
}

/** All calls that a command with these arguments may stand for. */
export function callsOf(name: string, args: readonly Argument[]): Call[] {
  const program = programOf(name);
  let calls: Word[][] = [[{ text: name }]];
  for (const { word, value } of nameOf(name) === 'new-item' ? withWholePath(args) : args) {
    const words = word ? [word] : wordsFor(value!, program);
    if (calls.length * words.length > MOST_CALLS) throw new Unclear();
    calls = calls.flatMap((call) => words.map((next) => [...call, next]));
  }
  return calls.map((words) => ({ ...newCall(), words }));
}

/** The words that a value may be as an argument. */
export function wordsFor(value: Value, program?: Program): Word[] {
  const isValue = true;
  if (value.is === 'files') return [{ text: '*', open: true, isJudged: true, isValue }];
  const { texts, isList } = value;
  // Windows PowerShell hands quotes to programs in a way that makes other arguments of them.
  const isSplit = !program?.isCmdlet && texts?.some((text) => /"|\s.*\\$/s.test(text));
  if (
    !texts?.length ||
    isSplit ||
    (isList && !program?.isCmdlet) ||
    (texts.length > 1 && program?.operands === 'texts')
  )
    return [{ text: '', open: true, isValue }];
  // A command that writes each file has to be free to write each.
  const isJoined = isList && !program!.writes && !texts.some((text) => text.includes(','));
  const writes = !program || /^(first|items|files)$/.test(program.writes ?? '');
  return (isJoined ? [texts.join(',')] : texts).map((text) => ({
    text: writes ? text : text.replaceAll(SOME_NUMBER, '*'),
    isValue,
  }));
}

/** What the verdict has to know of objects in the pipe. */
export const inputOf = (value: Value): Call['input'] =>
  value.is === 'files' || value.is === 'objects' ? value.is : isSimple(value) ? 'lines' : 'anything';

/** Whether no argument is code or holds a file. */
export const areData = (args: readonly Argument[]) =>
  args.every(({ word, value }) => (value ? isData(value) : !word!.isValue));

/** What is known of that which a command prints. */
export function outputOf(
  name: string,
  program: Program | undefined,
  args: readonly Argument[],
  input: Value = ANYTHING,
): Value | undefined {
  const values = args.flatMap(({ value }) => value ?? []);
  switch (name) {
    case 'write-output':
      return flattened(values);
    case 'foreach-object':
      return flattened(args.flatMap(({ result }) => result ?? []));
    case 'get-location':
      return known(HERE);
    case 'new-object':
      return LIST;
    case 'get-date':
      if (args.length === 0) return { ...DATA, isNow: true };
      return args.length === 2 && /^-format$/i.test(args[0]!.word?.text ?? '') ? now(values[0]) : DATA;
    case 'join-path':
      return joinPath(args);
    case 'split-path':
      return splitPath(args);
    case 'group-object':
      return input.is === 'data' && args.every((arg) => (arg.result ? isData(arg.result) : areData([arg])))
        ? DATA
        : ANYTHING;
    case 'select-object':
      return selected(args, input);
  }
  if (!program?.isCmdlet) return TEXT;
  const { pipeOutput, pipeInput } = program;
  if (pipeOutput === 'input') return input;
  if (pipeOutput) return { files: FILES, lines: LINES, data: DATA, objects: OBJECTS }[pipeOutput];
  // What names files may give them.
  return pipeInput || !program.operands ? ANYTHING : OBJECTS;
}

function joinPath(args: readonly Argument[]): Value {
  const order = args.map(({ word }) => word?.text ?? 'value').join(' ');
  if (!/^(-path:? )?value (-childpath:? )?value$/i.test(order)) return TEXT;
  const [folder, name] = args.flatMap(({ value }) => value ?? []);
  const path = concatenated([folder!, known('\\'), name!]);
  // Without that drive, there is no path at all.
  return path.texts?.some((text) => text.includes(':')) ? oneOf([path, known('')]) : path;
}

/** The folder that a path leads to, or with `-Leaf` the name in it. */
function splitPath(args: readonly Argument[]): Value {
  const order = args.map(({ word }) => word?.text.toLowerCase() ?? 'value').join(' ');
  const [path] = args.flatMap(({ value }) => value ?? []);
  if (!path || !/^value( -(parent|leaf))?$/.test(order)) return LINES;
  const isLeaf = order.endsWith('-leaf');
  if (path.isText && !isLeaf) return { ...TEXT, isLocal: true };
  const parts = path.isList ? [] : (path.texts ?? []).map((text) => /^([^/]*[^\\/])\\([^\\/]+)$/.exec(text));
  return parts.length > 0 && parts.every((part) => part)
    ? known(...parts.map((part) => part![isLeaf ? 2 : 1]!))
    : LINES;
}

/** What `Select-Object` gives: whole objects, some of their properties, or one. */
function selected(args: readonly Argument[], input: Value): Value {
  let option = '';
  let output: Value = input;
  for (const { word, value } of args) {
    if (word && !word.isValue) option = word.text.toLowerCase().replace(/:$/, '');
    else {
      const names = value?.texts ?? [];
      if (option.startsWith('-expand'))
        output = names.length === 1 ? propertyOf(itemOf(input), names[0]!.toLowerCase()) : unknownProperty(input);
      else if (!/^-(first|last|skip|index)$/.test(option)) {
        const isPlain = value && (value.texts || (input.is === 'data' && isData(value)));
        if (!isPlain) return ANYTHING;
        output = /^(files|data|objects)$/.test(input.is) ? { is: input.is } : ANYTHING;
      }
      option = '';
    }
  }
  return output;
}
