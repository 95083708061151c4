/**
 * What the user has written and not sent, with the picture they have chosen, by conversation. It stays in this browser,
 * also when the page ends, and all its tabs show the same.
 */
import { isRecord } from '../base/json.ts';
import { port } from '../base/port.ts';
import { dropOldest, keep, readKept } from '../platform/store/local.ts';
import { state } from './app-state.ts';

export interface ComposerImage {
  /** The picture for the model; a long one in parts, in the order in which they are read. */
  dataUrls: string[];
  /** A smaller picture for the conversation. */
  previewDataUrl: string;
  name: string;
}

/**
 * Whoever adds something later, such as a picture that is still being read, keeps this object: the conversation that it
 * is for may begin meanwhile.
 */
export interface Unsent {
  text: string;
  picture: ComposerImage | null;
  /** The picture file that is still being read; the last one that the user has chosen. */
  pictureFile: File | null;
}

/** Reads a picture from the browser's storage, where earlier versions kept one data URL of it. */
export function readPicture(kept: unknown): ComposerImage | null {
  if (!isRecord(kept)) return null;
  const { dataUrl, ...picture } = kept as unknown as ComposerImage & { dataUrl?: string };
  return dataUrl ? { ...picture, dataUrls: [dataUrl] } : picture;
}

/** What is kept, and the key of the browser's storage for each. */
const KEYS = { text: 'ostrel_unsent_words', picture: 'ostrel_unsent_pictures' } as const;
type Kept = keyof typeof KEYS;
type ByConversation = Record<string, unknown>;

/**
 * The most characters that each may take of the 5 million that browsers allow, since the store needs some, too. What is
 * oldest goes first, and then lives as long as its page.
 */
const ROOM: Record<Kept, number> = { text: 300_000, picture: 1_900_000 };

/** Stands for the conversation that begins with the next message. */
const TO_BEGIN = '';

const blank = (): Unsent => ({ text: '', picture: null, pictureFile: null });
const known = new Map<string, Unsent>();
/** What this page has last given to the storage or taken from it: whatever differs from it in `known` was changed here. */
const settled: Record<Kept, ByConversation> = { text: {}, picture: {} };
/** What the storage then had. Whatever differs from it there was changed by another tab. */
const seen: Record<Kept, ByConversation> = { text: {}, picture: {} };

/** Another tab has changed something, or a picture has come or gone. */
export const unsentChanged = port<[]>('[Composer] 未发送的内容没有显示好:');

/** What waits in a conversation; with null, in the one that begins with the next message. */
export function unsentIn(conversationId: string | null): Unsent {
  const id = conversationId ?? TO_BEGIN;
  const unsent = known.get(id) ?? blank();
  if (known.has(id)) return unsent;
  known.set(id, unsent);
  for (const kept of ['text', 'picture'] as const) take(unsent, kept, id, stored(kept)[id]);
  return unsent;
}

/** What waits in the open conversation. */
export const openUnsent = () => unsentIn(state.currentConversationId);

/** Gives what was written for a new conversation to it. */
export function beginUnsent(conversationId: string) {
  known.set(conversationId, unsentIn(null));
  known.set(TO_BEGIN, blank());
}

/** Whether the conversation that this belongs to is still there, or has yet to begin. */
export const hasConversation = (unsent: Unsent): boolean => [...known.values()].includes(unsent);

/** Forgets what was written in deleted conversations. */
export function forgetUnsent(isGone: (conversationId: string) => boolean) {
  const ids = new Set([...known.keys(), ...Object.keys(stored('text')), ...Object.keys(stored('picture'))]);
  const gone = [...ids].filter((id) => id !== TO_BEGIN && isGone(id));
  if (gone.length === 0) return;
  for (const id of gone) {
    unsentIn(id);
    known.set(id, blank());
  }
  keepUnsent();
  for (const id of gone) known.delete(id);
}

/** Stores what has changed here. */
export function keepUnsent() {
  keepChanged('text');
  keepChanged('picture');
}

function keepChanged(kept: Kept) {
  const changed = [...known].filter(([id, unsent]) => !isSame(unsent[kept], settled[kept][id]));
  if (changed.length === 0) return;
  const all = stored(kept);
  for (const [id, unsent] of changed) {
    settled[kept][id] = unsent[kept];
    // The newest is the last.
    delete all[id];
    if (unsent[kept]) all[id] = unsent[kept];
  }
  const written = new Set([...changed.map(([id]) => id), ...dropOldest(all, ROOM[kept])]);
  if (keep(KEYS[kept], all)) for (const id of written) seen[kept][id] = all[id];
}

/** Takes what other tabs have changed. */
function catchUp() {
  for (const kept of ['text', 'picture'] as const) {
    const all = stored(kept);
    for (const [id, unsent] of known) if (!isSame(all[id], seen[kept][id])) take(unsent, kept, id, all[id]);
  }
  unsentChanged.call();
}

function take(unsent: Unsent, kept: Kept, id: string, value: unknown) {
  if (kept === 'text') unsent.text = typeof value === 'string' ? value : '';
  else unsent.picture = readPicture(value);
  settled[kept][id] = seen[kept][id] = value;
}

const stored = (kept: Kept): ByConversation => readKept(KEYS[kept]);

const isSame = (one: unknown, other: unknown) =>
  one === other || JSON.stringify(one || null) === JSON.stringify(other || null);

addEventListener('storage', ({ key }) => (key === KEYS.text || key === KEYS.picture) && catchUp());
// A page in the back/forward cache hears of nothing.
addEventListener('pageshow', ({ persisted }) => persisted && catchUp());
