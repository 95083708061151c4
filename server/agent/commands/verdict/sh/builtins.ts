import { Unclear } from '../call.ts';
import { isNumber, type ShWord } from './output.ts';

/**
 * The files that `test` and `printf` look at. Both may calculate with their arguments, and in some shells `a[$(rm x)]`
 * then runs a command. So only numbers may stand there.
 */
export function filesOfBuiltin([name, ...args]: ShWord[]): ShWord[] {
  if (name?.text === 'printf') return filesOfPrintf(args);
  if (name?.text === 'test') return filesOfTest(args);
  return name?.text === '[' && args.at(-1)?.text === ']' ? filesOfTest(args.slice(0, -1)) : [];
}

function filesOfTest(args: ShWord[]): ShWord[] {
  const words = args[0]?.text === '!' ? args.slice(1) : args;
  const [left, right] = [words[0], words.at(-1)];
  const operator = words.at(-2);
  // With more words than it seems, another one could be the operator.
  if (!left || !right || !operator || operator.open || words.some((word) => word.splits)) throw new Unclear();
  const calculates = /^-(eq|ne|gt|ge|lt|le)$/.test(operator.text);
  if (words.length === 2 && /^-[fdesrwxhLS]$/.test(operator.text)) return [right];
  if (words.length === 2 && /^-[nz]$/.test(operator.text)) return [];
  if (words.length === 3 && /^-[no]t$/.test(operator.text)) return [left, right];
  if (words.length === 3 && (calculates ? isNumber(left) && isNumber(right) : /^!?=$/.test(operator.text))) return [];
  throw new Unclear();
}

function filesOfPrintf([format, ...args]: ShWord[]): ShWord[] {
  const isPlain = (word: ShWord) =>
    isNumber(word) || (!word.open && !/[\w$[(`]/.test(word.text.replace(/^-?[\d.]+$/, '')));
  // Other placeholders than `%s` calculate.
  const allowed = args.every(isPlain) ? /^([^%]|%%|%-?\d*(\.\d+)?[sdf])*$/ : /^([^%]|%%|%-?\d*s)*$/;
  if (!format || format.open || format.splits || !allowed.test(format.text) || format.text.startsWith('-'))
    throw new Unclear();
  return [];
}
