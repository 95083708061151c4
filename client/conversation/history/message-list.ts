/**
 * The messages of the open conversation, grouped in chunks. The browser skips a chunk off the screen as a whole, so a
 * frame costs much the same with 20,000 messages as with 200. A chunk that isn't drawn yet takes as much room as its
 * rows will.
 */
import { safeAttrId } from '../../base/html.ts';
import { port } from '../../base/port.ts';
import { isMessageShown } from '../../chat/turn/deliver.ts';
import { state } from '../../state/app-state.ts';
import { conversationBotAvatar, conversationBotName } from '../../state/cards/binding.ts';
import { hasEarlier } from '../../state/conversation-records.ts';
import { userDisplayName } from '../../state/profile.ts';
import type { ChatMessage, Conversation } from '../../state/records.ts';
import { elements } from '../../ui/elements.ts';
import { draw, nothing, repeat } from '../../ui/template.ts';
import { favoriteMessageIds } from '../notes/favorites.ts';
import { boundCardInitial } from '../persona-face.ts';
import { turnProcess, type Folds } from '../turns/process-view.ts';
import { keepPlace, watchList } from './history-scroll.ts';
import { messageRow, type RowLook } from './message-row.ts';
import { typesetterArrived } from './message-text.ts';
import { keepSelection } from './selection.ts';

/** A row comes near the screen. Plug-ins then fill their places in it, and speech shows failures. */
export const messageRowShown = port<[row: HTMLElement, message: ChatMessage]>('[Chat] 消息行的附加内容出错:');

/**
 * The number of rows in a chunk. It is laid out as a whole when it comes near the screen, which takes some 45 ms with a
 * formula in every reply.
 */
const CHUNK_ROWS = 40;
/** How many chunks count as the end of the history at most: the very last one may have a single row. */
const END_CHUNKS = 2;
/** How long chunks are drawn in one frame. The browser needs about as long again to lay them out. */
const SLICE_MS = 12;

/** The list of the open conversation. Each conversation gets a new one. */
let list = document.createElement('div');
/**
 * The lists of conversations that the user has left. They are removed in slices, since thousands of rows at once would
 * block the page.
 */
const leftLists: HTMLElement[] = [];

let chunks: Chunk[] = [];
let arePlaced = true;
/** Chunks that must be drawn anew, in this order. */
const stale = new Set<Chunk>();
/**
 * The chunk of each message, by the message's id. A message keeps its chunk, so that what the user has opened or
 * selected there stays.
 */
const chunkByMessage = new Map<string, Chunk>();
const chunkOf = new WeakMap<Element, Chunk>();
/** New messages at the end, whose rows are animated. */
const newMessages = new Set<string>();

let look: RowLook;
let favorites: ReturnType<typeof favoriteMessageIds>;
let typesetterArrivals = 0;
typesetterArrived.add(() => void (typesetterArrivals += 1));

/** Draws chunks completely before they come into sight. Browsers do this by themselves, but some do it too late. */
const chunkObserver = new IntersectionObserver(
  (entries) => {
    for (const { target, isIntersecting } of entries) {
      const chunk = chunkOf.get(target)!;
      target.classList.toggle('is-near', isIntersecting);
      chunk.isNear = isIntersecting;
      if (isIntersecting) chunk.draw();
    }
    keepPlace();
  },
  { root: elements.conversationHistory, rootMargin: '200%' },
);

class Chunk {
  readonly element = document.createElement('div');
  /**
   * Whether the chunk is at the end of the history. There all rows are complete from the start, so that a conversation
   * opens exactly at its end. The browser never skips such a chunk, so it becomes an ordinary one when others follow,
   * until these are gone.
   */
  isAtEnd = false;
  /** Whether the chunk is in sight or nearly so. Rows that come to it then are complete at once, too. */
  isNear = false;
  messages: readonly ChatMessage[] = [];
  /** The contents of the rows when they were last drawn. */
  #drawn: unknown[][] | null = null;
  /** The messages whose rows are complete. */
  readonly #complete = new Set<string>();
  readonly #open = new Set<string>();
  readonly #folds: Folds = {
    isOpen: (key) => this.#open.has(key),
    toggle: (key) => {
      if (!this.#open.delete(key)) this.#open.add(key);
      this.draw();
    },
  };

  constructor(isAtEnd: boolean) {
    this.element.className = 'history-chunk';
    if (isAtEnd) this.reachEnd();
    chunkOf.set(this.element, this);
    chunkObserver.observe(this.element);
  }

  reachEnd() {
    this.isAtEnd = true;
    this.element.classList.add('is-at-end');
    // All its rows are to be completed.
    this.#drawn = null;
  }

  leaveEnd() {
    this.isAtEnd = false;
    this.element.classList.remove('is-at-end');
    // An entrance that the browser skips would play once the user scrolls there.
    for (const row of this.#rows()) row.classList.remove('animate-fade-in-up');
  }

  get isDrawn(): boolean {
    return this.#drawn !== null;
  }

  /** Whether a row has changed since it was drawn. Comparing takes far less time than drawing. */
  get isStale(): boolean {
    const drawn = this.#drawn;
    return (
      drawn?.length !== this.messages.length ||
      this.messages.some((message, at) => contentOf(message).some((value, part) => value !== drawn[at]![part]))
    );
  }

  draw(arrived = this.isAtEnd || this.isNear ? this.messages : []) {
    const completed = arrived.filter(({ id }) => !this.#complete.has(id));
    for (const { id } of completed) this.#complete.add(id);
    this.#drawn = this.messages.map(contentOf);
    stale.delete(this);
    const row = (message: ChatMessage) => {
      const process = message.role === 'user' ? turnProcess(message, this.#folds) : nothing;
      return messageRow(message, look, favorites.has(message.id), this.#complete.has(message.id), process);
    };
    const rows = repeat(this.messages, ({ id }) => id, row);
    keepSelection(() => draw(this.element, rows));
    for (const message of completed) {
      const element = this.rowOf(message);
      if (!element) continue;
      messageRowShown.call(element, message);
      if (newMessages.delete(message.id)) animateEntrance(element);
    }
  }

  rowOf(message: ChatMessage): HTMLElement | undefined {
    const rows = this.#rows();
    const row = rows[this.messages.indexOf(message)];
    return row && isRowOf(row, message) ? row : rows.find((other) => isRowOf(other, message));
  }

  messageOf(row: Element): ChatMessage | undefined {
    const message = this.messages[this.#rows().indexOf(row as HTMLElement)];
    return message && isRowOf(row, message) ? message : this.messages.find((other) => isRowOf(row, other));
  }

  #rows = () => [...this.element.children].filter((child) => child.matches('.message-item')) as HTMLElement[];
}

/** Plug-ins may have removed rows, so a row's place alone doesn't tell. Nor does its id, which two may share. */
const isRowOf = (row: Element, { id }: ChatMessage) => row.id === `msg-${safeAttrId(id)}`;

/** Everything that may change in a row. */
function contentOf(message: ChatMessage): unknown[] {
  const { id, text, turnTrace, cutOff, voiceJp } = message;
  return [look, id, text, turnTrace, cutOff, voiceJp, favorites.has(id)];
}

/**
 * Takes the conversation's messages. `drawSlice` then draws the changes. Returns the messages that are new at the end.
 */
export function setMessages(
  conversation: Conversation,
  messages: readonly ChatMessage[],
  animate: boolean,
): readonly ChatMessage[] {
  favorites = favoriteMessageIds(conversation.id);
  const nextLook: RowLook = {
    user: userDisplayName(),
    persona: conversationBotName(conversation),
    initial: boundCardInitial(conversation),
    hasFace: showFace(conversationBotAvatar(conversation)),
    withReasoning: state.settings.thinkingMode,
    typesetterArrivals,
  };
  // Chunks compare this object by identity, so it is replaced only when something differs.
  if (JSON.stringify(nextLook) !== JSON.stringify(look)) look = nextLook;

  const visible = messages.filter(isMessageShown);
  // Those that come before a few will push them down otherwise.
  list.classList.toggle('is-beginning', visible.length < CHUNK_ROWS && hasEarlier(conversation));
  const arrived = assignChunks(visible);
  if (animate) for (const { id } of arrived) if (chunkByMessage.get(id)!.isAtEnd) newMessages.add(id);
  arePlaced = false;
  stale.clear();
  const changed = chunks.filter(({ isStale }) => isStale).reverse();
  // Chunks that the user may be looking at come first.
  for (const chunk of changed) if (chunk.isAtEnd || chunk.isDrawn) stale.add(chunk);
  for (const chunk of changed) stale.add(chunk);
  return arrived;
}

/**
 * Distributes the messages among chunks. Known messages stay in theirs; new ones fill new chunks. Returns those that are
 * new at the end.
 */
function assignChunks(messages: readonly ChatMessage[]): ChatMessage[] {
  const arrived: ChatMessage[] = [];
  const arranged = new Map<Chunk, ChatMessage[]>();
  // The last chunk may have lost all its messages to a new one: a reply takes the place of an interim one.
  const lastKnown = messages.findLast(({ id }) => chunkByMessage.has(id));
  const end = lastKnown && chunkByMessage.get(lastKnown.id);
  let isPastEnd = !end;
  let chunk: Chunk | undefined;
  let own: ChatMessage[] = [];
  for (const message of messages) {
    const home = chunkByMessage.get(message.id);
    if (!chunk || (home ? !arranged.has(home) : own.length >= CHUNK_ROWS)) {
      chunk = home && !arranged.has(home) ? home : new Chunk(isPastEnd);
      arranged.set(chunk, (own = []));
      isPastEnd ||= chunk === end;
    }
    own.push(message);
    if (home !== chunk) chunkByMessage.set(message.id, chunk);
    if (!home && isPastEnd) arrived.push(message);
  }
  for (const [each, messagesOfEach] of arranged) {
    const { length } = each.messages;
    each.messages = messagesOfEach;
    if (messagesOfEach.length !== length) each.element.style.setProperty('--rows', String(messagesOfEach.length));
  }
  chunks = [...arranged.keys()];
  for (const each of chunks.slice(0, -END_CHUNKS)) if (each.isAtEnd) each.leaveEnd();
  const last = chunks.at(-1);
  if (last && !last.isAtEnd) last.reachEnd();
  return arrived;
}

/** Draws changed chunks for as long as a slice may take. Returns true when none is left for the next frame. */
export function drawSlice(): boolean {
  const end = performance.now() + SLICE_MS;
  const hasTime = () => performance.now() < end;
  // The first chunk is what the user waits for. Then old lists are removed, and the other chunks follow.
  const [first] = stale;
  first?.draw();
  while (leftLists[0] && hasTime()) (leftLists[0].lastChild ?? leftLists.shift()!).remove();
  for (const chunk of stale) if (hasTime()) chunk.draw();
  if (!arePlaced) {
    const placed = repeat(
      chunks,
      (chunk) => chunk,
      ({ element }) => element,
    );
    draw(list, placed);
    arePlaced = true;
  }
  return stale.size + leftLists.length === 0;
}

/** Draws the row of a message anew, because something in its turn has changed. */
export function redrawMessage(id: string) {
  const chunk = chunkByMessage.get(id);
  if (chunk?.isDrawn) chunk.draw();
}

/** The complete row of a message; null when the history doesn't contain it, or not yet. */
export function findRow(messageId: string): HTMLElement | null {
  const chunk = chunkByMessage.get(messageId);
  const message = chunk?.messages.find(({ id }) => id === messageId);
  if (!message) return null;
  chunk!.draw([message]);
  return chunk!.rowOf(message) ?? null;
}

/** The message whose row an element belongs to. */
export function messageAround(element: Element): ChatMessage | undefined {
  const row = element.closest('.message-item');
  return row ? chunkOf.get(row.parentElement!)?.messageOf(row) : undefined;
}

/** Begins an empty list for a newly opened conversation. */
export function beginList() {
  chunks = [];
  chunkObserver.disconnect();
  stale.clear();
  chunkByMessage.clear();
  newMessages.clear();
  list.className = 'history-left';
  leftLists.push(list);
  list = document.createElement('div');
  document.getElementById('historyEnd')!.before(list);
  watchList(list);
}

/** Sets the picture that all rows of the persona show. */
function showFace(avatar: string): boolean {
  const { style } = elements.conversationHistory!;
  const value = avatar && `url("${avatar}")`;
  if (style.getPropertyValue('--rd-ai-avatar') !== value) style.setProperty('--rd-ai-avatar', value);
  return Boolean(avatar);
}

/**
 * Animates a new row. The class is removed afterwards, since the animation would play again whenever the history is
 * shown again.
 */
function animateEntrance(element: HTMLElement) {
  element.classList.add('animate-fade-in-up');
  element.addEventListener('animationend', () => element.classList.remove('animate-fade-in-up'), { once: true });
}
