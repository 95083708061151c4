/** The form that says which service answers for the persona, and how. */
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { CHAT_API_FORMATS } from '../state/config/formats.ts';
import { elements } from '../ui/elements.ts';
import { changeConnection, changeReplies, currentConnection, proposalOf } from './connection.ts';
import { savingFields } from './saving-fields.ts';

export function startConnectionForm() {
  const control = <T extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as T;
  const format = control<HTMLSelectElement>('connectionFormat');
  const effort = control<HTMLSelectElement>('settingThinkingEffort');
  const thirdPerson = control('settingThirdPerson');
  const fields = { baseUrl: control('connectionBaseUrl'), apiKey: control('connectionKey'), model: control('connectionModel') };
  const form = savingFields(fields, {
    // Only the edited field is handed over, for instance `{ model: 'qwen' }`; `changeConnection`
    // takes the others from the current connection.
    save: (field, text) => changeConnection({ [field]: text }),
    done: draw,
    // A reply that is asked for meanwhile would take the key to a half-typed address.
    whileTyping: false,
  });

  // Fills every control from the record. It also runs on each change of the settings, because one
  // choice can alter other fields: a new format may replace address and model.
  function draw() {
    const connection = currentConnection();
    const { defaultBaseUrl, defaultModel } = proposalOf(connection.apiFormat);
    format.value = connection.apiFormat;
    // A field that is emptied is saved as the format's proposal, so the placeholder names what
    // will take its place.
    fields.baseUrl.placeholder = defaultBaseUrl;
    fields.model.placeholder = defaultModel;
    form.show(connection);
    effort.value = state.settings.thinkingEffort;
    thirdPerson.checked = state.settings.thirdPerson;
    elements.thinkingModeHint!.textContent = thinkingModeHint(state.settings.thinkingEffort);
  }

  // The options must be there before the first `draw`, since a select can't take a value for which
  // it has no option.
  format.replaceChildren(...Object.entries(CHAT_API_FORMATS).map(([id, { label }]) => new Option(label, id)));
  format.addEventListener('change', () => changeConnection({ apiFormat: format.value }));
  // `changeReplies` derives `thinkingMode` from this value as well: it is off for 'off' and on for
  // everything else.
  effort.addEventListener('change', () => changeReplies({ thinkingEffort: effort.value }));
  thirdPerson.addEventListener('change', () => changeReplies({ thirdPerson: thirdPerson.checked }));
  changes.settings.add(draw);
  draw();
}

/**
 * 'off' has no entry, and that is how the hint tells it apart. A further level needs its word
 * here, or the hint will say that thinking is switched off.
 */
const EFFORT_WORDS: Readonly<Record<string, string>> = { low: '低（快速）', high: '高（均衡）', max: '极高（深度）' };

function thinkingModeHint(effort: string): string {
  const words = EFFORT_WORDS[effort];
  return words ? `已请求「${words}」强度；不认这一档的服务商会忽略或自动降档。` : '已关闭思考：会显式请求服务商不要思考。';
}
