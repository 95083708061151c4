/*
 * Reports lost keys through secretsLost, as the settings would, and checks which services the
 * dialog names and where its button leads. The module is started once, and the dialog and its
 * button are the real elements of the page.
 */
import { expect, test, vi } from 'vitest';
import { state } from '../state/app-state.ts';
import { secretsLost } from '../state/settings/index.ts';
import { gapField } from '../ui/error-alert.ts';
import { startLostKeys } from './lost-keys.ts';

startLostKeys();

test('the user hears whose keys the phone has lost, and is led to the first', async () => {
  const provider = { apiFormat: 'openai-compatible', baseUrl: 'https://own.example', model: 'm' };
  state.settings.chatProviders = [
    { ...provider, id: 'a', name: 'DeepSeek' },
    { ...provider, id: 'local', name: '家里的', baseUrl: 'http://localhost' },
  ];
  // A provider without a name is listed as 未命名.
  state.settings.embeddingProviders = [{ ...provider, id: 'e', name: '' }];
  state.settings.tavilySearchEnabled = true;
  const led = vi.fn();
  gapField.add(led);
  const modal = document.getElementById('customModal')!;
  // Nothing uses this key any more.
  secretsLost.call(['visionApiKey']);
  // The search key comes first here but last in the dialog, which lists providers before search.
  // The service on localhost is left out, as its gap isn't a key.
  secretsLost.call(['searchApiKey_tavily', 'chatProviderKeys']);
  await vi.waitFor(() => expect(modal.textContent).toContain('Key 要重新填写'));
  expect(document.getElementById('customModalMessage')!.textContent.split('\n').slice(2)).toEqual([
    'DeepSeek（对话）',
    '未命名（嵌入）',
    'Tavily（联网搜索）',
  ]);
  document.getElementById('customModalConfirmBtn')!.click();
  await vi.waitFor(() => expect(led).toHaveBeenCalledExactlyOnceWith({ kind: 'chat', id: 'a' }));
});
