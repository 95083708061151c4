/*
 * Drives the dialog for a conversation's own settings through its real controls: each test stores
 * a conversation, opens the dialog, perhaps changes a field, saves, and looks at the stored
 * result. Together they hold one rule: saving writes what the user changed and leaves the rest
 * alone. The dialog is connected once for all tests, while beforeEach renews the state.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { control, chooseOption } from '../../../test/controls.ts';
import { emptyStore } from '../../../test/memory-store.ts';
import { chatSettingsOf } from '../../providers/models/pairs.ts';
import { state } from '../../state/app-state.ts';
import type { Conversation } from '../../state/records.ts';
import { freshSettings } from '../../state/settings/defaults.ts';
import { openConversationPromptEditor, startConversationPromptEditor } from './editor.ts';

vi.mock('../../ui/dialogs.ts', () => ({ showCustomAlert: vi.fn() }));

startConversationPromptEditor();

const conversation = () => state.conversations[0]!;
const save = () => control('conversationPromptSaveBtn').click();

/**
 * The conversation has the id "c", which beforeEach has made the current one, so the dialog opens
 * for it.
 */
function open(stored: Partial<Conversation>) {
  state.conversations = [{ id: 'c', messages: [], ...stored }];
  openConversationPromptEditor();
}

beforeEach(() => {
  emptyStore();
  const provider = { id: 'p', name: 'P', apiFormat: 'openai-compatible', baseUrl: '', model: '' };
  state.settings = {
    ...freshSettings(),
    chatProviders: [{ ...provider, selectedModels: ['usual', 'other'] }],
    defaultChatModel: { providerId: 'p', model: 'usual' },
  };
  // The only card is "card", so the ids "on its way" and "gone" below match none.
  state.characterCards = [{ ...state.characterCard, id: 'card' }];
  state.currentConversationId = 'c';
});

// "removed" is not among the provider's selected models: the select shows its empty choice, and
// the usual model answers. "other" is among them and is kept.
test.each([
  ['removed', '', 'usual'],
  ['other', 'p|other', 'other'],
])('a conversation with the model "%s" is answered by what the dialog shows', (model, shown, asked) => {
  open({ modelPair: { providerId: 'p', model } });
  expect(control('conversationModelSelect').value).toBe(shown);
  save();
  expect(chatSettingsOf(conversation()).model).toBe(asked);
});

test('what the user leaves alone stays as another device has changed it meanwhile', () => {
  open({ cardId: 'on its way', worldSetting: '山城', botName: '小灯' });
  // Changed between opening and saving, as a sync would do it. The dialog still holds the old
  // values, and saving must not write them back.
  Object.assign(conversation(), { worldSetting: '海边', modelPair: { providerId: 'p', model: 'other' } });
  control('conversationBotNameInput').value = ' 阿灯 ';
  save();
  expect(conversation()).toMatchObject({
    cardId: 'on its way',
    worldSetting: '海边',
    botName: '阿灯',
    modelPair: { model: 'other' },
  });
});

test('a card that is gone can be given up', () => {
  open({ cardId: 'gone' });
  // Choosing a card first and then the empty choice makes this a change by the user; an unknown
  // card left untouched is kept, as the test above shows.
  for (const choice of ['card', '']) chooseOption('conversationCardSelect', choice);
  save();
  expect(conversation().cardId).toBe('');
});
