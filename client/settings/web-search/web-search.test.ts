/*
 * Drives the web search form as a user would and checks what ends up in the settings, in the
 * fields and in the warnings. The form is started once for the whole file, so the tests share its
 * controls, its refused texts and the global state. `have` brings all of that to a known point
 * before a test, and a test that needs other settings calls it again. Texts are saved with a
 * delay, which is why `flushAutoSave` stands between typing and most checks. The last table skips
 * the form and calls the connection test directly, against a fake service.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { control, leaveField, chooseOption, type } from '../../../test/controls.ts';
import { json, stream, type Answer } from '../../../test/fake-provider.ts';
import { fakeVendors } from '../../../test/fake-vendors.ts';
import { emptyStore } from '../../../test/memory-store.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { freshSettings, type Settings } from '../../state/settings/defaults.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { settingsSections } from '../frame/sections.ts';
import { changeSettings, endEditing, flushAutoSave, startAutoSave } from '../save.ts';
import { startWebSearchForm } from './form.ts';
import { testSearchConnection } from './search-settings.ts';

// The dialog counts as closed as soon as pending promises run. Within synchronous code it is still
// open, so several refusals in a row give one call.
vi.mock('../../ui/dialogs.ts', () => ({ showCustomAlert: vi.fn(async () => true) }));

/** Changes a control as the user does. A choice is saved at once, a text a moment later. */
function enter(id: string, value: string) {
  // A select needs no `leaveField`, since choosing is already the whole edit.
  if (control(id).matches('select')) return chooseOption(id, value);
  type(id, value);
  leaveField(id);
}

const service = fakeVendors();
// The form looks up its controls and draws itself here, so this has to come before any test
// touches a control.
startWebSearchForm();
startAutoSave(elements.settingsPanel!);

/**
 * The call of `fill` comes last: it drops refused texts of the test before and draws the settings
 * that were just replaced.
 */
function have(settings: Partial<Settings> = {}) {
  emptyStore();
  vi.mocked(showCustomAlert).mockClear();
  state.settings = { ...freshSettings(), tavilySearchEnabled: true, ...settings };
  settingsSections.fill.call();
}
beforeEach(() => have());

// The leading space goes in all three cases, because the form trims the text. "Bearer" goes only
// where the service isn't a custom one with a raw header.
test.each<[Partial<Settings>, stored: string]>([
  [{ searchProvider: 'tavily' }, 't'],
  [{ searchProvider: 'custom' }, 't'],
  // The user names the header, and writes all of its value.
  [{ searchProvider: 'custom', searchCustomAuth: 'raw' }, 'Bearer t'],
])('with %j, "Bearer t" is stored as %s', (settings, stored) => {
  have(settings);
  enter('settingTavilyApiKey', ' Bearer t');
  flushAutoSave();
  expect(state.settings).toMatchObject({ [`searchApiKey_${settings.searchProvider}`]: stored });
});

test('each service keeps its key, whatever is chosen and wherever', () => {
  enter('settingTavilyApiKey', ' tavily ');
  enter('settingSearchProvider', 'custom');
  expect(control('settingTavilyApiKey').value).toBe('');
  // The field isn't left here, so the key counts as being edited when the other choice arrives.
  type('settingTavilyApiKey', 'custom');
  // Another device chooses the former service while the key is being typed.
  state.settings.searchProvider = 'tavily';
  changes.settings.call();
  // The label still names the service that the typed key is for.
  expect(control('searchKeyLabel').textContent).toBe('自定义 API Key');
  leaveField('settingTavilyApiKey');
  flushAutoSave();
  expect(state.settings).toMatchObject({ searchApiKey_tavily: 'tavily', searchApiKey_custom: 'custom' });
  // With the edit saved, the field is free to follow the chosen service and shows its stored key.
  expect(control('settingTavilyApiKey').value).toBe('tavily');
});

test('an address without https is refused once, stays to be corrected, and holds up nothing else', () => {
  const stored = `${ADDRESSES.jina}/find`;
  have({ searchProvider: 'custom', searchCustomEndpoint: stored });
  enter('settingSearchCustomEndpoint', 'http://plain.test');
  enter('settingSearchCustomBody', '{}');
  flushAutoSave();
  // An emptied plain field falls back to its default, which is the "Authorization" expected below.
  enter('settingSearchCustomAuthHeader', '');
  // The click finds the refused address in its field and would warn again, but nothing was awaited
  // since the first warning, so that one still counts as open.
  control('testTavilyBtn').click();
  expect(vi.mocked(showCustomAlert).mock.calls.map(([, title]) => title)).toEqual(['地址不安全']);
  expect(state.settings).toMatchObject({
    searchCustomEndpoint: stored,
    searchCustomBody: '{}',
    searchCustomAuthHeader: 'Authorization',
  });
  expect(control('settingSearchCustomEndpoint').value).toBe('http://plain.test');
  // Filling the form anew gives up the refused text, and the stored address returns.
  settingsSections.fill.call();
  expect(control('settingSearchCustomEndpoint').value).toBe(stored);
  // An empty text is no refusal: it clears the setting.
  enter('settingSearchCustomEndpoint', '');
  flushAutoSave();
  expect(state.settings.searchCustomEndpoint).toBe('');
});

// The text doesn't fit as typed, so `editStrictly` tidies it and checks the result. Path and query
// have to survive that.
test('an address that was typed without https is put right', () => {
  have({ searchProvider: 'custom' });
  enter('settingSearchCustomEndpoint', 'search.test/v1/models?q=1');
  flushAutoSave();
  expect(showCustomAlert).not.toHaveBeenCalled();
  expect(control('settingSearchCustomEndpoint').value).toBe('https://search.test/v1/models?q=1');
  expect(state.settings.searchCustomEndpoint).toBe('https://search.test/v1/models?q=1');
});

test('there is no warning of an unsafe address while the user types it', async () => {
  vi.useFakeTimers();
  type('settingTavilyApiKey', 'k');
  type('settingSearchCustomEndpoint', 'htt');
  // Long enough for a delayed save, which must leave the unfinished address alone.
  vi.advanceTimersByTime(1000);
  type('settingSearchCustomEndpoint', ADDRESSES.jina);
  leaveField('settingSearchCustomEndpoint');
  vi.advanceTimersByTime(300);
  // The real timers return before the checks, so that a failure here doesn't leave fake ones to
  // the later tests.
  vi.useRealTimers();
  expect(showCustomAlert).not.toHaveBeenCalled();
  expect(state.settings).toMatchObject({ searchApiKey_tavily: 'k', searchCustomEndpoint: ADDRESSES.jina });
});

test('half an address is saved by nothing but the user, who leaves the field, the settings or the page, or tests it', () => {
  const stored = () => state.settings.searchCustomEndpoint;
  const half = () => {
    have({ searchProvider: 'custom' });
    type('settingSearchCustomEndpoint', 'https://search.exa');
    // Saving an unrelated setting must neither store the half address nor draw the old one over
    // it.
    changeSettings(() => (state.settings.thirdPerson = true));
    flushAutoSave();
    expect([stored(), control('settingSearchCustomEndpoint').value]).toEqual(['', 'https://search.exa']);
  };
  // These two store the text at once. Leaving the field, tried further down, needs the flush as
  // well.
  for (const finish of [endEditing, () => control('testTavilyBtn').click()]) {
    half();
    finish();
    expect(stored()).toBe('https://search.exa');
  }
  half();
  leaveField('settingSearchCustomEndpoint');
  flushAutoSave();
  expect(stored()).toBe('https://search.exa');
});

test('a template that is no JSON is refused, and stays to be corrected', () => {
  const template = '{"q":"{{query}}","n":{{count}}}';
  have({ searchProvider: 'custom', searchCustomBody: template });
  // The first text has typographic quotes, the other two are an unclosed object and a bare letter.
  // The one with the quotes is entered last and so is the one that stays.
  const [quoted, others] = ['{“q”:“{{query}}”}', ['{"q": {query}', 'q']];
  for (const text of [...others, quoted]) {
    enter('settingSearchCustomBody', text);
    flushAutoSave();
  }
  // Three refusals give one warning, because the loop never awaits and the first dialog still
  // counts as open.
  expect(vi.mocked(showCustomAlert).mock.calls.map(([, title]) => title)).toEqual(['请求体模板有误']);
  expect([state.settings.searchCustomBody, control('settingSearchCustomBody').value]).toEqual([template, quoted]);
  enter('settingSearchCustomBody', '');
  flushAutoSave();
  expect(state.settings.searchCustomBody).toBe('');
});

test('a template that an older version has stored is named by the test, if no request can follow it', async () => {
  // Set directly, the template gets past the check that an edit would make. Key and address are
  // missing too, but the form looks at the template before it starts the connection test.
  have({ searchProvider: 'custom', searchCustomBody: '{“q”:“{{query}}”}' });
  control('testTavilyBtn').click();
  await vi.waitFor(() => expect(vi.mocked(showCustomAlert).mock.lastCall?.[1]).toBe('请求体模板有误'));
});

// The choice alone has to redraw the form. The default service takes a depth, the custom one
// doesn't.
test('the depth of a search can be chosen where the service takes one', () => {
  const isShown = () => !control('settingTavilySearchDepth').closest('.field')!.classList.contains('hidden');
  expect(isShown()).toBe(true);
  enter('settingSearchProvider', 'custom');
  expect(isShown()).toBe(false);
});

// 50 is cut to the limit of 20 for Tavily, while the custom service allows it. 0 counts as no
// number and becomes the default of 5, but -3 is a number and is raised to 1.
test.each([
  ['tavily', '50', 20],
  ['custom', '50', 50],
  ['custom', '0', 5],
  ['custom', '-3', 1],
])('%s asked for %s results gives %i', (searchProvider, typed, expected) => {
  have({ searchProvider });
  enter('settingTavilyMaxResults', typed);
  flushAutoSave();
  expect(state.settings.tavilyMaxResults).toBe(expected);
});

test('the line under the switch says whether the persona can search', () => {
  // Three characters tell ready, switched on and switched off apart. A missing key and a missing
  // address begin alike, so the address is checked by its own words.
  const line = () => control('tavilyHint').textContent.slice(0, 3);
  expect(line()).toBe('已打开');
  enter('settingTavilyApiKey', 'k');
  flushAutoSave();
  expect(line()).toBe('已就绪');
  have({ searchProvider: 'custom', searchApiKey_custom: 'k' });
  expect(control('tavilyHint').textContent).toContain('还没填搜索接口地址');
  control('settingTavilyEnabled').click();
  expect([line(), control('tavilyFields').classList.contains('hidden')]).toEqual(['关着的', true]);
});

const KEY = { searchApiKey_tavily: 't' };
/**
 * A second service with a key is what makes the texts suggest a change to it.
 */
const BOTH = { ...KEY, searchApiKey_custom: 'c' };
const CUSTOM = { ...BOTH, searchProvider: 'custom' };
/**
 * Closes the connection without any answer, which has to count as unreachable and not as refused.
 */
const hangsUp: Answer = (_, response) => void response.destroy();
// Null as the answer means that no request may go out. A reply with status 200 but without results
// counts as refused, and the "401" in its body opens no gap, since the HTTP status decides that.
test.each<[Partial<Settings>, Answer | null, string, RegExp, gap?: string]>([
  [{}, null, '还没填 Key', /^请先填写 Tavily 的 API Key。$/, 'key'],
  [CUSTOM, null, '还没填地址', /https/, 'baseUrl'],
  [{ ...CUSTOM, searchCustomEndpoint: 'http://plain.test' }, null, '地址不安全', /明文 http/, 'baseUrl'],
  [KEY, json({ results: [{}, {}, {}] }), '联网搜索正常', /^Tavily 可用，测试查询返回了 3 条结果。$/],
  [KEY, json({ code: '401' }), '这一家暂时用不了', /^Tavily 返回 HTTP 200\n\n服务商返回：\{"code":"401"\}\n\n换一家/],
  [
    BOTH,
    json({ error: 'empty' }, 402),
    '这一家暂时用不了',
    /^Tavily 返回 HTTP 402\n\n额度.*\n\n服务商返回：empty\n\n可以先把「搜索服务商」换成 自定义/,
  ],
  [KEY, json({}, 429), '这一家暂时用不了', /换一家服务商并填上它的 Key 就能继续搜。$/],
  [BOTH, hangsUp, 'Tavily 连不上', /^Tavily 连不上：\n.+\n\n可以直接把「搜索服务商」换成 自定义/],
  [KEY, hangsUp, 'Tavily 连不上', /换个网络环境再试/],
  [KEY, stream(['<form>房间号</form>'], 'end', 'text/html'), 'Tavily 连不上', /可能是网络的登录页/],
])('the test says what is wrong: %o', async (settings, answer, title, text, gap) => {
  have(settings);
  if (answer) service.answer(answer);
  // `toEqual` treats an undefined `gap` like a missing one, so rows without a gap also prove that
  // none is given.
  expect(await testSearchConnection()).toEqual({ title, text: expect.stringMatching(text), gap });
  // A failed request isn't tried again: there is exactly one.
  expect(service.requests).toHaveLength(answer ? 1 : 0);
});
