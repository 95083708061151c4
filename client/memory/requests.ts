/** Requests to the local server's memory. */
import { ROUTES } from '../../common/protocol/routes.ts';
import { isRecord, parseJson } from '../base/json.ts';
import { fetchOwn } from '../platform/admission.ts';

const MEMORY_ITEMS_TIMEOUT_MS = 15_000;
const MEMORY_ITEMS_PROBE_TIMEOUT_MS = 3000;

/** The server has refused, or hasn't answered. */
export class MemoryRequestError extends Error {
  constructor(message: string, status?: number) {
    super(message);
    this.status = status;
  }
  /** Missing when no reply came. */
  readonly status?: number;
}

/** With a `body` it is a POST. */
export async function memoryItemsFetch<Reply>(
  url: string,
  body?: object,
  timeoutMs = MEMORY_ITEMS_TIMEOUT_MS,
): Promise<Reply> {
  const response = await fetchOwn(url, {
    signal: AbortSignal.timeout(timeoutMs),
    ...(body && { method: 'POST', headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }),
  }).catch((error: Error) => {
    throw new MemoryRequestError(error.message);
  });
  const reply = parseJson(await response.text().catch(() => ''));
  if (response.ok && isRecord(reply) && reply.ok !== false) return reply as Reply;
  throw new MemoryRequestError(reply?.message || `HTTP ${response.status}`, response.status);
}

let probe: Promise<boolean> | null = null;

/** Whether the server has a memory: asked once, since every turn would wait for the answer. */
export const memoryItemsProbe = (): Promise<boolean> =>
  (probe ??= memoryItemsFetch(`${ROUTES.memoryIndex}/status`, undefined, MEMORY_ITEMS_PROBE_TIMEOUT_MS)
    .then(() => true)
    .catch(() => false));

/** After a failed answer. The server may have been busy, or not there yet. */
export async function probeMemoryAgain() {
  if (!(await memoryItemsProbe())) probe = null;
}
