/*
 * Drives the update section through its page elements, while a stubbed fetch gives whatever
 * `answer` holds at that moment. The first test follows one user from the start of the page
 * through three checks, each building on the version learned before. The others cover a server
 * whose version differs from the page's, and checks that fail. Module state outlives a test, so
 * what one leaves behind is there for the next.
 */
import { expect, test, vi } from 'vitest';
import { type AppUpdateReply, NO_RELEASE_PAGE, type ReleaseRecord } from '../../../common/protocol/server.ts';
import { BUILD } from '../../head/build.ts';
import { signOfLife } from '../../platform/server/contact.ts';
import { byId } from '../../ui/elements.ts';
import { OstrelUpdate, startUpdate } from './index.ts';

let answer: () => Promise<Response>;
vi.stubGlobal('fetch', () => answer());

/**
 * The templates contain line breaks and indentation, so runs of white space count as one space.
 */
const textOf = (id: string) => document.getElementById(id)!.textContent.replace(/\s+/g, ' ').trim();
const hint = () => [textOf('appUpdateHint'), document.getElementById('appUpdateHint')!.className];
const says = (reply: AppUpdateReply) => async () => Response.json(reply);

const RELEASE: ReleaseRecord = {
  tag: 'v2.3.0',
  name: '',
  url: 'https://host.example/v2.3.0',
  publishedAt: '2027-01-05T12:00:00',
  notes: '- <b>new</b>',
  zipball_url: 'https://host.example/zip',
  assets: [],
};

test('the user learns what runs, and on request what is newer', async () => {
  answer = async () => Response.json({ ok: true, version: '2.2.0', edition: 'windows' });
  startUpdate();
  await vi.waitFor(() => expect(textOf('appUpdateVersionLine')).toBe('当前版本 v2.2.0 · 桌面版（WebView2 外壳）'));

  // A reply without a release ends the check before anything is rendered, so the result stays
  // empty. This code makes the hint dim instead of red.
  answer = says({ ok: false, code: 'NO_RELEASE_PAGE', message: NO_RELEASE_PAGE });
  await OstrelUpdate.refresh();
  expect(hint()).toEqual([NO_RELEASE_PAGE, 'text-dim']);
  expect(textOf('appUpdateResult')).toBe('');

  // The edition changes from windows to web here, which is why the source zip is marked as the one
  // for this platform.
  answer = says({ ok: true, release: RELEASE, current: '2.2.0', edition: 'web' });
  await Promise.all([OstrelUpdate.refresh(), OstrelUpdate.refresh()]);
  expect(hint()).toEqual(['有新版本可以下载。', 'text-warn']);
  expect(textOf('appUpdateResult')).toBe(
    '发现新版本 v2.3.0（当前 v2.2.0） 发布：2027-01-05 · 当前：v2.2.0 电脑版源码 zip（当前平台） <b>new</b> 打开发布页',
  );

  // This reply names no running version, so v2.2.0 below is remembered from the reply before. The
  // tag holds no version, and the empty addresses leave neither a download nor a link to the page.
  answer = says({ ok: true, release: { ...RELEASE, tag: 'nightly', url: '', notes: '', zipball_url: '' } });
  await OstrelUpdate.refresh();
  expect(hint()).toEqual(['版本号格式无法比较，请到发布页核对。', 'text-ok']);
  expect(textOf('appUpdateResult')).toBe(
    '无法比较版本：GitHub 最新为 nightly 发布：2027-01-05 · 当前：v2.2.0 这次 Release 没带安装包，请到发布页下载。 （这次 Release 没有写更新说明）',
  );
});

test.each([
  ['older than the page, the user is asked to restart it', '1.0.0', '更新还差一步：请重新启动服务'],
  ['newer, it will soon tell of its own page', '9.0.0', ''],
])('of a server that is %s', async (_, version, notice) => {
  answer = async () => Response.json({ ok: true, version });
  startUpdate();
  await vi.waitFor(() => expect(textOf('appUpdateVersionLine')).toContain(version));
  expect(textOf('programOutdated')).toBe(notice);
  // A sign of life with the page's own version and build means that nothing is outdated. That
  // clears the notice, and also the module's state for the next case.
  signOfLife.call({ type: 'alive', version: byId('appVersionFooter').dataset.version!, page: BUILD, answering: [] });
  expect(textOf('programOutdated')).toBe('');
});

// In turn: the server reports an error itself, its body is no JSON, and the request gets no answer
// at all.
test.each([
  ['GitHub 返回 HTTP 500', says({ ok: false, message: 'GitHub 返回 HTTP 500' })],
  ['本机服务没有返回有效内容', async () => new Response('<html>')],
  ['没有回应（服务没在运行？）', () => Promise.reject(new TypeError('Failed to fetch'))],
])('a failed check says why: %s', async (why, reply) => {
  answer = reply;
  await OstrelUpdate.refresh();
  expect(hint()).toEqual([why, 'text-danger']);
  expect(textOf('appUpdateCheckBtn')).toBe('检查更新');
});
