import { expect, test, vi } from 'vitest';
import { state } from '../../../state/app-state.ts';
import { agentRootsText, detectAgentRoots } from './roots.ts';

test('the server is asked until it knows the folders, and then never again', async () => {
  const ask = vi.fn<typeof fetch>();
  vi.stubGlobal('fetch', ask);
  Object.assign(state.settings, { agentAccess: 'full' });
  const roots = [
    { label: '桌面', path: 'D:\\桌面' },
    { label: '下载', path: '' },
  ];

  ask.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  expect([await detectAgentRoots(), agentRootsText()]).toEqual([null, '']);
  ask.mockResolvedValue(Response.json({ ok: true, roots }));
  expect(await Promise.all([detectAgentRoots(), detectAgentRoots()])).toEqual([roots, roots]);
  await detectAgentRoots();
  expect(ask.mock.calls.map(([url]) => url)).toEqual(Array(2).fill('/api/agent/roots?access=full'));

  expect(agentRootsText().split('\n')).toEqual([
    expect.stringMatching(/^# 这台电脑的真实位置/),
    '桌面 = D:\\桌面',
    expect.stringContaining('%DESKTOP%'),
  ]);
  Object.assign(state.settings, { agentAccess: 'off' });
  expect(agentRootsText()).toBe('');
});

test.each([
  ['C:\\Users\\me\\Desktop', true],
  ['\\\\server\\me\\Desktop', true],
  ['/Users/me/Desktop', false],
])('with the desktop in %s, commands run in PowerShell: %s', async (path, expected) => {
  vi.stubGlobal('fetch', async () => Response.json({ ok: true, roots: [{ label: '桌面', path }] }));
  vi.resetModules();
  const roots = await import('./roots.ts');
  await roots.detectAgentRoots();
  expect(roots.runsPowerShell()).toBe(expected);
});
