/** Gives records ids of their own: older versions, plug-ins and edited files leave out or repeat them. */
import { fingerprint } from './fingerprint.ts';

type Stored = Record<string, any>;

/** An id made of what the record says, so that each start, device and import gives it the same. */
export function idFor(prefix: string, said: string): string {
  const [, one, other = ''] = fingerprint(said).split('.');
  return `${prefix}_${one}_${other.padStart(5, '0').slice(-5)}`;
}

/**
 * Completes a list of ids: missing and repeated ones are replaced. `newId` is asked again until it names a free one.
 */
export function ownIds(given: readonly unknown[], newId: (index: number, times: number) => string): string[] {
  const known = new Set(given);
  const taken = new Set<string>();
  return given.map((id, index) => {
    let own = typeof id === 'string' ? id : '';
    if (!own || taken.has(own)) {
      for (let times = 0; known.has((own = newId(index, times))); times++);
      known.add(own);
    }
    taken.add(own);
    return own;
  });
}

/** All that a record says, except its id. */
export const contentOf = (record: Stored) =>
  JSON.stringify(
    Object.entries(record)
      .filter(([name]) => name !== 'id')
      .toSorted(([one], [other]) => (one < other ? -1 : 1)),
  );

/**
 * Gives records their missing ids, and replaces those with a repeated id by copies. `says` tells which records are the
 * same.
 */
export function withOwnIds<T extends Stored>(
  records: readonly T[],
  prefix = 'record',
  says = contentOf,
): (T & { id: string })[] {
  /** How often records have said the same: each gets an id of its own. */
  const repeated = new Map<string, number>();
  const ids = ownIds(
    records.map(({ id }) => id),
    (index) => {
      const said = says(records[index]!);
      const times = repeated.get(said) ?? 0;
      repeated.set(said, times + 1);
      return idFor(prefix, said + (times || ''));
    },
  );
  return records.map((record, index) => {
    const id = ids[index]!;
    // The same object may stand in the list twice.
    const isRepeated = typeof record.id === 'string' && record.id !== '' && record.id !== id;
    return isRepeated ? { ...record, id } : Object.assign(record, { id });
  });
}
