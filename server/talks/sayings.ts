/** Keeps what was said in all conversations, for whoever reads the log without it. */
import { isObservation } from '../../common/agent-results.ts';
import { asText, parseJson } from '../../common/json.ts';
import { memoryContents, type MemoryCore } from '../../common/memory.ts';
import { timeOfId } from '../../common/time-of-id.ts';
import type { Values } from '../store/values.ts';
import { asSaid, type Said, type Saying } from './hide.ts';
import { conversationIds, messagesAmong, saidIn, type StoredMessage } from './said.ts';

/** The persona's notes about the user. */
const IMPRESSION = 'ostrel_user_profile/impression';

/** The number of characters in one talk. */
const TALK = 20_000;

/** Ten years of talks take some 100 MB, so they go once nobody has asked for so long. */
const KEPT_MS = 60_000;

interface Kept {
  said: Said[];
  /** The revision up to which they are read. */
  rev: number;
}

/**
 * Returns a function that gives all that was said, seen in pictures, and remembered of that. `unsaved` holds messages that
 * a page has not brought here yet.
 */
export function openSayings(values: Values, memory: () => MemoryCore) {
  let kept: Promise<Kept> | undefined;
  let timer: NodeJS.Timeout | undefined;
  const forget = () => (kept = undefined);

  async function upToDate(): Promise<Said[]> {
    const all = await (kept ??= readAll(values));
    const news = values.since(all.rev);
    // So much has changed, as after an import, that nobody can tell what.
    if (!news) {
      forget();
      return upToDate();
    }
    const messages = [...messagesAmong(news)];
    if (messages.length > 0) all.said.push(asSaid(messages.flatMap(sayingsIn)));
    all.rev = values.revision();
    return all.said;
  }

  return async (unsaved: readonly StoredMessage[]): Promise<Said[]> => {
    clearTimeout(timer);
    const said = await upToDate().catch((error) => {
      forget();
      throw error;
    });
    timer = setTimeout(forget, KEPT_MS).unref();
    const impression = parseJson(values.part(IMPRESSION) ?? '');
    const remembered = [...memoryContents(memory()), asText(impression)].map((text) => ({ text, time: 0 }));
    return [...said, asSaid([...remembered, ...unsaved.flatMap(sayingsIn)])];
  };
}

async function readAll(values: Values): Promise<Kept> {
  const rev = values.revision();
  const said: Said[] = [];
  let talk: Saying[] = [];
  let length = 0;
  for await (const id of conversationIds(values))
    for await (const message of saidIn(values, id)) {
      for (const saying of sayingsIn(message)) {
        talk.push(saying);
        length += saying.text.length;
      }
      if (length < TALK) continue;
      said.push(asSaid(talk));
      [talk, length] = [[], 0];
    }
  return { said: [...said, asSaid(talk)], rev };
}

/** What was said in a message, and seen in its picture. */
function sayingsIn(message: StoredMessage): Saying[] {
  if (isObservation(message)) return [];
  // The words of a reminder are older than the message.
  const time = message.remindedAt ? 0 : timeOfId(message.id);
  return [message.text, message.voiceJp, message.imageDescription].flatMap((text) =>
    typeof text === 'string' && text ? { text, time } : [],
  );
}
