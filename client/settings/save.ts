/** The one way in which the settings panel changes the settings. */
import { port } from '../base/port.ts';
import { state } from '../state/app-state.ts';
import { persistSettings, saveApiSecrets } from '../state/settings/index.ts';
import { settleBindings } from './models/settle.ts';

/** Whoever holds edits that aren't in the record yet puts them there. */
export const pendingEdits = port<[]>('[Settings] 写回编辑时出错:');

/** Saves the record with all edits, the keys apart from it, and tells the views. */
export function saveSettings() {
  pendingEdits.call();
  settleBindings();
  saveApiSecrets(state.settings).catch((error) =>
    console.warn('[BYOK] 密钥存储失败（设置仍已保存，密钥可能下次失效）', error),
  );
  persistSettings();
}

/** Any change that isn't an edit of a control: what was typed before it counts as done before it. */
export function changeSettings<Result>(change: () => Result): Result {
  pendingEdits.call();
  const result = change();
  saveSettings();
  return result;
}
