import { afterEach, expect, test } from 'vitest';
import { NO_PLUGINS, provideAgent } from '../../../test/services.ts';
import { state } from '../../state/app-state.ts';
import type { Conversation } from '../../state/records.ts';
import { agent, pluginHost } from '../services.ts';
import { buildCharacterSystemMessages, buildLayeredRoleplayMessages, buildLegacyRoleplayMessages } from './layouts.ts';
import { buildUserProfileSystemMessage } from './user-texts.ts';

afterEach(() => {
  agent.provide(null);
  pluginHost.provide(null);
});

const conversation = (id: string): Conversation => ({
  id,
  cardId: id,
  worldSetting: `world of ${id}`,
  messages: [{ id: '', role: 'ai', text: `history of ${id}`, timestamp: '' }],
});

test.each([buildLayeredRoleplayMessages, buildLegacyRoleplayMessages])(
  'a turn is built from its own conversation: %o',
  (build) => {
    // The card's world setting is blank, so "world of" can come only from the conversation.
    const card = { title: '', worldSetting: '', characterPrompt: '', greeting: '' };
    state.characterCards = ['here', 'there'].map((id) => ({ ...card, id, name: `persona of ${id}` }));
    state.conversations = [conversation('here'), conversation('there')];
    state.currentConversationId = 'here';
    provideAgent({ promptTexts: (place, turn) => (place === 'phone' ? [`phone of ${turn.conversation?.id}`] : []) });

    // Matches come in order of appearance, so the comparison also catches a fact that is repeated,
    // out of place or from the other conversation.
    const facts = (prompt: object[]) => JSON.stringify(prompt).match(/(persona|world|history|phone) of \w+/g);
    const of = (id: string) => ['persona', 'world', 'phone', 'history'].map((fact) => `${fact} of ${id}`);
    expect(facts(build('hi'))).toEqual(of('here'));
    expect(facts(build('hi', { conversation: state.conversations[1] }))).toEqual(of('there'));
  },
);

test('a picture that is no data URL is left out', () => {
  // With the picture dropped, the content must be a plain string that ends in the time mark; a
  // list of parts would not match.
  const messages = buildLayeredRoleplayMessages('hi', { imageDataUrls: ['https://example.com/a.png'] });
  expect(messages.at(-1)).toEqual({ role: 'user', content: expect.stringMatching(/^hi\n〔此刻是[^〕]+〕$/) });
});

test('the guide to the tags names only what they lead to', () => {
  // The pattern stops before the closing bracket, and takes the reminder tag only in its general
  // form, not its examples such as [任务:每天 09:00 提醒我喝水].
  const taught = () =>
    JSON.stringify(buildCharacterSystemMessages(state.characterCard)).match(/\[(任务:频率|操作:[^\]]+)/g);
  // Without an agent no tag is taught, and match gives null rather than an empty list.
  expect(taught()).toBeNull();
  provideAgent();
  expect(taught()).toEqual(['[任务:频率']);
  provideAgent({ hasOperation: (name) => name === 'app_memory' });
  pluginHost.provide({ ...NO_PLUGINS, service: () => ({}) });
  expect(taught()).toEqual(['[操作:打开视频通话', '[操作:结束通话', '[操作:整理记忆', '[任务:频率']);
});

test('the prompt leaves out what is unknown of the user', () => {
  const told = (profile: object) => {
    state.userProfile = { name: '', avatar: '', impression: '', ...profile };
    return buildUserProfileSystemMessage().split('\n');
  };
  // An empty text splits into one empty line, so [''] means that a blank name yields no section.
  expect(told({ name: ' ' })).toEqual(['']);
  expect(told({ name: '小满' })).toEqual(['# 用户资料', expect.stringMatching(/^用户的称呼：「小满」。./)]);
  expect(told({ impression: '话少' })).toEqual(['# 用户资料', '# 你对用户的印象', expect.any(String), '话少']);
});
