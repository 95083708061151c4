import { partAbove } from '../../../common/parts.ts';
import type { StorePatch } from '../../../common/protocol.ts';

/**
 * What of `changes` can be added to `data` without replacing anything: values that `data` lacks,
 * and records of lists. Deletions add nothing, nor do members to a record that is there.
 */
export function additionsTo(data: StorePatch, changes: StorePatch): StorePatch {
  const added: StorePatch = {};
  for (const [part, text] of Object.entries(changes)) {
    const above = partAbove(part);
    const fits = !above || above in added || data[above]?.endsWith('[]');
    if (text !== null && fits && !(part in data)) added[part] = text;
  }
  return added;
}
