/** The form that says which service answers for the persona, and how. */
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { CHAT_API_FORMATS } from '../state/config/formats.ts';
import { changeConnection, changeReplies, currentConnection, proposalOf } from './connection.ts';
import { savingFields } from './saving-fields.ts';

export function startConnectionForm() {
  const control = <T extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as T;
  const format = control<HTMLSelectElement>('connectionFormat');
  const effort = control<HTMLSelectElement>('settingThinkingEffort');
  const thirdPerson = control('settingThirdPerson');
  const fields = { baseUrl: control('connectionBaseUrl'), apiKey: control('connectionKey'), model: control('connectionModel') };
  const form = savingFields(fields, {
    save: (field, text) => changeConnection({ [field]: text }),
    done: draw,
    // A reply that is asked for meanwhile would take the key to a half-typed address.
    whileTyping: false,
  });

  function draw() {
    const connection = currentConnection();
    const { defaultBaseUrl, defaultModel } = proposalOf(connection.apiFormat);
    format.value = connection.apiFormat;
    fields.baseUrl.placeholder = defaultBaseUrl;
    fields.model.placeholder = defaultModel;
    form.show(connection);
    effort.value = state.settings.thinkingEffort;
    thirdPerson.checked = state.settings.thirdPerson;
  }

  format.replaceChildren(...Object.entries(CHAT_API_FORMATS).map(([id, { label }]) => new Option(label, id)));
  format.addEventListener('change', () => changeConnection({ apiFormat: format.value }));
  effort.addEventListener('change', () => changeReplies({ thinkingEffort: effort.value }));
  thirdPerson.addEventListener('change', () => changeReplies({ thirdPerson: thirdPerson.checked }));
  changes.settings.add(draw);
  draw();
}
