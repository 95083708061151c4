/*
 * Puts six plug-ins that partly need each other through random switching, uploads, deletions,
 * faults and network trouble, all on fake time. Now and then the walk stops until no followed work
 * is pending, and `check` compares the state that the host lists for each plug-in with what is
 * really in the page, the prompt and the services. The plug-ins' code reports back through `heard`
 * and `told`. The random numbers come from one seed, so a failed walk can be repeated with the
 * `SEED` that its message names.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { changeElsewhere, Store } from '../../../test/memory-store.ts';
import { installFactory, isInstalled, network, standInForBrowser, uninstall } from '../../../test/plugin-browser.ts';
import { messageRowShown } from '../../conversation/history/message-list.ts';
import type { HostApi } from './api/index.ts';
import { OstrelMods, startMods } from './index.ts';

/**
 * One step in twelve on average is followed by a check, which makes about 167 checks.
 */
const STEPS = 2000;

/** What each plug-in needs, by id or by folder. The last two need each other. */
const NEEDS: Record<string, string[]> = {
  base: [],
  middle: ['base'],
  top: ['middle-folder', 'base'],
  loner: [],
  left: ['right'],
  right: ['left'],
};
const IDS = Object.keys(NEEDS);
/**
 * Folder and id differ on purpose: `top` names `middle` by its folder, so finding a plug-in by
 * either key is tried as well.
 */
const dirOf = (id: string) => `${id}-folder`;

/** What the next run of a plug-in's code does. */
type Mood = 'fine' | 'slow' | 'throws' | 'fails later' | 'never ends' | 'registers late';
const MOODS: Mood[] = ['fine', 'fine', 'fine', 'slow', 'throws', 'fails later', 'never ends', 'registers late'];

const moods = new Map<string, Mood>();
/** The plug-ins that heard the last event, once for each subscription. */
let heard: string[] = [];
/** By plug-in, whether its `setEnabled` was last told that it is on. */
const told = new Map<string, boolean>();

/** A plug-in that registers one of everything. */
function start(host: HostApi, id: string, version: number) {
  // Each kind of registration here has a counter in `tracesOf`. A new kind needs one there too,
  // and a number in `NOTHING` and `ONE_OF_EACH`.
  const registerAll = () => {
    host.slot('header.actions', { id: 'button', label: id, onClick() {} });
    host.slot('chat.message.actions', {
      id: 'mark',
      render: (box: Element) => box.append(document.createElement('i')),
    });
    host.slot('settings.modal', { id, render() {} });
    host.injectStyle('more.css');
    host.setPromptHint(id);
    host.service(id, { version });
    host.on('ping', () => void heard.push(id));
    host.on(`trip ${id}`, () => {
      throw new Error('tripped');
    });
  };
  // A factory begins as on without a call of `setEnabled`, so this has to be noted by hand.
  told.set(id, true);
  const api = { setEnabled: (on: boolean) => void told.set(id, on) };
  const later = (ms: number, then: () => unknown) => new Promise((done) => setTimeout(done, ms)).then(then);
  const mood = moods.get(id) ?? 'fine';
  // This comes long after the factory has returned, but within the two minutes that the walk lets
  // pass at least before a check.
  if (mood === 'registers late') void later(50_000, registerAll);
  else registerAll();
  // By now everything is registered, so a failed start must also take its registrations back.
  if (mood === 'throws') throw new Error('no mood');
  if (mood === 'fails later') return later(30, () => Promise.reject(new Error('lost the mood')));
  if (mood === 'never ends') return new Promise(() => {});
  return mood === 'slow' ? later(300, () => api) : api;
}

let version = 0;

function upload(id: string) {
  version += 1;
  const manifest = { id, version: String(version), after: NEEDS[id], styles: ['look.css'] };
  // `version` goes on counting for all plug-ins, and the factory runs later, so it needs the
  // number of its own package.
  const own = version;
  installFactory(manifest, (host) => start(host, id, own), dirOf(id));
}

function randomNumbers(seed: number) {
  let state = seed;
  return (below: number) => {
    // `>>> 0` keeps the state between 0 and 2^32 - 1, so the result is at least 0 and less than
    // `below`. With a state of 19, the next one is 1045530198, about 0.243 of the range, and
    // `below` 40 gives 9.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

const row = document.createElement('div');
row.innerHTML = '<span class="message-slot-actions" data-message-id="m"></span>';

/** What a plug-in has in the page, and what it should have if it runs. */
function tracesOf(id: string) {
  // `subscriptions` relies on `heard`, so the counts hold only right after `check` has emptied
  // that list and sent a ping.
  const count = (selector: string) => document.querySelectorAll(selector).length;
  const styles = [...document.querySelectorAll<HTMLLinkElement>(`link[data-mod="${id}"]`)];
  return {
    buttons: count(`#headerModSlot [data-mod="${id}"]`),
    marks: count(`.message-slot-actions [data-mod="${id}"]`),
    windows: Number(OstrelMods.hasModSettings(id)),
    styles: styles.filter(({ disabled }) => !disabled).length,
    hints: OstrelMods.collectPromptHints().filter((hint) => hint === id).length,
    services: Number(OstrelMods.service(id) !== null),
    subscriptions: heard.filter((each) => each === id).length,
  };
}
const NOTHING = { buttons: 0, marks: 0, windows: 0, styles: 0, hints: 0, services: 0, subscriptions: 0 };
/**
 * The two styles are `look.css` from the manifest and `more.css` from `injectStyle`.
 */
const ONE_OF_EACH = { buttons: 1, marks: 1, windows: 1, styles: 2, hints: 1, services: 1, subscriptions: 1 };

afterEach(() => void vi.useRealTimers());

test('whatever happens to plug-ins, each switch shows what is so', async () => {
  // Comes before `startMods`, so that timers set from there on obey the test's clock.
  vi.useFakeTimers();
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  standInForBrowser();
  document.body.append(row);
  startMods();
  messageRowShown.call(row, {} as never);

  const seed = Number(process.env.SEED ?? 19);
  const random = randomNumbers(seed);
  const oneOf = <T>(items: readonly T[]): T => items[random(items.length)]!;
  network.delay = () => random(40);
  // Only 0, 1 and 2 hit an item. The other 37 of 40 numbers give undefined, which stands for no
  // failure.
  network.failure = () => (['lost', 'lost', 'silent'] as const)[random(40)];
  const history: string[] = [];
  const pending = new Set<Promise<unknown>>();
  // Work that rejects stays in `pending`, and the wait before the next check then runs into its
  // limit.
  const follow = (work: Promise<unknown>) => {
    pending.add(work);
    void work.then(() => pending.delete(work));
  };
  /** The plug-ins that another device has switched off. They go on here. */
  const offElsewhere = new Set<string>();

  const steps: Record<string, (id: string) => void> = {
    on: (id) => follow(OstrelMods.setEnabled(id, true)),
    off: (id) => follow(OstrelMods.setEnabled(id, false).then((isOff) => isOff && offElsewhere.delete(id))),
    'on elsewhere': (id) => changeElsewhere(`ostrel_plugin_${id}`, '1'),
    'off elsewhere'(id) {
      offElsewhere.add(id);
      changeElsewhere(`ostrel_plugin_${id}`, '0');
    },
    pass: () => follow(OstrelMods.reload()),
    mood: (id) => void moods.set(id, oneOf(MOODS)),
    trip(id) {
      // The faults come in one go, enough of them to reach the host's limit if the plug-in is
      // listening.
      for (let fault = 0; fault < OstrelMods.faultLimit; fault += 1) OstrelMods.emit(`trip ${id}`, null);
    },
    upload(id) {
      upload(id);
      follow(OstrelMods.reload());
    },
    delete(id) {
      uninstall(dirOf(id));
      OstrelMods.forget(id);
    },
    'all on or off'() {
      // On in three cases of four, so that most of the walk has plug-ins running.
      OstrelMods.setGloballyEnabled(random(4) > 0);
      follow(OstrelMods.reload());
    },
  };
  // Repeated names weigh more: of 17 entries, `on` has four, `off` and `mood` have three each, and
  // the others one.
  const names = ['on', 'on', 'on', 'off', 'off', 'mood', 'mood', ...Object.keys(steps)];

  function check() {
    heard = [];
    OstrelMods.emit('ping', null);
    for (const { id, state, error, enabled, after } of OstrelMods.list()) {
      const { manifest } = OstrelMods.find(id)!.entry;
      const context = `${id} is ${state} (${error}), seed ${seed}, after ${history.slice(-30).join(', ')}`;
      expect(isInstalled(dirOf(id)), context).toBe(true);
      expect(tracesOf(id), context).toEqual(state === 'ready' ? ONE_OF_EACH : NOTHING);
      // A blocked plug-in whose switch is on counts as on, and so does one that waits while all
      // are off. One in `error` doesn't, so its switch must show off while plug-ins are on as a
      // whole.
      const isOn =
        state === 'ready' || (enabled && state === 'blocked') || (enabled && !OstrelMods.isGloballyEnabled());
      expect(isOn, context).toBe(enabled || (state === 'ready' && offElsewhere.has(id)));
      if (state === 'ready') {
        expect(told.get(id), context).toBe(true);
        // The code that runs may be newer than the listed manifest, but not older.
        expect((OstrelMods.service(id) as any).version, context).toBeGreaterThanOrEqual(Number(manifest.version));
      }
      if (state === 'blocked' || state === 'error') expect(error, context).toBeTruthy();
      else expect(error, context).toBeNull();
      // A plug-in may stay blocked only while something it needs isn't ready. For one that needs
      // nothing, both lists are empty and equal, so being blocked fails the test.
      if (state === 'blocked' && OstrelMods.isGloballyEnabled() && enabled)
        expect(
          after.map((key) => OstrelMods.find(key)?.state),
          context,
        ).not.toEqual(after.map(() => 'ready'));
    }
  }

  for (const id of IDS) steps.upload!(id);
  for (let step = 0; step < STEPS; step += 1) {
    const name = oneOf(names);
    const id = oneOf(IDS);
    history.push(`${name} ${id}`);
    steps[name]!(id);
    // The product is often 0 and at most 118 ms, so many steps fall into the middle of requests
    // and slow starts.
    await vi.advanceTimersByTimeAsync(random(3) * random(60));
    if (random(12) > 0) continue;
    // Passes at least two minutes even with nothing pending, for late registrations. A factory
    // that never ends must not hold up the work for thirty.
    for (let minutes = 0; pending.size > 0 || minutes < 2; minutes += 1) {
      expect(minutes, `seed ${seed}: ${history.slice(-30).join(', ')}`).toBeLessThan(30);
      await vi.advanceTimersByTimeAsync(60_000);
    }
    history.push('| quiet');
    check();
  }
  expect(Store.getItem('ostrel_plugins_enabled')).not.toBeNull();
});
