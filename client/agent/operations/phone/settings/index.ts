/** The phone section of the settings, and what opens from it. */
import { settingsSections } from '../../../../settings/frame/sections.ts';
import { byId } from '../../../../ui/elements.ts';
import { startScreenWatch } from '../watch.ts';
import { startBackendPanel } from './backend-panel.ts';
import { refreshShownBackends, startBackendSection } from './backends-section.ts';
import { startFolderGrant } from './folder.ts';
import { refreshOverlayStatus, startOverlaySection } from './overlay-section.ts';
import { refreshAgentPermStatus, startPermissionSheet } from './permission-sheet.ts';

export function startPhoneSettings() {
  startBackendSection();
  startBackendPanel();
  startPermissionSheet();
  startFolderGrant();
  startOverlaySection();
  startScreenWatch();
  for (const event of [settingsSections.opened, settingsSections.tabChosen]) event.add(refreshInSight);
  // A page of the system, where the user has perhaps allowed something, leads back here.
  document.addEventListener('visibilitychange', () => document.hidden || refreshInSight());
}

/** Asks the phone anew, if the user sees the answers. Also what has opened from the section lies above it. */
function refreshInSight() {
  if (!byId('agentPhoneSection').checkVisibility()) return;
  refreshShownBackends();
  void refreshAgentPermStatus();
  void refreshOverlayStatus();
}
