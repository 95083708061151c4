/*
 * Sends a message through the real chat code to a fake provider that no longer has the chosen
 * model, and checks what the user is offered. Before each test a fresh provider and settings with
 * the retired model as default are set up. A test then picks the provider's answer and the user's
 * reply to the dialog, calls `send`, and reads the outcome from the mocked dialog and the state.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { json, startFakeProvider, type Answer, type FakeProvider } from '../../test/fake-provider.ts';
import { emptyStore } from '../../test/memory-store.ts';
import { speaks } from '../../test/provider-dialects.ts';
import { handleUserInput } from '../chat/turn/answer.ts';
import { chatProviderToSettings } from '../providers/models/pairs.ts';
import { noteRefusal } from '../providers/models/successor.ts';
import { state } from '../state/app-state.ts';
import type { ChatMessage, ChatModelPair } from '../state/records.ts';
import { freshSettings } from '../state/settings/defaults.ts';
import { showCustomAlert } from '../ui/dialogs.ts';
import { startChatNotices } from './chat-notices.ts';

// Vitest moves this mock above the imports, so the notices get the fake dialog too. Its resolved
// value stands for the user's choice: true confirms, false declines.
vi.mock('../ui/dialogs.ts', () => ({ showCustomAlert: vi.fn() }));
startChatNotices();

let provider: FakeProvider;
const MODELS = ['mimo-v2.6-flash', 'mimo-v2.6-pro', 'mimo-v2.5-tts'];
const pair = (model: string): ChatModelPair => ({ providerId: 'p', model });

/** Refuses every model that it doesn't have, in the words of a real service. */
const service: Answer = (request, response) => {
  // A request without a JSON body, such as one for the list of models, is accepted. One for
  // mimo-v2.5 gets the 400, as MODELS lacks it; one for mimo-v2.6-flash is answered.
  const isKnown = !request.json || MODELS.includes(request.json.model);
  const refusal = { error: { message: 'Param Incorrect', param: `Unsupported model ${request.json?.model}` } };
  return (isKnown ? speaks({ models: MODELS }) : json(refusal, 400))(request, response);
};

beforeEach(async () => {
  vi.stubGlobal('location', new URL('file:///index.html'));
  for (const method of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockImplementation(() => {});
  // The provider has to run before the settings are made, since they take its address.
  provider = await startFakeProvider();
  emptyStore();
  const entry = { id: 'p', name: '', apiFormat: 'openai-compatible', baseUrl: provider.url, model: '' };
  state.settings = {
    ...freshSettings(),
    chatProviders: [{ ...entry, selectedModels: ['mimo-v2.5'] }],
    defaultChatModel: pair('mimo-v2.5'),
  };
  // The test before may have had it refused.
  noteRefusal(chatProviderToSettings(state.settings.chatProviders[0]!, 'mimo-v2.5'), false);
});

afterEach(async () => {
  vi.restoreAllMocks();
  await provider.close();
});

/**
 * Runs one turn in a conversation with a single message. Without a model of its own, null, the
 * conversation follows the default.
 */
async function send(modelPair: ChatModelPair | null = null) {
  const messages: ChatMessage[] = [{ id: 'u', role: 'user', text: '在吗', timestamp: '' }];
  state.conversations = [{ id: 'c', messages, modelPair }];
  await handleUserInput(messages[0]!, state.conversations[0]);
  return state.conversations[0]!;
}

// Each row gives the conversation's own model, then the default and the own model expected
// afterwards. In the first, the default moves to mimo-v2.6-flash and the conversation keeps null;
// in the second, mimo-v2.5-pro becomes mimo-v2.6-pro and the default stays.
test.each([
  ['by default', null, pair('mimo-v2.6-flash'), null],
  ['in the conversation alone', pair('mimo-v2.5-pro'), pair('mimo-v2.5'), pair('mimo-v2.6-pro')],
])(
  'one press replaces a model that is gone where it was chosen, %s, and sends again',
  async (_, own, byDefault, now) => {
    provider.answer(service);
    vi.mocked(showCustomAlert).mockResolvedValue(true);
    const conversation = await send(own);
    // The reply to the second sending may arrive after `send` has returned, so the messages are
    // polled.
    await vi.waitFor(() => expect(conversation.messages.map(({ text }) => text)).toEqual(['在吗', '你好。']));

    const next = (now ?? byDefault).model;
    const [message, title, options] = vi.mocked(showCustomAlert).mock.lastCall!;
    expect([title, options?.confirmText]).toEqual(['模型名不可用', `换成 ${next}`]);
    // [^]* also spans line breaks. The pattern needs only the beginning mimo-v2.5, so it fits
    // mimo-v2.5-pro in the second row as well.
    expect(message).toMatch(new RegExp(`Unsupported model mimo-v2.5[^]*它现在有「${next}」`));
    expect([state.settings.defaultChatModel, conversation.modelPair]).toEqual([byDefault, now]);
    // Otherwise, the next save of the settings would choose another default.
    expect(state.settings.chatProviders[0]!.selectedModels).toEqual(['mimo-v2.5', next]);
  },
);

// In the first case even the request for the list fails. In the second the list is available and
// only the chat request is refused, so a successor could be found but must not be offered.
test.each<[string, Answer]>([
  ['its service has no list', (request, response) => json({ error: 'Unsupported model' }, 404)(request, response)],
  [
    'the user has to change their account first',
    (request, response) =>
      (request.json
        ? json({ error: { code: 'ModelNotOpen', message: 'Your account has not activated the model x' } }, 404)
        : service)(request, response),
  ],
])('nothing takes the place of a model if %s', async (_, answer) => {
  provider.answer(answer);
  vi.mocked(showCustomAlert).mockResolvedValue(false);
  await send();
  // A dialog without options or without a confirm text counts as an empty text, which passes too.
  expect(vi.mocked(showCustomAlert).mock.lastCall![2]?.confirmText ?? '').not.toMatch(/换成/);
});
