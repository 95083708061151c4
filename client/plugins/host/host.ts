/**
 * What the host offers to plug-ins and to the phone shell, under names that stay. Parts that this page doesn't have are
 * null.
 */
import { list, optional, options, reading, readingIn, record, text } from '../../base/arguments.ts';
import { generateId } from '../../base/ids.ts';
import { port } from '../../base/port.ts';
import { service } from '../../base/service.ts';
import { handleUserInput } from '../../chat/turn/answer.ts';
import { renderLastingText } from '../../conversation/history/message-text.ts';
import { autoNameConversation, refreshAutoConversationTitle } from '../../conversation/lifecycle/auto-title.ts';
import { startNow } from '../../platform/store/index.ts';
import { activeAsrProvider, asrTarget } from '../../providers/speech/input.ts';
import { isTtsConfigured } from '../../providers/speech/output-settings.ts';
import { openSettings } from '../../settings/index.ts';
import { handleMicClick } from '../../speech/input/dictation.ts';
import { startVoicePlaybackOnce, stopActiveVoicePlayback } from '../../speech/output/playback.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { switchConversation } from '../../state/view.ts';
import { showCustomAlert, showCustomConfirm } from '../../ui/dialogs.ts';
import { desktopShell } from './desktop-shell.ts';

/** A plug-in's palette for the theme picker. */
export interface ThemeSpec {
  id: string;
  name?: string;
  /** Three colours for the palette's preview. */
  dots?: string[];
  /** Custom properties of the light page. */
  vars?: Record<string, string>;
}

interface ThemeHost {
  registerTemplate(spec: ThemeSpec): boolean;
  unregisterTemplate(id: string): boolean;
  useTemplate(id: string): unknown;
  restoreTemplate(): unknown;
}

interface AchievementsHost {
  /** Unlocks an achievement. Returns whether this call did it. */
  unlock(id: string, detail?: string): boolean;
}

/** Provided by the code of themes and achievements. */
export const themeHost = service<ThemeHost>();
export const achievementsHost = service<AchievementsHost>();

/** Called once the plug-ins that are on at the page's start have loaded, or have failed to. */
export const firstModsLoaded = port<[]>('[Mod] 插件加载后的整理出错:');

interface SpeakOptions {
  /** The message that is read out. Only one voice at a time is made for it. */
  messageId?: string;
  onStart?(): void;
  /** Called when the voice has come to its end, not when somebody stops it. */
  onEnd?(): void;
}

const speech = {
  get configured(): boolean {
    return isTtsConfigured();
  },
  /** Fails when the voice can't be made. */
  async speak(said: string, { messageId, onStart, onEnd }: SpeakOptions = {}): Promise<{ empty: boolean }> {
    const words = said.trim();
    if (!words) {
      onEnd?.();
      return { empty: true };
    }
    const id = messageId ?? `mod-speech-${Date.now()}`;
    const hasSpoken = await startVoicePlaybackOnce(id, async () => words, { onStart, onEnd });
    return { empty: !hasSpoken };
  },
  async stop() {
    stopActiveVoicePlayback();
  },
};

/** Presses the composer's microphone button if `isTime`. */
function pressMicrophone(isTime: boolean): boolean {
  if (isTime) handleMicClick();
  return isTime;
}

const isListening = () => state.voiceState === 'listening';

const dictation = {
  get configured(): boolean {
    const provider = activeAsrProvider();
    return provider !== null && asrTarget(provider).key !== '';
  },
  get state() {
    return state.voiceState;
  },
  toggle: () => pressMicrophone(true),
  start: () => pressMicrophone(!isListening() && state.voiceState !== 'thinking'),
  stop: () => pressMicrophone(isListening()),
};

const syncConversations = () => changes.conversations.call();

const conversation = (given: unknown): any => (Array.isArray(record(given).messages) ? given : { messages: [] });

export const OstrelHost = {
  version: '1.0.0',
  /** The user's records. Plug-ins read them without waiting: what the page lacks of a history comes when it is read. */
  get state() {
    startNow();
    return state;
  },
  sendUserMessage: handleUserInput,
  newId: generateId,
  autoNameConversation: reading(autoNameConversation, list),
  refreshAutoConversationTitle: reading(refreshAutoConversationTitle, conversation),
  renderFolderList: syncConversations,
  updateCurrentConversationTitle: syncConversations,
  loadConversation: switchConversation,
  renderMessageText: renderLastingText,
  showCustomAlert: reading(showCustomAlert, text, optional, options),
  showCustomConfirm: reading(showCustomConfirm, text, optional, options),
  speech: readingIn(speech, { speak: [text, options] }),
  dictation,
  get theme() {
    return themeHost.current;
  },
  get achievements() {
    return achievementsHost.current;
  },
  get shellBridge() {
    return desktopShell();
  },
  openAppSettings: openSettings,
  /**
   * The page's frame sets this, and the phone app calls it at a press of the back key: it closes what lies on top. False
   * lets the app close.
   */
  systemBack: null as (() => boolean) | null,
};
