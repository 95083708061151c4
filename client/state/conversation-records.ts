/**
 * Conversations as records, and the parts in which they are stored. Messages are decoded when they
 * are first read: most are from long ago, and a page starts with only the end of each history.
 */
import { withOwnIds } from '../../common/own-ids.ts';
import { nameOf, partKey } from '../../common/parts.ts';
import { withReadableWords } from '../../common/pictures-in-text.ts';
import { CONVERSATIONS_KEY, messagesFrom, withText } from '../../common/record-lists.ts';
import { ClientApiError } from '../base/errors/client-api-error.ts';
import { nextTask } from '../base/in-slices.ts';
import { asText, isRecord, parseJson } from '../base/json.ts';
import { hasServer } from '../platform/edition.ts';
import type { Arrived } from '../platform/store/copy.ts';
import { parts } from '../platform/store/index.ts';
import { findConversation } from './app-state.ts';
import type { ChatMessage, Conversation, TaskUnderWay } from './records.ts';

/** The number of messages that a page decodes in some 10 ms. */
const SLICE = 4000;

/** How many messages `loadHistoryUntil` asks for first. Each time it doubles what is here. */
const FIRST_STEP = 40;

const partOf = (conversation: Conversation) => partKey(CONVERSATIONS_KEY, conversation.id);
const messagesPart = (conversationPart: string) => partKey(conversationPart, 'messages');
const readPart = (part: string, leaveOut?: string): unknown => parseJson(parts.read(part, leaveOut) ?? '');

const readConversation = (part: string) => withLazyMessages(membersOf(part), messagesPart(part));

/** The members of a stored record. Damage may have taken any of them, but never the name of the part. */
const membersOf = (part: string) =>
  withValidTypes({ ...(parts.readRecord(part, messagesPart(part)) as Conversation), id: nameOf(part) });

/** By conversation that was read from the store, the messages that have been decoded. */
const decoded = new WeakMap<Conversation, ChatMessage[]>();

function withLazyMessages(conversation: Conversation, list: string): Conversation {
  return Object.defineProperty(conversation, 'messages', {
    get() {
      parts.loadHistoryNow(list);
      return messagesHere(conversation);
    },
    set(messages: ChatMessage[]) {
      // What the page lacks would stand before them otherwise.
      parts.loadHistoryNow(list);
      decoded.set(conversation, messages);
    },
    enumerable: true,
    configurable: true,
  });
}

function decodeMessages(list: string, conversationId: string): ChatMessage[] {
  const apart = parts.below(list);
  // A list whose messages lack ids is kept whole.
  if (apart.length > 0) return apart.map(takeMessage);
  return (messagesFrom(readPart(list), conversationId) as ChatMessage[]).map(withReadableWords);
}

/** Whether a conversation was read from the store. One that the page has just made has all its messages. */
const isLazy = (conversation: Conversation) =>
  Object.getOwnPropertyDescriptor(conversation, 'messages')?.get !== undefined;

const hasDecodedMessages = (conversation: Conversation) => decoded.has(conversation) || !isLazy(conversation);

/**
 * The messages of a conversation that this page has, up to the newest; new ones are added here. `conversation.messages` is
 * all of them: for plug-ins, which can't wait, the page stands still until they are there.
 */
export function messagesHere(conversation: Conversation): ChatMessage[] {
  if (!isLazy(conversation)) return conversation.messages;
  const known = decoded.get(conversation);
  const messages = known ?? decodeMessages(messagesPart(partOf(conversation)), conversation.id);
  if (!known) decoded.set(conversation, messages);
  return messages;
}

/** The conversations as the store takes them: what was never decoded hasn't changed, and stays behind its getter. */
export const toStore = (conversations: readonly Conversation[]): Conversation[] =>
  conversations.map((conversation) => {
    const messages = decoded.get(conversation);
    if (!messages) return conversation;
    const members = Object.getOwnPropertyDescriptors(conversation);
    return Object.defineProperties({} as Conversation, {
      ...members,
      messages: { value: messages, enumerable: true },
    });
  });

/**
 * Lets the copies that plug-ins put in place of conversations load what they lack: a copy has only the messages that were
 * here when it was made.
 */
export function completeCopies(conversations: readonly Conversation[]) {
  for (const conversation of conversations) {
    const { value, configurable } = Object.getOwnPropertyDescriptor(conversation, 'messages') ?? {};
    if (!configurable || !Array.isArray(value) || !conversation.id) continue;
    withLazyMessages(conversation, messagesPart(partOf(conversation)));
    decoded.set(conversation, value);
  }
}

/** The number of a conversation's messages on this page. Counting doesn't decode them. */
export const messageCount = (conversation: Conversation): number =>
  hasDecodedMessages(conversation)
    ? messagesHere(conversation).length
    : parts.below(messagesPart(partOf(conversation))).length || messagesHere(conversation).length;

/** All messages of a conversation on this page, decoded one by one and not kept: for code that reads each only once. */
export function* eachMessage(conversation: Conversation): Generator<ChatMessage> {
  const apart = parts.below(messagesPart(partOf(conversation)));
  if (hasDecodedMessages(conversation) || apart.length === 0) yield* messagesHere(conversation);
  else for (const part of apart) yield readMessage(part);
}

/** The last messages of a conversation. The earlier ones aren't decoded. */
export function historyEnd(conversation: Conversation, count: number): readonly ChatMessage[] {
  if (hasDecodedMessages(conversation)) return messagesHere(conversation).slice(-count);
  return parts
    .below(messagesPart(partOf(conversation)))
    .slice(-count)
    .map(readMessage);
}

/**
 * The last messages of a conversation. If the page has too few of them yet, waits for the others. Conversations that are
 * asked for in the same task share a request.
 */
export async function loadHistoryEnd(conversation: Conversation, count: number): Promise<readonly ChatMessage[]> {
  await parts.loadHistory(messagesPart(partOf(conversation)), count);
  return historyEnd(conversation, count);
}

/** All messages of a conversation. Without a server, resolves with what the page has. */
export async function loadHistory(conversation: Conversation): Promise<ChatMessage[]> {
  const list = messagesPart(partOf(conversation));
  await parts.loadHistory(list);
  if (!hasDecodedMessages(conversation) && parts.below(list).length > SLICE) await decodeInSlices(conversation, list);
  return messagesHere(conversation);
}

/**
 * The last messages of a conversation, as many as `isEnough` wants: earlier ones are loaded until it says so, or until
 * all are here. Without a server, resolves with what the page has.
 */
export async function loadHistoryUntil(
  conversation: Conversation,
  isEnough: (messages: readonly ChatMessage[]) => boolean,
): Promise<readonly ChatMessage[]> {
  const list = messagesPart(partOf(conversation));
  while (parts.isCut(list) && !isEnough(messagesHere(conversation))) {
    const before = parts.below(list).length;
    await parts.loadHistory(list, before + Math.max(before, FIRST_STEP));
    if (parts.below(list).length <= before) break;
  }
  return messagesHere(conversation);
}

/**
 * The last messages of a conversation, as many as `isEnough` wants, or else all. Rejects if the server doesn't answer, for
 * whoever would do harm by taking the end of a conversation for all of it.
 */
export async function requireHistory(
  conversation: Conversation,
  isEnough: (messages: readonly ChatMessage[]) => boolean = () => false,
): Promise<readonly ChatMessage[]> {
  const messages = await loadHistoryUntil(conversation, isEnough);
  if (hasServer() && hasEarlier(conversation) && !isEnough(messages))
    throw new ClientApiError('LOCAL_SERVER_UNREACHABLE', '本机服务没有回应，可能已经停止', { retryable: true });
  return messages;
}

/** Lets the earlier messages of a conversation come in larger pieces, since the user waits for one of them. */
export const hurryHistory = (conversation: Conversation) => parts.hurryHistory(messagesPart(partOf(conversation)));

/** Whether the server has earlier messages of a conversation than this page. */
export const hasEarlier = (conversation: Conversation): boolean => parts.isCut(messagesPart(partOf(conversation)));

/** Whether a conversation has messages, here or on the server. */
export const hasMessages = (conversation: Conversation): boolean =>
  historyEnd(conversation, 1).length > 0 || hasEarlier(conversation);

/** Blocks the page until all messages are there, with their pictures: the browser doesn't wait before it prints. */
export const loadHistoryNow = (conversation: Conversation) => parts.loadHistoryNow(messagesPart(partOf(conversation)));

/** Decodes a long history in several tasks, so that the page reacts in between. */
async function decodeInSlices(conversation: Conversation, list: string) {
  const read = new Map<string, { text: string | null; message: ChatMessage }>();
  const all = parts.below(list);
  for (let start = 0; start + SLICE < all.length; start += SLICE) {
    for (const part of all.slice(start, start + SLICE))
      read.set(part, { text: parts.read(part), message: takeMessage(part) });
    await nextTask();
    // Other code has read the messages meanwhile, and perhaps changed them.
    if (hasDecodedMessages(conversation)) return;
  }
  const messages = parts.below(list).map((part) => {
    const known = read.get(part);
    return known && known.text === parts.read(part) ? known.message : takeMessage(part);
  });
  decoded.set(conversation, messages);
}

/**
 * Puts messages that the store has just received in front of decoded ones. The list stays the same
 * array: code that holds it across an `await` and writes it back would delete them otherwise.
 * Returns whether any conversation had decoded messages.
 */
export function addEarlierMessages(
  conversations: readonly Conversation[],
  arrived: ReadonlyMap<string, Arrived>,
): boolean {
  let hasAdded = false;
  for (const conversation of conversations) {
    if (!hasDecodedMessages(conversation)) continue;
    const list = messagesPart(partOf(conversation));
    const news = arrived.get(list);
    if (!news) continue;
    hasAdded = true;
    const messages = messagesHere(conversation);
    takePictures(messages, list, news.completed);
    addEarlier(messages, list, news.earlier);
  }
  return hasAdded;
}

function addEarlier(messages: ChatMessage[], list: string, earlier: readonly string[]) {
  if (earlier.length === 0) return;
  const all = parts.below(list);
  const known = messages.splice(0);
  const areFirst = all[0] === earlier[0] && all[earlier.length - 1] === earlier.at(-1);
  if (areFirst) {
    for (const part of earlier) messages.push(takeMessage(part));
    for (const message of known) messages.push(message);
    return;
  }
  // A plug-in has put something before all that the page had.
  const others = byPart(list, known);
  for (const part of all) {
    messages.push(others.get(part) ?? takeMessage(part));
    others.delete(part);
  }
  // The remaining messages aren't saved yet.
  for (const message of others.values()) messages.push(message);
}

function takePictures(messages: readonly ChatMessage[], list: string, completed: readonly string[]) {
  if (completed.length === 0) return;
  const known = byPart(list, messages);
  for (const part of completed) {
    const { imageDataUrl } = readMessage(part);
    if (imageDataUrl) Object.assign(known.get(part) ?? {}, { imageDataUrl });
  }
}

/** The messages that the server hasn't saved yet, or not as they are now. */
export const unsavedMessages = (): ChatMessage[] =>
  Object.entries(parts.outbox.unconfirmed()).flatMap(([part, text]) =>
    text !== null && part.startsWith(`${CONVERSATIONS_KEY}/`) && part.split('/').length === 4 ? readMessage(part) : [],
  );

/** The last message that is shown, among those on this page. */
export function lastMessage(
  conversation: Conversation,
  isShown: (message: ChatMessage) => boolean,
): ChatMessage | undefined {
  return historyEnd(conversation, 2).findLast(isShown) ?? messagesHere(conversation).findLast(isShown);
}

/** The messages that this page has of the conversation with this id; none if that was deleted. */
export function messagesIn(conversationId: string | null): readonly ChatMessage[] {
  const conversation = findConversation(conversationId);
  return conversation ? messagesHere(conversation) : [];
}

export const conversationTitle = (conversation: Conversation | null): string => conversation?.title || '未命名对话';

const TEXTS = [
  'title',
  'createdAt',
  'updatedAt',
  'summarisedTo',
  'botName',
  'botAvatar',
  'worldSetting',
  'characterPrompt',
] as const;

/**
 * Corrects members of other types, which older versions and plug-ins may have stored. All code may rely on texts here.
 */
export function withValidTypes(conversation: Conversation): Conversation {
  const wrong = TEXTS.filter((name) => !['string', 'undefined'].includes(typeof conversation[name]));
  const { providerId, model } = conversation.modelPair ?? {};
  const isPair = typeof providerId === typeof model && ['string', 'undefined'].includes(typeof model);
  const { underWay } = conversation;
  if (wrong.length === 0 && isPair && !underWay) return conversation;
  return {
    ...conversation,
    ...(underWay && { underWay: taskFrom(underWay) }),
    ...Object.fromEntries(wrong.map((name) => [name, asText(conversation[name])])),
    ...(!isPair && { modelPair: null }),
  };
}

function taskFrom({ messageId, page, doing, done }: Partial<TaskUnderWay>): TaskUnderWay {
  const steps = Array.isArray(done) ? done.map(asText) : [];
  return { messageId: asText(messageId), page: asText(page), doing: asText(doing), done: steps };
}

/**
 * The conversations as they are stored. Known ones stay the same objects, since a running turn holds
 * them. `changed` names the parts to read again; without it, all are.
 */
export function readConversations(known: readonly Conversation[], changed?: readonly string[]): Conversation[] {
  const touched = changed && new Set(changed.flatMap((part) => [part, part.split('/').slice(0, 2).join('/')]));
  const isTouched = (part: string) => !touched || touched.has(part);
  return updateList(known, CONVERSATIONS_KEY, isTouched, readConversation, (conversation, part) => {
    replaceMembers(conversation, membersOf(part), 'messages');
    if (!hasDecodedMessages(conversation)) return;
    const list = messagesPart(part);
    const messages = messagesHere(conversation);
    const updated = updateList(messages, list, isTouched, takeMessage, (message, at) =>
      replaceMembers(message, takeMessage(at)),
    );
    // The list stays the same: others hold it while they wait.
    messages.length = 0;
    for (const message of updated) messages.push(message);
  });
}

/** Reads a stored message. */
const readMessage = (part: string): ChatMessage => messageFrom(readPart(part), part);

/** Reads a stored message that the page keeps, and saves again with the others. */
const takeMessage = (part: string): ChatMessage => messageFrom(parts.readRecord(part), part);

/** A damaged message shows its raw text: left out, it would be deleted with the next save. */
function messageFrom(stored: unknown, part: string): ChatMessage {
  const message: Record<string, any> = isRecord(stored) ? stored : { role: 'ai', text: parts.read(part) };
  // Most have it already, and the same text is compared fastest.
  if (message.id !== nameOf(part)) message.id = nameOf(part);
  return withReadableWords(withText(message) as ChatMessage);
}

function byPart<T extends { id: string }>(list: string, records: readonly T[]): Map<string, T> {
  // Plug-ins add some messages without an id. The check comes first, since giving ids takes a while with tens of
  // thousands of messages.
  const identified = records.some(({ id }) => !id) ? withOwnIds(records) : records;
  return new Map(identified.map((record) => [partKey(list, record.id), record]));
}

function updateList<T extends { id: string }>(
  records: readonly T[],
  list: string,
  isTouched: (part: string) => boolean,
  read: (part: string) => T,
  update: (record: T, part: string) => void,
): T[] {
  const stored = parts.below(list);
  // Long lists mostly change at their end, and putting names together takes a while.
  const isSame = (part: string, { id }: T) => part.length === list.length + 1 + id?.length && part.endsWith(id);
  const changed = records.findIndex((record, at) => !stored[at] || !isSame(stored[at], record));
  const kept = changed < 0 ? records.length : changed;
  const known = byPart(list, records.slice(kept));
  return stored.map((part, at) => {
    const record = at < kept ? records[at] : known.get(part);
    if (record && isTouched(part)) update(record, part);
    return record ?? read(part);
  });
}

function replaceMembers(record: object, stored: object, kept?: string) {
  for (const member of Object.keys(record))
    if (member !== kept && !(member in stored)) Reflect.deleteProperty(record, member);
  Object.assign(record, stored);
}
