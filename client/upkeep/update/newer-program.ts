/**
 * Notices that the program has been updated since this page was loaded, and loads the page anew if the user loses nothing
 * by that.
 */
import type { ServerAlive } from '../../../common/protocol/store.ts';
import { workingRuns } from '../../agent/run.ts';
import { port } from '../../base/port.ts';
import { activeReplyAborts } from '../../chat/turn/turn.ts';
import { isReadingEnd } from '../../conversation/history/history-scroll.ts';
import { BUILD, loadBuild } from '../../head/build.ts';
import { signOfLife } from '../../platform/server/contact.ts';
import { hasUnsentSpeech } from '../../speech/input/dictation.ts';
import { isSpeaking } from '../../speech/output/playback.ts';
import { state } from '../../state/app-state.ts';
import { openUnsent } from '../../state/unsent.ts';
import { view } from '../../state/view.ts';
import { openLayers } from '../../ui/layers.ts';

/** What is older than the installed program: this page, or the server, which has run on since the update. */
type Outdated = 'page' | 'server' | null;

let outdated: Outdated = null;
export const whatIsOutdated = () => outdated;
export const outdatedChanged = port<[]>('[Update] 显示更新提示时出错:');

/** The build that the page was last compared with. */
let seen = BUILD;

/** Compares this page with the server, and with the page that it would deliver now. Older servers don't name that one. */
export function compareWith({ version, page = '' }: Partial<ServerAlive>, ownVersion: string) {
  const isOld = Boolean(BUILD && page && page !== BUILD);
  // Later, the user may be reading. Behind other tabs, nobody sees the page load.
  const isGoodMoment = page !== seen || document.hidden;
  if (page) seen = page;
  if (isOld && isGoodMoment && !isInUse() && loadBuild(page)) return;
  const found = isOld ? 'page' : version && version !== ownVersion ? 'server' : null;
  if (found === outdated) return;
  outdated = found;
  outdatedChanged.call();
}

export const followProgram = (ownVersion: string) => signOfLife.add((alive) => compareWith(alive, ownVersion));

/** Whether the user would lose something, or their place, if the page were loaded anew. */
function isInUse(): boolean {
  const { text, picture, pictureFile } = openUnsent();
  const isWriting = Boolean(text.trim() || picture || pictureFile || focusedText());
  const isBusy =
    activeReplyAborts.size > 0 ||
    workingRuns().length > 0 ||
    isSpeaking() ||
    state.voiceState === 'listening' ||
    hasUnsentSpeech();
  return isWriting || isBusy || view.page !== null || openLayers().length > 0 || !isReadingEnd();
}

const focusedText = () => (document.activeElement as Partial<HTMLInputElement> | null)?.value;
