/** The log tab: shows the server's log and, while it is visible, what is new every two seconds. */
import type { LogEntry, LogTailReply } from '../../../common/protocol/log.ts';
import { fillSelect } from '../../ui/fill-select.ts';
import { draw, html } from '../../ui/template.ts';
import { addToBox, fillBox, lineCount, showNote } from './box.ts';
import { askLog, chosenFilter, passes, tagSelect } from './filter.ts';

const POLL_MS = 2000;
const POLL_LIMIT = 300;

const tab = document.getElementById('tab-log')!;
const meta = document.getElementById('logPageMeta')!;
const autoScroll = document.getElementById('logAutoScroll') as HTMLInputElement;

/** The newest entry received. Without one, the next request asks for the whole selection. */
let newest: LogEntry | undefined;
/** The refresh under way, until another takes its place. */
let current: symbol | null = null;
/** All modules that have ever appeared, so that the user's choice stays when the server no longer knows it. */
const modules = new Set<string>();
let isUnavailable = false;
let timer: ReturnType<typeof setInterval> | undefined;

export const LogViewer = {
  open() {
    void refresh(true);
    timer ??= setInterval(() => isVisible() && void refresh(false), POLL_MS);
  },
  close() {
    clearInterval(timer);
    timer = undefined;
  },
  refresh,
  isVisible,
};

function isVisible(): boolean {
  const isOpen = !document.getElementById('settingsOverlay')?.classList.contains('hidden');
  return isOpen && tab.classList.contains('active-panel');
}

/**
 * Brings the log up to date. `full` loads the whole selection anew. Otherwise only new lines are added, unless a
 * refresh is still under way.
 */
async function refresh(full: boolean): Promise<void> {
  if (current && !full) return;
  if (full) newest = undefined;
  const own = (current = Symbol());
  const isWanted = () => current === own;
  try {
    await load(isWanted);
  } catch {
    if (isWanted()) showUnavailable();
  } finally {
    if (isWanted()) current = null;
  }
}

/** Loads lines and shows them. `shown` is the newest line on the screen, if `newest` no longer tells it. */
async function load(isWanted: () => boolean, shown?: LogEntry): Promise<void> {
  const since = newest;
  const filter = chosenFilter();
  if (filter.levels.length === 0)
    return showStatus('（所有级别都被关掉了 —— 点上面的级别药丸重新打开）', '已隐藏全部级别');

  const reply = await askLog(filter, since ? { since: since.ts, sinceSeq: since.seq, limit: POLL_LIMIT } : {});
  if (!isWanted()) return;
  if (!reply.ok) return showUnavailable();
  // There may be more new lines, for which no later request would ask.
  const hasMore = since && reply.entries.length >= POLL_LIMIT;
  newest = hasMore ? undefined : (reply.entries[0] ?? since);
  if (hasMore) return load(isWanted, since);

  isUnavailable = false;
  offerModules(reply.tags);
  // If nothing is missing in between, the lines on the screen stay, and with them what the user reads or selects.
  const known = shown ? reply.entries.findIndex(({ ts, seq }) => ts === shown.ts && seq === shown.seq) : -1;
  const entries = known < 0 ? reply.entries : reply.entries.slice(0, known);
  const isMore = since !== undefined || known >= 0;
  if (isMore && entries.length === 0) return;

  const passing = entries.filter(passes(filter)).reverse();
  if (isMore) await addToBox(passing, isWanted, () => autoScroll.checked);
  else if (passing.length > 0) await fillBox(passing, isWanted);
  else showNote('（没有匹配的日志）', 'log-none');
  if (isWanted()) describe({ ...reply, entries }, isMore ? '新增' : '本次拉到', entries.length - passing.length);
}

function showUnavailable() {
  // The next reply shows everything again, also lines that are written meanwhile.
  newest = undefined;
  // Said only once: the status line may have come to tell of an export.
  if (!isUnavailable) showStatus('（日志服务当前不可用 —— 服务启动后这里会自动恢复显示）', '日志服务不可用');
  isUnavailable = true;
}

export function clearLog() {
  // Lines that are still being drawn would follow the note.
  current = null;
  showStatus('（已清屏 —— 新日志会继续出现；日志文件未受影响）', '已清屏 · 新日志会继续出现');
}

function showStatus(note: string, status: string) {
  isUnavailable = false;
  showNote(note);
  draw(meta, status);
}

function offerModules(tags: readonly string[]) {
  for (const tag of tags) modules.add(tag);
  const choices = [...modules].map((tag) => ({ value: tag, label: tag }));
  fillSelect(tagSelect, [{ value: '', label: '全部模块' }, ...choices], '');
}

function describe({ entries, total, dropped }: LogTailReply, verb: string, hidden: number) {
  const parts = [
    html`内存缓冲 <b>${total}</b> 条${dropped ? `（已滚动丢弃 ${dropped} 条旧记录）` : ''}`,
    html`当前显示 <b>${lineCount()}</b> 条`,
    `${verb} ${entries.length} 条`,
    ...(hidden ? [`按级别/对话隐藏 ${hidden} 条`] : []),
    '旧的在上，新的在下',
    '完整历史在日志文件里',
  ];
  draw(
    meta,
    parts.map((part, at) => [at > 0 ? ' · ' : '', part]),
  );
}
