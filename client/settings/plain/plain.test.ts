import { beforeEach, expect, test, vi } from 'vitest';
import { choose, control, fakePanel, fire, leave, type } from '../../../test/fake-panel.ts';
import { emptyStore, values } from '../../../test/memory-store.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { freshSettings, type Settings } from '../../state/settings/defaults.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { flushAutoSave } from '../save.ts';
import { settingsSections } from '../frame/sections.ts';
import { startPlainSettings } from './index.ts';

vi.mock('../../ui/dialogs.ts', () => ({ showCustomConfirm: vi.fn() }));
vi.mock('../../ui/fill-select.ts', () => ({
  fillSelect: (select: HTMLSelectElement, _: unknown, value: string) => (select.value = value),
}));
vi.stubGlobal('location', new URL('file:///index.html'));

const RADIOS = {
  ttsLang: ['chinese', 'japanese'],
  replyDisplayMode: ['text-first', 'simultaneous'],
  agentAccess: ['off', 'strict', 'auto', 'full'],
};
startPlainSettings(fakePanel(RADIOS));

const chosen = (name: keyof typeof RADIOS) => RADIOS[name].filter((value) => control(`${name}=${value}`).checked);
const stored = (): Settings => JSON.parse(values.get('ostrel_open_settings')!);

/** Another device brings a new record, or the panel opens with one. */
function have(settings: Partial<Settings> = {}) {
  state.settings = { ...freshSettings(), ...settings };
  settingsSections.fill.call();
  changes.settings.call();
}

beforeEach(() => {
  emptyStore();
  have({
    chatProviders: [
      { id: 'p', name: 'P', apiFormat: 'openai-compatible', baseUrl: '', model: 'm', selectedModels: ['m'] },
    ],
  });
});

test.each<[string, string | boolean, Partial<Settings>]>([
  ['settingTtsSpeed', '0.5', { ttsSpeed: 0.5 }],
  ['settingTtsVolume', '2', { ttsVolume: 2 }],
  ['settingTtsVolume', 'loud', { ttsVolume: 0 }],
  ['settingMemoryEvery', '0', { memoryEvery: 15 }],
  ['settingMemoryEvery', '1', { memoryEvery: 3 }],
  ['settingMemoryEvery', '60', { memoryEvery: 50 }],
  ['settingMemoryEvery', '', { memoryEvery: 15 }],
  ['settingThinkingEffort', 'max', { thinkingEffort: 'max', thinkingMode: true }],
  ['settingThinkingEffort', 'medium', { thinkingEffort: 'off', thinkingMode: false }],
  ['settingMemoryModel', 'p|m', { autoMemory: true, memoryModelPair: { providerId: 'p', model: 'm' } }],
  ['settingMemoryModel', '', { autoMemory: true, memoryModelPair: null }],
  ['settingMemoryRerankProvider', 'chat:', { defaultRerankProviderId: 'chat:', defaultEmbeddingProviderId: '' }],
  ['settingThirdPerson', true, { thirdPerson: true }],
  ['settingAgentPhoneEnabled', false, { agentPhoneEnabled: false }],
  ['settingAgentBrowserEnabled', true, { agentBrowserEnabled: true }],
  ['ttsLang=chinese', true, { ttsLang: 'chinese' }],
  ['replyDisplayMode=simultaneous', true, { replyDisplayMode: 'simultaneous' }],
  ['agentAccess=auto', true, { agentAccess: 'auto' }],
])('%s set to %o is saved at once', (id, choice, expected) => {
  choose(id, choice);
  expect(stored()).toMatchObject(expected);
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
  expect(control('settingOptTemperature')).toMatchObject({ value: '1', disabled: true });
  expect(control('settingOptTemperatureValue').textContent).toBe('服务商默认');
  expect(control('settingOptTopP')).toMatchObject({ value: '0.7', disabled: false });
  expect(control('settingOptTopPValue').textContent).toBe('0.7');
});

test('a sampling parameter is sent only while its switch is on, which keeps what the slider said', () => {
  choose('settingOptTemperatureOn', true);
  type('settingOptTemperature', '0.4');
  choose('settingOptTemperatureOn', false);
  expect(stored().optTemperature).toBe('');
  choose('settingOptTemperatureOn', true);
  expect(stored().optTemperature).toBe(0.4);
});

test('a change elsewhere reaches every control but the one that is being edited, and both are kept', () => {
  type('settingTtsSpeed', '1.7');
  have({ ttsSpeed: 0.8, ttsVolume: 0.3 });
  expect([control('settingTtsSpeed').value, control('settingTtsVolume').value]).toEqual(['1.7', '0.3']);
  expect(control('ttsSpeedLabel').textContent).toBe('1.7x');
  leave('settingTtsSpeed');
  flushAutoSave();
  expect(stored()).toMatchObject({ ttsSpeed: 1.7, ttsVolume: 0.3 });
});

test.each([
  ['3', 'Minus', '3'],
  ['50', 'Plus', '50'],
  ['', 'Plus', '16'],
])('from %o rounds, %s leads to %s', (before, button, after) => {
  const field = control('settingMemoryEvery');
  field.value = before;
  fire(`memoryEvery${button}`, 'click');
  expect(field.value).toBe(after);
});

test('full access needs a yes, and holds up nothing else', async () => {
  let answer: (choice: boolean) => void = () => {};
  vi.mocked(showCustomConfirm).mockImplementation(() => new Promise((resolve) => (answer = resolve)));
  const chooseFullAccess = async (isGranted: boolean) => {
    choose('agentAccess=full', true);
    choose('settingThirdPerson', !state.settings.thirdPerson);
    expect(stored()).toMatchObject({ agentAccess: 'auto', thirdPerson: control('settingThirdPerson').checked });
    expect(chosen('agentAccess')).toEqual(['auto']);
    answer(isGranted);
    await vi.waitFor(() => expect(chosen('agentAccess')).toEqual([isGranted ? 'full' : 'auto']));
  };
  choose('agentAccess=auto', true);
  await chooseFullAccess(false);
  await chooseFullAccess(true);
  expect(stored().agentAccess).toBe('full');
  choose('agentAccess=full', true);
  expect(showCustomConfirm).toHaveBeenCalledTimes(2);
});
