/** What a release offers whoever runs this edition of the program. */
import type { AppEdition, ReleaseRecord } from '../../../common/protocol/server.ts';
import { compareReleases } from './versions.ts';

export interface ReleaseSummary {
  latestTag: string;
  currentVersion: string;
  hasUpdate: boolean;
  /** Whether both tags are versions, and so can be compared. */
  comparable: boolean;
  publishedAt: string;
  /** The release notes in Markdown. */
  notes: string;
  /** The release's page; empty when there is none that is safe to open. */
  pageUrl: string;
  downloads: ReleaseDownload[];
}

interface Download {
  name: string;
  url: string;
}

export interface ReleaseDownload extends Download {
  /** The name of the kind of package, for the user. */
  label: string;
  /** Whether the package is for the edition that runs. */
  current: boolean;
  /** Whether the release has several packages of this kind. */
  multi: boolean;
}

interface DownloadGroup {
  label: string;
  edition: AppEdition;
  downloads: Download[];
}

export function releaseSummary(release: ReleaseRecord, currentVersion: string, edition: string): ReleaseSummary {
  const order = compareReleases(release.tag, currentVersion);
  const groups = groupsOf(release);
  const own = groups.filter((group) => group.edition === edition);
  const others = groups.filter((group) => group.edition !== edition);
  return {
    latestTag: release.tag.trim(),
    currentVersion,
    hasUpdate: order !== null && order > 0,
    comparable: order !== null,
    publishedAt: release.publishedAt,
    notes: release.notes,
    pageUrl: safeHttpsUrl(release.url),
    downloads: [...own, ...others].flatMap(({ label, downloads }, group) =>
      downloads.map((download, at) => ({
        ...download,
        label,
        current: group < own.length && at === 0,
        multi: downloads.length > 1,
      })),
    ),
  };
}

function groupsOf({ assets, zipball_url }: ReleaseRecord): DownloadGroup[] {
  const packages = assets
    .map((asset) => ({ name: asset.name, url: safeHttpsUrl(asset.browser_download_url) }))
    .filter(({ url }) => url);
  const ending = (end: string) => packages.filter(({ name }) => name.toLowerCase().endsWith(end));
  const apks = ending('.apk');
  const released = apks.filter(({ name }) => !isDebugName(name));
  const isProgram = ({ name }: Download) => !isSourceName(name);
  const source = ending('.zip').find(({ name }) => isSourceName(name))?.url || safeHttpsUrl(zipball_url);
  return [
    { label: '手机版 APK', edition: 'apk', downloads: released.length > 0 ? released : apks },
    {
      label: '桌面版安装包',
      edition: 'windows',
      downloads: [...ending('.exe'), ...ending('.zip')].filter(isProgram),
    },
    { label: '电脑版源码 zip', edition: 'web', downloads: source ? [{ name: '源码 zip', url: source }] : [] },
  ];
}

const isDebugName = (name: string) => /debug|x86|emulator/i.test(name);
const isSourceName = (name: string) => /source|src|源码/i.test(name);

function safeHttpsUrl(address: string): string {
  const url = address.trim();
  return /^https:\/\//i.test(url) ? url : '';
}
