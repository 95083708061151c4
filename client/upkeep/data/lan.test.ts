/*
 * Clicks through the dialogs for opening a share and for receiving one, with `fetch` replaced by
 * the mock `ask`, and checks what the user reads and what is sent. The stub goes in before both
 * features are started, and they are started once, so the tests share one page and its listeners.
 * Before each test an open dialog is closed and `ask` forgets its answers and calls.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { LanShareInfo } from '../../../common/protocol/backup.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { control } from '../../../test/controls.ts';
import { elements } from '../../ui/elements.ts';
import { startLanReceive } from './lan-receive.ts';
import { lanShareAddressText, startLanShare } from './lan-share.ts';

const ask = vi.fn<(path: string, request?: RequestInit) => Promise<Response>>();
vi.stubGlobal('fetch', ask);
startLanShare();
startLanReceive();

const isOpen = (id: string) => !control(id).classList.contains('hidden');
/**
 * Gives '' for a closed dialog, whatever text its element still holds, so one comparison covers
 * both the wording and whether it is open.
 */
const inDialog = () => (isOpen('customModal') ? elements.customModalMessage!.textContent : '');

beforeEach(async () => {
  if (isOpen('customModal')) elements.customModalConfirmBtn!.click();
  await vi.waitFor(() => expect(inDialog()).toBe(''));
  ask.mockReset();
});

const NOW = 1_800_000_000_000;

// 299,000 ms are 4.98 minutes, which round to 5. An address's own port wins over the common one
// (4000 over 3999), and an empty label takes its colon with it. Without `expiresAt` the text says
// 0 minutes.
test.for<[string, Partial<LanShareInfo>, string[]]>([
  [
    'with addresses',
    {
      addresses: [
        { label: 'WLAN', ip: '192.168.1.5' },
        { label: '', ip: '10.0.0.2', port: 4000 },
      ],
      port: 3999,
      expiresAt: NOW + 299_000,
    },
    ['（5 分钟后自动关闭）', '\n• WLAN：IP 192.168.1.5\u3000端口 3999\n• IP 10.0.0.2\u3000端口 4000\n'],
  ],
  ['without a network', { addresses: [], port: 3999, expiresAt: NOW }, ['（0 分钟', '没探到', '共享端口：3999\n']],
  ['of an older server', {}, ['（0 分钟', '共享端口：（未知）\n']],
])('what the user tells the other person about a share %s', ([, share, parts]) => {
  vi.spyOn(Date, 'now').mockReturnValueOnce(NOW);
  const text = lanShareAddressText(share);
  for (const part of parts) expect(text).toContain(part);
});

test('why a share can’t be opened is shown as it is', async () => {
  ask.mockResolvedValueOnce(Response.json({ ok: false, message: '先设 **密码**' }, { status: 409 }));
  control('lanShareOpenBtn').click();
  await vi.waitFor(() => expect(inDialog()).toBe('开启失败：先设 **密码**'));
});

function fill(ip: string, port: string, password: string) {
  control('lanShareReceiveBtn').click();
  control('lanReceiveIp').value = ip;
  control('lanReceivePort').value = port;
  control('lanReceivePwd').value = password;
  control('lanReceiveOk').click();
}

// Each row has a single wrong field, so that the complaint and the focus must both point to it. 0
// and 65536 lie just outside the range of ports.
test.for<[string, string, string, string, string]>([
  [' ', '3999', 'x', 'lanReceiveIp', '请填对方 IP。'],
  ['192.168.1.5', '0', 'x', 'lanReceivePort', '请填合法端口（1–65535）。'],
  ['192.168.1.5', '65536', 'x', 'lanReceivePort', '请填合法端口（1–65535）。'],
  ['192.168.1.5', '80a', 'x', 'lanReceivePort', '请填合法端口（1–65535）。'],
  ['192.168.1.5', '123456', 'x', 'lanReceivePort', '请填合法端口（1–65535）。'],
  ['192.168.1.5', '3999', '', 'lanReceivePwd', '请填对方的访问密码。'],
])('%s:%s with the password "%s" stays in the dialog', ([ip, port, password, field, complaint]) => {
  fill(ip, port, password);
  expect([control('lanReceiveErr').textContent, document.activeElement?.id]).toEqual([complaint, field]);
  control('lanReceiveCancel').click();
  expect([control('lanReceivePwd').value, control('lanReceiveErr').textContent]).toEqual(['', '']);
  expect(control('lanReceiveIp').value).toBe(ip);
  expect(ask).not.toHaveBeenCalled();
});

test.for<[string, Response | Error, string]>([
  ['no answer', new TypeError('Failed to fetch'), '导入失败：没有回应（服务没在运行？）'],
  ['a refusal', Response.json({ ok: false, message: '密码不对' }, { status: 502 }), '导入失败：密码不对'],
  ['no reason', new Response('<html>', { status: 502 }), '导入失败：HTTP 502'],
  ['nothing', new Response(''), '导入失败：对方返回空内容'],
  [
    'half a backup',
    new Response(new ReadableStream({ pull: (stream) => stream.error(new TypeError('terminated')) })),
    '导入失败：备份传到一半断开了，请再试一次。',
  ],
])('%s from the other device imports nothing', async ([, answer, text]) => {
  // Throws when called, since a rejected promise made ahead could count as unhandled before the
  // page asks.
  ask.mockImplementationOnce(async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  // Spaces around the address and the port are dropped, but a password of two spaces is sent as it
  // is.
  fill(' 192.168.1.5 ', ' 8080 ', '  ');
  await vi.waitFor(() => expect(inDialog()).toBe(text));
  // Compares the whole list of calls, so a failed pull must not be followed by another request.
  expect(ask.mock.calls.map(([path, request]) => [path, JSON.parse(request!.body as string)])).toEqual([
    [ROUTES.pullShare, { sourceUrl: '192.168.1.5:8080', password: '  ' }],
  ]);
});
