/**
 * Finds the terms on which a model answers. A refused request costs nothing, so it goes out again in another form: the
 * one that the service asks for, or else a guess. Only what has led to an answer is remembered.
 */
import type { EgressResult } from '../../platform/egress/index.ts';
import { withoutLogin } from '../base-url.ts';
import type { ChatTarget, FunctionTool } from '../types.ts';
import { demandIn } from './demands.ts';
import { refusalIn, refusedWish, UNKNOWN_FIELD, type Refusal } from './refusals.ts';
import { learnTerms, termsOf, type Terms } from './terms.ts';
import { isLoose, refusedTools, SCHEMA_REFUSED } from './tool-schemas.ts';
import { valueOf, type SaidWish, type Wish, type WishKind } from './wishes.ts';

/** A request that was sent on some terms, and what came back. */
interface Attempt {
  result: EgressResult;
  /** What it asked for beyond the talk. */
  said: readonly SaidWish[];
  /** The tools that it offered. */
  tools: readonly FunctionTool[];
}

/** Other terms, with the reason for the log. */
interface Concession {
  terms: Terms;
  reason: string;
}

/** No service needs more hints than this before it answers. */
const MOST_REQUESTS = 10;

/**
 * Asks on the known terms, and on others until the model answers. If none help, the result is the first refusal that
 * wasn't understood, since later ones may complain of our guesses.
 */
export async function onAgreedTerms<Asked extends Attempt>(
  target: ChatTarget,
  thinking: boolean,
  ask: (terms: Terms) => Promise<Asked>,
  mayGuess = true,
): Promise<Asked> {
  const known = termsOf(target, thinking);
  const trial = trialOf(known);
  let terms = trial?.terms ?? known;
  let puzzling: Asked | null = null;
  let chances = 0;
  for (let requests = 1; ; requests += 1) {
    const attempt = await ask(terms);
    // A summary, for one, offers no tools, so it can't show whether they are taken.
    if (trial && terms === trial.terms && !asksFor(trial.kind, attempt)) terms = known;
    const refusal = refusalIn(attempt.result);
    if (attempt.result.ok && !refusal) {
      // Another request may have found out more since this one was sent.
      const isNews = requests > 1 || termsOf(target, thinking) === known;
      if (chances < 2 && isNews) learnTerms(target, thinking, terms);
      return attempt;
    }

    let next: Concession | null = null;
    if (refusal?.isWorthGuessing && terms === trial?.terms)
      next = { terms: trial.failed, reason: '刚恢复的参数还是不行' };
    else if (refusal && CHANCE.test(refusal.words)) next = afterChance(terms, attempt, ++chances);
    else if (refusal) next = concede(refusal, terms, attempt);
    if (!next) {
      next =
        withoutFormat(terms, known, attempt) ?? (mayGuess && refusal?.isWorthGuessing ? guess(terms, attempt) : null);
      if (next) puzzling ??= attempt;
    }
    if (!next || requests === MOST_REQUESTS) return puzzling ?? attempt;
    console.warn(`[Provider] 请求被拒绝，换个写法重发：${next.reason} (base=${withoutLogin(target.baseUrl)})`);
    terms = next.terms;
  }
}

/** What was left out on a guess comes back in this order: first what is missed most. */
const RETURNING: readonly WishKind[] = [
  'tools',
  'thinking',
  'effort',
  'stream',
  'temperature',
  'top_p',
  'limit',
  'usage',
];

/**
 * The known terms with one thing more that was only left out on a guess: the refusal may have been chance. Null if there is
 * none.
 */
function trialOf(known: Terms): { kind: WishKind; terms: Terms; failed: Terms } | null {
  const kind = RETURNING.find((one) => known.doubted.includes(one));
  if (!kind) return null;
  const doubted = known.doubted.filter((other) => other !== kind);
  return {
    kind,
    terms: { ...known, doubted, without: new Set([...known.without].filter((other) => other !== kind)) },
    failed: { ...known, doubted },
  };
}

/** A model that was offered tools has written a broken call. Another time it may not. */
const CHANCE = /tool_use_failed|failed to call a function/;

function afterChance(terms: Terms, { tools }: Attempt, chances: number): Concession | null {
  if (chances === 1) return { terms, reason: '模型写坏了一次工具调用' };
  if (tools.length === 0) return null;
  return { terms: withoutWishes(terms, ['tools']), reason: '模型又写坏了工具调用，这一次不带工具' };
}

const withoutWishes = (terms: Terms, kinds: readonly WishKind[]): Terms => ({
  ...terms,
  without: new Set([...terms.without, ...kinds]),
});

/** The terms that a refusal asks for; null if its words aren't understood. */
function concede(refusal: Refusal, terms: Terms, attempt: Attempt): Concession | null {
  return (
    otherFormat(refusal, terms, attempt) ??
    otherSchemas(refusal, terms, attempt) ??
    otherWish(refusal, terms, attempt) ??
    otherMessages(refusal, terms)
  );
}

/** The words by which a service recommends ways of a wish that weren't open before. */
const adviceOn = ({ ways }: Wish, words: string, terms: Terms): string[] =>
  ways.flatMap(({ advisedAs: name = '' }) => (name && words.includes(name) && !terms.advised.has(name) ? name : []));

/** Some of OpenAI's models take tools only in this format, or only while they don't think. */
function otherFormat({ words }: Refusal, terms: Terms, { said }: Attempt): Concession | null {
  const canStopThinking = said.some((wish) => wish.kind === 'thinking' && adviceOn(wish, words, terms).length > 0);
  if (terms.format || canStopThinking || !/\/responses\b/.test(words)) return null;
  return { terms: { ...terms, format: 'openai-responses' }, reason: '改用 /responses' };
}

function otherSchemas({ words }: Refusal, terms: Terms, { tools }: Attempt): Concession | null {
  if (!SCHEMA_REFUSED.test(words)) return null;
  if (!terms.needsFullSchemas && tools.some(isLoose))
    return { terms: { ...terms, needsFullSchemas: true }, reason: '补全工具的参数说明' };
  const refused = refusedTools(words, tools);
  if (refused.length === 0) return null;
  const others = new Set([...terms.refusedTools, ...refused]);
  return { terms: { ...terms, refusedTools: others }, reason: `去掉工具 ${refused.join('、')}` };
}

/** Says the refused wish in another way, or goes without it where no way would help. */
function otherWish(refusal: Refusal, terms: Terms, { said }: Attempt): Concession | null {
  const { words } = refusal;
  const found = refusedWish(refusal, said);
  if (!found) return asAdvised(words, terms, said);
  const { wish, fields } = found;
  const reason = `不接受 ${fields.join('、') || wish.kind}`;
  if (wish.isNeeded) return terms.without.has(wish.kind) ? null : { terms: withoutWishes(terms, [wish.kind]), reason };
  if (wish.kind === 'tools') return { terms: withoutWishes(terms, ['tools']), reason: `${reason}，改用文本标签` };
  if (fields.length === 0 && /not support thinking/.test(words))
    return { terms: withoutWishes(terms, ['thinking', 'effort']), reason };

  const advised = new Set([...terms.advised, ...adviceOn(wish, words, terms)]);
  // Where several fields say the same and only some are refused, it isn't for what they say.
  const isOneOfSeveral = fields.length < Object.keys(wish.fields).length;
  if (fields.length > 0 && (isOneOfSeveral || UNKNOWN_FIELD.test(words)))
    return { terms: { ...terms, advised, unknownFields: new Set([...terms.unknownFields, ...fields]) }, reason };
  const refusedValues = new Set([...terms.refusedValues, valueOf(wish.kind, wish.fields)]);
  return { terms: { ...terms, advised, refusedValues }, reason };
}

/** Says what was left out so far in a way that the service recommends, though it has named none of the request's fields. */
function asAdvised(words: string, terms: Terms, said: readonly SaidWish[]): Concession | null {
  const advice = said.filter((wish) => !hasFields(wish)).flatMap((wish) => adviceOn(wish, words, terms));
  if (advice.length === 0) return null;
  return {
    terms: { ...terms, advised: new Set([...terms.advised, ...advice]) },
    reason: `照它说的用 ${advice.join('、')}`,
  };
}

function otherMessages({ words }: Refusal, terms: Terms): Concession | null {
  const demand = demandIn(words, terms.demands);
  if (!demand) return null;
  // The rest of the text may quote the conversation, which the log must not hold.
  const [complaint] = demand.complaint.exec(words)!;
  return { terms: { ...terms, demands: [...terms.demands, demand] }, reason: `对消息的要求：${complaint}` };
}

/** What is left out of a refused request when its refusal isn't understood: first this, then that as well. */
const GUESSES: readonly (readonly WishKind[])[] = [
  ['thinking', 'effort', 'temperature', 'top_p'],
  ['tools', 'limit', 'usage', 'stream'],
];

function guess(terms: Terms, attempt: Attempt): Concession | null {
  const isOpen = (kind: WishKind) => !terms.without.has(kind) && asksFor(kind, attempt);
  const left = GUESSES.map((kinds) => kinds.filter(isOpen)).find((kinds) => kinds.length > 0);
  if (!left) return null;
  return {
    // The other format was only for the tools.
    terms: {
      ...withoutWishes(terms, left),
      doubted: [...left, ...terms.doubted],
      format: left.includes('tools') ? undefined : terms.format,
    },
    reason: `看不懂原因，试着去掉 ${left.join('、')}`,
  };
}

/** Gives up another format that the address turns out not to have, and with it the tools. */
function withoutFormat(terms: Terms, known: Terms, { result }: Attempt): Concession | null {
  const isNew = terms.format !== undefined && terms.format !== known.format;
  if (!isNew || ![404, 405, 500, 501].includes(result.status)) return null;
  return { terms: { ...withoutWishes(terms, ['tools']), format: undefined }, reason: '没有 /responses，改用文本标签' };
}

const asksFor = (kind: WishKind, { said }: Attempt) => said.some((wish) => wish.kind === kind && hasFields(wish));

const hasFields = ({ fields }: SaidWish) => Object.keys(fields).length > 0;
