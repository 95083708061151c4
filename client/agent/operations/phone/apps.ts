/** Finds the app that the persona means by a name, and checks that it has come to the front. */
import { pause } from '../../../base/pause.ts';
import type { DeviceExecResult } from '../../../platform/phone/device.ts';
import type { AgentRun } from '../../run.ts';
import { callDeviceQuietly } from './calls.ts';

export interface App {
  label: string;
  pkg: string;
}

/** What keeps the app from being open. */
interface Obstacle {
  /** It may hold the names of other apps. */
  text: string;
  /** What the persona should write instead. */
  advice: string;
}

const PHONE_APP_LIST_TTL_MS = 300_000;
const MAX_NAMED = 8;

/** The installed apps, and when they were read. */
let phoneAppListCache: { at: number; apps: App[] } = { at: -Infinity, apps: [] };

/** A package's name, perhaps with one of its activities. */
const PACKAGE = /^[a-z]\w*(?:\.\w+)+(?:\/\S+)?$/i;

/** The app to open. */
interface Target {
  pkg: string;
  /** Which app it is, where it has another name than the persona has written. */
  hint?: string;
}

export async function resolvePhoneOpenTarget(run: AgentRun, given: string): Promise<Target | Obstacle> {
  const name = given.trim();
  if (!name)
    return {
      text: '没有说要打开哪个应用。',
      advice: '「手机打开」需要应用名或包名，例如 [操作:手机打开 微信] 或 [操作:手机打开 com.example.notes]。',
    };
  if (PACKAGE.test(name)) return { pkg: name };

  const isFresh = performance.now() - phoneAppListCache.at < PHONE_APP_LIST_TTL_MS;
  let found = isFresh ? appsNamed(name, phoneAppListCache.apps) : [];
  // The app may have been installed since the list was read.
  if (found.length === 0) {
    const isRead = await readApps(run);
    found = appsNamed(name, phoneAppListCache.apps);
    if (!isRead && found.length === 0)
      return {
        text: `没能读出手机上的应用，不知道有没有「${name}」。`,
        advice: '不要说它没有装。过一会儿再试，或直接写包名。',
      };
  }

  const [first, ...others] = found;
  if (!first)
    return {
      text: `没找到名为「${name}」的应用。`,
      advice: '先用 [操作:手机应用列表] 看看它的准确名称，或直接写包名。',
    };
  if (others.length === 0) {
    const isNamedSo = essence(first.label) === essence(name);
    return { pkg: first.pkg, hint: isNamedSo ? '' : `没有叫「${name}」的应用，找到的是名字相近的「${first.label}」。` };
  }
  const named = found.slice(0, MAX_NAMED).map(({ label, pkg }) => `${label}（${pkg}）`);
  return {
    text: `「${name}」对应多个已安装应用：${named.join('、')}${found.length > MAX_NAMED ? ' 等' : ''}。`,
    advice: `请用包名指定要打开哪一个，例如 [操作:手机打开 ${first.pkg}]。`,
  };
}

/** Returns whether the phone has told its apps. If not, what was known still holds. */
async function readApps(run: AgentRun): Promise<boolean> {
  const { text = '' } = (await callDeviceQuietly(run, '手机应用列表')) ?? {};
  const apps = text.split('\n').flatMap((line) => {
    const bar = line.lastIndexOf('|');
    const [label, pkg] = [line.slice(0, Math.max(0, bar)).trim(), line.slice(bar + 1).trim()];
    return label && /^[\w.]+$/.test(pkg) ? { label, pkg } : [];
  });
  if (apps.length > 0) phoneAppListCache = { at: performance.now(), apps };
  return apps.length > 0;
}

/** The apps with this name, or else those whose names are part of it or hold it. */
function appsNamed(name: string, apps: readonly App[]): App[] {
  const wanted = essence(name);
  const named = apps.map((app) => ({ app, label: essence(app.label) })).filter(({ label }) => label && wanted);
  const exact = named.filter(({ label }) => label === wanted);
  const similar = named.filter(({ label }) => label.includes(wanted) || wanted.includes(label));
  return (exact.length > 0 ? exact : similar).map(({ app }) => app);
}

const essence = (name: string) => name.toLowerCase().replace(/[\s「」『』（）()]/g, '');

/** The pauses before each look at what is in front. An app may take seconds to start. */
const LOOKS_MS = [600, 600, 600, 1000, 1000, 1000, 1000, 1000];
const FOREGROUND = /前台应用：(.{0,200})（([\w.]{1,200})）/;

/** What stands in the way of an app that was opened on the user's own screen; null when nothing does. */
export async function verifyPhoneOpenTarget(run: AgentRun, target: string): Promise<Obstacle | null> {
  const [wanted] = target.split('/');
  let front: App | null = null;
  for (const ms of LOOKS_MS) {
    await pause(ms);
    front = appInFront(await callDeviceQuietly(run, '手机设备信息'));
    if (!front || front.pkg === wanted) return null;
    if (!isPassing(front)) break;
  }
  if (!front) return null;
  const place = `「${front.label}」（${front.pkg}）`;
  const advice = '不要当成已打开，先 [操作:手机设备信息] 看看，再决定下一步。';
  return isPassing(front)
    ? {
        text: `⚠️ 启动后前台仍停在${place}，没看到 ${wanted} 起来。`,
        advice: `可能还在冷启动或启动被系统拦了 —— ${advice}`,
      }
    : {
        text: `⚠️ 启动后前台应用是${place}，不是你要打开的 ${wanted}。`,
        advice: `可能应用没起来、或被别的应用抢了前台 —— ${advice}`,
      };
}

/** The app that the user's own screen shows, by what the phone says of itself; null when it doesn't say. */
export function appInFront(info: DeviceExecResult | null): App | null {
  const [, label = '', pkg] = FOREGROUND.exec(info?.text ?? '') ?? [];
  return pkg ? { label, pkg } : null;
}

export const THIS_APP = /didevurude/i;

/** Whether an app may be in front only while another one starts, as the home screen and this app are. */
const isPassing = ({ label, pkg }: App) =>
  THIS_APP.test(label + pkg) || /launcher|systemui/.test(pkg) || pkg === 'android';
