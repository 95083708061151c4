import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { changeElsewhere, emptyStore, Store, written } from '../../../../test/memory-store.ts';
import {
  install,
  installFactory,
  installSample,
  network,
  standInForBrowser,
  uninstallAll,
} from '../../../../test/plugin-browser.ts';
import { addressOpening } from '../../../ui/open-address.ts';
import type { HostApi } from '../api/index.ts';
import { OstrelMods, startMods } from '../index.ts';
import { forgetScripts } from './scripts.ts';

/**
 * For an id without a row this is undefined in spite of the `!`, and `stateOf` then throws. Tests
 * that expect a plug-in to be gone use `OstrelMods.find` instead.
 */
const rowOf = (id: string) => OstrelMods.list().find((row) => row.id === id)!;
const stateOf = (id: string) => rowOf(id).state;
const buttonsOf = (id: string) => document.querySelectorAll<HTMLElement>(`#headerModSlot [data-mod="${id}"]`);

/**
 * The caller has already begun the work when this runs. The clock moves before the wait, since
 * under fake timers a timeout inside the work would otherwise never fire and the test would hang.
 */
async function within(ms: number, work: Promise<unknown>) {
  await vi.advanceTimersByTimeAsync(ms);
  await work;
}

beforeAll(() => {
  standInForBrowser();
  startMods();
});

// The value of 'clumsy' in local storage tells the sample of that name how to fail, so one left
// behind would break the next test that installs it.
beforeEach(() => {
  uninstallAll();
  emptyStore();
  localStorage.removeItem('clumsy');
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

// Done here and not at the end of a test, so that one that fails halfway doesn't pass its fake
// clock or slow network on to the next.
afterEach(() => {
  vi.useRealTimers();
  network.delay = () => 0;
});

test('switched on, a plug-in brings along what it needs, and an off and on leaves it as it was', async () => {
  installSample('tabletop');
  installSample('dice');
  await OstrelMods.reload();
  await OstrelMods.setEnabled('tabletop', true);
  expect([stateOf('dice'), stateOf('tabletop')]).toEqual(['ready', 'ready']);
  // A plug-in that a running one needs can't be switched off. `false` is the refusal, and the dice
  // run on.
  expect(await OstrelMods.setEnabled('dice', false)).toBe(false);
  expect(stateOf('dice')).toBe('ready');

  await OstrelMods.setEnabled('tabletop', false);
  // A `link` is left out, so the plug-in's stylesheet may stay, but nothing that it has drawn.
  expect(document.querySelectorAll('[data-mod="tabletop"]:not(link)')).toHaveLength(0);
  expect(OstrelMods.collectPromptHints()).toEqual([]);
  // A pass doesn't forget the plug-ins that are off.
  expect(await OstrelMods.setEnabled('dice', false)).toBe(true);
  await OstrelMods.reload();
  await OstrelMods.setEnabled('tabletop', true);

  // The roll comes from the other plug-in, so this click shows that the two work together again
  // after both have been off.
  buttonsOf('tabletop')[0]!.click();
  expect(document.getElementById('sidebarModSlot')!.textContent).toMatch(/^上次：6 面骰，[1-6] 点$/);
});

test.each([
  ['script', '又打翻了'],
  ['factory', '又打翻了'],
  ['later', '又打翻了'],
  ['never', '初始化超时（20 秒没有返回结果，插件可能卡在某个 await 上）'],
])('one that fails by its "%s" is switched off and says why, until it works', async (fault, reason) => {
  vi.useFakeTimers();
  localStorage.setItem('clumsy', fault);
  installSample('clumsy');
  await within(10, OstrelMods.reload());
  // Slightly more than the 20 seconds that a plug-in has for its start. The case 'never' runs into
  // that limit, and the others fail before it.
  await within(20_100, OstrelMods.setEnabled('clumsy', true));
  const failed = { state: 'error', error: reason, enabled: false, autoDisabled: true };
  expect(rowOf('clumsy')).toMatchObject(failed);
  expect(buttonsOf('clumsy')).toHaveLength(0);
  // A pass finds the failure noted for this same package and leaves it off, with the same reason.
  await within(10, OstrelMods.reload());
  expect(rowOf('clumsy')).toMatchObject(failed);

  localStorage.removeItem('clumsy');
  // The user's switch gives the same package another try, which a pass doesn't.
  await within(10, OstrelMods.setEnabled('clumsy', true));
  expect(rowOf('clumsy')).toMatchObject({ state: 'ready', error: null, enabled: true, autoDisabled: false });
  expect(buttonsOf('clumsy')).toHaveLength(1);
});

test('a syntax error is named as often as it occurs', async () => {
  install({ id: 'typo' }, { 'index.js': 'let a b;' });
  await OstrelMods.reload();
  // The second round matters: its message must come from a new attempt, although the same script
  // has been tried before.
  for (let time = 0; time < 2; time += 1) {
    await OstrelMods.setEnabled('typo', true);
    expect(rowOf('typo').error).toMatch(/^Unexpected identifier/);
  }
});

test('a plug-in that keeps failing while it runs is switched off, and the next start counts anew', async () => {
  localStorage.setItem('clumsy', 'callbacks');
  installSample('clumsy');
  await OstrelMods.reload();
  await OstrelMods.setEnabled('clumsy', true);
  const [button] = buttonsOf('clumsy');
  // Four clicks make four errors, one below the limit of 5, so the plug-in still runs.
  for (let fault = 1; fault < 5; fault += 1) button!.click();
  expect(rowOf('clumsy')).toMatchObject({ state: 'ready', faultCount: 4 });
  // The fifth error comes from an event and not from the button. Errors of all kinds add up, and
  // the message names the place of the last one.
  OstrelMods.emit('bump', null);
  // `reportModFault` only queues the switching off, as a microtask, so the state changes after the
  // error has been handled.
  await vi.waitFor(() => expect(stateOf('clumsy')).toBe('error'));
  expect(rowOf('clumsy')).toMatchObject({
    error: '运行期连续出错 5 次（最近一次：事件 bump）：又打翻了',
    enabled: false,
  });
  expect(buttonsOf('clumsy')).toHaveLength(0);

  await OstrelMods.setEnabled('clumsy', true);
  expect(rowOf('clumsy')).toMatchObject({ state: 'ready', faultCount: 0 });
  expect(buttonsOf('clumsy')).toHaveLength(1);
});

test.each<[string, (host: HostApi, isAgain: () => boolean) => unknown]>([
  ['its own callback', () => ({ setEnabled: (on: boolean) => on && OstrelMods.setEnabled('odd', false) })],
  [
    'what it draws',
    (host, isAgain) =>
      void host.slot('composer.actions', {
        // Calls for the switching off first and draws afterwards, so the 'x' arrives when the
        // plug-in is already on its way out.
        render(box: Element) {
          if (isAgain()) void OstrelMods.setEnabled('odd', false);
          box.append('x');
        },
      }),
  ],
])('switched off by %s as soon as it is on, a plug-in is off', async (_, factory) => {
  let isAgain = false;
  installFactory({ id: 'odd' }, (host) => factory(host, () => isAgain));
  await OstrelMods.reload();
  await OstrelMods.setEnabled('odd', true);
  await OstrelMods.setEnabled('odd', false);
  // The first start draws undisturbed. From here on, drawing switches the plug-in off.
  isAgain = true;
  await OstrelMods.setEnabled('odd', true);
  expect(rowOf('odd')).toMatchObject({ state: 'disabled', enabled: false });
  // An 'x' would remain here if the place were cleared only before the drawing had ended.
  expect(document.getElementById('composerModSlot')!.textContent).toBe('');
});

test('whatever a plug-in throws or returns, it can be switched off', async () => {
  // An object without a prototype has no `toString`, so even turning it into a message would
  // throw. The row then shows a general text.
  const fail = () => {
    // oxlint-disable-next-line typescript/only-throw-error -- as plug-ins may
    throw Object.create(null);
  };
  installFactory({ id: 'thrower' }, fail);
  installFactory({ id: 'odd' }, (host) => {
    host.setPromptHint('odd');
    // Each 'again' sets off the next, until the stack is exhausted.
    host.on('again', () => host.emit('again'));
    return {
      // Throws as soon as the property is read, so guarding only the call of `setEnabled` would
      // not be enough.
      get setEnabled() {
        return fail();
      },
    };
  });
  await OstrelMods.reload();
  await OstrelMods.setEnabled('thrower', true);
  expect(rowOf('thrower')).toMatchObject({ state: 'error', enabled: false, error: '未知错误' });
  await OstrelMods.setEnabled('odd', true);
  await OstrelMods.setEnabled('odd', false);
  expect(OstrelMods.collectPromptHints()).toEqual([]);

  // An endless recursion.
  await OstrelMods.setEnabled('odd', true);
  // As many times as the fault limit. The switching off needs stack of its own and gets it in a
  // microtask, after the recursion has unwound.
  for (let time = 0; time < 5; time += 1) OstrelMods.emit('again');
  await vi.waitFor(() => expect(rowOf('odd')).toMatchObject({ state: 'error', enabled: false }));
  expect(OstrelMods.collectPromptHints()).toEqual([]);
});

test('nobody registers in the name of another plug-in, whoever comes first', async () => {
  localStorage.setItem('clumsy', 'stolen');
  installSample('clumsy');
  installSample('dice');
  await OstrelMods.reload();
  // The one that takes the other's name starts first, while the real 'dice' hasn't registered yet.
  await OstrelMods.setEnabled('clumsy', true);
  await OstrelMods.setEnabled('dice', true);
  expect(buttonsOf('clumsy')).toHaveLength(0);
  // `roll` shows that the service under this name is that of the real plug-in.
  expect(OstrelMods.service('dice')).toHaveProperty('roll');
});

test('a script that arrives after its time registers nothing, also not for the plug-in that loads by then', async () => {
  vi.useFakeTimers();
  installSample('clumsy');
  installSample('dice');
  emptyStore({ ostrel_plugin_clumsy: '1', ostrel_plugin_dice: '1' });
  // Plug-ins load one after another, and a script has 15 seconds. At about 15.0 s the host gives
  // up 'clumsy' and asks for 'dice', whose script arrives at about 16.0 s. That of 'clumsy' comes
  // in between, at 15.5 s, when a registration that isn't checked would be taken for the one of
  // 'dice'.
  network.delay = (address) => (address.includes('clumsy') ? 15_500 : address.includes('dice') ? 1000 : 0);
  await within(20_000, OstrelMods.reload());
  expect(rowOf('clumsy').error).toBe('脚本加载超时（15 秒）：/mods/clumsy/index.js');
  expect(rowOf('dice')).toMatchObject({ state: 'ready', regName: 'dice' });
});

test('switched off while it loads, a plug-in stays off', async () => {
  installSample('clumsy');
  await OstrelMods.reload();
  // Not awaited, so that the next call finds the plug-in still loading.
  const started = OstrelMods.setEnabled('clumsy', true);
  await OstrelMods.setEnabled('clumsy', false);
  // A refusal would ask the user to try again.
  expect(await started).toBe(true);
  expect(stateOf('clumsy')).toBe('disabled');
  expect(buttonsOf('clumsy')).toHaveLength(0);
});

test('what a plug-in needs loads first, also when it is named by its folder', async () => {
  const found = vi.fn();
  // 'dice-1.0' is the folder, while the id is 'dice'. The guest is installed first and is the only
  // one switched on, so both the start of 'dice' and its place in the order come from `after`.
  installFactory({ id: 'guest', after: ['dice-1.0'] }, (host) => found(host.require('dice-1.0').ok));
  installFactory({ id: 'dice' }, () => ({}), 'dice-1.0');
  emptyStore({ ostrel_plugin_guest: '1' });
  await OstrelMods.reload();
  expect(found).toHaveBeenCalledExactlyOnceWith(true);
});

/** Loads the page anew in the same browser. */
async function openNextPage() {
  // The runs end and the scripts are forgotten while the registry still lists them. Store and
  // local storage stay as they are, as they would for a real page.
  for (const { run, manifest } of OstrelMods._registry.values()) {
    run?.dispose();
    forgetScripts(manifest);
  }
  OstrelMods._registry.clear();
  await OstrelMods.reload();
}

/** Installs "careful", which is on and needs "clumsy", which fails. */
async function startWithBrokenPrerequisite() {
  localStorage.setItem('clumsy', 'factory');
  installSample('clumsy');
  // An empty script registers nothing, and the plug-in still counts as ready once its prerequisite
  // is.
  install({ id: 'careful', after: ['clumsy'] }, { 'index.js': '' });
  emptyStore({ ostrel_plugin_careful: '1' });
  await OstrelMods.reload();
}

test('what has failed here is not started for others again, until it is replaced', async () => {
  await startWithBrokenPrerequisite();
  expect(stateOf('clumsy')).toBe('error');
  expect(rowOf('careful')).toMatchObject({
    state: 'blocked',
    error:
      '已拒绝加载：前置插件「笨手笨脚」加载失败 —— 先把它修好（它自己的卡片上写着失败原因），再回来打开本插件。（缺了前置就启动，功能只会是残缺的，所以这里直接拒绝而不是带病运行。）',
  });

  // The cause is gone, but the host can't tell: the note in local storage is for this same
  // package, so neither a pass nor a new page tries it again.
  localStorage.removeItem('clumsy');
  await OstrelMods.reload();
  expect(stateOf('clumsy')).toBe('error');
  await openNextPage();
  expect([stateOf('clumsy'), stateOf('careful')]).toEqual(['error', 'blocked']);
  // Installed again, the sample is another package under the same id. `takeManifest` then drops
  // the failure and sets it to pending, and the blocked 'careful' is judged anew in the same pass.
  installSample('clumsy');
  await OstrelMods.reload();
  expect([stateOf('clumsy'), stateOf('careful')]).toEqual(['ready', 'ready']);
});

test('plug-ins start at once on a page that the program itself has loaded anew again and again', async () => {
  // A page that the user hasn't touched, so its reloads can't be put down to them.
  Object.assign(navigator, { userActivation: { isActive: false } });
  installFactory({ id: 'calm', defaultEnabled: true }, () => {});
  await OstrelMods.reload();
  vi.useFakeTimers();
  for (let pages = 0; pages < 2; pages += 1) {
    // Announces that the program itself opens an address, so that the reload isn't held against
    // the plug-in that has just started.
    addressOpening.call();
    dispatchEvent(new Event('pagehide'));
    // Not awaited, so that a plug-in that is held back fails the check below instead of being
    // waited for.
    void openNextPage();
    await vi.advanceTimersByTimeAsync(1000);
    expect(stateOf('calm')).toBe('ready');
  }
});

test('a failure stays in its browser, and other devices go on', async () => {
  await startWithBrokenPrerequisite();
  expect(rowOf('clumsy')).toMatchObject({ state: 'error', error: '又打翻了', enabled: false });
  // Each write would make other devices judge the plug-ins anew.
  expect(written).toEqual(['ostrel_plugin_clumsy']);
  // The one write switched 'clumsy' on because 'careful' needs it. Its failure hasn't turned the
  // shared switch back.
  expect(Store.getItem('ostrel_plugin_clumsy')).toBe('1');
  await openNextPage();
  expect(written).toHaveLength(1);

  // Another device has another local storage.
  localStorage.clear();
  // The emptied local storage has neither the note of the failure nor the setting that makes
  // 'clumsy' fail, while the store still has the switches.
  await openNextPage();
  expect([stateOf('clumsy'), stateOf('careful')]).toEqual(['ready', 'ready']);
});

test('what an earlier version has switched off everywhere still says why, and starts when it is needed', async () => {
  // Both the switch and the reason lie in the shared store, not in this browser's notes. Such a
  // failure is shown, but doesn't keep the plug-in from being started for another.
  const failure = { ostrel_plugin_clumsy: '0', ostrel_plugin_failed_clumsy: { at: 1, error: '没有画布' } };
  emptyStore(failure);
  installSample('clumsy');
  await OstrelMods.reload();
  expect(rowOf('clumsy')).toMatchObject({ state: 'error', error: '没有画布', enabled: false, autoDisabled: true });
  install({ id: 'careful', after: ['clumsy'], defaultEnabled: true }, { 'index.js': '' });
  await openNextPage();
  expect([stateOf('clumsy'), stateOf('careful')]).toEqual(['ready', 'ready']);
  // The old reason is removed from the store as well, or it would be shown again later.
  expect(Store.getItem('ostrel_plugin_failed_clumsy')).toBeNull();
});

test('plug-ins that need each other go off together, unless another one needs them', async () => {
  // A ring: a needs b, which it names by its folder, b needs c, and c needs a. 'user' stands
  // outside and needs b.
  for (const [id, after] of Object.entries({ a: ['b-folder'], b: ['c'], c: ['a'], user: ['b'] }))
    installFactory({ id, after }, () => {}, `${id}-folder`);
  await OstrelMods.reload();
  await OstrelMods.setEnabled('user', true);
  const states = () => ['a', 'b', 'c', 'user'].map((id) => OstrelMods.find(id)?.state);
  expect(states()).toEqual(['ready', 'ready', 'ready', 'ready']);
  // 'user' needs a only by way of b and c. The others of the ring aren't named, since they would
  // go off together with a.
  expect(OstrelMods.dependentsOf('a')).toEqual([{ id: 'user', name: 'user' }]);
  expect(await OstrelMods.setEnabled('a', false)).toBe(false);

  await OstrelMods.setEnabled('user', false);
  expect(await OstrelMods.setEnabled('a', false)).toBe(true);
  // One of the ring left on would bring the others back in this pass.
  await OstrelMods.reload();
  expect(states()).toEqual(['disabled', 'disabled', 'disabled', 'disabled']);

  // Any one of the ring brings the other two along, but not 'user', which none of them needs.
  await OstrelMods.setEnabled('c', true);
  expect(states()).toEqual(['ready', 'ready', 'ready', 'disabled']);
  // Without b, a lacks what it needs, and so in turn does c.
  OstrelMods.forget('b');
  expect(states()).toEqual(['disabled', undefined, 'disabled', 'disabled']);
});

test('others load after what they need, also beside plug-ins that need each other', async () => {
  const started: string[] = [];
  // 'base' is installed last, so the order of installation alone would start it after 'top'. No
  // order can satisfy 'left' and 'right', and yet all four must start.
  for (const [id, after] of Object.entries({ left: ['right'], right: ['left', 'base'], top: ['base'], base: [] }))
    installFactory({ id, after, defaultEnabled: true }, () => void started.push(id));
  await OstrelMods.reload();
  expect(started.indexOf('base')).toBeLessThan(started.indexOf('top'));
  expect(started).toHaveLength(4);
});

test('a plug-in at whose start the page has frozen stays off, also for those that need it', async () => {
  const noteKey = 'ostrel_mods_starting';
  const notes: (string | null)[] = [];
  // The factory runs while its own start is noted, so it catches just the note that a page frozen
  // at this point would leave.
  installFactory({ id: 'loop' }, () => notes.push(localStorage.getItem(noteKey)));
  installFactory({ id: 'needs', after: ['loop'], defaultEnabled: true }, () => {});
  await OstrelMods.reload();
  // The note is removed once the start has ended. Otherwise a later page would take this one for
  // frozen.
  expect([notes.length, stateOf('loop'), localStorage.getItem(noteKey)]).toEqual([1, 'ready', null]);

  // A page that is loaded after this one has frozen.
  for (const id of ['loop', 'needs']) OstrelMods.forget(id);
  localStorage.setItem(noteKey, notes[0]!);
  // The note is now more than 10 seconds old, beyond the 3 seconds that mean a frozen page. Only
  // `Date` is faked, so timers go on by themselves.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10_000 });
  await OstrelMods.reload();
  // Still one note: the factory hasn't run again, and 'needs' is refused because of it.
  expect([notes.length, stateOf('loop'), stateOf('needs')]).toEqual([1, 'error', 'blocked']);
  await OstrelMods.setEnabled('loop', true);
  expect([notes.length, stateOf('loop')]).toEqual([2, 'ready']);
});

test('what was refused starts as soon as the user has repaired what it needs', async () => {
  await startWithBrokenPrerequisite();
  localStorage.removeItem('clumsy');
  await OstrelMods.setEnabled('clumsy', true);
  // Nobody switches 'careful' on here. It follows by itself, possibly after the call above has
  // ended, hence the waiting.
  await vi.waitFor(() => expect(stateOf('careful')).toBe('ready'));
});

test('a new package of a running plug-in waits for its next start, and the newest counts', async () => {
  const ran: number[] = [];
  const upload = async (version: number) => {
    installFactory({ id: 'news', version: String(version) }, () => void ran.push(version));
    await OstrelMods.reload();
  };
  await upload(1);
  await OstrelMods.setEnabled('news', true);
  await upload(2);
  // Version 2 waits in `entry.update`, and the row goes on naming the one that runs.
  expect(rowOf('news')).toMatchObject({ state: 'ready', version: '1' });
  await OstrelMods.setEnabled('news', false);
  // Version 3 arrives before the next start and takes the place of 2, which therefore never runs.
  await upload(3);
  await OstrelMods.setEnabled('news', true);
  expect(ran).toEqual([1, 3]);
  expect(rowOf('news').version).toBe('3');
});

test('with all plug-ins off, switching one on is refused and leaves its switch alone', async () => {
  installSample('dice');
  await OstrelMods.reload();
  OstrelMods.setGloballyEnabled(false);
  // If the wish were stored in spite of the refusal, the plug-in would start by surprise once
  // plug-ins are allowed again.
  expect(await OstrelMods.setEnabled('dice', true)).toBe(false);
  expect(rowOf('dice')).toMatchObject({ state: 'disabled', enabled: false });
});

test('a plug-in that another device switches on starts here, and one that it switches off goes on', async () => {
  installSample('dice');
  await OstrelMods.reload();
  changeElsewhere('ostrel_plugin_dice', '1');
  // The pass is begun by the listener from `startMods`, and the test has no promise of it to
  // await.
  await vi.waitFor(() => expect(stateOf('dice')).toBe('ready'));
  changeElsewhere('ostrel_plugin_dice', '0');
  // A call during a pass leads to one more, so the change has surely been taken in when this
  // returns.
  await OstrelMods.reload();
  expect(rowOf('dice')).toMatchObject({ state: 'ready', enabled: false });
});

test('a deleted plug-in leaves only what it has stored, and begins anew when it is installed again', async () => {
  localStorage.setItem('clumsy', 'factory');
  installSample('clumsy');
  const signals: AbortSignal[] = [];
  installFactory(
    { id: 'tidy' },
    (host) => {
      // The signal belongs to one run of the plug-in and is kept here to be checked after the
      // removal.
      signals.push(host.signal);
      host.storage.set('kept', 1);
    },
    'tidy-1.0',
  );
  await OstrelMods.reload();
  await OstrelMods.setEnabled('clumsy', true);
  await OstrelMods.setEnabled('tidy', true);
  uninstallAll();
  expect(signals[0]!.aborted).toBe(true);

  installSample('clumsy');
  const found = vi.fn();
  // The same id from another folder: what a plug-in has stored goes with its id.
  installFactory({ id: 'tidy' }, (host) => found(host.storage.get('kept')), 'tidy-2.0');
  await OstrelMods.reload();
  // Neither the failure nor the switch has outlived the removal, so 'clumsy' is off without a
  // reason and not in error.
  expect(rowOf('clumsy')).toMatchObject({ state: 'disabled', error: null });
  await OstrelMods.setEnabled('tidy', true);
  expect(found).toHaveBeenCalledExactlyOnceWith(1);
  expect(localStorage.getItem('ostrel_plugin_failed_clumsy')).toBeNull();
});
