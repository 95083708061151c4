/*
 * Checks the settings that are one control each in both directions: what an edit writes to the
 * store, and what the controls show for given settings. The controls are bound once and share
 * `state.settings`, which `have` replaces before each test and wherever another device is played.
 * Typed and selected values are flushed before the store is read, whereas presses are expected
 * there at once.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { control, leaveField, chooseOption, type } from '../../test/controls.ts';
import { emptyStore, values } from '../../test/memory-store.ts';
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { freshSettings, type Settings } from '../state/settings/defaults.ts';
import { showCustomConfirm } from '../ui/dialogs.ts';
import { elements } from '../ui/elements.ts';
import { settingsSections } from './frame/sections.ts';
import { startPlainSettings } from './plain.ts';
import { flushAutoSave, startAutoSave } from './save.ts';

vi.mock('../ui/dialogs.ts', () => ({ showCustomConfirm: vi.fn() }));

startPlainSettings();
startAutoSave(elements.settingsPanel!);

const radios = (name: string) => [...document.querySelectorAll<HTMLInputElement>(`[name="${name}"]`)];
/**
 * Gives a list and not one value, so that a group with no button or two buttons checked would fail
 * the comparison.
 */
const chosen = (name: string) => radios(name).flatMap(({ checked, value }) => (checked ? value : []));
const choose = (name: string, value: string) =>
  radios(name)
    .find((radio) => radio.value === value)!
    .click();
const stored = (): Settings => JSON.parse(values.get('ostrel_open_settings')!);

/** Another device brings a new record, or the panel opens with one. */
function have(settings: Partial<Settings> = {}) {
  // The fresh settings lie beneath, so nothing that an earlier test changed is left over.
  state.settings = { ...freshSettings(), ...settings };
  // A sampling slider that is switched off keeps its position when only the settings change.
  // Filling the sections resets it.
  settingsSections.fill.call();
  changes.settings.call();
}

// The provider `p` with its model `m` is what the choice 'p|m' below refers to.
beforeEach(() => {
  emptyStore();
  have({
    chatProviders: [
      { id: 'p', name: 'P', apiFormat: 'openai-compatible', baseUrl: '', model: 'm', selectedModels: ['m'] },
    ],
  });
});

// The rounds are kept between 3 and 50, so 1 becomes 3 and 60 becomes 50, while 0 and an empty
// field give the default of 15. An effort that isn't in the list turns thinking off.
test.each<[string, string, Partial<Settings>]>([
  ['settingTtsSpeed', '0.5', { ttsSpeed: 0.5 }],
  ['settingTtsVolume', '2', { ttsVolume: 2 }],
  ['settingMemoryEvery', '0', { memoryEvery: 15 }],
  ['settingMemoryEvery', '1', { memoryEvery: 3 }],
  ['settingMemoryEvery', '60', { memoryEvery: 50 }],
  ['settingMemoryEvery', '', { memoryEvery: 15 }],
  ['settingThinkingEffort', 'max', { thinkingEffort: 'max', thinkingMode: true }],
  ['settingThinkingEffort', 'medium', { thinkingEffort: 'off', thinkingMode: false }],
  ['settingMemoryModel', 'p|m', { autoMemory: true, memoryModelPair: { providerId: 'p', model: 'm' } }],
  ['settingMemoryModel', '', { autoMemory: true, memoryModelPair: null }],
  ['settingMemoryRerankProvider', 'chat:', { defaultRerankProviderId: 'chat:', defaultEmbeddingProviderId: '' }],
])('%s set to %o is saved', (id, value, expected) => {
  chooseOption(id, value);
  flushAutoSave();
  expect(stored()).toMatchObject(expected);
});

test('a press on a switch or a radio button is saved at once', () => {
  // One click inverts each default, which is why the phone ends up off and the other two on.
  for (const id of ['settingThirdPerson', 'settingAgentPhoneEnabled', 'settingAgentBrowserEnabled'])
    control(id).click();
  choose('ttsLang', 'chinese');
  choose('replyDisplayMode', 'simultaneous');
  choose('agentAccess', 'auto');
  expect(stored()).toMatchObject({
    thirdPerson: true,
    agentPhoneEnabled: false,
    agentBrowserEnabled: true,
    ttsLang: 'chinese',
    replyDisplayMode: 'simultaneous',
    agentAccess: 'auto',
  });
});

test('whatever is stored, the controls show something sensible', () => {
  have({
    memoryEvery: 0,
    ttsVolume: undefined,
    ttsLang: '',
    replyDisplayMode: 'x',
    agentAccess: 'root',
    optTemperature: 3,
    optTopP: 0.7,
  });
  expect(control('settingMemoryEvery').value).toBe('15');
  expect(control('ttsVolumeLabel').textContent).toBe('100%');
  expect([chosen('ttsLang'), chosen('replyDisplayMode'), chosen('agentAccess')]).toEqual([
    ['japanese'],
    ['text-first'],
    ['strict'],
  ]);
  // A stored temperature of 3 isn't valid and counts as not set: the switch is off, and the slider
  // rests at its default of 1.
  expect(control('settingOptTemperature')).toMatchObject({ value: '1', disabled: true });
  expect(control('settingOptTemperatureValue').textContent).toBe('服务商默认');
  expect(control('settingOptTopP')).toMatchObject({ value: '0.7', disabled: false });
  expect(control('settingOptTopPValue').textContent).toBe('0.7');
});

test('a sampling parameter is sent only while its switch is on, which keeps what the slider said', () => {
  const toggle = control('settingOptTemperatureOn');
  toggle.click();
  type('settingOptTemperature', '0.4');
  // Switching off stores an empty text but leaves the slider at 0.4, from where the next press
  // takes the value again.
  toggle.click();
  expect(stored().optTemperature).toBe('');
  toggle.click();
  expect(stored().optTemperature).toBe(0.4);
});

test('a change elsewhere reaches every control but the one that is being edited, and both are kept', () => {
  type('settingTtsSpeed', '1.7');
  have({ ttsSpeed: 0.8, ttsVolume: 0.3 });
  expect([control('settingTtsSpeed').value, control('settingTtsVolume').value]).toEqual(['1.7', '0.3']);
  // The label follows the control and not the record, so it shows 1.7 although 0.8 has just come
  // in.
  expect(control('ttsSpeedLabel').textContent).toBe('1.7x');
  leaveField('settingTtsSpeed');
  flushAutoSave();
  // The edit changes one member of the record that came in, so the volume of 0.3 stays.
  expect(stored()).toMatchObject({ ttsSpeed: 1.7, ttsVolume: 0.3 });
});

// The step is added to the valid number and the sum is limited again: an empty field counts as 15
// and goes to 16, and 50 plus 1 goes back to 50.
test.each([
  ['3', 'Minus', '3'],
  ['50', 'Plus', '50'],
  ['', 'Plus', '16'],
])('from %o rounds, %s leads to %s', (before, button, after) => {
  const field = control('settingMemoryEvery');
  // Set without an event, so the click alone causes whatever follows.
  field.value = before;
  control(`memoryEvery${button}`).click();
  expect(field.value).toBe(after);
});

test('full access needs a yes, and holds up nothing else', async () => {
  // Holds the `resolve` of the open dialog, so the test decides when the user answers.
  let answer: (choice: boolean) => void = () => {};
  vi.mocked(showCustomConfirm).mockImplementation(() => new Promise((resolve) => (answer = resolve)));
  const chooseFullAccess = async (isGranted: boolean) => {
    choose('agentAccess', 'full');
    // Another switch is pressed while the question is open. Its change must be stored, with the
    // access level still the old one.
    control('settingThirdPerson').click();
    expect(stored()).toMatchObject({ agentAccess: 'auto', thirdPerson: control('settingThirdPerson').checked });
    // The press checked the button for full access, but until the answer the group goes back to
    // the level in force.
    expect(chosen('agentAccess')).toEqual(['auto']);
    answer(isGranted);
    await vi.waitFor(() => expect(chosen('agentAccess')).toEqual([isGranted ? 'full' : 'auto']));
  };
  choose('agentAccess', 'auto');
  await chooseFullAccess(false);
  await chooseFullAccess(true);
  expect(stored().agentAccess).toBe('full');
  // Full access is already granted, so choosing it again must not ask a third time.
  choose('agentAccess', 'full');
  expect(showCustomConfirm).toHaveBeenCalledTimes(2);
});
