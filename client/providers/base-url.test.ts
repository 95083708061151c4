/*
 * Checks which address a request goes to, given the endpoint, the key and a site that the user has
 * named, and when a website's address is refused.
 */
import { expect, test } from 'vitest';
import { ADDRESSES } from '../../common/services.ts';
import { checkedAddress, endpointForKey, getChatBaseUrl } from './base-url.ts';

// A "tp-" key moves only the usual address to the plan's site; one already on another site stays.
// A named site replaces the host and keeps the path /t2a_v2, but an unrelated one is ignored.
test.each([
  [
    'a plan’s key',
    `${ADDRESSES.mimo}/v1/chat/completions`,
    'tp-1',
    '',
    'https://token-plan-cn.xiaomimimo.com/v1/chat/completions',
  ],
  ['a usual key', `${ADDRESSES.mimo}/v1/chat/completions`, 'sk-1', '', `${ADDRESSES.mimo}/v1/chat/completions`],
  [
    'an address of the user’s choice',
    'https://token-plan-sgp.xiaomimimo.com/v1',
    'tp-1',
    '',
    'https://token-plan-sgp.xiaomimimo.com/v1',
  ],
  [
    'a named site',
    `${ADDRESSES.minimax}/v1/t2a_v2`,
    'sk-1',
    'https://api.minimax.io/v1',
    'https://api.minimax.io/v1/t2a_v2',
  ],
  [
    'a stranger’s address',
    `${ADDRESSES.minimax}/v1/t2a_v2`,
    'sk-1',
    'https://relay.test',
    `${ADDRESSES.minimax}/v1/t2a_v2`,
  ],
  ['a relay', 'https://relay.test/v1', 'tp-1', '', 'https://relay.test/v1'],
])('%s is asked where it is taken', (_, endpoint, key, named, asked) => {
  expect(endpointForKey(endpoint, key, named)).toBe(asked);
});

test('only who wants to chat is led from a website to the address for chats', () => {
  const page = 'https://bailian.console.aliyun.com/?tab=model';
  // A string given to toThrow needs to be only part of the message.
  expect(() => getChatBaseUrl({ baseUrl: page })).toThrow(
    '请把接口地址改成：https://dashscope.aliyuncs.com/compatible',
  );
  expect(checkedAddress(page)).toBe(page);
});
