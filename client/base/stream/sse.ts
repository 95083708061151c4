import { readPieces, type ByteReader } from './read-chunk.ts';

/** One server-sent event. */
export interface SseEvent {
  event: string | null;
  data: string;
}

/** Reads a stream to its end and hands on each event as soon as it is complete. */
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
    else if (line.startsWith('data:')) data.push(line.slice('data:'.length).replace(/^ /, ''));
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
  // Some providers close without the last line feeds.
  if (unfinished.startsWith('data:')) readLine(unfinished);
  endEvent();
}
