/** The form of web search, in the preferences of the models page. */
import { gapAction } from '../../base/gap.ts';
import { currentSearchProvider, SEARCH_PROVIDERS } from '../../providers/web-search/providers.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { withSettingsTestButton } from '../../ui/busy.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { byId } from '../../ui/elements.ts';
import { alertWithAction } from '../../ui/error-alert.ts';
import { forgetTyping } from '../../ui/field-history.ts';
import { draw, html } from '../../ui/template.ts';
import { settingsSections } from '../frame/sections.ts';
import { autoSave, flushAutoSave, isEdited, show } from '../save.ts';
import {
  describeWebSearch,
  editResultCount,
  editSearchAddress,
  editSearchKey,
  editSetting,
  PLAIN_FIELDS,
  resultCount,
  testSearchConnection,
} from './search-settings.ts';
const input = (id: string) => byId<HTMLInputElement>(id);

export function startWebSearchForm() {
  const plainFields = Object.entries(PLAIN_FIELDS).map(([id, setting]) => ({ control: input(id), setting }));
  const key = input('settingTavilyApiKey');
  const count = input('settingTavilyMaxResults');
  const address = input('settingSearchCustomEndpoint');
  const testButton = byId<HTMLButtonElement>('testTavilyBtn');

  /** The service whose key is in the field. Another device may choose another service while the user types. */
  let keyOwner = currentSearchProvider().id;
  /** An address that wasn't accepted stays in its field, so that the user can correct it. */
  let refusedAddress = '';
  let warning: Promise<unknown> | null = null;

  function drawForm() {
    const { settings } = state;
    for (const { control, setting } of plainFields) show(control, settings[setting]);
    show(count, String(resultCount()));
    show(address, refusedAddress || settings.searchCustomEndpoint);
    address.ariaInvalid = String(refusedAddress !== '');
    drawKey();
    byId('tavilyHint').textContent = describeWebSearch();
    byId('tavilyFields').classList.toggle('hidden', !settings.tavilySearchEnabled);
    byId('searchCustomFields').classList.toggle('hidden', currentSearchProvider().id !== 'custom');
    byId('searchCustomHeaderRow').classList.toggle('hidden', settings.searchCustomAuth !== 'raw');
  }

  function drawKey() {
    const { id } = currentSearchProvider();
    if (id !== keyOwner && !isEdited(key)) {
      keyOwner = id;
      forgetTyping(key);
    }
    const { label, keyHint, keyUrl, freeNote } = SEARCH_PROVIDERS[keyOwner];
    show(key, state.settings[`searchApiKey_${keyOwner}`]);
    key.placeholder = keyHint;
    byId('searchKeyLabel').textContent = `${label} API Key`;
    byId('searchProviderHint').textContent = freeNote;
    const source = keyUrl
      ? html`在 <a href=${keyUrl} target="_blank" rel="noopener noreferrer"><code class="text-dim">${keyUrl}</code></a> 注册后可在控制台拿到 Key。`
      : '填你自己的搜索服务提供的 Key。';
    draw(byId('searchKeyHint'), [source, `${freeNote}Key 只存在本机。`]);
  }

  function saveAddress() {
    const text = address.value.trim();
    refusedAddress = editSearchAddress(text) ? '' : text;
    if (refusedAddress) warnOfAddress();
  }

  function warnOfAddress() {
    warning ??= showCustomAlert(
      '自定义搜索源的地址必须以 https:// 开头。\n\nKey 会随请求发出去，明文 http 不安全。',
      '地址不安全',
    ).finally(() => (warning = null));
  }

  async function test() {
    // The test uses the saved settings.
    flushAutoSave();
    if (refusedAddress && currentSearchProvider().id === 'custom') return warnOfAddress();
    const { title, text, gap } = await testSearchConnection();
    if (gap) void alertWithAction(text, title, gapAction(gap), () => (gap === 'key' ? key : address).focus());
    else void showCustomAlert(text, title, { plain: true });
  }

  draw(
    byId('settingSearchProvider'),
    Object.entries(SEARCH_PROVIDERS).map(([id, { label }]) => html`<option value=${id}>${label}</option>`),
  );
  for (const { control, setting } of plainFields) {
    const isSwitch = control.type === 'checkbox';
    autoSave(control, () => editSetting(setting, isSwitch ? control.checked : control.value.trim()));
  }
  autoSave(key, () => editSearchKey(keyOwner, key.value.trim()));
  autoSave(count, () => editResultCount(count.value));
  autoSave(address, saveAddress);
  testButton.addEventListener('click', () => void withSettingsTestButton(testButton, '测试中…', test));
  changes.settings.add(drawForm);
  settingsSections.fill.add(() => {
    refusedAddress = '';
    drawForm();
  });
  drawForm();
}
