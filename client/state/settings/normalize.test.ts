/*
 * Feeds stored records to normalizeSettings and compares the complete result with fresh defaults,
 * changed only by the members that a row names. Each row of the table holds a label for the test's
 * title, the stored record and its expected differences from the defaults. The result then goes
 * through JSON, as it would in a store, and is normalised again, which must change nothing.
 */
import { expect, test } from 'vitest';
import { ADDRESSES } from '../../../common/services.ts';
import { freshSettings } from './defaults.ts';
import { normalizeSettings } from './normalize.ts';

/**
 * Expected from a blank address and model, so these two must equal the defaults that
 * CHAT_API_FORMATS has for this format.
 */
const ANTHROPIC = { apiFormat: 'anthropic', baseUrl: ADDRESSES.anthropic, model: 'claude-sonnet-4-20250514' };
/**
 * A model with an address is enough for hasVisionTarget. Without a stored switch, that turns
 * visionEnabled on; a stored false is kept.
 */
const VISION = { visionModel: 'm', visionBaseUrl: 'https://own' };
/**
 * Serves both as input and as expected result. The lists and voice members are left out, since
 * normalising leaves them undefined where the entry has none, and toEqual ignores undefined
 * members.
 */
const provider = (entry: object) => ({ id: 'p', name: '', apiFormat: '', baseUrl: '', model: '', ...entry });

// An empty last object means that everything stored is dropped or falls back to its default. For
// numbers, the minimum decides what 0 means: memoryEvery starts at 3, so 0 counts as no number and
// gives the default, while ttsVolume starts at 0 and keeps it. Other numbers go to the nearest
// limit, such as '250' to 100 and a speed of -1 to 0.5. The rows with "constructor" guard against
// lookups that find members of Object.prototype.
test.each<[string, stored: object, becomes: object]>([
  ['nothing', {}, {}],
  ['members of an older and of a newer version', { optTopK: 3, agentApproval: 'ask', tomorrow: 1 }, { tomorrow: 1 }],
  ['values of the wrong kind', { visionModel: null, thirdPerson: 'yes', model: 5 }, {}],
  ['sampling parameters', { optTemperature: 0.7, optTopP: 1 }, { optTemperature: 0.7, optTopP: 1 }],
  [
    'an old format',
    { apiFormat: 'gemini', baseUrl: `${ADDRESSES.gemini}/v1beta` },
    { baseUrl: `${ADDRESSES.gemini}/v1beta/openai` },
  ],
  ['an old format at another address', { apiFormat: 'gemini', baseUrl: 'https://own' }, { baseUrl: 'https://own' }],
  ['a format that is no name', { apiFormat: 'constructor' }, {}],
  ['a blank configuration', { apiFormat: 'anthropic', baseUrl: ' ', model: '' }, ANTHROPIC],
  [
    'an unknown effort',
    { thinkingMode: true, thinkingEffort: 'medium' },
    { thinkingMode: true, thinkingEffort: 'high' },
  ],
  ['thinking before there were efforts', { thinkingMode: true }, { thinkingMode: true, thinkingEffort: 'high' }],
  ['an effort that is switched off', { thinkingMode: false, thinkingEffort: 'max' }, {}],
  ['an unknown access level', { agentAccess: '?', agentPermission: 'computer' }, { agentAccess: 'full' }],
  ['a known access level', { agentAccess: 'auto', agentPermission: 'computer' }, { agentAccess: 'auto' }],
  ['a picture model from before its switch', VISION, { ...VISION, visionEnabled: true }],
  ['a picture model that is off', { ...VISION, visionEnabled: false }, VISION],
  ['too many results', { tavilyMaxResults: '250' }, { tavilyMaxResults: 100 }],
  ['no number of results', { tavilyMaxResults: 'abc' }, {}],
  [
    'numbers beyond all limits',
    { memoryEvery: 1e308, ttsSpeed: -1, ttsVolume: 1e308 },
    { memoryEvery: 50, ttsSpeed: 0.5, ttsVolume: 2 },
  ],
  ['numbers that are none', { memoryEvery: 0, ttsSpeed: null, ttsVolume: 'loud' }, {}],
  ['a volume of 0', { ttsVolume: 0 }, { ttsVolume: 0 }],
  [
    'unknown choices',
    { apiProvider: 'x', searchProvider: 'constructor', agentBackend: 'x', ttsProvider: '', asrProvider: 'x' },
    {},
  ],
  ['the key of a search service that is gone', { searchApiKey_gone: 'secret' }, { searchApiKey_gone: '' }],
  [
    'a chat provider in the wrong format',
    {
      chatProviders: [
        null,
        provider({ apiFormat: 'anthropic', baseUrl: 'https://own/V1/chat/completions', models: ['m'] }),
      ],
    },
    {
      chatProviders: [
        provider({ apiFormat: 'openai-compatible', baseUrl: 'https://own/V1/chat/completions', models: ['m'] }),
      ],
    },
  ],
  [
    'models that are no names',
    { chatProviders: [provider({ models: ['a', { id: 'b' }, null], selectedModels: 'a' })] },
    { chatProviders: [provider({ models: ['a'] })] },
  ],
  [
    'speech providers',
    {
      ttsProviders: [
        { id: ' p ', model: 7, voice: 'v', voiceDesignPrompt: {}, sample: 'wav' },
        { name: 'no id' },
        'text',
      ],
      asrProviders: 'none',
    },
    { ttsProviders: [provider({ model: '7', voice: 'v', sample: 'wav' })] },
  ],
  [
    'tool servers',
    {
      mcpServers: [
        'text',
        { url: 'https://own', headers: { a: 1 }, enabled: true },
        { id: 'x'.repeat(70), args: [1], enabled: true },
      ],
    },
    {
      mcpServers: [
        {
          id: 'mcp1',
          name: 'MCP 服务器 1',
          url: 'https://own',
          command: '',
          args: [],
          env: {},
          cwd: '',
          headers: { a: '1' },
          enabled: true,
        },
        {
          id: 'x'.repeat(64),
          name: 'x'.repeat(70),
          url: '',
          command: '',
          args: ['1'],
          env: {},
          cwd: '',
          headers: {},
          enabled: false,
        },
      ],
    },
  ],
  [
    'what can’t be made a text',
    { agentAccess: { toString: 1 }, tavilyMaxResults: { toString: 1 }, ttsProviders: [{ id: { toString: 1 } }] },
    {},
  ],
])('normalises a stored record with %s, idempotently', (_, stored, becomes) => {
  const settings = normalizeSettings(stored);
  // The whole object is compared, so a retired member such as optTopK that slipped through would
  // fail here. The version is 2 because these records carry none.
  expect(settings).toEqual({ ...freshSettings(), settingsVersion: 2, ...becomes });
  const text = JSON.stringify(settings);
  // Comparing texts also covers the order of members. The second pass takes other paths than the
  // first: visionEnabled, for example, is now a stored boolean and no longer derived from the
  // model and address.
  expect(JSON.stringify(normalizeSettings(JSON.parse(text)))).toBe(text);
});
