/** Writes what the log tab shows into a text file, from all that the server remembers. */
import { LEVELS, localTime, logLine, LOG_CAPACITY } from '../../../common/log-lines.ts';
import type { LogEntry } from '../../../common/protocol/log.ts';
import { unanswered } from '../../platform/server/ask.ts';
import { askLog, chosenFilter, minimumLevel, passes, type LogFilter } from './filter.ts';
import { saveText } from './save-text.ts';

/** Exports the log. `say` shows the user what comes of it. */
export async function exportLogs(say: (text: string) => void) {
  try {
    // The filter is read once, so the request, the test on the reply and the heading of the file
    // agree even if the user changes a control meanwhile.
    const filter = chosenFilter();
    if (filter.levels.length === 0) return say('所有级别都被关掉了 —— 没有可导出的内容');
    // A rejection gets the wording of `unanswered` here, and the outer `catch` then shows it
    // behind the prefix for failed exports.
    const reply = await askLog(filter, { limit: LOG_CAPACITY }).catch(() => {
      throw new Error(unanswered().message);
    });
    if (!reply.ok) return say('导出失败：日志服务不可用');
    // The server can't filter by single levels, so `passes` does it here. Entries come newest
    // first and the file reads oldest first; `filter` has made a new array, so reversing leaves
    // the reply as it was.
    const entries = reply.entries.filter(passes(filter)).reverse();
    if (entries.length === 0) return say('当前过滤下没有日志可导出');
    const now = localTime(Date.now());
    // "2025-03-14 09:30:05.042" becomes "20250314-093005", without the colons that some systems
    // forbid in file names.
    const name = `didevurude-log-${now.slice(0, 19).replace(/[-:]/g, '').replace(' ', '-')}.txt`;
    await saveText({ name, text: exportText(entries, filter, now), count: entries.length }, say);
  } catch (error) {
    say(`导出失败：${(error as Error).message}`);
  }
}

const exportText = (entries: readonly LogEntry[], filter: LogFilter, now: string): string =>
  [
    'DidevuRude 运行日志导出',
    `导出时间：${now}`,
    `版本：${document.getElementById('appVersionFooter')!.textContent.trim()}`,
    `环境：${navigator.userAgent}`,
    `条数：${entries.length}（过滤：${describe(filter)}）`,
    '―'.repeat(26),
    ...entries.map(logLine),
    '',
  ].join('\n');

function describe(filter: LogFilter): string {
  const minimum = minimumLevel(filter);
  // A minimum equal to the first level shuts nothing out, so it isn't mentioned. WARN and all
  // above it with the tag Chat give "级别≥WARN，模块=Chat".
  const parts = [
    minimum && minimum !== LEVELS[0] && `级别≥${minimum}`,
    filter.tag && `模块=${filter.tag}`,
    filter.search && `关键词=${filter.search}`,
    filter.hidesChat && '已排除对话',
  ];
  return parts.filter(Boolean).join('，') || '无';
}
