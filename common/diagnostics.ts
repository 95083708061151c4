/**
 * One text format for every report that the user reads in the log, whichever side wrote it.
 *
 * A report names its module and what that is for. A problem says what happened, why, and what
 * to do, with the place in the interface. What is merely off or not set up yet is no warning,
 * and no sentence is about an internal identifier.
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

export interface ChecklistItem {
  state: keyof typeof MARK;
  label: string;
  detail?: string;
  hint?: string;
}

export interface Problem {
  what: string;
  where?: string;
  why?: string;
  /** Several are alternatives. */
  how?: string | string[];
}

/** `duty` is one sentence for a lay reader. */
function title(name: string, duty?: string): string {
  return `【${name}】${duty ? `（${duty}）` : ''}`;
}

/** Plug-ins call this too, so items may have gaps. */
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

/** The closing line. It is written even when all is well: an empty log looks the same as a healthy one. */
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

/** All of these return text and write nothing. */
export const OstrelDiag = { MARK, title, checklist, problem, summary };
