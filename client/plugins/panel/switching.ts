/** Switches a plug-in on or off, and tells the user what came of it. */
import { OstrelMods } from '../host/index.ts';
import { loadModsEntries } from '../store/installed.ts';
import type { News } from '../store/news.ts';

const ALL_OFF = '插件系统总开关已关闭，请先打开上面的「启用插件系统」。';

/** By plug-in, the last press of its switch. */
const presses = new Map<string, symbol>();

/** Null when the switch was pressed again meanwhile: the user wants to know what came of that. */
export async function switchMod(id: string, on: boolean): Promise<News | null> {
  const press = Symbol(id);
  presses.set(id, press);
  const isLast = () => presses.get(id) === press;
  if (on && !OstrelMods.isGloballyEnabled()) return failure(id, on, ALL_OFF);

  const before = enabledMods();
  let isDone = await OstrelMods.setEnabled(id, on);
  // One that was installed since the host has looked is unknown to it.
  if (!isDone && isLast() && !find(id)?.error) {
    await OstrelMods.reload().catch(() => {});
    if (isLast()) isDone = await OstrelMods.setEnabled(id, on);
  }
  if (!isLast()) return null;

  const mod = find(id);
  const isWorking = mod?.enabled && mod.state !== 'error' && mod.state !== 'blocked';
  if (!isDone || (on && !isWorking)) return failure(id, on, mod?.error);
  const after = enabledMods();
  const [more, fewer] = on ? [after, before] : [before, after];
  const others = more.filter((each) => each.id !== id && !fewer.some((one) => one.id === each.id));
  const names = others.map(({ name }) => name).join('、');
  const along = names && (on ? `，连同前置 ${names} 一起打开` : `，连同 ${names} 一起关闭`);
  return { text: `已${on ? '启用' : '停用'} ${nameOf(id)}（立即生效）${along}`, tone: 'dim' };
}

const find = (id: string) => OstrelMods.list().find((mod) => mod.id === id);
/** The host doesn't know a new one yet. */
const nameOf = (id: string) => loadModsEntries().find((entry) => entry.id === id)?.name ?? id;
const enabledMods = () => OstrelMods.list().filter(({ enabled }) => enabled);

function failure(id: string, on: boolean, reason: string | null | undefined): News {
  const unknown = `这个插件当前没能${on ? '启用' : '停用'}（加载器没认到它）。刷新页面后再试一次。`;
  return { text: `没有${on ? '启动' : '停用'} ${nameOf(id)}：${reason || unknown}`, tone: 'danger' };
}
