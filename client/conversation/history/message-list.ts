/**
 * The messages of the open conversation, in chunks of neighbours. The browser skips a chunk off the
 * screen as a whole, so a frame costs much the same with 20,000 messages as with 200. A chunk that isn't
 * drawn yet takes as much room as its rows will.
 */
import { port } from '../../base/port.ts';
import { isMessageShown } from '../../chat/turn/deliver.ts';
import { state } from '../../state/app-state.ts';
import { conversationBotAvatar, conversationBotName } from '../../state/cards/binding.ts';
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

/** A row comes near the screen: plug-ins fill its slot, speech tells what went wrong. */
export const messageRowShown = port<[row: HTMLElement, message: ChatMessage]>('[Chat] 消息行的附加内容出错:');

/** A chunk is laid out as a whole when it comes near the screen: with a formula in every reply, some 45 ms of work. */
const CHUNK_ROWS = 40;
/** How long a frame draws chunks. The browser needs about as long again to take them in. */
const SLICE_MS = 12;

/** Each conversation has a list of its own. */
let list = document.createElement('div');
/** Lists of conversations that the user has left. Removing thousands of rows at once would block the page, so they go in slices too. */
const left: HTMLElement[] = [];

let chunks: Chunk[] = [];
let arePlaced = true;
/** Chunks that differ from their messages, in the order in which they are drawn. */
const stale = new Set<Chunk>();
/** By message. A message keeps its chunk, so that what the user has opened or selected there stays. */
const chunkByMessage = new Map<string, Chunk>();
const chunkOf = new WeakMap<Element, Chunk>();
/** New messages at the end, whose rows rise into the page. */
const newMessages = new Set<string>();

let look: RowLook;
let favorites: ReturnType<typeof favoriteMessageIds>;
let typesetterArrivals = 0;
typesetterArrived.add(() => void (typesetterArrivals += 1));

/**
 * Chunks take their true height, and their rows are completed, before they come into sight. Each browser has
 * a reach of its own, some as good as none, so this one is larger.
 */
const nearby = new IntersectionObserver(
  (entries) => {
    for (const { target, isIntersecting } of entries) {
      const chunk = chunkOf.get(target)!;
      target.classList.toggle('is-near', isIntersecting);
      if (isIntersecting) chunk.draw(chunk.messages);
    }
    keepPlace();
  },
  { root: elements.conversationHistory, rootMargin: '200%' },
);

class Chunk {
  readonly element = document.createElement('div');
  /** At the end of the history all rows are complete from the start, so that a conversation opens exactly there. */
  readonly isAtEnd: boolean;
  messages: readonly ChatMessage[] = [];
  /** What the rows showed when they were last drawn. */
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
    this.isAtEnd = isAtEnd;
    this.element.className = isAtEnd ? 'history-chunk is-at-end' : 'history-chunk';
    chunkOf.set(this.element, this);
    nearby.observe(this.element);
  }

  get isDrawn(): boolean {
    return this.#drawn !== null;
  }

  /** Comparing takes far less time than drawing. */
  get isStale(): boolean {
    const drawn = this.#drawn;
    return (
      drawn?.length !== this.messages.length ||
      this.messages.some((message, at) => contentOf(message).some((value, part) => value !== drawn[at]![part]))
    );
  }

  draw(arrived = this.isAtEnd ? this.messages : []) {
    const completed = arrived.filter(({ id }) => !this.#complete.has(id));
    for (const { id } of completed) this.#complete.add(id);
    this.#drawn = this.messages.map(contentOf);
    stale.delete(this);
    const row = (message: ChatMessage) => {
      const process = message.role === 'user' ? turnProcess(message, this.#folds) : nothing;
      return messageRow(message, look, favorites.has(message.id), this.#complete.has(message.id), process);
    };
    draw(
      this.element,
      repeat(this.messages, ({ id }) => id, row),
    );
    for (const message of completed) {
      const element = this.rowOf(message);
      messageRowShown.call(element, message);
      if (newMessages.delete(message.id)) animateEntrance(element);
    }
  }

  rowOf(message: ChatMessage): HTMLElement {
    return this.#rows()[this.messages.indexOf(message)]!;
  }

  messageOf(row: Element): ChatMessage | undefined {
    return this.messages[[...this.#rows()].indexOf(row as HTMLElement)];
  }

  #rows = () => this.element.querySelectorAll<HTMLElement>('.message-item');
}

/** All that may change in a row. */
function contentOf(message: ChatMessage): unknown[] {
  const { id, text, turnTrace, cutOff, voiceJp } = message;
  return [look, id, text, turnTrace, cutOff, voiceJp, favorites.has(id)];
}

/** Takes over what the conversation holds now. `drawSlice` then draws what has changed. */
export function setMessages(conversation: Conversation, messages: readonly ChatMessage[], animate: boolean) {
  favorites = favoriteMessageIds(conversation.id);
  const nextLook: RowLook = {
    user: userDisplayName(),
    persona: conversationBotName(conversation),
    initial: boundCardInitial(conversation),
    hasFace: showFace(conversationBotAvatar(conversation)),
    withReasoning: state.settings.thinkingMode,
    typesetterArrivals,
  };
  // Chunks compare the object, so it stays the same until something differs.
  if (JSON.stringify(nextLook) !== JSON.stringify(look)) look = nextLook;

  const visible = messages.filter(isMessageShown);
  chunks = assignChunks(visible, animate);
  arePlaced = false;
  stale.clear();
  const changed = chunks.filter(({ isStale }) => isStale).reverse();
  // First what the user may be looking at.
  for (const chunk of changed) if (chunk.isAtEnd || chunk.isDrawn) stale.add(chunk);
  for (const chunk of changed) stale.add(chunk);
}

/** Known messages stay in their chunks; those before, between and after them fill new ones. */
function assignChunks(messages: readonly ChatMessage[], animate: boolean): Chunk[] {
  const arranged = new Map<Chunk, ChatMessage[]>();
  const end = chunks.at(-1);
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
    if (!home && isPastEnd && animate) newMessages.add(message.id);
  }
  for (const [each, messagesOfEach] of arranged) {
    each.messages = messagesOfEach;
    each.element.style.setProperty('--rows', String(messagesOfEach.length));
  }
  return [...arranged.keys()];
}

/** Draws what has changed, for as long as a slice may take. True when nothing is left for the next frame. */
export function drawSlice(): boolean {
  const end = performance.now() + SLICE_MS;
  const hasTime = () => performance.now() < end;
  // What the user waits for comes before the clean-up, and everything else after it.
  const [first] = stale;
  first?.draw();
  while (left[0] && hasTime()) (left[0].lastChild ?? left.shift()!).remove();
  for (const chunk of stale) if (hasTime()) chunk.draw();
  if (!arePlaced) {
    const placed = repeat(
      chunks,
      (chunk) => chunk,
      ({ element }) => element,
    );
    draw(list, placed);
    keepPlace();
    arePlaced = true;
  }
  return stale.size + left.length === 0;
}

/** Draws a message anew whose turn has something new to tell. */
export function redrawMessage(id: string) {
  const chunk = chunkByMessage.get(id);
  if (chunk?.isDrawn) chunk.draw();
}

/** The complete row of a message; null when it isn't in the history, or not yet. */
export function findRow(messageId: string): HTMLElement | null {
  const chunk = chunkByMessage.get(messageId);
  const message = chunk?.messages.find(({ id }) => id === messageId);
  if (!message) return null;
  chunk!.draw([message]);
  return chunk!.rowOf(message);
}

/** The message whose row an element belongs to. */
export function messageAround(element: Element): ChatMessage | undefined {
  const row = element.closest('.message-item');
  return row ? chunkOf.get(row.parentElement!)?.messageOf(row) : undefined;
}

/** Begins the list of a conversation that is opened. */
export function beginList() {
  chunks = [];
  nearby.disconnect();
  stale.clear();
  chunkByMessage.clear();
  newMessages.clear();
  list.className = 'history-left';
  left.push(list);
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

/** Lets a new row rise into the page. The class would play again whenever the history comes back, so it goes. */
function animateEntrance(element: HTMLElement) {
  element.classList.add('animate-fade-in-up');
  element.addEventListener('animationend', () => element.classList.remove('animate-fade-in-up'), { once: true });
}
