import { ROUTES } from '../../../common/protocol/routes.ts';
import type { StoreMessage } from '../../../common/protocol/store.ts';
import { parseJson } from '../../base/json.ts';

/** The browser gives up a stream that was refused, but a server that is being updated comes back. */
const REOPEN_MS = 10_000;

export type LiveEvent = 'connected' | 'cutOff' | StoreMessage;

/** Keeps a stream open. The server leaves out what the client named `listener` has written itself. */
export function openEventStream(listener: string, tell: (event: LiveEvent) => void) {
  const stream = new EventSource(`${ROUTES.storeStream}?parts=1&client=${encodeURIComponent(listener)}`);
  stream.onopen = () => tell('connected');
  stream.onmessage = ({ data }) => {
    const message = parseJson(data);
    if (typeof message?.type === 'string') tell(message as StoreMessage);
  };
  stream.onerror = () => {
    tell('cutOff');
    if (stream.readyState === EventSource.CLOSED) setTimeout(() => openEventStream(listener, tell), REOPEN_MS);
  };
}
