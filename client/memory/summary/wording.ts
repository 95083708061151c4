/** Recognises a memory in other words, and one that is no longer so. */
import { numberOf } from '../../base/chinese-numbers.ts';

/** The text without what differs from one writing to the next. */
export const keyOf = (text: string) => text.replace(/\s|(?<![。.！!])[。.！!]+$/g, '').toLowerCase();

/** Words that come and go with the wording. */
const LIGHT = /用户|双方|两人|现在|目前|已经|如今|[\p{P}的了在是对有会很也都和与跟把着地得]/gu;

const plainText = (text: string) =>
  text.replace(LIGHT, '').replace(/[二三四五六七八九]/g, (digit) => String(numberOf(digit)));

/** A sign that a text says how something isn't, or no longer is. */
export const NOT = /[不没]|取消/;
const NOT_OR_FILLER = /[不没再\s]|约定|取消/g;

/** A text about the user, and not about "用户妹妹". */
const OF_USER = /^用户[对是在住吃喝爱喜养做]/;

/**
 * Whether a text says that another isn't so, or no longer, as in "用户不再住在上海" or "用户对虾过敏，不对花生过敏". Unless
 * it is about the user, only its first clause counts: the others may mean somebody else.
 */
export function denies(text: string, other: string): boolean {
  const clauses = text.split(/[，,；;（(]|而(?=不是)/);
  const two = plainText(other);
  return clauses
    .slice(0, OF_USER.test(text) ? undefined : 1)
    .map(plainText)
    .some(
      (one) => NOT.test(one) !== NOT.test(two) && one.replace(NOT_OR_FILLER, '') === two.replace(NOT_OR_FILLER, ''),
    );
}

/** Two wordings of the same mostly share more of their characters, and pairs of them, than this, two facts less. */
const ALIKE = 0.4;

/**
 * Gives the one of the texts that another puts in other words. Undefined if it is like none, or differs from it in a
 * number or a "not".
 */
export function sourceAmong(texts: readonly string[]): (text: string) => string | undefined {
  const sources = texts.map(featuresOf);
  // By part, which texts have it. To compare each pair of texts would hold up the page for seconds.
  const places = new Map<string, number[]>();
  for (const [at, { parts }] of sources.entries())
    for (const part of parts) if (!places.get(part)?.push(at)) places.set(part, [at]);
  return (text) => {
    const own = featuresOf(text);
    const shared = sources.map(() => 0);
    for (const part of own.parts) for (const at of places.get(part) ?? []) shared[at]! += 1;
    const scores = sources.map(({ parts }, at) => shared[at]! / Math.sqrt(own.parts.size * parts.size));
    const best = scores.reduce((first, score, at) => (score > (scores[first] ?? ALIKE) ? at : first), -1);
    const source = sources[best];
    return source?.isNegative === own.isNegative && agree(source.numbers, own.numbers) ? texts[best] : undefined;
  };
}

function featuresOf(text: string) {
  const plain = plainText(text);
  // Allergies are told apart by their causes alone.
  const words =
    plain
      .replace('过敏', '')
      .toLowerCase()
      .match(/[a-z]+|\d+|\S/g) ?? [];
  return {
    parts: new Set([...words, ...words.slice(1).map((word, at) => words[at] + word)]),
    numbers: plain.match(/\d+/g) ?? [],
    isNegative: NOT.test(plain),
  };
}

/** Whether one of two wordings has all numbers of the other. */
const agree = (one: readonly string[], other: readonly string[]) =>
  one.every((number) => other.includes(number)) || other.every((number) => one.includes(number));
