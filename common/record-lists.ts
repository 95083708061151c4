/** Reads the lists of the user's records as older versions have stored them, the same way on page and server. */
import { asText, isRecord } from './json.ts';
import { contentOf, withOwnIds } from './own-ids.ts';
import { TASK_STORE_KEY } from './protocol/store-keys.ts';

export const CONVERSATIONS_KEY = 'ostrel_open_conversations';
export const CARDS_KEY = 'ostrel_open_character_cards';
export const CATEGORIES_KEY = 'ostrel_open_categories';
export const FAVORITES_KEY = 'ostrel_open_favorites';

export const CURRENT_CARD_KEY = 'ostrel_open_current_card';
/** The key of the only card that older versions had. */
export const SINGLE_CARD_KEY = 'ostrel_open_character_card';
/** The id of the first card: always the same, so that conversations can refer to it before it is stored. */
export const FIRST_CARD_ID = 'card_first';

type Stored = Record<string, any>;
type Identified = Stored & { id: string };

interface RecordList {
  /** The beginning of the records' new ids. */
  prefix: string;
  /** Brings records of any version into today's form. */
  read(stored: Stored[]): Identified[];
  /** What makes two records the same one, whatever their ids. */
  says(record: Stored): string;
}

const hasId = ({ id }: Stored) => typeof id === 'string' && id !== '';

export const saidIn = ({ text, content }: Stored): string => asText(text ?? content);

const messageSays = (message: Stored) => JSON.stringify([message.role, saidIn(message), message.timestamp]);

/** What tells conversations apart: how each began. The rest changes as it goes on, and so does its title. */
function beginningOf({ createdAt, title, messages }: Stored) {
  const first: unknown = Array.isArray(messages) ? messages.find(isRecord) : null;
  return JSON.stringify([createdAt, isRecord(first) ? messageSays(first) : title]);
}

/** Makes a list of messages, each with an id and a text, of whatever was stored. */
export const messagesFrom = (stored: unknown, conversationId: string) =>
  withOwnIds(Array.isArray(stored) ? stored.filter(isRecord).map(withText) : [], conversationId, messageSays);

/** Gives a message its `text`, which older versions called `content`. */
export function withText<T extends Stored>(message: T): T & { text: string } {
  if (typeof message.text !== 'string') Object.assign(message, { text: saidIn(message) });
  return withTimeAsText(message) as T & { text: string };
}

function withTimeAsText<T extends Stored>(record: T): T {
  const { timestamp = '' } = record;
  return typeof timestamp === 'string' ? record : Object.assign(record, { timestamp: asText(timestamp) });
}

/** The lists of records by their keys in the store. All other values that are kept in parts are records themselves. */
export const RECORD_LISTS = {
  [CONVERSATIONS_KEY]: {
    prefix: 'conversation',
    read: (stored) =>
      withOwnIds(stored, 'conversation', beginningOf).map((conversation) =>
        Object.assign(conversation, { messages: messagesFrom(conversation.messages, conversation.id) }),
      ),
    says: beginningOf,
  },
  [CARDS_KEY]: {
    prefix: 'card',
    read: (stored) =>
      withOwnIds(
        stored.map((card) => ({ ...card, id: asText(card.id).trim() })),
        'card',
      ),
    says: contentOf,
  },
  [CATEGORIES_KEY]: { prefix: 'folder', read: (stored) => withOwnIds(stored, 'folder'), says: contentOf },
  [FAVORITES_KEY]: {
    prefix: 'favorite',
    read: (stored) => withOwnIds(stored.map(withTimeAsText), 'favorite'),
    says: contentOf,
  },
  // A task or a group without an id is left out.
  [TASK_STORE_KEY]: { prefix: 'task', read: (stored) => withOwnIds(stored.filter(hasId), 'task'), says: contentOf },
  ostrel_mods_groups: { prefix: 'group', read: (stored) => withOwnIds(stored.filter(hasId), 'group'), says: contentOf },
} satisfies Record<string, RecordList>;

export const recordListOf = (key: string) => (RECORD_LISTS as Partial<Record<string, RecordList>>)[key];
