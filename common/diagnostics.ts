/**
 * One text format for all reports to the user in the log, from page, server and plug-ins.
 *
 * A report starts with its module and what that does. A problem says what happened, why, and what
 * to do, with the place in the interface. Features that are off or not set up aren't warnings. Don't
 * show internal identifiers.
 */

const MARK = {
  ok: '✔',
  /** Normal, but the user may want to know. */
  note: '○',
  /** Works, but may not be what the user wants. */
  warn: '⚠',
  /** Broken: the feature is unavailable. */
  bad: '✘',
} as const;

const ITEM = '  ';
const SUB_ITEM = '      ';

interface ChecklistItem {
  state: keyof typeof MARK;
  label: string;
  detail?: string;
  hint?: string;
}

interface Problem {
  what: string;
  where?: string;
  why?: string;
  /** What the user can do. Several texts are alternatives. */
  how?: string | string[];
}

/** The first line of a report. `duty` is one sentence for a lay reader. */
function title(name: string, duty?: string): string {
  return `【${name}】${duty ? `（${duty}）` : ''}`;
}

/** A list of what works and what doesn't. Plug-ins call this too, so items may have gaps. */
function checklist(items: readonly (Partial<ChecklistItem> | undefined)[], heading?: string): string {
  const lines = [heading ? title(heading) : ''];
  for (const item of items) {
    const { state = 'note', label = '', detail, hint } = item ?? {};
    lines.push(`${ITEM}${MARK[state] ?? MARK.note} ${label}${detail ? `   ${detail}` : ''}`);
    if (hint) lines.push(SUB_ITEM + hint);
  }
  return lines.join('\n');
}

function problem({ what, where, why, how = [] }: Problem): string {
  const lines = [`${MARK.bad} ${what}`];
  if (where) lines.push(`${ITEM}位置：${where}`);
  if (why) lines.push(`${ITEM}原因：${why}`);
  const ways = [how].flat().filter(Boolean);
  if (ways.length === 1) lines.push(`${ITEM}怎么办：${ways[0]}`);
  if (ways.length > 1)
    lines.push(`${ITEM}怎么办（任选一种）：`, ...ways.map((way, i) => `${SUB_ITEM}${i + 1}) ${way}`));
  return lines.join('\n');
}

/** The last lines of a report. Written even without problems: an empty log would look the same as a report that never ran. */
function summary(
  problems: readonly string[] = [],
  { notes = [], after }: { notes?: readonly string[]; after?: string } = {},
): string {
  if (problems.length === 0)
    return [`${MARK.ok} 一切正常。`, ...notes.map((note) => `${ITEM}${MARK.note} ${note}`)].join('\n');
  const lines = [`${MARK.bad} 有 ${problems.length} 项需要处理（逐条见上）：`];
  problems.forEach((text, i) => lines.push(`${ITEM}${i + 1}. ${text.split('\n', 1)[0]}`));
  if (after) lines.push(ITEM + after);
  return lines.join('\n');
}

/** These functions only return text; the caller logs it. */
export const OstrelDiag = { MARK, title, checklist, problem, summary };
