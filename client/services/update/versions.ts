/** Versions as the tags of releases write them: `v2.1.0`, `2.2.0-rc.1`, `release-2.1.0`. */

interface ParsedVersion {
  nums: number[];
  /** Of a release, empty. */
  pre: string;
}

const VERSION = /^(\d+(?:\.\d+)*)(?:-([a-z\d.-]+))?$/i;
/** Within a longer text, one number alone is none. */
const VERSION_WITHIN = /(?<!\d)(\d+(?:\.\d+)+)(?:-([a-z\d.-]+))?/i;

function parseVersion(tag: string): ParsedVersion | null {
  const text = tag.trim().replace(/^v/i, '');
  const [, nums, pre = ''] = VERSION.exec(text) ?? VERSION_WITHIN.exec(text) ?? [];
  return nums ? { nums: nums.split('.').map(Number), pre } : null;
}

/** Positive when `a` is newer. Null when one of them is no version. */
export function compareVersions(a: string, b: string): number | null {
  const [left, right] = [parseVersion(a), parseVersion(b)];
  if (!left || !right) return null;
  for (let at = 0; at < Math.max(left.nums.length, right.nums.length); at++) {
    const difference = (left.nums[at] ?? 0) - (right.nums[at] ?? 0);
    if (difference !== 0) return Math.sign(difference);
  }
  // A release is newer than what led to it.
  if (!left.pre || !right.pre) return Number(!left.pre) - Number(!right.pre);
  return comparePrerelease(left.pre.split('.'), right.pre.split('.'));
}

function comparePrerelease(a: readonly string[], b: readonly string[]): number {
  for (const [at, left] of a.entries()) {
    const right = b[at];
    if (right === undefined) return 1;
    const order = compareIdentifiers(left, right);
    if (order !== 0) return order;
  }
  return a.length < b.length ? -1 : 0;
}

/** Numbers are older than words. */
function compareIdentifiers(a: string, b: string): number {
  const [isNumber, isOtherNumber] = [/^\d+$/.test(a), /^\d+$/.test(b)];
  if (isNumber && isOtherNumber) return Math.sign(Number(a) - Number(b));
  if (isNumber !== isOtherNumber) return isNumber ? -1 : 1;
  if (a === b) return 0;
  return a < b ? -1 : 1;
}
