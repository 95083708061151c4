/**
 * On which terms each model at each address answers, as far as that has shown in the last day. It is never stored: one odd
 * refusal must not hold for good.
 */
import type { ChatApiFormat } from '../../state/config/formats.ts';
import { stripChatFunctionSuffix } from '../base-url.ts';
import type { ChatTarget } from '../types.ts';
import type { Demand } from './demands.ts';
import type { KnownWays, WishKind } from './wishes.ts';

export interface Terms extends KnownWays {
  /** Those of `without` that were left out on a guess. They are tried again one by one. */
  readonly doubted: readonly WishKind[];
  /** The format in which the model does what is asked, if not in the one that is set. */
  readonly format?: ChatApiFormat | undefined;
  readonly demands: readonly Demand[];
  /** Whether the tools' schemas have to be written out in full. */
  readonly needsFullSchemas: boolean;
  /** The names of tools that the service doesn't take. */
  readonly refusedTools: ReadonlySet<string>;
}

export const NOTHING_KNOWN: Terms = {
  without: new Set(),
  unknownFields: new Set(),
  refusedValues: new Set(),
  advised: new Set(),
  doubted: [],
  demands: [],
  needsFullSchemas: false,
  refusedTools: new Set(),
};

/** Identifies a model at an address. */
type Model = Pick<ChatTarget, 'baseUrl' | 'model'>;

const keyOf = ({ baseUrl, model }: Model) => `${stripChatFunctionSuffix(baseUrl)}|${model.trim()}`;

/** Then the model is asked for everything again: a service that had a bad hour must not cost her the tools for good. */
const FORGOTTEN_AFTER_MS = 24 * 3_600_000;

const known = new Map<string, { terms: Terms; since: number }>();
// A model takes other values while it thinks, and may demand more.
const nameOf = (model: Model, thinking: boolean) => `${keyOf(model)}|${thinking}`;

function knownOf(model: Model, thinking: boolean) {
  const found = known.get(nameOf(model, thinking));
  return found && Date.now() - found.since < FORGOTTEN_AFTER_MS ? found : undefined;
}

export const termsOf = (model: Model, thinking: boolean): Terms => knownOf(model, thinking)?.terms ?? NOTHING_KNOWN;

/** Whether the model has answered, or its service's list has told its terms. */
export const isKnown = (model: Model, thinking: boolean) => knownOf(model, thinking) !== undefined;

export function learnTerms(model: Model, thinking: boolean, terms: Terms) {
  const { since = Date.now() } = knownOf(model, thinking) ?? {};
  known.set(nameOf(model, thinking), { terms, since });
}

/** Whether this model may get tools: its service hasn't refused them so far. */
export const toolsAllowedFor = (baseUrl: string, model: string): boolean =>
  [true, false].every((thinking) => !termsOf({ baseUrl, model }, thinking).without.has('tools'));

/** The names of the tools that the model's service doesn't take, such as those with an unusual schema. */
export const refusedToolsOf = (model: Model): ReadonlySet<string> =>
  new Set([true, false].flatMap((thinking) => [...termsOf(model, thinking).refusedTools]));

const callingTools = new Set<string>();

/** Whether the model is known to call tools. Offering them proves nothing: some gateways drop them without a word. */
export const callsTools = (model: Model) => callingTools.has(keyOf(model));
export const noteToolCall = (model: Model) => void callingTools.add(keyOf(model));

const thinkingAnyway = new Set<string>();

/** Whether the model is known to think though it is told not to. Its thoughts then need room in the output limit. */
export const thinksAnyway = (model: Model) => thinkingAnyway.has(keyOf(model));
export const noteThoughts = (model: Model) => void thinkingAnyway.add(keyOf(model));

const wordless = new Map<string, number>();

/** Counts the replies of a model that seemed to consist of thoughts alone, though it shouldn't think. */
export function countWordless(model: Model): number {
  const count = (wordless.get(keyOf(model)) ?? 0) + 1;
  wordless.set(keyOf(model), count);
  return count;
}
