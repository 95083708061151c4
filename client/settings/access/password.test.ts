/*
 * Checks the texts about the access password, and what is sent to change it, with `fetch` replaced
 * by the mock `ask`. Each row of a table supplies one reply or a connection error, which the mock
 * gives once. The texts are matched in part, so their wording can change around the matched
 * pieces.
 */
import { expect, test, vi } from 'vitest';
import { describeAccess, setAccessPassword } from './password.ts';

const ask = vi.fn<(path: string, request?: RequestInit) => Promise<Response>>();
vi.stubGlobal('fetch', ask);

const said = (isAdmin: boolean, passwordManagedByConfig: boolean, isDefaultPassword: boolean, addresses?: string[]) =>
  Response.json({ ok: true, isAdmin, passwordManagedByConfig, isDefaultPassword, addresses });

// The dot matches no line break, so `\n` in the first pattern demands the second line with the
// addresses, and `[^\n]*$` demands that there is none. A page of HTML comes with status 200 and
// fails only when it is read as JSON.
test.for<[string, Response | Error, RegExp]>([
  [
    'here, with a password',
    said(true, true, false, ['http://192.168.1.5:3999']),
    /数据目录的 `config\.json`.*\n.*`http:\/\/192\.168\.1\.5:3999`。打不开的话/,
  ],
  [
    'here, with a password and HTTPS',
    said(true, true, false, ['https://192.168.1.5:4442']),
    /`https:\/\/192\.168\.1\.5:4442`。首次打开会提示.*「继续前往」/,
  ],
  ['here, without one', said(true, false, true, []), /^当前是本机。\*\*尚未设置访问密码\*\*[^\n]*$/],
  ['here, kept elsewhere', said(true, false, false), /^当前是本机管理员（已登录）/],
  ['elsewhere, without one', said(false, true, true), /^当前设备通过局域网访问/],
  ['elsewhere, logged in', said(false, false, false), /^当前设备已登录（非本机）/],
  ['a lapsed login', Response.json({ ok: false }, { status: 401 }), /^无法获取鉴权状态（HTTP 401）$/],
  ['a server that cannot tell', Response.json({ ok: false }), /^无法获取鉴权状态$/],
  ['another page in its place', new Response('<html>'), /本地服务可能未启动/],
  ['the phone app’s page in its place', Response.json({ ok: false }, { status: 404 }), /本地服务可能未启动/],
  ['no server', new TypeError('Failed to fetch'), /本地服务可能未启动/],
])('the status %s', async ([, answer, text]) => {
  ask.mockImplementationOnce(async () => (answer instanceof Error ? Promise.reject(answer) : answer));
  expect(await describeAccess()).toMatch(text);
});

// A null answer marks input that is refused before anything is sent. ` seven77 ` has nine
// characters but seven once trimmed, so it is too short; `nodigits` has eight and is left to the
// server to refuse.
test.for<[string, string, Response | Error | null, boolean, string]>([
  [' seven77 ', ' seven77 ', null, false, '新密码至少 8 位'],
  ['eight888', 'eight889', null, false, '两次输入的密码不一致'],
  ['eight888', 'eight888 ', Response.json({ ok: true }), true, '访问密码已更新，并写入数据目录的 config.json。'],
  ['nodigits', 'nodigits', Response.json({ ok: false, message: '太弱' }, { status: 400 }), false, '太弱'],
  ['eight888', 'eight888', Response.json({ ok: false }), false, '修改失败'],
  ['eight888', 'eight888', new TypeError('Failed to fetch'), false, '修改失败：本机服务没有回应，可能已经停止'],
])('a new password: %s and %s', async ([next, repeated, answer, ok, text]) => {
  // The reset also drops the calls of earlier rows, which the exact list of request bodies below
  // relies on.
  ask.mockReset().mockImplementationOnce(async () => (answer instanceof Error ? Promise.reject(answer) : answer!));
  const outcome = await setAccessPassword(next, repeated);
  expect(outcome).toEqual({ ok, text: expect.stringContaining(text) });
  expect(ask.mock.calls.map(([, request]) => request?.body)).toEqual(
    answer ? [JSON.stringify({ next: next.trim() })] : [],
  );
});
