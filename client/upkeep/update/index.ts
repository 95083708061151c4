/** Which version runs, and on request whether there is a newer one. Nothing is downloaded or replaced. */
import { ROUTES } from '../../../common/protocol/routes.ts';
import { type AppUpdateReply, NO_RELEASE_PAGE, type ServerInfo } from '../../../common/protocol/server.ts';
import { lookupTable } from '../../base/json.ts';
import { OstrelReadme } from '../../base/markdown/index.ts';
import { localDay } from '../../base/text.ts';
import { EDITION, hasServer } from '../../platform/edition.ts';
import { askServer, unanswered } from '../../platform/server/ask.ts';
import { withSettingsTestButton } from '../../ui/busy.ts';
import { byId } from '../../ui/elements.ts';
import { hintLine } from '../../ui/outcome.ts';
import { draw, html, nothing, unsafeHTML } from '../../ui/template.ts';
import { compareWith, followProgram, outdatedChanged, whatIsOutdated } from './newer-program.ts';
import { type ReleaseDownload, releaseSummary, type ReleaseSummary } from './release.ts';
import { compareReleases } from './versions.ts';

/**
 * Also decides what counts as a known edition: takeVersion uses the `web` label for one that is
 * not listed here.
 */
const EDITION_LABEL = lookupTable({
  apk: '手机版（安卓 APK）',
  windows: '桌面版（WebView2 外壳）',
  web: '电脑版（源码运行 / 浏览器）',
});

/**
 * Empty until startUpdate has read the footer. Later the server's replies replace it, so it can
 * differ from the version of the page.
 */
let currentVersion = '';
/**
 * The page's own edition, until a server names another.
 */
let edition: string = EDITION;

const setHint = hintLine(byId('appUpdateHint'));

export const OstrelUpdate = {
  // The check reports its failures in the hint, so callers need not handle them.
  refresh: () => withSettingsTestButton(byId('appUpdateCheckBtn'), '检查中…', runCheck),
  state: () => ({ version: currentVersion, edition }),
};

/**
 * Shows the version from the footer at once and corrects it when the server answers. Without a
 * server only the button is wired up, and a check then ends with the NO_RELEASE_PAGE message.
 */
export function startUpdate() {
  const { version = '' } = byId('appVersionFooter').dataset;
  takeVersion({ version });
  byId('appUpdateCheckBtn').addEventListener('click', () => void OstrelUpdate.refresh());
  if (!hasServer()) return;
  // Added before followProgram, so that the first sign of life to change the state is already
  // drawn.
  outdatedChanged.add(showOutdated);
  followProgram(version);
  // The server may have been updated since it delivered the page.
  const compare = (info: ServerInfo) => {
    takeVersion(info);
    // An older server gives no signs of life, and only those of a newer one tell whether this page is behind.
    if (compareReleases(info.version ?? '', version) === -1) compareWith(info, version);
  };
  // A failed request is ignored on purpose: the line keeps the version from the footer.
  void askServer<ServerInfo>(ROUTES.serverInfo).then(compare, () => {});
}

/** Tells the user in the header what an update still lacks. */
function showOutdated() {
  const reload = html`<span>程序更新了</span
    ><button type="button" class="hit" @click=${() => location.reload()}>刷新页面</button>`;
  // The keys are the values that whatIsOutdated can return besides null.
  const notices = { page: reload, server: html`<span>更新还差一步：请重新启动服务</span>` };
  const outdated = whatIsOutdated();
  // Drawing `nothing` removes an earlier notice once page and server match again.
  draw(byId('programOutdated'), outdated ? notices[outdated] : nothing);
}

/** Takes over what is known of the running version. What is missing stays as it was. */
function takeVersion(known: { version?: string | undefined; edition?: string | undefined }) {
  // With `||`, an empty string counts as missing too and keeps the old value.
  currentVersion = known.version || currentVersion;
  edition = known.edition || edition;
  const label = EDITION_LABEL[edition] ?? EDITION_LABEL.web;
  byId('appUpdateVersionLine').textContent = `当前版本 v${withoutV(currentVersion) || '未知'} · ${label}`;
}

/**
 * Versions come with or without the prefix. Taking it off first lets the callers add their own, so
 * that `v2.2.0` and `2.2.0` both show as v2.2.0.
 */
const withoutV = (version: string) => version.replace(/^v/i, '');

/**
 * Each path ends by replacing the progress hint. A request that fails arrives here as a reply that
 * is not ok, since fetchLatest turns the rejection into one.
 */
async function runCheck() {
  setHint('正在访问 GitHub…');
  const reply = await fetchLatest();
  const { ok, code, message, release, viaBypass } = reply;
  // Must come before releaseSummary, which compares the release with `currentVersion` and puts the
  // downloads for `edition` first. It also runs for failed replies, which may still name the
  // version.
  takeVersion({ version: reply.current, edition: reply.edition });
  // Only the hint changes here; the result of an earlier check stays on the screen. Having no
  // release page is no failure, and so is not shown in red.
  if (!ok || !release) return setHint(message || '检查更新失败', code === 'NO_RELEASE_PAGE' ? 'dim' : 'danger');
  const summary = releaseSummary(release, currentVersion, edition);
  renderResult(summary);
  const bypassed = '（本机 hosts / DNS 把 GitHub 指偏了，已自动改用公共 DNS 直连真实 IP，未修改系统设置）';
  setHint(outcomeOf(summary) + (viaBypass ? bypassed : ''), summary.hasUpdate ? 'warn' : 'ok');
}

/** Asks for the newest release. Only a server knows where releases are published. */
const fetchLatest = async (): Promise<AppUpdateReply> =>
  hasServer()
    ? askServer<AppUpdateReply>(ROUTES.appUpdate).catch(unanswered)
    : { ok: false, code: 'NO_RELEASE_PAGE', message: NO_RELEASE_PAGE };

/**
 * Without an update there are two cases: the running version is as new as the release or newer, or
 * one of the two is no version and no order exists.
 */
function outcomeOf({ hasUpdate, comparable }: ReleaseSummary): string {
  if (hasUpdate) return '有新版本可以下载。';
  return comparable ? '已是最新版本。' : '版本号格式无法比较，请到发布页核对。';
}

/**
 * Draws the whole result anew for each successful check. The notes are the one part inserted as
 * HTML, which OstrelReadme makes from their Markdown.
 */
function renderResult(summary: ReleaseSummary) {
  const { notes, pageUrl, downloads } = summary;
  byId('appUpdateResult').classList.remove('hidden');
  draw(
    byId('appUpdateResult'),
    html`<h3 id="appUpdateTitle">${titleOf(summary)}</h3>
      <p id="appUpdateMeta">${metaOf(summary)}</p>
      <div id="appUpdateDownloads">
        ${
          downloads.length > 0
            ? downloads.map(downloadLink)
            : html`<p class="text-warn">这次 Release 没带安装包，请到发布页下载。</p>`
        }
      </div>
      <div id="appUpdateNotes" class="rmd">
        ${unsafeHTML(OstrelReadme.render(notes || '（这次 Release 没有写更新说明）'))}
      </div>
      ${
        pageUrl
          ? html`<a id="appUpdatePageLink" class="hit" href=${pageUrl} target="_blank" rel="noopener noreferrer">打开发布页</a>`
          : nothing
      }`,
  );
}

function titleOf({ hasUpdate, comparable, latestTag, currentVersion: current }: ReleaseSummary): string {
  if (hasUpdate) return `发现新版本 ${latestTag}（当前 v${withoutV(current)}）`;
  if (comparable) return `已是最新版本（GitHub 最新：${latestTag}）`;
  // The tag may be empty, as releaseSummary only trims it.
  return `无法比较版本：GitHub 最新为 ${latestTag || '未知'}`;
}

function metaOf({ publishedAt, currentVersion: current }: ReleaseSummary): string {
  const time = new Date(publishedAt);
  // A time that cannot be parsed is shown as it came. An empty one also lands here, stays empty
  // and is dropped by the filter below, so no lone separator remains.
  const day = Number.isNaN(time.getTime()) ? publishedAt : localDay(time);
  return [day && `发布：${day}`, current && `当前：v${withoutV(current)}`].filter(Boolean).join(' · ');
}

/**
 * The file name is added only when its kind has several packages, to tell them apart:
 * `桌面版安装包：setup.exe（当前平台）` beside `桌面版安装包：portable.zip`.
 */
const downloadLink = ({ label, name, url, current, multi }: ReleaseDownload) =>
  html`<a class="btn ${current ? 'btn-soft' : 'btn-quiet'}" href=${url} target="_blank" rel="noopener noreferrer"
    >${label}${multi && name ? `：${name}` : ''}${current ? '（当前平台）' : ''}</a
  >`;
