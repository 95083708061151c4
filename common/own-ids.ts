/** Lists whose records have to be told apart, though older versions, plug-ins and edited files leave out or repeat ids. */
import { fingerprint } from './fingerprint.ts';

type Stored = Record<string, any>;

/** Made of what the record says, so that each start, device and import gives it the same. */
export function idFor(prefix: string, said: string): string {
  const [, one, other = ''] = fingerprint(said).split('.');
  return `${prefix}_${one}_${other.padStart(5, '0').slice(-5)}`;
}

/** These ids, with others for those that are missing or repeated. `newId` is asked again until it names a free one. */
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

/** All that a record says, but for its id. */
export const contentOf = (record: Stored) =>
  JSON.stringify(
    Object.entries(record)
      .filter(([name]) => name !== 'id')
      .toSorted(([one], [other]) => (one < other ? -1 : 1)),
  );

/** Gives records their missing ids. One with a repeated id is replaced by a copy. `says` tells what makes them the same. */
export function withOwnIds<T extends Stored>(
  records: readonly T[],
  prefix = 'record',
  says = contentOf,
): (T & { id: string })[] {
  /** Of records that say the same, each counts. */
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
    // The same object may stand there twice.
    const isRepeated = typeof record.id === 'string' && record.id !== '' && record.id !== id;
    return isRepeated ? { ...record, id } : Object.assign(record, { id });
  });
}
