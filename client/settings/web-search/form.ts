/** The form of web search, in the preferences of the models page. */
import { gapAction } from '../../base/gap.ts';
import { currentSearchProvider, SEARCH_PROVIDERS } from '../../providers/web-search/providers.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { withSettingsTestButton } from '../../ui/busy.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { byId } from '../../ui/elements.ts';
import { alertWithAction } from '../../ui/error-alert.ts';
import { draw, html } from '../../ui/template.ts';
import { settingsSections } from '../frame/sections.ts';
import { autoSave, endEditing, isEdited, leaveRecord, show } from '../save.ts';
import {
  describeWebSearch,
  editResultCount,
  editSearchKey,
  editSetting,
  editStrictly,
  PLAIN_FIELDS,
  resultCount,
  STRICT_FIELDS,
  testSearchConnection,
} from './search-settings.ts';

/**
 * The `refused` map is keyed by these objects themselves, so they are built once per form and
 * reused. A fresh copy of a field wouldn't be found there.
 */
type StrictControl = (typeof STRICT_FIELDS)[string] & { control: HTMLInputElement };

const input = (id: string) => byId<HTMLInputElement>(id);

/**
 * Wires the controls once and then redraws them from the state. Another call would add a second
 * set of listeners.
 */
export function startWebSearchForm() {
  const plainFields = Object.entries(PLAIN_FIELDS).map(([id, setting]) => ({ control: input(id), setting }));
  const key = input('settingTavilyApiKey');
  const count = input('settingTavilyMaxResults');
  const strictFields = Object.entries(STRICT_FIELDS).map(([id, field]) => ({ control: input(id), ...field }));
  const testButton = byId<HTMLButtonElement>('testTavilyBtn');

  /** The service whose key is in the field. Another device may choose another service while the user types. */
  let keyOwner = currentSearchProvider().id;
  /** Texts that weren't accepted. They stay in their fields, so that the user can correct them. */
  const refused = new Map<StrictControl, string>();
  // The dialog about a refused text while it is open, else null.
  let warning: Promise<unknown> | null = null;

  // Writes no setting, so it can run after any change.
  function drawForm() {
    const { settings } = state;
    for (const { control, setting } of plainFields) show(control, settings[setting]);
    // The limit applies to what is shown. With 50 stored and a limit of 20 the field reads 20, but
    // the setting stays 50 until the field is edited.
    show(count, String(resultCount()));
    for (const field of strictFields) {
      show(field.control, refused.get(field) ?? settings[field.setting]);
      field.control.ariaInvalid = String(refused.has(field));
    }
    drawKey();
    byId('tavilyHint').textContent = describeWebSearch();
    byId('tavilyFields').classList.toggle('hidden', !settings.tavilySearchEnabled);
    const { id, def } = currentSearchProvider();
    byId('searchCustomFields').classList.toggle('hidden', id !== 'custom');
    input('settingTavilySearchDepth').closest('.field')!.classList.toggle('hidden', !def.takesDepth);
    byId('searchCustomHeaderRow').classList.toggle('hidden', settings.searchCustomAuth !== 'raw');
  }

  // Label, hints and key all go by `keyOwner` and not by the chosen service, so that they can't
  // name one service and hold the key of another.
  function drawKey() {
    const { id } = currentSearchProvider();
    // An unsaved key still belongs to the former service. If the owner changed now, the save would
    // store it under the wrong one.
    if (id !== keyOwner && !isEdited(key)) {
      leaveRecord(key);
      keyOwner = id;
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

  function saveStrictly(field: StrictControl) {
    const text = field.control.value.trim();
    if (editStrictly(field, text)) return void refused.delete(field);
    refused.set(field, text);
    warn(field);
  }

  // `??=` opens no second dialog while one is open. Once it is closed, the next refusal warns
  // again.
  function warn({ refusal }: StrictControl) {
    warning ??= showCustomAlert(refusal.text, refusal.title, { plain: true }).finally(() => (warning = null));
  }

  async function test() {
    // The test uses the saved settings.
    endEditing();
    // A template may have been stored by a version that took any.
    const wrong = strictFields.find(({ control, fits }) => control.value.trim() && !fits(control.value.trim()));
    // The search above reads the fields, so a refused text that is still there stops the test too.
    // These fields concern the custom service alone, so they don't hold up the test of another.
    if (wrong && currentSearchProvider().id === 'custom') return warn(wrong);
    // A gap also comes with HTTP 401 and 403, so a key that was turned down leads back to its
    // field just as a missing one does.
    const { title, text, gap } = await testSearchConnection();
    if (gap)
      void alertWithAction(text, title, gapAction(gap), () =>
        (gap === 'key' ? key : input('settingSearchCustomEndpoint')).focus(),
      );
    else void showCustomAlert(text, title, { plain: true });
  }

  // The options have to exist before the first drawing, because a select can't take a value that
  // it has no option for.
  draw(
    byId('settingSearchProvider'),
    Object.entries(SEARCH_PROVIDERS).map(([id, { label }]) => html`<option value=${id}>${label}</option>`),
  );
  for (const { control, setting } of plainFields) {
    // The `value` of a checkbox is the same whether it is ticked or not.
    const isSwitch = control.type === 'checkbox';
    autoSave(control, () => editSetting(setting, isSwitch ? control.checked : control.value.trim()));
  }
  // `keyOwner` is read when the key is saved, not when the listener is added.
  autoSave(key, () => editSearchKey(keyOwner, key.value.trim()));
  autoSave(count, () => editResultCount(count.value));
  // A half-typed address would be refused with a warning, so these fields pass `true` and wait
  // until the user is done.
  for (const field of strictFields) autoSave(field.control, () => saveStrictly(field), true);
  testButton.addEventListener('click', () => void withSettingsTestButton(testButton, '测试中…', test));
  changes.settings.add(drawForm);
  // The refusals go first, or `drawForm` would put the refused texts back into their fields.
  settingsSections.fill.add(() => {
    refused.clear();
    drawForm();
  });
  drawForm();
}
