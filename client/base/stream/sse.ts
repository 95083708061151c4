import { ClientApiError } from '../errors/client-api-error.ts';
import { inferApiErrorCode, reportsFailure, retryDelayIn } from '../errors/reply-errors.ts';
import { extractProviderErrorMessage } from '../errors/reply-words.ts';
import { parseJson } from '../json.ts';
import { readPieces, type ByteReader } from './read-stream.ts';

/** One server-sent event. */
export interface SseEvent {
  event: string | null;
  data: string;
}

/** Reads a stream to its end and calls `onEvent` with each event as soon as it is complete. */
export async function readSse(
  reader: ByteReader,
  onEvent: (event: SseEvent) => void,
  idleTimeoutMs = 0,
): Promise<void> {
  const decoder = new TextDecoder();
  let unfinished = '';
  let name: string | null = null;
  let data: string[] = [];

  function readLine(line: string) {
    if (line.endsWith('\r')) line = line.slice(0, -1);
    if (line === '') endEvent();
    else if (line.startsWith('event:')) name = line.slice('event:'.length).trim();
    else if (line.startsWith('data:')) {
      // Some gateways leave out the blank line between events.
      if (data.length === 1 && parseSseData(data[0]!)) endEvent();
      data.push(line.slice('data:'.length).replace(/^ /, ''));
    }
  }

  function endEvent() {
    if (data.length > 0) onEvent({ event: name, data: data.join('\n') });
    name = null;
    data = [];
  }

  for await (const piece of readPieces(reader, idleTimeoutMs)) {
    const [rest = '', ...lines] = decoder.decode(piece, { stream: true }).split('\n');
    unfinished += rest;
    for (const line of lines) {
      readLine(unfinished);
      unfinished = line;
    }
  }
  // Some providers close the connection without the final line feeds.
  if (unfinished.startsWith('data:')) readLine(unfinished);
  endEvent();
}

/** The JSON object in an event's data; null for the closing "[DONE]" and for anything else. */
export function parseSseData(data: string): any {
  const value = parseJson(data);
  return value && typeof value === 'object' ? value : null;
}

/** The event's JSON object or null. Throws when the event reports a failure; otherwise the reply so far would count as complete. */
export function readPayload({ event, data }: SseEvent): any {
  const payload = parseSseData(data);
  if (event === 'error' || reportsFailure(payload)) throw providerFailure(data);
  return payload;
}

/** A failure that the provider reports in the middle of a stream, in its own words. */
export function providerFailure(report: string): ClientApiError {
  const payload = parseJson(report);
  // The provider had accepted the request, so a failure without a known cause counts as a server error.
  const code = inferApiErrorCode(500, payload, report);
  const words = extractProviderErrorMessage(payload, report);
  return new ClientApiError(code, words, { status: 200, words, retryAfterMs: retryDelayIn(report) });
}
