/** Chooses a model of a service in place of one that it doesn't have, or no longer has. */

/** Dates, such as "20250514" or "2025-05-14", and sizes, such as "72b" or "128k": the numbers that are no version. */
const NO_VERSION = /\d{4,}([-_]\d\d)*|\d+(\.\d+)?[bk]\b/g;

/** What a name says beyond the model itself: its owner, its date, or that it is the latest of its line. */
const TRIMMINGS = /^.*\/|[-:@](latest|\d{4,}([-_]\d\d)*)$/g;

/** Words of models that are no good at everyday chat: unfinished, tiny, or made for one kind of work. */
const UNFIT =
  /preview|beta|\bexp\b|nano|tiny|lite\b|\b\d(\.\d+)?b\b|cod(e|ing)|math|reason|think|search|computer|robot|translat/;

/** The model that DeepSeek's own service has in place of those that it once offered. */
export const renewedName = (model: string) =>
  /^deepseek-(chat|reasoner|coder)$/i.test(model) ? 'deepseek-flash' : model;

/** How services call their cheap, their middle and their expensive models. */
const CLASSES = [
  /\b(flash|mini|small|turbo|fast|instant|air|haiku|luna)\b/,
  /\b(medium|sonnet)\b/,
  /\b(pro|plus|max|large|ultra|opus|fable|terra|sol|astra)\b/,
];
const EXPENSIVE = 2;

/**
 * The model that comes closest to the wanted one: the same model under a longer name, else one that is fit for use, of its
 * family and its price, and of these the newest. Undefined if there are no models.
 */
export function closestModel(wanted: string, models: readonly string[]): string | undefined {
  const name = renewedName(wanted).toLowerCase();
  const ranked = models.map((model) => ({ model, rank: rankOf(model.toLowerCase(), name) }));
  return ranked.sort((a, b) => compareRanks(b.rank, a.rank))[0]?.model;
}

/** What speaks for a model, the weightiest first. */
function rankOf(model: string, wanted: string): number[] {
  const [name, wantedName] = [model, wanted].map((each) => each.replace(TRIMMINGS, '')) as [string, string];
  const isFamily = wordsOf(name)[0] === wordsOf(wantedName)[0];
  return [
    Number(name === wantedName),
    Number(!UNFIT.test(model)),
    Number(isFamily),
    Number(costsLike(name, isFamily ? wantedName : '')),
    // The versions of different families say nothing about which one is better.
    isFamily ? versionOf(model) : sizeOf(model),
    likeness(wordsOf(model), wordsOf(wanted)),
    versionOf(model),
    // A dated model is switched off sooner than the one that its line's plain name stands for.
    Number(!/\d{4}/.test(model)),
  ];
}

/** Whether a model's name tells the price of the wanted one. If that tells none, any but an expensive model will do. */
function costsLike(model: string, wanted: string): boolean {
  const [found, expected] = [model, wanted].map((name) => CLASSES.findIndex((words) => words.test(name)));
  return expected === -1 ? found !== EXPENSIVE : found === expected;
}

function compareRanks(a: readonly number[], b: readonly number[]): number {
  const at = a.findIndex((value, index) => value !== b[index]);
  return at < 0 ? 0 : a[at]! - b[at]!;
}

/** The share of words that two names have in common. */
function likeness(a: readonly string[], b: readonly string[]): number {
  const shared = a.filter((word) => b.includes(word)).length;
  return shared / (a.length + b.length - shared || 1);
}

/** The words of a name. Single letters belong to versions and sizes, as in "v3" and "8b". */
const wordsOf = (name: string) => [...new Set(name.replace('latest', '').match(/[a-z]{2,}/g))];

/** The version in a name such as "claude-sonnet-4-5" or "qwen2.5-72b"; 0 without one. */
function versionOf(name: string): number {
  const [version = '0'] = /\d+([.-]\d+)?/.exec(name.replace(NO_VERSION, '')) ?? [];
  return Number(version.replace('-', '.'));
}

/** The billions of parameters in a name such as "gpt-oss-120b"; 0 without them. */
const sizeOf = (name: string): number => Number(/(?<!\d)(\d+)b\b/.exec(name)?.[1] ?? 0);
