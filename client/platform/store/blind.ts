import type { StorePatch } from '../../../common/protocol.ts';

type WithId = { id: string };

/**
 * What of `blind` can be added to `data` without replacing anything: keys that `data`
 * lacks, and list records whose ids it doesn't know. Deletions add nothing.
 */
export function fillGaps(data: Record<string, string>, blind: StorePatch): Record<string, string> {
  const fills: Record<string, string> = {};
  for (const [key, value] of Object.entries(blind)) {
    if (value === null) continue;
    const text = key in data ? withUnknownRecords(data[key] as string, value) : value;
    if (text !== null) fills[key] = text;
  }
  return fills;
}

function withUnknownRecords(text: string, blindText: string): string | null {
  const list = records(text);
  const ids = new Set(list?.map((record) => record.id));
  const unknown = records(blindText)?.filter((record) => !ids.has(record.id)) ?? [];
  return list && unknown.length > 0 ? JSON.stringify([...list, ...unknown]) : null;
}

/** The text's list of records with ids, or null for anything else. */
function records(text: string): WithId[] | null {
  try {
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) && value.every((entry) => typeof entry?.id === 'string') ? value : null;
  } catch {
    return null;
  }
}
