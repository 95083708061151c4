/** What becomes of blind changes once the user's data are here. */
import { partAbove, partKey } from '../../../common/parts.ts';
import { SETTINGS_KEY } from '../../../common/protocol/store-keys.ts';
import type { StorePatch } from '../../../common/protocol/store.ts';
import { isRecord, parseJson } from '../../base/json.ts';

export interface Blind {
  patch: StorePatch;
  /** The text of each setting before the user changed it. */
  origins: StorePatch;
}

/** Parts that only the user's choice writes, so their texts are never defaults. */
const CHOICES: ReadonlySet<string> = new Set([
  'ostrel_theme',
  'ostrel_theme_template',
  'ostrel_theme_custom',
  'ostrel_rd_bubble',
  'ostrel_rd_texture',
  partKey('ostrel_user_profile', 'name'),
  partKey('ostrel_user_profile', 'avatar'),
]);

const NOTHING = '""';

/**
 * The origins of settings that are written now. `textOf` gives what the page has had there. Where it had nothing, it writes a
 * default, which isn't the user's until they change it.
 */
export function originsOf(patch: StorePatch, textOf: (part: string) => string | undefined): StorePatch {
  const settings = Object.entries(patch).filter(([part]) => partAbove(part) === SETTINGS_KEY);
  return Object.fromEntries(settings.map(([part, text]) => [part, textOf(part) ?? text]));
}

/** The blind changes that count beside `data`: what the user has chosen, new values, and new records of lists. */
export function changesBeside(data: StorePatch, { patch, origins }: Blind): StorePatch {
  const counting: StorePatch = {};
  for (const [part, text] of Object.entries(patch)) {
    if (text === null) continue;
    const [above, theirs, origin] = [partAbove(part), data[part], origins[part]];
    const fits = !above || above in counting || data[above]?.endsWith('[]');
    if (!(part in data)) {
      if (fits) counting[part] = text;
    } else if (CHOICES.has(part)) {
      if (text !== NOTHING) counting[part] = text;
    } else if (theirs && origin && text !== origin) {
      counting[part] = mergeLists(origin, text, theirs) ?? text;
    }
  }
  return counting;
}

/** Makes the change from `origin` to `ours` in another list, entry by entry. Null when these aren't lists. */
function mergeLists(origin: string, ours: string, theirs: string): string | null {
  const [before, after, merged] = [origin, ours, theirs].map(entriesIn);
  if (!before || !after || !merged) return null;
  for (const id of before.keys()) if (!after.has(id)) merged.delete(id);
  for (const [id, entry] of after) if (before.get(id) !== entry) merged.set(id, entry);
  return `[${[...merged.values()].join()}]`;
}

/** The entries of a list as JSON, by their ids; without one, the JSON itself is the id. */
function entriesIn(json: string): Map<string, string> | null {
  const list: unknown = parseJson(json);
  if (!Array.isArray(list)) return null;
  return new Map(
    list.map((entry: unknown) => {
      const text = JSON.stringify(entry);
      return [isRecord(entry) && typeof entry.id === 'string' ? entry.id : text, text];
    }),
  );
}
