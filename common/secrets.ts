/** Reads the user's API keys, called secrets, as they are stored: page and server must find the same ones. */
import { isRecord, parseJson } from './json.ts';

export function secretText(value: unknown): string {
  return typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? '').trim();
}

/** The keys of providers, by the providers' ids. */
export function parseKeyMap(text = ''): Record<string, string> {
  const map = parseJson(text);
  return isRecord(map) ? Object.fromEntries(Object.entries(map).map(([id, key]) => [id, secretText(key)])) : {};
}
