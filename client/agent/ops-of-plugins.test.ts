/*
 * Loads small plug-ins, written as source text, into a pretend browser and checks that what they
 * add to the operations, skills and tags comes and goes with them. `upload` installs the files and
 * reloads the host; `turnOn` also switches the plug-in on. The host, the store and `OstrelOps` are
 * shared by all tests here, so the plug-in is uninstalled and the store emptied before each one.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { emptyStore } from '../../test/memory-store.ts';
import { install, standInForBrowser, uninstallAll } from '../../test/plugin-browser.ts';
import '../globals.ts';
import { OstrelMods, startMods } from '../plugins/host/index.ts';
import { HELP } from './operations/help.ts';
import { OstrelOps } from './ops.ts';
import { dispatchOperations } from './tags.ts';

beforeAll(() => {
  standInForBrowser();
  startMods();
  // Answers with a known text, by which a later test tells it from a plug-in's. Defined once for
  // all tests, as a second definition of the same name would throw.
  OstrelOps.define({ ...HELP, execute: async () => ({ ok: true, text: '自带的' }) });
});

beforeEach(() => {
  uninstallAll();
  emptyStore();
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

/**
 * Source text, not an object: it is pasted into the code of a plug-in.
 */
const SONG = "{ name: 'song', tool: 'play_song' }";
const inFactory = (code: string) => `OstrelMods.register('band', async () => { ${code} })`;
const has = (name: string) => OstrelOps.get(name) !== null;

async function upload(files: Record<string, string>, scripts: string[] = []) {
  install({ id: 'band', scripts }, files);
  await OstrelMods.reload();
}

async function turnOn(files: Record<string, string>, scripts?: string[]) {
  await upload(files, scripts);
  await OstrelMods.setEnabled('band', true);
}

// A change has to be put down to the right plug-in however its call of `define` comes about. The
// deepest case goes through 100 nested `forEach` calls first.
test.each([
  ['while its script runs', `OstrelOps.define(${SONG}); ${inFactory('')}`],
  ['in its factory', inFactory(`OstrelOps.define(${SONG})`)],
  ['after a pause', inFactory(`await new Promise((done) => setTimeout(done)); OstrelOps.define(${SONG})`)],
  ['by a timer', inFactory(`setTimeout(OstrelOps.define, 0, ${SONG})`)],
  [
    'from a text, as development builds do',
    `eval(${JSON.stringify(`${inFactory(`OstrelOps.define(${SONG})`)}\n//# sourceURL=webpack-internal:///./band.js`)})`,
  ],
  [
    'from deep within the browser’s own functions',
    inFactory(`setTimeout(() => [1].forEach(function each(depth) {
      if (depth < 100) [depth + 1].forEach(each);
      else OstrelOps.define(${SONG});
    }))`),
  ],
  ['by a promise', inFactory(`Promise.resolve(${SONG}).then(window.OstrelOps.define)`)],
  [
    'whenever it is switched on',
    `OstrelMods.register('band', () => {
      const setEnabled = (on) => void (on && OstrelOps.define(${SONG}));
      setEnabled(true);
      return { setEnabled };
    })`,
  ],
])('an operation that a plug-in adds %s is there while the plug-in is on, also after an update', async (_, code) => {
  await turnOn({ 'index.js': code });
  // In some cases the song is defined only after the factory has returned.
  await vi.waitFor(() => expect(has('song')).toBe(true));
  await OstrelMods.setEnabled('band', false);
  expect(has('song')).toBe(false);
  expect(await OstrelOps.invoke('play_song', {})).toMatchObject({ ok: false });
  await OstrelMods.setEnabled('band', true);
  // No waiting this time: what was noted before counts again at once. A plug-in that defines the
  // song anew when switched on replaces its earlier entry, so there is no clash and no fault.
  expect([has('song'), OstrelMods.faultCount('band')]).toEqual([true, 0]);

  await OstrelMods.setEnabled('band', false);
  await turnOn({ 'index.js': code });
  await vi.waitFor(() => expect(has('song')).toBe(true));
  expect(OstrelMods.find('band')).toMatchObject({ state: 'ready' });
  uninstallAll();
  expect(has('song')).toBe(false);
});

test('what a plug-in has put in the place of a built-in operation gives way to it', async () => {
  const text = async () => (await OstrelOps.invoke('agent_help', {})).text;
  const instead = `{ name: '${HELP.name}', tool: 'agent_help' }`;
  const execute = "async () => ({ ok: true, text: '插件的' })";
  // The first way replaces only the executor; the second hides the built-in operation and adds
  // another of the same name. Neither alters the built-in entry, so it answers again once the
  // plug-in is off.
  for (const code of [
    `OstrelOps.setExec('${HELP.name}', ${execute})`,
    `OstrelOps.undefine('${HELP.name}'); OstrelOps.define(${instead}); OstrelOps.setExec('${HELP.name}', ${execute})`,
  ]) {
    await turnOn({ 'index.js': inFactory(code) });
    expect(await text()).toBe('插件的');
    await OstrelMods.setEnabled('band', false);
    expect(await text()).toBe('自带的');
  }
});

test('skills and tags of a plug-in go with it', async () => {
  const taken = vi.fn();
  // A global, since the plug-in's code is text and can't see the test's variables.
  vi.stubGlobal('taken', taken);
  const code =
    "OstrelOps.registerKnowledge('tea', '泡茶'); OstrelTags.registerOperationHandler((tag) => tag === '唱', taken)";
  await turnOn({ 'index.js': inFactory(code) });
  const offered = () => [has('skill:tea'), dispatchOperations('[操作:唱]').length === 0];
  expect(offered()).toEqual([true, true]);
  await OstrelMods.setEnabled('band', false);
  expect(offered()).toEqual([false, false]);
  // Each `offered()` dispatches the tag once, but the second one ran while the plug-in was off and
  // must not reach the handler.
  expect(taken).toHaveBeenCalledTimes(1);
  await OstrelMods.setEnabled('band', true);
  expect(offered()).toEqual([true, true]);
});

test('a plug-in that starts again has what its other scripts have added, and an update only what is in it', async () => {
  const failing = inFactory(
    "if (!globalThis.isTuned) throw new Error('走音'); OstrelOps.define({ name: 'encore', tool: 'encore' })",
  );
  await turnOn({ 'songs.js': `OstrelOps.define(${SONG})`, 'index.js': failing }, ['songs.js']);
  // songs.js has defined the song, but after the factory's failure nothing of the plug-in counts.
  expect([OstrelMods.find('band')?.state, has('song')]).toEqual(['error', false]);
  vi.stubGlobal('isTuned', true);
  await OstrelMods.setEnabled('band', true);
  // `encore` comes from the factory, which runs again; the song has to be taken over from the
  // earlier run.
  expect([has('song'), has('encore')]).toEqual([true, true]);

  await OstrelMods.setEnabled('band', false);
  await turnOn({ 'index.js': inFactory('') });
  // The update has neither songs.js nor the old factory, so nothing may be carried over.
  expect([has('song'), has('encore')]).toEqual([false, false]);
});
