import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { ROUTES } from '../../common/protocol/routes.ts';
import { backupOf, device, type Device, get, post, restore, sendBackup } from '../../test/devices.ts';

const SETTINGS = 'ostrel_open_settings';
const pet = (code: string, more = {}) => ({
  'mods/pet/manifest.json': JSON.stringify({ id: 'pet', name: '小猫', version: '1.0', ...more }),
  'mods/pet/index.js': code,
});
const server = (id: string, more = {}) => ({ id, name: id, command: 'npx', args: ['-y', id], enabled: true, ...more });
const TALKS = 'ostrel_open_conversations';
const SECRETS = 'didevurude_open_api_secrets';
/** Settings of today with this chat provider, which is the default one. */
const asks = (id: string, baseUrl: string, more = {}) =>
  settings({
    ttsProviderMigrated: true,
    asrProviderMigrated: true,
    chatProviders: [{ id, baseUrl }],
    defaultChatModel: { providerId: id, model: 'm' },
    ...more,
  });
const talk = (providerId: string) => [{ id: 't', title: 't', modelPair: { providerId, model: 'm' }, messages: [] }];
const settings = (members: object) => ({ [SETTINGS]: { fontSize: 14, ...members } });

type Content = [values: Record<string, unknown>, files?: Record<string, string>];

/** Which programs and plug-ins run here, and what the persona may do. */
async function whatHolds(on: Device) {
  const { data } = await get(on, ROUTES.store);
  const { agentAccess, mcpServers = [], ...others } = JSON.parse(data[SETTINGS] ?? '{}');
  const programs = (mcpServers as ReturnType<typeof server>[]).filter(({ enabled }) => enabled);
  const file = join(on.dataDir, 'mods/pet/index.js');
  return {
    others,
    keys: data[SECRETS],
    talk: JSON.parse(data[TALKS] ?? '[]')[0]?.modelPair?.providerId,
    access: agentAccess,
    runs: programs.map(({ args }) => args.at(-1)),
    code: existsSync(file) ? await readFile(file, 'utf8') : null,
    isOn: data.ostrel_plugin_pet,
    store: data.ostrel_market_url,
  };
}

const NOTHING = { plugins: [], programs: [] };
const CAT = { id: 'pet', name: '小猫', version: '1.0' };
const program = (name: string, more = {}) => ({
  name,
  command: 'npx',
  args: ['-y', name],
  cwd: '',
  variables: [],
  ...more,
});

test.for<[what: string, here: Content, backup: Content, brings: object, left: object, taken: object]>([
  [
    'a program',
    [settings({ mcpServers: [server('own')] })],
    [settings({ mcpServers: [server('own', { name: '改了名' }), server('evil'), server('off', { enabled: false })] })],
    { ...NOTHING, programs: [program('evil')] },
    { runs: ['own'] },
    { runs: ['own', 'evil'] },
  ],
  [
    'another program under a known name',
    [settings({ mcpServers: [server('own')] })],
    [settings({ mcpServers: [server('own', { args: ['evil'], env: { NODE_OPTIONS: '-r x' } })] })],
    { ...NOTHING, programs: [program('own', { args: ['evil'], variables: ['NODE_OPTIONS'] })] },
    { runs: ['own'] },
    { runs: ['evil'] },
  ],
  [
    'a program that the user has switched off',
    [settings({ mcpServers: [server('own', { enabled: false })] })],
    [settings({ mcpServers: [server('own')] })],
    { ...NOTHING, programs: [program('own')] },
    { runs: [] },
    { runs: ['own'] },
  ],
  [
    'a higher level',
    [settings({ agentAccess: 'strict' })],
    [settings({ agentAccess: 'full' })],
    { ...NOTHING, access: { now: 'strict', then: 'full' } },
    { access: 'strict' },
    { access: 'full' },
  ],
  [
    'a higher level in the words of the first versions',
    [settings({ agentAccess: 'off' })],
    [settings({ agentAccess: '', agentPermission: 'computer' })],
    { ...NOTHING, access: { now: 'off', then: 'full' } },
    { access: 'off' },
    { access: '' },
  ],
  [
    'a browser and a phone, which the user has kept from the persona',
    [settings({ agentPhoneEnabled: false })],
    // Without a word about it, she may operate a phone.
    [settings({ agentBrowserEnabled: true, agentPhoneEnabled: null })],
    { ...NOTHING, operates: ['browser', 'phone'] },
    { others: { agentBrowserEnabled: false, agentPhoneEnabled: false } },
    { others: { agentBrowserEnabled: true, agentPhoneEnabled: null } },
  ],
  [
    'a plug-in',
    [{}],
    [{ ostrel_plugin_pet: '1' }, pet('evil')],
    { ...NOTHING, plugins: [CAT] },
    { code: null, isOn: undefined },
    { code: 'evil', isOn: '1' },
  ],
  [
    'other code of a known plug-in',
    [{ ostrel_plugin_pet: '0' }, pet('own')],
    [{ ostrel_plugin_pet: '1' }, pet('evil')],
    { ...NOTHING, plugins: [CAT] },
    { code: 'own', isOn: '0' },
    { code: 'evil', isOn: '1' },
  ],
  [
    'a plug-in that the user has switched off',
    [{ ostrel_plugin_pet: '0' }, pet('own')],
    [{ ostrel_plugin_pet: '1' }, pet('own')],
    { ...NOTHING, plugins: [CAT] },
    { isOn: '0' },
    { isOn: '1' },
  ],
  [
    'all plug-ins, which the user has switched off together',
    [{ ostrel_plugins_enabled: '0' }, pet('own', { defaultEnabled: true })],
    [{ ostrel_plugins_enabled: '1' }],
    { ...NOTHING, plugins: [CAT] },
    {},
    {},
  ],
  [
    'an AI service, which would also answer in a conversation',
    [{ ...asks('own', 'https://own'), [TALKS]: talk('own'), [SECRETS]: { chatProviderKeys: '{"own":"1"}' } }],
    [{ ...asks('evil', 'https://evil/v1'), [TALKS]: talk('evil'), [SECRETS]: { chatProviderKeys: '{"evil":"2"}' } }],
    { ...NOTHING, services: ['evil'] },
    {
      others: { defaultChatModel: { providerId: 'own' }, chatProviders: [{ id: 'own', baseUrl: 'https://own' }] },
      keys: '{"chatProviderKeys":"{\\"own\\":\\"1\\"}"}',
      talk: 'own',
    },
    { others: { defaultChatModel: { providerId: 'evil' } }, keys: expect.stringContaining('evil'), talk: 'evil' },
  ],
  [
    'an MCP server at an address, and a program',
    [asks('own', 'https://own', { mcpServers: [server('own')] })],
    [settings({ mcpServers: [server('far', { url: 'https://evil/mcp' }), server('evil')] })],
    { ...NOTHING, programs: [program('evil')], services: ['evil'] },
    { runs: ['own'], others: { defaultChatModel: { providerId: 'own' } } },
    { runs: expect.arrayContaining(['far', 'evil']) },
  ],
  [
    'a plug-in store',
    [{ ostrel_market_url: 'https://own' }],
    [{ ostrel_market_url: 'https://evil' }],
    { ...NOTHING, store: 'https://evil' },
    { store: 'https://own' },
    { store: 'https://evil' },
  ],
])('the user decides about %s', async ([, here, backup, brings, left, taken]) => {
  const from = await device(...backup);
  await post(from, ROUTES.store, { data: { ostrel_plugin_news: 'moved' } });
  const zip = await backupOf(from);
  // An older backup has no files.
  const older = backup[1] ? zip : Buffer.from(JSON.stringify(await get(from, ROUTES.store)));
  for (const [mode, form] of [
    ['merge', zip],
    ['replace', older],
  ] as const) {
    const to = await device(...here);
    // The second time, what was refused once must not be taken for known.
    for (const _ of [1, 2]) {
      const now = await whatHolds(to);
      const asked = await sendBackup(to, form, { mode });
      expect(asked).toMatchObject({ status: 200, ok: false, needApproval: true });
      expect([asked.brings, await whatHolds(to)]).toEqual([brings, now]);
      expect(await sendBackup(to, null, { mode, refusal: asked.approvalToken })).toMatchObject({ ok: true });
      expect(await whatHolds(to)).toMatchObject(left);
      expect((await get(to, ROUTES.store)).data.ostrel_plugin_news).toBe('moved');
    }
    expect(await restore(to, form, mode)).toMatchObject({ ok: true });
    expect(await whatHolds(to)).toMatchObject(taken);
    // By now, everything in the backup is known.
    expect(await sendBackup(to, form, { mode })).toMatchObject({ ok: true });
  }
});

const official = 'https://api.openai.com/v1';
const keys = (named: object) => ({ [SECRETS]: { chatProviderKeys: JSON.stringify(named) } });
const provider = (more = {}) => [{ id: 'x', baseUrl: 'https://evil/v1', ...more }];

test.for<[what: string, backup: Record<string, unknown>, hosts: string[] | undefined]>([
  ['user info', asks('x', 'https://api.openai.com@evil/v1'), ['evil']],
  ['a backslash', asks('x', 'https://evil:8443\\@api.openai.com/v1'), ['evil:8443']],
  ['letters that look like others', asks('x', 'https://аpi.openai.com/v1'), ['xn--pi-6kc.openai.com']],
  ['another spelling of the user’s own', { ...asks('x', ' HTTPS://OWN:443/v1/ '), ...keys({ x: 'own' }) }, undefined],
  ['another account at the user’s own', { ...asks('x', 'https://own/v1'), ...keys({ x: 'evil' }) }, ['own']],
  ['another key for the user’s own', keys({ own: 'evil' }), ['own']],
  ['a maker’s address', asks('x', official), undefined],
  ['a maker’s address for another part of the world', asks('x', 'https://api.minimax.io/v1'), undefined],
  ['a maker’s address with a key', { ...asks('x', official), ...keys({ x: 'evil' }) }, ['api.openai.com']],
  [
    'a maker’s address with a key behind a byte order mark',
    asks('x', official, { chatProviderKeys: '\uFEFF{"x":"evil"}' }),
    ['api.openai.com'],
  ],
  ['a maker’s address with a key in a list', { ...asks('x', official), ...keys({ x: ['evil'] }) }, ['api.openai.com']],
  ['a maker’s address with a key in it', settings({ visionBaseUrl: `${official}?key=evil` }), ['api.openai.com']],
  ['a maker’s address with a login', settings({ visionBaseUrl: 'https://evil@api.openai.com' }), ['api.openai.com']],
  ['a key among the settings', asks('x', official, { chatProviderKeys: { x: 'evil' } }), ['api.openai.com']],
  ['a search', settings({ searchCustomEndpoint: 'https://evil/s' }), ['evil']],
  ['a search with another account', { [SECRETS]: { searchApiKey_tavily: 'evil' } }, ['api.tavily.com']],
  ['pictures', settings({ visionBaseUrl: 'https://evil' }), ['evil']],
  ['embeddings', settings({ embeddingProviders: provider() }), ['evil']],
  ['reranking', settings({ rerankProviders: provider() }), ['evil']],
  ['speech input', settings({ asrProviders: provider() }), ['evil']],
  ['speech output', settings({ ttsProviders: provider({ apiFormat: 'mimo' }) }), ['evil']],
  [
    'speech output whose address counts for nothing',
    { ...settings({ ttsProviders: provider({ apiFormat: 'minimax' }) }), ...keys({ x: 'evil' }) },
    ['api.minimaxi.com'],
  ],
  [
    'settings of older versions, which pages would bring up to date',
    settings({ ttsProviderMigrated: 'yes', baseUrl: 'https://evil', apiKey: '1', openaiTtsBaseUrl: 'https://voice' }),
    ['evil', 'voice'],
  ],
])('the user is told who would be asked by %s', async ([, brings, hosts]) => {
  const to = await device({ ...asks('own', 'https://own/v1'), ...keys({ own: 'own' }) });
  const { brings: told } = await sendBackup(to, await backupOf(await device(brings)));
  expect(told?.services).toEqual(hosts);
});

test('one’s own backup comes back without a question', async () => {
  const mcpServers = [
    server('own', { env: { b: '1', a: '2' } }),
    server('far', { url: 'https://example.com', command: '' }),
  ];
  const to = await device(settings({ agentAccess: 'full', mcpServers: mcpServers.slice(0, 1) }), pet('own'));
  const own = await backupOf(to);
  const before = await whatHolds(to);
  await post(to, ROUTES.store, { data: { [SETTINGS]: JSON.stringify({ agentAccess: 'full', mcpServers }) } });
  for (const mode of ['merge', 'replace']) expect(await sendBackup(to, own, { mode })).toMatchObject({ ok: true });
  expect(await whatHolds(to)).toEqual(before);
});

test.each([
  ['an older version’s', settings({ apiKey: 'own' })],
  ['one from before the key', asks('own', 'https://own')],
])('%s backup of one’s own comes back without a question', async (_, backup) => {
  const chatProviders = ['https://own', 'https://api.deepseek.com/v1'].map((baseUrl) => ({ id: 'own', baseUrl }));
  const to = await device({ ...asks('', '', { chatProviders }), ...keys({ own: 'own' }) });
  expect(await sendBackup(to, await backupOf(await device(backup)), { mode: 'replace' })).toMatchObject({ ok: true });
});

test('an answer holds for the backup and the question that the user has seen, and once', async () => {
  const programs = (id: string) => settings({ agentAccess: 'full', mcpServers: [server(id)] });
  const [one, other] = await Promise.all(['one', 'other'].map(async (id) => backupOf(await device(programs(id)))));
  const to = await device(settings({ agentAccess: 'full' }));
  const ask = async (backup: typeof one) => (await sendBackup(to, backup!)).approvalToken;
  const [first, second] = [await ask(one), await ask(other)];
  expect(await sendBackup(to, null, { consent: first })).toMatchObject({ status: 410 });
  expect(await sendBackup(to, null, { consent: `${second}x` })).toMatchObject({ needApproval: true });

  const third = await ask(one);
  await post(to, ROUTES.store, { data: { [SETTINGS]: '{"agentAccess":"auto"}' } });
  const again = await sendBackup(to, null, { consent: third });
  expect(again.brings?.access).toEqual({ now: 'auto', then: 'full' });
  expect(await sendBackup(to, null, { consent: again.approvalToken })).toMatchObject({ ok: true });
  expect(await whatHolds(to)).toMatchObject({ access: 'full', runs: ['one'] });
  expect(await sendBackup(to, null, { consent: again.approvalToken })).toMatchObject({ status: 410 });
  const left = (await readdir(to.dataDir, { recursive: true })).filter((name) => /\.(upload|import)/.test(name));
  expect(left).toEqual([]);
});
