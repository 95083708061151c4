/** The market's line about installs, which otherwise says what the list shows. */
import { withMark } from '../../../ui/outcome.ts';
import { draw, html } from '../../../ui/template.ts';
import { dlTasks, isFinished } from '../install/tasks.ts';
import { installNews, type News } from '../news.ts';

/** Of the last install, until the user looks for something else. The download panel has those of all. */
let latest: News | null = null;

export const startHint = () => installNews.add((news) => void (latest = news));
export const forgetNews = () => void (latest = null);

/** What is dim in `summary` gives way to news. */
export function drawHint(...summary: News[]) {
  const warnings = [...dlTasks.values()]
    .filter((task) => task.warning && !isFinished(task))
    .map(({ warning }): News => ({ text: warning, tone: 'warn' }));
  const lines = [...warnings, ...summary.filter(({ tone }) => tone !== 'dim' || !latest), ...(latest ? [latest] : [])];
  draw(
    document.getElementById('marketHint')!,
    lines.map(({ text, tone }) => html`<p class="text-${tone}">${withMark(text)}</p>`),
  );
}
