/** The log in the settings: its controls, and when it follows the server. */
import { settingsSections } from '../../settings/frame/sections.ts';
import { whileBusy } from '../../ui/busy.ts';
import { onSearch } from '../../ui/composition.ts';
import { byId } from '../../ui/elements.ts';
import { emptyByEscape } from '../../ui/keyboard.ts';
import { draw } from '../../ui/template.ts';
import { exportLogs } from './export.ts';
import { hideChatSwitch, levelPills, searchInput, tagSelect } from './filter.ts';
import { clearLog, LogViewer } from './viewer.ts';

const SEARCH_PAUSE_MS = 400;

export function startLogTab() {
  const loadAll = () => void LogViewer.refresh(true);
  // The pending search. Each input cancels the one before, so a load starts only once the typing
  // has rested for `SEARCH_PAUSE_MS`.
  let typing: ReturnType<typeof setTimeout> | undefined;

  levelPills.addEventListener('click', ({ target }) => {
    const pill = (target as Element).closest('button');
    if (!pill) return;
    // The attribute itself holds the choice: `chosenFilter` reads it from the pill, so it must
    // change before `loadAll`.
    pill.ariaPressed = String(pill.ariaPressed !== 'true');
    loadAll();
  });
  for (const choice of [tagSelect, hideChatSwitch]) choice.addEventListener('change', loadAll);
  onSearch(searchInput, () => {
    clearTimeout(typing);
    typing = setTimeout(loadAll, SEARCH_PAUSE_MS);
  });
  emptyByEscape(searchInput, loadAll);
  byId('logRefreshBtn').addEventListener('click', loadAll);
  byId('logClearBtn').addEventListener('click', clearLog);
  const exportButton = byId('logExportBtn');
  const say = (text: string) => draw(byId('logPageMeta'), text);
  exportButton.addEventListener('click', () => void whileBusy(exportButton, () => exportLogs(say)));

  // A tab can be chosen while the settings are still hidden, and they can open with this tab
  // already chosen. Both events therefore ask `isVisible`. Closing doesn't ask, since the tab may
  // still be in sight at that moment.
  const follow = () => (LogViewer.isVisible() ? LogViewer.open() : LogViewer.close());
  settingsSections.tabChosen.add(follow);
  settingsSections.opened.add(follow);
  settingsSections.closing.add(LogViewer.close);
}
