/** A version: any number of numeric groups, then perhaps the tag of a pre-release. */
const VERSION = /^(\d+(?:\.\d+)*)(?:-([A-Za-z\d.-]+))?$/;

/**
 * 1 when `a` is the newer version, -1 when `b` is, 0 when they are equal, and null when one of them can't be read.
 * The order is that of semantic versioning.
 */
export function compareVersions(a: string, b: string): -1 | 0 | 1 | null {
  const [, numbersA, tagA] = VERSION.exec(a.trim()) ?? [];
  const [, numbersB, tagB] = VERSION.exec(b.trim()) ?? [];
  if (numbersA === undefined || numbersB === undefined) return null;
  const groupsA = numbersA.split('.');
  const groupsB = numbersB.split('.');
  for (let at = 0; at < Math.max(groupsA.length, groupsB.length); at += 1) {
    const order = compare(BigInt(groupsA[at] ?? 0), BigInt(groupsB[at] ?? 0));
    if (order) return order;
  }
  if (tagA === tagB) return 0;
  // The finished version is newer than its pre-releases.
  if (tagA === undefined) return 1;
  if (tagB === undefined) return -1;
  return compareTags(tagA.split('.'), tagB.split('.'));
}

function compareTags(a: string[], b: string[]): -1 | 0 | 1 {
  for (const [at, partA] of a.entries()) {
    const partB = b[at];
    if (partB === undefined) return 1;
    if (partA === partB) continue;
    const isNumberA = /^\d+$/.test(partA);
    const isNumberB = /^\d+$/.test(partB);
    if (isNumberA !== isNumberB) return isNumberA ? -1 : 1;
    const order = isNumberA ? compare(BigInt(partA), BigInt(partB)) : compare(partA, partB);
    if (order) return order;
  }
  return a.length < b.length ? -1 : 0;
}

const compare = <T extends bigint | string>(a: T, b: T) => (a > b ? 1 : a < b ? -1 : 0);
