/** The market's line about installs, which otherwise says what the list shows. */
import { dlTasks, isFinished } from '../install/tasks.ts';
import { installNews, type News } from '../news.ts';
import { draw, html } from '../../ui/template.ts';

/** What has come of the last install, until the user looks for something else. */
let outcome: News | null = null;
let progress: News | null = null;

export function startHint() {
  installNews.add((news) => {
    if (news.tone === 'dim') progress = news;
    else [outcome, progress] = [news, null];
  });
}

export function forgetNews() {
  outcome = null;
  progress = null;
}

/** What is dim in `summary` gives way to news. */
export function drawHint(...summary: News[]) {
  const warnings = [...dlTasks.values()]
    .filter((task) => task.warning && !isFinished(task))
    .map(({ warning }): News => ({ text: warning, tone: 'warn' }));
  const news = [outcome, progress].filter((each) => each !== null);
  const lines = [...warnings, ...summary.filter(({ tone }) => tone !== 'dim' || news.length === 0), ...news];
  draw(
    document.getElementById('marketHint')!,
    lines.map(({ text, tone }) => html`<p class="text-${tone}">${text}</p>`),
  );
}
