import { escapeHtml } from '../../base/html.ts';
import { achievementsHost } from '../../plugins/host/host.ts';
import { closeOverlay, view } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { DEFS } from './definitions.ts';
import { openAchievements, startAchievementsPage } from './page.ts';
import { evaluate, followAchievements, isUnlocked, listAchievements, refresh, unlock } from './records.ts';

export function startAchievements() {
  startAchievementsPage();
  controls.achievements.provide(openAchievements);
  achievementsHost.provide(OstrelAchievements);
  void followAchievements();
}

/** For plug-ins and the phone shell. */
export const OstrelAchievements = {
  DEFS,
  list: listAchievements,
  unlock,
  isUnlocked,
  evaluate,
  open: openAchievements,
  close: () => void (view.overlay === 'achievements' && closeOverlay()),
  /** Also while the page fades out. */
  isOpen: (): boolean => !document.getElementById('achievementsOverlay')!.classList.contains('hidden'),
  refresh,
  esc: escapeHtml,
};
