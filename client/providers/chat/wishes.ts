/**
 * What a chat request asks for beyond the talk itself: thinking or not, tools, a limit. No service takes all of it, and
 * each has its own names, so every wish comes with the ways in which it can be said. Not to think, for one, is
 * `thinking: { type: 'disabled' }`, or `reasoning_effort: 'none'` once a service has advised that.
 */
import { isRecord } from '../../base/json.ts';

/** The members of a request's body in their order; undefined ones are not sent. */
export type RequestBody = Record<string, unknown>;

export type WishKind = 'temperature' | 'top_p' | 'limit' | 'tools' | 'usage' | 'thinking' | 'effort' | 'stream';

export interface Way {
  /** Where there are several, all say the same: a service that refuses one may take the others. */
  fields: RequestBody;
  /** A word by which services recommend this way. It is taken only once one has. */
  advisedAs?: string;
  /** Whether this is second best, for a service that refuses the value of a better way. */
  isCompromise?: boolean;
  /** Whether a model that should not think still does. */
  stillThinks?: boolean;
}

export interface Wish {
  kind: WishKind;
  /** The best first. The last resort is to leave the wish out. */
  ways: readonly Way[];
  /** Whether the format demands it. Then it is never left out, but said in the last way. */
  isNeeded?: boolean;
}

/** A wish that can be said in one way only; none if it has no value. */
export function wish(kind: WishKind, field: string, value: unknown): Wish[] {
  return value === undefined || value === null ? [] : [{ kind, ways: [{ fields: { [field]: value } }] }];
}

/** What is known of how a service takes wishes. */
export interface KnownWays {
  /** What it refuses however it is said. */
  readonly without: ReadonlySet<WishKind>;
  readonly unknownFields: ReadonlySet<string>;
  /** Values that it refuses, by `valueOf`. */
  readonly refusedValues: ReadonlySet<string>;
  /** The words of recommended ways. */
  readonly advised: ReadonlySet<string>;
}

/** How a request says a wish. Without fields, it is left out. */
export interface SaidWish extends Wish {
  fields: RequestBody;
  stillThinks: boolean;
}

/** What is asked for, whichever field says it: another name or format wouldn't help a refused value. */
export const valueOf = (kind: WishKind, fields: RequestBody) => `${kind}=${leavesOf(fields).join()}`;

const leavesOf = (value: unknown): unknown[] => (isRecord(value) ? Object.values(value).flatMap(leavesOf) : [value]);

/** Says a wish in the best way that the service isn't known to refuse. */
export function sayWish(wished: Wish, known: KnownWays): SaidWish {
  const { kind, ways, isNeeded } = wished;
  const knownFields = ({ fields }: Way): RequestBody =>
    Object.fromEntries(Object.entries(fields).filter(([field]) => !known.unknownFields.has(field)));
  const isRefused = (way: Way) => known.refusedValues.has(valueOf(kind, knownFields(way)));
  const isOpen = (way: Way) =>
    Object.keys(knownFields(way)).length > 0 &&
    !isRefused(way) &&
    (!way.advisedAs || known.advised.has(way.advisedAs)) &&
    (!way.isCompromise || ways.some(isRefused));
  const way = known.without.has(kind) ? undefined : ways.find(isOpen);
  if (way) return { ...wished, fields: knownFields(way), stillThinks: way.stillThinks === true };
  return { ...wished, fields: isNeeded ? ways.at(-1)!.fields : {}, stillThinks: true };
}
