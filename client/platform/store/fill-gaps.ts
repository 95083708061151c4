import type { StorePatch } from '../../../common/protocol.ts';
import { parseJson } from '../../base/json.ts';

type WithId = { id: string } & Record<string, unknown>;

/**
 * What of `changes` can be added to `data` without replacing anything: keys that `data` lacks, and
 * records of lists whose ids it doesn't know. Deletions add nothing.
 */
export function fillGaps(data: StorePatch, changes: StorePatch): Record<string, string> {
  const fills: Record<string, string> = {};
  for (const [key, value] of Object.entries(changes)) {
    if (value === null) continue;
    const text = key in data ? withUnknownRecords(data[key] ?? '', value) : value;
    if (text !== null) fills[key] = text;
  }
  return fills;
}

function withUnknownRecords(text: string, otherText: string): string | null {
  const [list, others] = [parseJson(text), parseJson(otherText)];
  const united = areRecords(list) && areRecords(others) ? JSON.stringify(unite(list, others)) : text;
  return united === text ? null : united;
}

const areRecords = (value: unknown): value is WithId[] =>
  Array.isArray(value) && value.every((entry) => typeof entry?.id === 'string');

/** The list with those of the others that it lacks, each behind its predecessor, and the same for the lists in each record. */
function unite(list: WithId[], others: WithId[]): WithId[] {
  const byId = new Map(others.map((other) => [other.id, other]));
  const united = list.map((record) => withUnknownParts(record, byId.get(record.id)));
  const known = new Set(list.map(({ id }) => id));
  for (const [index, other] of others.entries()) {
    if (known.has(other.id)) continue;
    const before = united.findIndex(({ id }) => id === others[index - 1]?.id);
    united.splice(before < 0 ? united.length : before + 1, 0, other);
  }
  return united;
}

function withUnknownParts(record: WithId, other: WithId | undefined): WithId {
  const parts = Object.entries(record).map(([member, value]) => {
    const others = other?.[member];
    return [member, areRecords(value) && areRecords(others) ? unite(value, others) : value];
  });
  return Object.fromEntries(parts);
}
