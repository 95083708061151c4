/*
 * Draws the form of a new model and the page for receiving data once, then looks through the
 * inputs of the whole document. Fields for keys must not look like passwords to a browser, and
 * real password fields must come with a hidden user name in their form.
 */
import { beforeAll, expect, test } from 'vitest';
import { chooseService, openModelAddPage } from '../settings/models/wizard/draft.ts';
import { startModelWizard } from '../settings/models/wizard/index.ts';
import { startLanReceive } from '../upkeep/data/lan-receive.ts';

const inputs = (selector = 'input') => [...document.querySelectorAll<HTMLInputElement>(selector)];
/**
 * All the words by which a field could be known as one for a key; join turns missing ones into
 * empty strings. The label "Key 的传法" is cut out, since its "Key" would otherwise count such a
 * field among the keys.
 */
const written = (field: HTMLInputElement) =>
  [field.id, field.className, field.placeholder, field.closest('.field')?.querySelector('.field-label')?.textContent]
    .join(' ')
    .replace(/Key 的传法|头名称/, '');

beforeAll(() => {
  startModelWizard();
  openModelAddPage('chat');
  chooseService();
  startLanReceive();
  document.getElementById('lanShareReceiveBtn')!.click();
});

test('no browser takes a key for a password: neither to keep it, nor to fill one in', () => {
  const keys = inputs().filter((field) => /key/i.test(written(field)));
  // Those of the five kinds of models, of a new one, and of the search service.
  expect(keys).toHaveLength(7);
  expect(keys.filter((field) => !field.hasAttribute('data-key-field'))).toEqual([]);
  // The build writes the attributes of most, and the form of a new model its own.
  const OWN = /^(id|class|placeholder|aria-describedby|data-ma-key)$/;
  // The attributes as an object, without those that may differ from field to field. The inner pair
  // of brackets keeps name and value together, as flatMap removes one level.
  const waysOf = ({ attributes }: HTMLInputElement) =>
    Object.fromEntries([...attributes].flatMap(({ name, value }) => (OWN.test(name) ? [] : [[name, value]])));
  const [built, drawn] = ['#settingTavilyApiKey', '[data-ma-key]'].map((selector) => waysOf(inputs(selector)[0]!));
  // Checked before the comparison, so that equality then proves the same type and autocomplete for
  // the drawn field.
  expect(built).toMatchObject({ type: 'text', autocomplete: 'off' });
  expect(drawn).toEqual(built);
});

test('a browser keeps a password under a name that is no other field of the page', () => {
  const passwords = inputs('[type=password]');
  expect(passwords.map(({ id }) => id)).toEqual(['authNewPwd', 'authNewPwd2', 'lanReceivePwd']);
  const names = passwords.map(({ form }) => form!.querySelector<HTMLInputElement>('[autocomplete=username]')!);
  // A visible user name would appear as false in this list, and so fail.
  expect(names.map(({ hidden, value }) => hidden && value)).toEqual(['欧丝翠', '欧丝翠', '别的设备']);
});
