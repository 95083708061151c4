/*
 * Checks how an address that a user has entered is turned into the base URL of an interface, and
 * what the user reads about it. The first table holds addresses that must be corrected, the second
 * those that must come back unchanged, and the third the advice built on the result of
 * rightAddress.
 */
import { expect, test } from 'vitest';
import { SERVICES } from '../../common/services.ts';
import { adviseOnAddress, rightAddress, websiteNotice } from './right-address.ts';

// The rows take different branches. A website's host leads straight to its service's interface,
// whatever the path. On an unknown host, only an account page or a known path pattern is
// rewritten: "/console/token" becomes the origin plus "/v1", and "/v1/v1" loses its repetition. On
// a known host, "/v1" alone gives way to the service's own path if that is more than a version.
test.each([
  // Pages of websites
  ['https://platform.deepseek.com/api_keys', 'https://api.deepseek.com/v1'],
  ['https://chat.deepseek.com', 'https://api.deepseek.com/v1'],
  ['https://console.volcengine.com/ark/region:ark+cn-beijing/apiKey', 'https://ark.cn-beijing.volces.com/api/v3'],
  ['https://bailian.console.aliyun.com/?tab=model', 'https://dashscope.aliyuncs.com/compatible-mode/v1'],
  ['https://aistudio.google.com/apikey', 'https://generativelanguage.googleapis.com/v1beta/openai'],
  ['https://console.anthropic.com/settings/keys', 'https://api.anthropic.com/v1'],
  ['https://cloud.siliconflow.com/account/ak', 'https://api.siliconflow.com/v1'],
  ['https://platform.moonshot.ai/console/api-keys', 'https://api.moonshot.ai/v1'],
  ['https://openrouter.ai/settings/keys', 'https://openrouter.ai/api/v1'],
  ['https://open.bigmodel.cn/usercenter/proj-mgmt/apikeys', 'https://open.bigmodel.cn/api/paas/v4'],
  ['https://bigmodel.cn/usercenter/proj-mgmt/apikeys', 'https://open.bigmodel.cn/api/paas/v4'],
  ['https://relay.test/console/token', 'https://relay.test/v1'],
  ['http://localhost:3000/token', 'http://localhost:3000/v1'],
  // Paths that the service doesn't have
  ['https://ark.cn-beijing.volces.com', 'https://ark.cn-beijing.volces.com/api/v3'],
  ['https://dashscope.aliyuncs.com/v1', 'https://dashscope.aliyuncs.com/compatible-mode/v1'],
  ['https://dashscope.aliyuncs.com/api/v1', 'https://dashscope.aliyuncs.com/compatible-mode/v1'],
  ['https://openrouter.ai/v1', 'https://openrouter.ai/api/v1'],
  ['https://relay.test/v1/v1', 'https://relay.test/v1'],
  ['https://mine.openai.azure.com', 'https://mine.openai.azure.com/openai/v1'],
  ['https://api.groq.com/openai', 'https://api.groq.com/openai/v1'],
  [
    'https://generativelanguage.googleapis.com/v1beta/models/gemini-flash-latest:generateContent',
    'https://generativelanguage.googleapis.com/v1beta/openai',
  ],
  ['https://open.bigmodel.cn/api/coding/paas/v4/v1', 'https://open.bigmodel.cn/api/coding/paas/v4'],
  ['http://127.0.0.1:11434/api/chat', 'http://127.0.0.1:11434/v1'],
])('%s means the interface at %s', (address, baseUrl) => {
  expect(rightAddress(address)).toBe(baseUrl);
});

// Every chat address in SERVICES must map to itself, so a new service is covered as soon as it is
// listed. On the unknown host, "/console/v1" stays because a version in the path rules out an
// account page, and "/keys/mine" because "keys" has to come last.
test.each([
  ...Object.values(SERVICES).flatMap(({ address, chat = '', sites = [] }) => [
    address + chat,
    ...sites.map(({ baseUrl }) => baseUrl),
  ]),
  'https://api.deepseek.com/anthropic',
  'https://api.deepseek.com/beta',
  'https://dashscope.aliyuncs.com/api/v1/apps',
  'https://token-plan-sgp.xiaomimimo.com/v1',
  'https://eu.api.openai.com/v1',
  'https://relay.test',
  'https://relay.test/console/v1',
  'https://relay.test/keys/mine',
  'deepseek',
])('%s may be right', (address) => {
  expect(rightAddress(address)).toBe(address);
  // websiteNotice parses its argument with new URL, which throws for a bare word such as
  // "deepseek".
  if (URL.canParse(address)) expect(websiteNotice(address)).toBe('');
});

// The advice names an address if rightAddress changes it, or if an unknown host has no path, where
// "/v1" is added. Any other address, such as one with the path "/v4", gets only the general hint.
test.each([
  ['https://dashscope.aliyuncs.com/v1', '请把接口地址改成：https://dashscope.aliyuncs.com/compatible-mode/v1'],
  ['https://relay.test', '接口地址的末尾多半少了 /v1，请改成：https://relay.test/v1'],
  ['https://help.test/zh/model-studio', '请检查接口地址，要和服务商文档里写的一样。'],
  ['https://relay.test/v4', '请检查接口地址，要和服务商文档里写的一样。'],
  ['https://api.deepseek.com/anthropic', '请检查接口地址，要和服务商文档里写的一样。'],
])('without an interface at %s, the user reads: %s', (address, advice) => {
  expect(adviseOnAddress(address)).toBe(advice);
});
