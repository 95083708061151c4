/**
 * What the model is shown with a message of the user, as long as that may be needed again: for the next step of a task, or
 * when no reply has come. It stays in this browser, since the message itself keeps only a small picture.
 */
import { dropOldest, keep, readKept } from '../platform/store/local.ts';

export interface SentPicture {
  conversationId: string;
  /** The picture for the model; a long one in parts. */
  dataUrls: readonly string[];
  /**
   * What the vision model has said of it, in full; empty when it had nothing to say. Missing as long as it hasn't been
   * asked.
   */
  description?: string;
  /** The vision model that has written it. */
  describedBy?: string;
}

const KEY = 'ostrel_sent_pictures';
/** The most characters that they may take of the browser's storage: one large picture, or several usual ones. */
const ROOM = 1_000_000;

/** Those that this page has kept, by message. The storage may have no room for them. */
const known = new Map<string, SentPicture>();

const stored = (): Record<string, SentPicture> => readKept(KEY);

export function keepSentPicture(messageId: string, picture: SentPicture) {
  known.set(messageId, picture);
  const all = stored();
  // The newest is the last.
  delete all[messageId];
  all[messageId] = picture;
  dropOldest(all, ROOM);
  keep(KEY, all);
}

export const sentPicture = (messageId: string): SentPicture | undefined => known.get(messageId) ?? stored()[messageId];

/** The pictures of a conversation by message. */
export function sentPicturesIn(conversationId: string): Map<string, SentPicture> {
  const all = new Map([...Object.entries(stored()), ...known]);
  return new Map([...all].filter(([, picture]) => picture.conversationId === conversationId));
}

export function forgetSentPictures(isGone: (picture: SentPicture, messageId: string) => boolean) {
  for (const [id, picture] of known) if (isGone(picture, id)) known.delete(id);
  const all = Object.entries(stored());
  const left = all.filter(([id, picture]) => !isGone(picture, id));
  if (left.length < all.length) keep(KEY, Object.fromEntries(left));
}
