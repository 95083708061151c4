/** How a search service is asked that the user describes in the settings. */
import { parseJson } from '../../base/json.ts';
import type { Settings } from '../../state/settings/defaults.ts';
import { bearerHeaders } from '../models/base-url.ts';

// Behind a single brace, a second one is the end of the object around it.
const PLACEHOLDER = /\{\{(query|count|key)\}\}?|\{(query|count|key)\}/g;

/** The user's template with the search filled in. What doesn't give JSON is passed over. */
export function customBody(
  template: string,
  query: string,
  { maxResults, key }: { maxResults: number; key: string },
): unknown {
  const values: Record<string, string> = {
    query: insideJsonText(query),
    count: String(maxResults),
    key: insideJsonText(key),
  };
  const filled = template.replace(PLACEHOLDER, (_, double, single) => values[double ?? single]!);
  return parseJson(filled) ?? { query, count: maxResults };
}

const insideJsonText = (text: string) => JSON.stringify(text).slice(1, -1);

type AuthSettings = Pick<Settings, 'searchCustomAuth' | 'searchCustomAuthHeader'>;

export function customHeaders(
  { searchCustomAuth, searchCustomAuthHeader }: AuthSettings,
  key: string,
): Record<string, string> {
  const styles: Record<string, Record<string, string>> = {
    raw: { [searchCustomAuthHeader.trim() || 'Authorization']: key },
    'x-api-key': { 'x-api-key': key },
    none: {},
  };
  return { ...(styles[searchCustomAuth] ?? bearerHeaders(key)), 'Content-Type': 'application/json' };
}
