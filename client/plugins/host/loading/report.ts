/** What the log says after plug-ins have loaded: the result first, then what to do about each that has failed. */
import { OstrelDiag } from '../../../../common/diagnostics.ts';
import { RELOAD } from '../../../platform/edition.ts';
import type { ModEntry, ModState } from '../registry.ts';

/**
 * Typed as a full Record, so a new ModState won't compile until it has a label here. Only the
 * labels of broken entries are ever looked up.
 */
const STATE_LABEL: Readonly<Record<ModState, string>> = {
  ready: '已加载',
  disabled: '已关闭（未启用）',
  blocked: '已拒绝加载（前置插件不可用）',
  error: '加载失败',
  pending: '加载中',
};

const { checklist, problem, summary } = OstrelDiag;

export function logLoadSummary(entries: readonly ModEntry[]) {
  const ready = entries.filter(({ state }) => state === 'ready');
  const off = entries.filter(({ state }) => state === 'disabled');
  // Whatever is neither ready nor disabled counts as broken, even an entry that is still pending.
  // So call this once the starts have settled. With three ready, one disabled and one pending, the
  // label says 可用 3, 未启用 1 and 有问题 1.
  const broken = entries.filter((entry) => !ready.includes(entry) && !off.includes(entry));

  const counts = [
    `插件加载完成：共 ${entries.length} 个，可用 ${ready.length} 个`,
    off.length > 0 && `未启用 ${off.length} 个`,
    broken.length > 0 && `有问题 ${broken.length} 个`,
  ];
  // Counts of zero are `false` by now and drop out here. The first part stays even when there are
  // no entries.
  const label = counts.filter(Boolean).join('，');
  const hint = entries.length > 0 ? '插件由 mods/ 下的扩展包提供，可在「设置 → 扩展 → 插件」里开关。' : undefined;
  write(checklist([{ state: broken.length > 0 ? 'bad' : 'ok', label, hint }], '插件系统'));
  if (ready.length > 0) write(checklist([{ state: 'ok', label: `正常工作：${namesOf(ready)}` }]));
  if (off.length > 0)
    write(
      checklist([
        {
          state: 'note',
          label: `未启用（这是正常的，插件默认关闭）：${namesOf(off)}`,
          hint: `如需使用，到「设置 → 扩展 → 插件」打开对应开关，然后${RELOAD}。`,
        },
      ]),
    );
  // These come before the closing summary, whose text points to the advice above it.
  for (const entry of broken) console.error(`[Mod] ${problem(problemOf(entry))}`);
  if (broken.length === 0) {
    const note =
      off.length > 0
        ? '上面列出的「未启用」是正常状态，需要时到「设置 → 扩展 → 插件」开启即可。'
        : '所有插件都已正常工作。';
    return write(summary([], { notes: [note] }));
  }
  const problems = broken.map((entry) => `${nameOf(entry)}：${STATE_LABEL[entry.state]}`);
  const after = `以上插件不会生效。按上面每条给出的方法处理后，${RELOAD}重试。`;
  console.error(`[Mod] ${summary(problems, { after })}`);
}

const write = (text: string) => console.log(`[Mod] ${text}`);

const nameOf = ({ manifest: { id, name } }: ModEntry) => (name === id ? id : `${name}（${id}）`);
const namesOf = (entries: readonly ModEntry[]) => entries.map(nameOf).join('、');

/**
 * A blocked plug-in is sent to its prerequisites; error and pending share the other advice. `||`
 * also replaces an empty error text, not just null.
 */
function problemOf(entry: ModEntry) {
  const isBlocked = entry.state === 'blocked';
  return {
    what: `插件「${nameOf(entry)}」${STATE_LABEL[entry.state]}`,
    where: `mods/${entry.manifest.dir}/`,
    why: entry.error || '加载过程中出错',
    how: isBlocked
      ? `先修好它依赖的前置插件（见上面的原因），再${RELOAD}。`
      : '把这条日志（含上面的原因）整份复制出来，就是排查依据。',
  };
}
