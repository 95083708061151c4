import type { ChatMessage } from '../client/state/records.ts';

/** A message whose text is its id, unless `more` says otherwise. */
export const message = (id: string, role: ChatMessage['role'], more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  role,
  text: id,
  timestamp: '',
  ...more,
});
