/*
 * Stores the new voice state first, so that listeners read it.
 */
import { state, type AppState } from './app-state.ts';
import { changes } from './changes.ts';

export function setVoiceState(voiceState: AppState['voiceState']) {
  state.voiceState = voiceState;
  changes.voiceState.call();
}
