/** Ways into the settings that lead to one tab, or to single sections of it. */
import { isNarrow } from '../../base/layout.ts';
import { openOverlay } from '../../state/view.ts';
import { playAnimation } from '../../ui/motion.ts';
import { openModelPageForAnchor } from '../models/navigation.ts';
import { leaveWizard } from '../models/wizard/index.ts';
import { openSectionSubpage } from './subpage.ts';
import { slideIn, switchSettingsTab, syncSettingsTitle } from './tabs.ts';

/** Opens the settings at a tab, and at the element with the given id if there is one. */
export function openSettingsAt(tabId: string, anchorId?: string) {
  leaveWizard(() => {
    openTab(tabId);
    if (anchorId) {
      if (tabId === 'tab-model') openModelPageForAnchor(anchorId);
      pointOut(anchorId);
    }
    slideIn();
  });
}

/** Opens the settings with these sections of a tab. A narrow page shows nothing else, a wide one the whole tab. */
export function openSettingsSection(tabId: string, sectionIds: readonly [string, ...string[]], title: string) {
  openTab(tabId);
  if (isNarrow() && openSectionSubpage(sectionIds, title)) syncSettingsTitle();
  else pointOut(sectionIds[0]);
  slideIn();
}

function openTab(tabId: string) {
  openOverlay('settings');
  switchSettingsTab(tabId);
}

/** Scrolls to the section around an element, and lets it flash. */
function pointOut(id: string) {
  const target = document.getElementById(id);
  const section = target?.closest('.set-section') ?? target;
  if (!section) return;
  section.scrollIntoView({ block: 'start' });
  playAnimation(section, 'mm-target-flash');
}
