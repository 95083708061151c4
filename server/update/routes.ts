import { Hono } from 'hono';
import { isRecord, parseJson, textOf } from '../../common/json.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { type AppUpdateReply, NO_RELEASE_PAGE, type ReleaseRecord } from '../../common/protocol/server.ts';
import type { Config } from '../config.ts';
import type { Egress } from '../egress/egress.ts';
import { Refused } from '../http.ts';
import { VERSION } from '../version.ts';

const HEADERS = { accept: 'application/vnd.github+json', 'user-agent': 'DidevuRude-mod' };
const REQUEST_TIMEOUT_MS = 10_000;
/** The largest answer: enough for long notes and a thousand packages. */
const MAX_BYTES = 8 * 1024 * 1024;
/** The longest notes, as many characters as GitHub allows. The page would stand still over more. */
const MAX_NOTES = 125_000;
const MAX_ASSETS = 1000;

/** Tells of the newest release. Asks nobody unless whoever runs the server has said where releases are published. */
export function updateRoutes(
  { releaseUrl, edition }: Pick<Config, 'releaseUrl' | 'edition'>,
  egress: Pick<Egress, 'fetch'>,
) {
  const routes = new Hono();

  routes.get(ROUTES.appUpdate, async (c) => {
    const running = { current: VERSION, edition, viaBypass: false };
    const reply: AppUpdateReply = releaseUrl
      ? { ok: true, release: await latestRelease(releaseUrl, egress), ...running }
      : { ok: false, code: 'NO_RELEASE_PAGE', message: NO_RELEASE_PAGE, ...running };
    return c.json(reply);
  });

  return routes;
}

/** The program's newest release, from the code host's interface for it. Rejects when there is none to be had. */
async function latestRelease(url: string, { fetch }: Pick<Egress, 'fetch'>): Promise<ReleaseRecord> {
  const late = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
  try {
    const reply = await fetch(url, { headers: HEADERS, signal: late });
    if (!reply.ok) throw noRelease(explainStatus(reply.status));
    const release = parseJson(await readText(reply));
    if (!isRecord(release)) throw noRelease('GitHub 返回的内容看不懂');
    return normalizeGithubRelease(release);
  } catch (error) {
    if (error instanceof Refused) throw error;
    const failure = late.aborted
      ? '连接 GitHub 超时（网络不稳定或需要代理）'
      : '网络请求失败（检查网络或代理是否可以访问 GitHub）';
    throw noRelease(failure);
  }
}

const noRelease = (message: string) => new Refused(502, 'NO_RELEASE', message);

function explainStatus(status: number): string {
  if (status === 404) return '这个仓库还没有发布 Release';
  if (status === 403 || status === 429) return 'GitHub 接口限流（未登录每小时 60 次），稍后再试';
  return `GitHub 返回 HTTP ${status}`;
}

async function readText(reply: Response): Promise<string> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of reply.body ?? []) {
    size += piece.length;
    if (size > MAX_BYTES) throw noRelease('GitHub 返回的内容看不懂');
    pieces.push(piece);
  }
  return Buffer.concat(pieces).toString('utf8');
}

function normalizeGithubRelease(release: Record<string, unknown>): ReleaseRecord {
  const assets = Array.isArray(release.assets) ? release.assets.filter(isRecord) : [];
  return {
    tag: textOf(release.tag_name),
    name: textOf(release.name) || textOf(release.tag_name),
    url: textOf(release.html_url),
    publishedAt: textOf(release.published_at),
    notes: textOf(release.body).slice(0, MAX_NOTES),
    zipball_url: textOf(release.zipball_url),
    assets: assets.slice(0, MAX_ASSETS).map((asset) => ({
      name: textOf(asset.name),
      browser_download_url: textOf(asset.browser_download_url),
    })),
  };
}
