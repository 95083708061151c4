/** One user message on its way to the persona's committed reply. */
export { handleUserInput } from './driver.ts';
export { turnEvents, type TurnEvent, type TurnKey, type TurnOutcome, type TurnPhase } from './events.ts';
export { activeReplyAborts, pendingAutomaticVoiceMessageIds, stopAiReply } from './running.ts';
