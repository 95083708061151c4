/** The index of a plug-in store, written by others. */
import { isPluginId } from '../../../../common/plugins/ids.ts';
import { isRecord } from '../../../base/json.ts';
import { cutText } from '../../../base/text.ts';

/** One package of the index. Texts that the index lacks are empty. */
export interface MarketEntry {
  /** The id of the plug-in in the package. */
  id: string;
  name: string;
  version: string;
  /** One line of Markdown. */
  description: string;
  /** The ids of the plug-ins that this one needs. */
  depends: string[];
  downloadUrl: string;
  /** The package's size; 0 when the index doesn't say. */
  sizeBytes: number;
  /** The package's SHA-256, in hexadecimal digits. */
  sha256: string;
  /** "resource" for a plug-in that only others use. */
  kind: string;
  platform: string;
  /** Whether this plug-in is only there for others. If missing, the index as a whole says so. */
  prerequisite?: boolean;
  hidden: boolean;
}

const TEXTS = ['name', 'version', 'description', 'downloadUrl', 'sha256', 'kind', 'platform'];
const FLAGS = ['prerequisite', 'hidden'];

/** The longest text in characters: nobody reads more on a card. */
const MAX_TEXT = 1000;
/** The most ids in `depends`: more would only stop the page. */
const MAX_DEPENDS = 100;
/** The number of broken entries that are reported: the author of the store needs no more than the first ones. */
const MAX_REPORTED = 5;
/** Line breaks, and marks that turn the writing direction of whatever follows. */
const CONTROLS = /[\p{Cc}\u202a-\u202e\u2066-\u2069]+/gu;
const plain = (text: string) => cutText(text.replace(CONTROLS, ' ').trim(), MAX_TEXT);

/** Reads an index that comes from `address`: its packages may be given relative to it. Throws with a message for the user. */
export function readMarketIndex(json: unknown, address: string): MarketEntry[] {
  const plugins: unknown[] = isRecord(json) && Array.isArray(json.plugins) ? json.plugins : [];
  const read = plugins.map((given) => readEntry(given, address));
  const entries = read.filter((entry) => entry !== null);
  const wrong = plugins.filter((_, at) => read[at] === null);
  if (wrong.length > 0) {
    const first = wrong.slice(0, MAX_REPORTED).map((given) => JSON.stringify(given).slice(0, 200));
    console.warn(`[Market] 索引里有 ${wrong.length} 条写错了，没有列出来：${first.join('、')}`);
  }
  if (entries.length === 0) throw new Error('索引里没有插件');
  return [...new Map(entries.map((entry) => [entry.id, entry])).values()];
}

const absolute = (url: string, base: string) => (url && URL.canParse(url, base) ? new URL(url, base).href : '');

const isListOfTexts = (value: unknown) =>
  Array.isArray(value) && value.length <= MAX_DEPENDS && value.every((each) => typeof each === 'string');

function readEntry(given: unknown, address: string): MarketEntry | null {
  if (!isRecord(given) || typeof given.id !== 'string' || !isPluginId(given.id)) return null;
  const { id, depends, sizeBytes, prerequisite } = given;
  const has = (type: string, value: unknown) => value === undefined || value === null || typeof value === type;
  const isSound =
    TEXTS.every((member) => has('string', given[member])) &&
    FLAGS.every((member) => has('boolean', given[member])) &&
    has('number', sizeBytes) &&
    (!depends || isListOfTexts(depends));
  if (!isSound) return null;
  const text = (member: string) => plain(given[member] ?? '');
  return {
    id,
    name: text('name') || id,
    version: text('version'),
    description: text('description'),
    depends: [...new Set<string>((depends || []).map(plain))].filter(Boolean),
    downloadUrl: absolute(given.downloadUrl ?? '', address),
    sizeBytes: Number.isSafeInteger(sizeBytes) ? Math.max(0, sizeBytes) : 0,
    sha256: text('sha256').toLowerCase(),
    kind: text('kind'),
    platform: text('platform').toLowerCase(),
    prerequisite: prerequisite ?? undefined,
    hidden: given.hidden === true,
  };
}
