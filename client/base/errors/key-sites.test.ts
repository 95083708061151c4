/*
 * Runs `adviseOnSite` over a table of failure codes, request addresses and made-up keys, and
 * checks which of three results comes back: firm advice with the field to change, a mere hint, or
 * an empty object. The rows pair up cases that differ in one respect, such as the same key at
 * another address, so that they mark where advice begins and ends. Real entries of the services
 * table are used, so a change to an address or prefix there can fail a row here.
 */
import { expect, test } from 'vitest';
import { adviseOnSite } from './key-sites.ts';

/**
 * Two rows build on this base and so share a host. An exhausted quota is therefore judged by the
 * start of the address: below `/paas/v4` the plan's address is suggested, below `/coding/paas/v4`
 * nothing is, as the plan was already asked.
 */
const ZHIPU = 'https://open.bigmodel.cn/api';

test.each<[string, code: string, address: string, key: string, advice: RegExp | null, field?: 'baseUrl' | 'key']>([
  [
    'a plan’s key at the main address',
    'APP_KEY_INVALID',
    'https://api.xiaomimimo.com/v1/chat/completions',
    'tp-1',
    /小米 MiMo Token Plan 的 Key.*https:\/\/token-plan-cn\.xiaomimimo\.com\/v1$/,
    'baseUrl',
  ],
  [
    'the same at another service',
    'APP_KEY_INVALID',
    'https://relay.test/v1',
    'sk-sp-1',
    /阿里百炼 Token Plan/,
    'baseUrl',
  ],
  ['a plan’s key where it belongs', 'APP_KEY_INVALID', 'https://api.minimaxi.com/anthropic', 'sk-cp-1', null],
  [
    'a key that may be of the other site',
    'APP_KEY_INVALID',
    'https://api.siliconflow.cn/v1',
    'sk-1',
    /：https:\S+com\/v1$/,
  ],
  ['the reverse', 'APP_KEY_INVALID', 'https://api.siliconflow.com/v1', 'sk-1', /硅基流动：https:\S+cn\/v1$/],
  ['an empty account, or a plan’s key', 'MINIMAX_QUOTA_EXHAUSTED', `${ZHIPU}/paas/v4`, '1.a', /Coding Plan：\S+coding/],
  ['a member without credit', 'MINIMAX_QUOTA_EXHAUSTED', 'https://api.openai.com/v1', 'sk-proj-1', /Plus.*另外充值/],
  ['an empty plan', 'MINIMAX_QUOTA_EXHAUSTED', `${ZHIPU}/coding/paas/v4/chat/completions`, '1.a', null],
  ['an empty account', 'MINIMAX_QUOTA_EXHAUSTED', 'https://api.siliconflow.cn/v1', 'sk-1', null],
  [
    'a service with one address',
    'APP_KEY_INVALID',
    'https://api.deepseek.com/v1',
    'sk-1',
    /新建.*platform\.deepseek\.com\/api_keys$/,
  ],
  [
    'a service whose keys show whose they are',
    'APP_KEY_INVALID',
    'https://api.openai.com/v1',
    'sk-proj-1',
    /新建.*platform\.openai\.com\/api-keys$/,
  ],
  [
    'a key of another service',
    'APP_KEY_INVALID',
    'https://api.deepseek.com/v1',
    'AIzaSy',
    /^这是 Google Gemini 的 Key.*openai$/,
    'baseUrl',
  ],
  ['the same at a relay, which may pass it on', 'APP_KEY_INVALID', 'https://relay.test/v1', 'AIzaSy', null],
  ...[',', '，', ' ', ''].map((separator): [string, string, string, string, RegExp, 'key'] => [
    `two keys with “${separator}” between them`,
    'APP_KEY_INVALID',
    'https://api.deepseek.com/v1',
    `sk-0123456789ab${separator}sk-ba9876543210`,
    /好几个 Key，一个就够/,
    'key',
  ]),
  ['another failure', 'BAD_REQUEST', 'https://api.xiaomimimo.com/v1', 'tp-1', null],
])('where a key may belong: %s', (_, code, address, key, advice, field) => {
  const found = adviseOnSite(code, { address, key });
  const text = expect.stringMatching(advice ?? '');
  // A `field` means the advice is certain, a pattern without one means a hint, and null means
  // neither. In the last case `text` goes unused.
  expect(found).toEqual(field ? { advice: text, field } : advice ? { hint: text } : {});
  // The advice is meant for the screen, so it must not repeat the key, whatever the branch.
  expect(JSON.stringify(found)).not.toContain(key);
});
