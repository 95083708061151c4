/**
 * Everything that plug-ins and other scripts find on the page's global object.
 * `OstrelUiGate` isn't here: the head's gate script publishes it before any module runs.
 */
import { OstrelDiag } from '../common/diagnostics.ts';
import { OstrelReadme } from './base/markdown/index.ts';
import { OstrelOps } from './agent/ops.ts';
import { OstrelMcp } from './agent-exec/mcp/registration.ts';
import { OstrelTags } from './agent/tags.ts';
import { bindFlatDragSort } from './ui/drag-sort/drag-sort.ts';
import { OstrelHost } from './mods/host.ts';
import { OstrelMarket } from './market/index.ts';
import { OstrelMods } from './mods/index.ts';
import { decorateMessageSlots } from './mods/slots/message-actions.ts';
import { slotNames } from './mods/slots/slots.ts';
import { ChatProviders, ChatStream } from './chat/providers/index.ts';
import { runtimeFacts } from './platform/runtime.ts';
import { Store } from './platform/store/index.ts';
import { OstrelAchievements } from './shell/achievements/index.ts';
import { OstrelAnnounce } from './services/announcements/index.ts';
import { OstrelUpdate } from './services/update/index.ts';
import { LogViewer } from './services/log/viewer.ts';
import { OstrelRdVisual } from './shell/display.ts';
import { OstrelTheme } from './shell/theme/index.ts';
import { showCustomAlert, showCustomConfirm, showCustomModal, showCustomPrompt, showToast } from './ui/dialogs.ts';
import { closeOverlayPanel, openOverlayPanel } from './ui/overlay.ts';

const published = {
  Store,
  ChatStream,
  ChatProviders,
  OstrelOps,
  OstrelTags,
  OstrelMcp,
  OstrelMods,
  OstrelMarket,
  OstrelHost,
  OstrelHostSlots: { names: slotNames, decorateMessageSlots },
  decorateMessageSlots,
  OstrelModsDragSort: { bindFlatDragSort },
  __ostrelBindFlatDragSort: bindFlatDragSort,
  OstrelRuntime: runtimeFacts,
  OstrelDiag,
  OstrelTheme,
  OstrelRdVisual,
  OstrelAchievements,
  OstrelReadme,
  OstrelAnnounce,
  OstrelUpdate,
  LogViewer,
  showCustomModal,
  showCustomAlert,
  showCustomConfirm,
  showCustomPrompt,
  showToast,
  openOverlayPanel,
  closeOverlayPanel,
};

declare global {
  interface Window extends Readonly<typeof published> {
    readonly OstrelUiGate?: { ready(): void };
  }
}

Object.assign(window, published);
