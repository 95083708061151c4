/** One user message on its way to the persona's committed reply. */
export { handleUserInput } from './driver.ts';
export { turnEvents, type TurnEvent } from './events.ts';
export { activeReplyAborts, pendingAutomaticVoiceMessageIds, stopAiReply, stopRepliesOf } from './running.ts';
