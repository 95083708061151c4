import { NEVER_THERE, partsIn } from '../../../common/parts.ts';
import { SECRETS_KEY } from '../../../common/protocol/store-keys.ts';
import type { PartTree } from '../../../common/protocol/store.ts';
import { pause } from '../../base/pause.ts';
import { repeat } from '../../base/repeat.ts';
import { withTimeout } from '../../base/with-timeout.ts';
import { appDataIn } from '../phone/app-data.ts';
import type { OstrelFilesPlugin } from '../phone/shell.ts';
import type { LiveEvent, LoadedStore, Question, StoreBackend } from './backend.ts';
import { PhoneCache } from './phone-cache.ts';
import { startFrom } from './phone-start.ts';
import type { SyncedParts } from './synced-parts.ts';

/**
 * How long after the app was opened the first screen waits for the server when there is something to show without it. On a
 * slow phone the page itself may take most of that; a server that is up still has the time to answer.
 */
const FIRST_PAINT_GRACE_MS = 1500;
const SHORTEST_GRACE_MS = 300;

/** How long a start waits for the phone's files, which the shell may bring a little after the page. */
const PLUGIN_MS = 500;

/** How long a page without a cache waits for the first answer of a server that is up. */
const FIRST_ANSWER_MS = 20_000;

/** The pause before a server that has fallen silent is asked again, and how long it may take to answer. */
const AGAIN_MS = 3000;

const KEPT = {
  code: 'LOCAL_SERVER_DOWN',
  message: '本机服务未就绪，改动已暂存到本机，服务恢复后自动同步',
};

interface PhoneNeeds {
  /** The way to the server inside the app. */
  server: StoreBackend;
  /** Gives its present address once it is up; empty if it can't be started. */
  ready: () => Promise<string>;
  files: () => OstrelFilesPlugin | null;
  /** The page's values, which begin with this backend. */
  page: () => Pick<SyncedParts, 'confirmed' | 'outbox'>;
  /** Tells the user that a change only waits on this phone. */
  saveFailed(detail: typeof KEPT): void;
}

/**
 * The server inside the phone app, which may start seconds after the page or not at all, and a cache of what it had last.
 */
export function createPhoneBackend({ server, ready, files, page, saveFailed }: PhoneNeeds): StoreBackend {
  /** The parts that the server has refused: the page shows them all the same. */
  const refused = new Set<string>();
  const data = () => {
    const plugin = files();
    return plugin && appDataIn(plugin);
  };
  const confirmed = () => (refused.size > 0 ? null : page().confirmed());
  const cache = new PhoneCache(data, confirmed, (tree) => {
    giveBack(tree);
    page().outbox.replay();
  });
  const giveBack = (tree: PartTree) => page().outbox.giveBack(Object.fromEntries(partsIn(tree)));
  /** Whether the page still lacks the user's keys, which the cache doesn't have. */
  let lacksKeys = false;
  /** How often damage had cost the server data, as far as this page knows. */
  let knownDamage = Infinity;

  let hear: ((event: LiveEvent) => void) | undefined;
  let connection: 'connected' | 'disconnected' | undefined;
  let isWaiting = false;

  /** Tells when the server answers. Until then it is asked now and then. */
  async function waitForServer() {
    if (isWaiting) return;
    isWaiting = true;
    let hasTold = false;
    // After an answer that didn't come, the next one may not come either.
    if (connection) await pause(AGAIN_MS);
    while (!(await isThere())) {
      if (connection !== 'disconnected') tell('disconnected');
      if (!hasTold && page().outbox.hasChanges()) {
        hasTold = true;
        saveFailed(KEPT);
        console.warn(`[Store] ${KEPT.message}`);
      }
      await pause(AGAIN_MS);
    }
    isWaiting = false;
    tell('connected');
  }

  function tell(event: 'connected' | 'disconnected') {
    connection = event;
    hear?.(event);
  }

  async function isThere(): Promise<boolean> {
    if (!(await ready())) return false;
    // Any short answer of the store will do.
    return (await inTime(server.load({ history: [SECRETS_KEY] }), AGAIN_MS)) !== null;
  }

  /** Asks the server, also for the keys if the cache stood in for it before. */
  async function ask(question: Question): Promise<LoadedStore | null> {
    const loaded = await server.load(question);
    if (!loaded || !('parts' in question) || loaded.whole || !lacksKeys) return loaded;
    const keys = await server.load({ history: [SECRETS_KEY] });
    if (!keys) return null;
    if (Object.keys(keys.parts[SECRETS_KEY] ?? {}).length > 0) {
      loaded.parts[''] = { ...loaded.parts[''], [SECRETS_KEY]: '{}' };
      loaded.parts[SECRETS_KEY] = { ...loaded.parts[SECRETS_KEY], ...keys.parts[SECRETS_KEY] };
    }
    return loaded;
  }

  /** Notes that the page takes this answer. */
  function take(loaded: LoadedStore) {
    lacksKeys = false;
    knownDamage = loaded.damage;
    if (loaded.whole) cache.markOutdated();
    cache.note(partsIn(loaded.parts));
    return loaded;
  }

  /** Gives a server that has lost data the histories of the cache: the page may have only their ends. */
  async function giveBackHistories() {
    const histories = await cache.histories({ after: '' });
    if (histories) giveBack(histories.parts);
  }

  async function askFirst(since: number) {
    if (!(await ready())) return null;
    const loaded = await inTime(ask({ parts: since }), FIRST_ANSWER_MS);
    if (!loaded) console.warn('[Store] 读取本机服务失败，改用缓存');
    return loaded;
  }

  return {
    isAlone: true,

    async start() {
      const grace = pause(Math.max(FIRST_PAINT_GRACE_MS - performance.now(), SHORTEST_GRACE_MS));
      void waitForServer();
      await repeat(() => files() !== null, 50, PLUGIN_MS);
      const cached = await cache.read();
      lacksKeys = cached !== null;
      knownDamage = cached?.damage ?? Infinity;
      const news = await (cached ? Promise.race([askFirst(cached.rev), grace]) : askFirst(0));
      const start = startFrom(cached, news ?? null);
      if (news && start !== cached) take(news);
      return start;
    },

    async load(question) {
      const loaded = await ask(question);
      if (!loaded) void waitForServer();
      if ('parts' in question) {
        if (loaded && loaded.damage > knownDamage) await giveBackHistories();
        return loaded && take(loaded);
      }
      // The page may be complete now.
      cache.writeSoon();
      return loaded ?? cache.histories(question);
    },

    async save({ patch, bases = {}, ...save }) {
      // Nobody else writes to this server, so the user's latest text counts whatever it replaces. What the page gives back
      // isn't theirs.
      const isGivenBack = ([first, ...others]: string[]) => first === NEVER_THERE && others.length === 0;
      const kept = Object.entries(bases).filter(([, known]) => isGivenBack(known));
      const outcome = await server.save({ ...save, patch, bases: Object.fromEntries(kept) });
      if (outcome.kind === 'unreachable') void waitForServer();
      for (const part of Object.keys(patch)) {
        if (outcome.kind === 'refused') refused.add(part);
        else if (outcome.kind === 'accepted') refused.delete(part);
      }
      if (outcome.kind === 'accepted') cache.note(Object.entries({ ...patch, ...outcome.late }), true);
      return outcome;
    },

    // Everything is staged by then, and a beacon can't show the server that it comes from the app.
    handOver() {},

    listen(listener) {
      hear = listener;
      if (connection) hear(connection);
    },

    hold: () => cache.hold(),
  };
}

/** Null stands for an answer that takes too long. */
const inTime = <Answer>(answer: Promise<Answer>, ms: number): Promise<Answer | null> =>
  withTimeout(answer, ms, '').catch(() => null);
