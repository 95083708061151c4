/** Requests to the local server's memory. */
import { ROUTES } from '../../common/protocol/routes.ts';
import { fetchFromServer, recordIn } from '../platform/server/ask.ts';

/** The prompt waits for the search, and each save for the one before. */
const MEMORY_ITEMS_TIMEOUT_MS = 15_000;
/** The first turn waits for the answer whether the server has a memory. */
const MEMORY_ITEMS_PROBE_TIMEOUT_MS = 3000;

/** Thrown when the server has refused a request, or hasn't answered. */
export class MemoryRequestError extends Error {
  constructor(message: string, status?: number, isMissing = false) {
    super(message);
    this.status = status;
    this.isMissing = isMissing;
  }
  /** The HTTP status; missing when no reply came. */
  readonly status?: number;
  /** Whether the server itself has said that it has no memory. */
  readonly isMissing: boolean;
}

/** With these, a server refuses what it doesn't know. */
const UNKNOWN_ROUTE = [404, 501];

/** Reads from the server's memory, or posts `json` to it. Rejects with a `MemoryRequestError`. */
export async function memoryItemsFetch<Reply>(
  url: string,
  json?: object,
  timeoutMs = MEMORY_ITEMS_TIMEOUT_MS,
): Promise<Reply> {
  const signal = AbortSignal.timeout(timeoutMs);
  const response = await fetchFromServer(url, { json, signal }).catch((error: Error) => {
    throw new MemoryRequestError(error.message);
  });
  const reply = await recordIn<Reply & { ok?: boolean; message?: string }>(response).catch(() => null);
  if (response.ok && reply && reply.ok !== false) return reply;
  // A proxy answers with a page of its own while the server is away.
  const isMissing = reply !== null && UNKNOWN_ROUTE.includes(response.status);
  throw new MemoryRequestError(reply?.message || `HTTP ${response.status}`, response.status, isMissing);
}

/** Whether the server has a memory; `unknown` while it hasn't answered: it may be slow, or start just now. */
type Availability = 'available' | 'unavailable' | 'unknown';

let probe: Promise<Availability> | null = null;

/** How long a failure counts. Without that, every turn would wait for an answer. */
const FAILURE_MS = 30_000;

export const memoryItemsProbe = (): Promise<Availability> =>
  (probe ??= memoryItemsFetch(`${ROUTES.memoryIndex}/status`, undefined, MEMORY_ITEMS_PROBE_TIMEOUT_MS)
    .then(() => 'available' as const)
    .catch(({ isMissing }: MemoryRequestError) => {
      const failed = probe;
      setTimeout(() => probe === failed && (probe = null), FAILURE_MS);
      return isMissing ? 'unavailable' : 'unknown';
    }));

/** Lets the next caller ask again at once after a failure: the server may have been busy, or not there yet. */
export async function probeMemoryAgain() {
  if ((await memoryItemsProbe()) !== 'available') probe = null;
}
