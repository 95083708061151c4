import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { emptyStore, leaving, values } from '../../../../test/memory-store.ts';
import { installFactory, standInForBrowser, uninstallAll } from '../../../../test/plugin-browser.ts';
import { switchSettingsTab } from '../../../settings/frame/tabs.ts';
import { startAutoSave } from '../../../settings/save.ts';
import { state } from '../../../state/app-state.ts';
import type { ChatMessage, Conversation } from '../../../state/records.ts';
import { themeHost } from '../host.ts';
import { OstrelMods, startMods } from '../index.ts';
import { decorateMessageSlots } from '../slots/message-actions.ts';
import type { HostApi } from './index.ts';

/** Starts a plug-in and hands over what it was given. */
async function pluginNamed(id: string, capabilities?: unknown): Promise<HostApi> {
  const given = Promise.withResolvers<HostApi>();
  // The factory's argument is the host API, so resolving with it hands the API to the test. A
  // promise settles once: if the factory ran again, the test would still hold the first API.
  installFactory({ id, capabilities }, given.resolve);
  // The reload comes between installing and enabling, so that the host knows the id by the time it
  // is switched on.
  await OstrelMods.reload();
  await OstrelMods.setEnabled(id, true);
  return given.promise;
}

/**
 * Goes through a full deactivation and activation, which is how a contribution shows whether it
 * comes back, comes back twice or stays away.
 */
async function offAndOn(id: string) {
  await OstrelMods.setEnabled(id, false);
  await OstrelMods.setEnabled(id, true);
}

/**
 * The spy on console.error, where the refusals of a slot are expected.
 */
let log: ReturnType<typeof vi.spyOn>;

beforeAll(() => {
  standInForBrowser();
  startMods();
});

beforeEach(() => {
  emptyStore();
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  log = vi.spyOn(console, 'error').mockImplementation(() => {});
});

afterEach(() => {
  uninstallAll();
  // One test provides a theme host of its own; taking it back keeps it from the next tests.
  themeHost.provide(null);
});

/**
 * A valid render for the rows below, so that a row is refused for the fault it is about and not
 * for a missing function.
 */
const render = () => {};

// Each row is a slot name, a spec and the reason expected in the log. The plain strings are
// patterns too, because stringMatching builds a regular expression from them: they may match
// anywhere in the message, and their dots match any character.
test.each([
  ['nowhere', {}, /^宿主没有名为「nowhere」的插槽，本次注册被忽略。可用插槽：settings\.tabs、settings\.modal、header/],
  [
    'header.actions',
    { id: 'a' },
    '往插槽「header.actions」注册失败：缺少必填字段「onClick」（header.actions 需要：id、onClick）',
  ],
  ['sidebar.footer', { render: [] }, '往插槽「sidebar.footer」注册失败：字段「render」应是 function，实际是 array'],
  ['chat.message.actions', { id: '-a', render }, /id「-a」不合法/],
  [
    'settings.tabs',
    { id: 'appearance', label: '外观', render },
    '设置里已经有「tab-appearance」这个分栏了，本次注册被忽略',
  ],
])('the slot "%s" refuses %o', async (name, spec, reason) => {
  const host = await pluginNamed('guest');
  // Accepts either no entry at all or an entry without an element.
  expect(host.slot(name, spec)?.el ?? null).toBeNull();
  expect(log).toHaveBeenCalledWith('[Mod:guest]', expect.stringMatching(reason));
});

test('what a plug-in takes back itself stays away when it is switched on again', async () => {
  const host = await pluginNamed('guest');
  const heard = vi.fn();
  const button = host.slot('header.actions', { id: 'a', label: 'a', onClick() {} })!;
  const leave = host.on('knock', heard);
  host.setPromptHint('敲门。');
  // First the opposite case: what the plug-in has not taken back must survive being switched off
  // and on.
  await offAndOn('guest');
  OstrelMods.emit('knock', null);
  // Exactly one call: the handler was subscribed again, and the earlier subscription did not stay
  // beside it.
  expect(heard).toHaveBeenCalledOnce();
  expect(OstrelMods.collectPromptHints()).toEqual(['敲门。']);
  expect(button.el?.isConnected).toBe(true);

  // Taken back while the plug-in is on, so the next activation has to know that these three are
  // gone.
  button.dispose();
  leave();
  host.clearPromptHint();
  await offAndOn('guest');
  OstrelMods.emit('knock', null);
  // The count is still the one from the first event; the second one reached nobody.
  expect(heard).toHaveBeenCalledOnce();
  expect(OstrelMods.collectPromptHints()).toEqual([]);
  expect(document.querySelector('#headerModSlot [data-mod]')).toBeNull();
});

test('a plug-in opens a slot to others, and hears which entry comes and when it is in the page', async () => {
  const seen: unknown[] = [];
  const close = OstrelMods.defineSlot('shelf', {
    mount({ text }, { key, modId }) {
      const el = document.createElement('p');
      el.textContent = text;
      document.body.append(el);
      // Notes whether the element is in the page at the moment show is called, which has to come
      // after mount has appended it.
      return { el, show: () => seen.push([modId, key, el.isConnected]), dispose: () => el.remove() };
    },
  });
  const host = await pluginNamed('guest');
  const entry = host.slot('shelf', { id: 'cup', text: '茶杯' })!;
  // An entry is named by its id or its key, and by "default" if it has neither. The plug-in's id
  // goes in front, which gives guest:cup, guest:pot and guest:default.
  host.slot('shelf', { key: 'pot', text: '茶壶' });
  host.slot('shelf', { text: '茶' });
  const keys = ['guest:cup', 'guest:pot', 'guest:default'].map((key) => ['guest', key, true]);
  expect(seen).toEqual(keys);
  await offAndOn('guest');
  // Switching on mounts all three again in the order of their registration, so the list is the
  // first three records twice.
  expect(seen).toEqual([...keys, ...keys]);
  expect(entry.el!.textContent).toBe('茶杯');
  close();
});

test('content that a plug-in fetches first is removed if the plug-in is off by then', async () => {
  const host = await pluginNamed('guest');
  const fetched = Promise.withResolvers<void>();
  const drawn = vi.fn<(box: Element) => void>((box) => box.append('天气：晴'));
  // The render returns a promise that is still pending when the plug-in goes off, and then writes
  // into the box it was given.
  host.slot('sidebar.footer', { render: (box: Element) => fetched.promise.then(() => drawn(box)) });
  await OstrelMods.setEnabled('guest', false);
  fetched.resolve();
  // Waits for the late write itself; checking the place earlier would pass even if the content
  // turned up afterwards.
  await vi.waitFor(() => expect(drawn).toHaveBeenCalled());
  expect(document.getElementById('sidebarModSlot')!.childNodes).toHaveLength(0);
});

test('a plug-in that empties a shared place takes nothing from the others, and none can keep them out', async () => {
  const place = document.getElementById('sidebarModSlot')!;
  const redraws: (() => void)[] = [];
  for (const id of ['first', 'second']) {
    const host = await pluginNamed(id);
    let times = 0;
    const render = (box: Element) => {
      // Overwrites the whole box and counts how often it has drawn. The number in the text later
      // tells a box that was put back from one that was drawn anew.
      redraws.push(() => (box.innerHTML = `<p>${id} ${(times += 1)}</p>`));
      redraws.at(-1)!();
    };
    host.slot('sidebar.footer', { render });
  }
  // Draws the first plug-in's box again. If both shared one box, the text of the second would be
  // lost; with a box each, the first now says 2 and the second still says 1.
  redraws[0]!();
  expect(place.textContent).toBe('first 2second 1');

  // Something that empties the place whenever a box comes.
  let robberies = 0;
  // Emptying the place is a change as well and calls the observer again, so a round counts just
  // when there was something to remove.
  const robber = new MutationObserver(() => {
    if (place.childNodes.length > 0) robberies += 1;
    place.replaceChildren();
  });
  robber.observe(place, { childList: true });
  place.replaceChildren();
  // More than two rounds mean that the host has put boxes back repeatedly.
  await vi.waitFor(() => expect(robberies).toBeGreaterThan(2));
  robber.disconnect();
  // Once nothing interferes, both boxes return in their old order. The numbers are still 2 and 1,
  // so they were not rendered again.
  await vi.waitFor(() => expect(place.textContent).toBe('first 2second 1'));

  // The plug-in goes off while its box is missing from the place, and restoring the others must
  // not bring that box back.
  place.replaceChildren();
  await OstrelMods.setEnabled('first', false);
  await vi.waitFor(() => expect(place.textContent).toBe('second 1'));
});

test('a plug-in that reads the picture of a message gets it, though it was still on the server', async () => {
  const picture = 'data:image/png;base64,AAAA';
  const message = { id: 'm', role: 'user', text: '看', timestamp: '', imageDataUrl: '/api/store/picture?is=x' };
  emptyStore({ ostrel_open_conversations: [{ id: 'c', messages: [message] }] });
  const load = vi.fn(() => [{ ...message, imageDataUrl: picture }]);
  // The messages sit behind a getter, so that reading them, which brings the full picture, can be
  // counted.
  state.conversations = [Object.defineProperty({ id: 'c' } as Conversation, 'messages', { get: load })];
  state.currentConversationId = 'c';
  const row = document.createElement('div');
  row.innerHTML = '<span class="message-slot-actions" data-message-id="m"></span>';
  document.body.append(row);
  decorateMessageSlots(row);
  const given = Promise.withResolvers<ChatMessage>();
  const host = await pluginNamed('guest');
  host.slot('chat.message.actions', {
    id: 'a',
    render: (_: Element, item: { message: ChatMessage }) => given.resolve(item.message),
  });
  const { text } = await given.promise;
  // Reading the text alone must not load the messages: the count is still 0 after the plug-in has
  // been given its message.
  expect([text, load.mock.calls.length]).toEqual(['看', 0]);
  // Spreading reads every property, imageDataUrl among them, and that has to yield the picture
  // itself in place of the server's address.
  expect({ ...(await given.promise) }).toEqual({ ...message, imageDataUrl: picture });
});

test('messages keep the buttons of other plug-ins while one comes or goes', async () => {
  const row = document.createElement('div');
  // An imported message may have any id.
  const message: ChatMessage = { id: 'm.1', role: 'user', text: '你好', timestamp: '' };
  state.conversations = [{ id: 'c', messages: [message] } as unknown as Conversation];
  state.currentConversationId = 'c';
  // The attribute holds the id without its dot, so the host has to find message "m.1" from "m1".
  // The alt text checked below shows that it did.
  row.innerHTML = '<span class="message-slot-actions" data-message-id="m1"></span>';
  document.body.append(row);
  // Plug-ins that draw messages of their own call this, too.
  decorateMessageSlots(row);
  const add = (host: HostApi, id: string) =>
    host.slot('chat.message.actions', {
      id,
      render: (box: Element, item: { message: ChatMessage }) =>
        box.append(Object.assign(new Image(), { id, alt: item.message.text })),
    });
  const shown = () => [...row.querySelectorAll('img')];

  add(await pluginNamed('steady'), 'a');
  const [first] = shown();
  expect(first!.alt).toBe('你好');
  const guest = await pluginNamed('guest');
  const b = add(guest, 'b')!;
  add(guest, 'c');
  // Removes one of the guest's two buttons; a and c stay, and b must also stay away after the
  // guest is switched off and on.
  b.dispose();
  expect(shown().map(({ id }) => id)).toEqual(['a', 'c']);
  await offAndOn('guest');
  expect(shown().map(({ id }) => id)).toEqual(['a', 'c']);
  // The same element, not an equal one: the other plug-in's button was left alone while the
  // guest's were removed and drawn.
  expect(shown()[0]).toBe(first);
  row.remove();
});

test('a plug-in has the groups that its manifest asks for, and hears of those that there aren’t', async () => {
  const plain = await pluginNamed('plain');
  expect(plain).not.toHaveProperty('theme');
  // Covers a name with spaces around it, an empty one and an unknown one. The first is trimmed,
  // the other two are not granted, and the unknown one gives a warning.
  const host = await pluginNamed('guest', ['theme', ' dragSort ', '', 'telepathy']);
  expect(host.grantedGroups()).toEqual(['core', 'theme', 'dragSort']);
  expect(host).toHaveProperty('theme');
  expect(host).not.toHaveProperty('openFolder');
  expect(console.warn).toHaveBeenCalledWith('[Mod:guest]', expect.stringContaining('未知组「telepathy」'));
});

test('a plug-in takes only its own theme with it', async () => {
  const themes = new Map<string, object>();
  themeHost.provide({
    // Like a registry where the first to come keeps an id: false if it is taken, otherwise the
    // theme is stored and the answer is true.
    registerTemplate: (spec) => !themes.has(spec.id) && Boolean(themes.set(spec.id, spec)),
    unregisterTemplate: (id) => themes.delete(id),
    useTemplate() {},
    restoreTemplate() {},
  });
  const [first, second] = [await pluginNamed('first', ['theme']), await pluginNamed('second', ['theme'])];
  first.theme!({ id: 'felt', name: 'first' });
  // Refused, since "felt" belongs to the first plug-in. Switching the second off must therefore
  // not unregister that id.
  second.theme!({ id: 'felt', name: 'second' });
  await OstrelMods.setEnabled('second', false);
  expect(themes.get('felt')).toHaveProperty('name', 'first');

  // Now the roles change: the first frees the id and the second gets it on activation. Forgetting
  // the first afterwards must not remove a theme it no longer holds.
  await OstrelMods.setEnabled('first', false);
  await OstrelMods.setEnabled('second', true);
  OstrelMods.forget('first');
  expect(themes.get('felt')).toHaveProperty('name', 'second');
});

test('a plug-in that comes late still hears that the page is ready', async () => {
  const page = { announcementPending: true };
  const heard = vi.fn();
  (await pluginNamed('early')).on('app-ready', heard);
  OstrelMods.markAppReady(page);
  // Ignored, as the page is already marked ready; the early handler keeps its single call with the
  // first details.
  OstrelMods.markAppReady({});
  expect(heard.mock.calls).toEqual([[page]]);
  // The event is over, so the subscription itself delivers the stored details. They stay set for
  // later tests in this run as well.
  (await pluginNamed('late')).on('app-ready', heard);
  expect(heard.mock.calls).toEqual([[page], [page]]);
});

test('a plug-in without room left is told, keeps what it had, and takes no room from others', async () => {
  const { storage } = await pluginNamed('greedy');
  // The limit is on the JSON text. The empty record {"a":""} takes 8 characters, which leaves
  // 1048576 - 8 = 1048568 for the value.
  const room = 1024 * 1024 - JSON.stringify({ a: '' }).length;
  storage.set('a', 'x'.repeat(room));
  expect(() => storage.set('a', 'x'.repeat(room + 1))).toThrow('本插件的 host.storage 超过上限（1024 KB）');
  // The refused write must leave the earlier value whole.
  expect(storage.get('a')).toHaveLength(room);
  const other = (await pluginNamed('modest')).storage;
  other.set('a', { b: 1 });
  // A missing key gives null, or the second argument if there is one. The same key "a" holds
  // something else here than in the other plug-in.
  expect([other.all(), other.get('b'), other.get('b', 0)]).toEqual([{ a: { b: 1 } }, null, 0]);
});

test('each settings window lets its plug-in save, however it is left', async () => {
  const closed: string[] = [];
  for (const id of ['first', 'second']) {
    const host = await pluginNamed(id);
    host.slot('settings.modal', { id, render: (pane: Element) => pane.append(id), onClose: () => closed.push(id) });
  }
  const overlay = document.getElementById('modSettingsOverlay')!;
  const shown = () => document.querySelector('.mod-settings-pane:not(.hidden)')?.textContent;

  // Opening a second window counts as leaving the first, so the first plug-in's onClose runs.
  OstrelMods.openModSettings('first');
  OstrelMods.openModSettings('second');
  expect([closed, shown()]).toEqual([['first'], 'second']);
  // A click inside the window bubbles up to the overlay and must not close it.
  overlay.querySelector('.modal-body')!.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  expect(closed).toEqual(['first']);
  document.getElementById('modSettingsClose')!.click();
  OstrelMods.openModSettings('first');
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  OstrelMods.openModSettings('second');
  await OstrelMods.setEnabled('second', false);
  // In order: replaced by another window, closed by the button, closed by Escape, and closed
  // because its plug-in was switched off while it was open.
  expect(closed).toEqual(['first', 'second', 'first', 'second']);
  expect([OstrelMods.hasModSettings('first'), OstrelMods.hasModSettings('second')]).toEqual([true, false]);
});

test('a formula that comes before the typesetter is typeset where it then stands', async () => {
  const host = await pluginNamed('guest');
  const box = document.createElement('p');
  document.body.append(box);
  // The formula contains "<", which has to be escaped to survive innerHTML as text.
  box.innerHTML = host.renderText('设 $a<b$。');
  expect(box.textContent).toBe('设 $a<b$。');
  // The source stands in the page until the typesetter arrives, and is then replaced in the box
  // where the plug-in put it. From then on renderText returns the finished markup at once.
  await vi.waitFor(() => expect(box.innerHTML).toMatch(/^设 <math.*<\/math>。$/));
  expect(host.renderText('$a$')).toMatch(/^<math/);
});

test('what a plug-in changes in the settings is stored, whichever way it does that', async () => {
  startAutoSave(document.getElementById('settingsPanel')!);
  const host = await pluginNamed('guest');
  const stored = () => JSON.parse(values.get('ostrel_open_settings') ?? '{}').ttsSpeed;
  // Changes the state directly, without telling anyone, so the saving has to notice it. Each way
  // uses a speed of its own: 1.3 for a click in a tab, 1.4 on closing a window, 1.5 outside both.
  const change = (speed: number) => () => void (state.settings.ttsSpeed = speed);
  const button = document.createElement('button');
  button.addEventListener('click', change(1.3));
  host.slot('settings.tabs', { id: 'guest', label: '客', render: (panel: Element) => panel.append(button) });
  host.slot('settings.modal', { id: 'guest', render() {}, onClose: change(1.4) });

  switchSettingsTab('tab-guest');
  button.click();
  await vi.waitFor(() => expect(stored()).toBe(1.3));
  host.openSettings('guest');
  OstrelMods.closeModSettings('guest');
  await vi.waitFor(() => expect(stored()).toBe(1.4));
  // An answer from elsewhere comes later than anything the user does.
  change(1.5)();
  // No click or closing window follows the last change, so leaving the page has to store it. The
  // check comes without waiting, because the write must be done by then.
  leaving.call();
  expect(stored()).toBe(1.5);
});

test('null stands for what is left out', async () => {
  state.conversations = [];
  const host = await pluginNamed('guest', ['desktopWindow', 'dragSort']);
  // A default parameter replaces undefined but not null, so destructuring a null option would
  // throw unless the host reads the arguments first.
  const given: any = null;
  expect(host.sendUserMessage('', given)).toBe(false);
  expect(await host.speak('', given)).toEqual({ empty: true });
  expect(host.desktopWindow!.open(given)).toBe(false);
  // Even without usable arguments the result is a function that can be called to end the sorting.
  host.dragSort!(given, given)();
});

test('each style sheet applies, however alike their names are, and none twice', async () => {
  const host = await pluginNamed('guest');
  // Five calls for four different paths: names that would look alike if their unusual characters
  // were replaced, and one repeated path that must not add a sheet.
  for (const path of ['春天.css', '秋天.css', 'a b.css', 'a_b.css', '春天.css']) host.injectStyle(path);
  const sheets = () => [...document.querySelectorAll<HTMLLinkElement>('link[data-mod="guest"]')];
  const applied = () => sheets().filter((sheet) => !sheet.disabled).length;
  expect([sheets().length, applied()]).toEqual([4, 4]);
  await OstrelMods.setEnabled('guest', false);
  // Counts the sheets that still apply, so it holds whether the host removes the links or disables
  // them.
  expect(applied()).toBe(0);
});
