import { compareVersions } from '../../../common/versions.ts';

const VERSION = /^\d+(?:\.\d+)*(?:-[a-z\d.-]+)?$/i;
/** A version within a longer text. One number alone is none. */
const VERSION_WITHIN = /(?<!\d)\d+(?:\.\d+)+(?:-[a-z\d.-]+)?/i;

/** The version in a release's tag, such as `v2.1.0`, `2.2.0-rc.1` or `release-2.1.0`; empty when there is none. */
function versionIn(tag: string): string {
  const text = tag.trim().replace(/^v/i, '');
  return VERSION.test(text) ? text : (VERSION_WITHIN.exec(text)?.[0] ?? '');
}

/** 1 when the release `a` is newer than `b`, -1 when it is older, and null when one of them is no version. */
export const compareReleases = (a: string, b: string) => compareVersions(versionIn(a), versionIn(b));
