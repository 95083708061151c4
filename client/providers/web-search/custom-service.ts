/**
 * A search service that the user describes in the settings. Its requests follow their template, and its replies may
 * have any form.
 */
import { isRecord, parseJson, textOf } from '../../base/json.ts';
import type { Settings } from '../../state/settings/defaults.ts';
import { bearerHeaders } from '../base-url.ts';
import { type SearchResult, type SearchResultSet } from './results.ts';

// Placeholders in the user's template. Behind one in single braces, a second closing brace ends the object around it.
const PLACEHOLDER = /\{\{(query|count|key)\}\}?|\{(query|count|key)\}/g;

interface TemplateValues {
  maxResults: number;
  key: string;
}

/** The body of a request: the user's template with the placeholders filled in, if that is valid JSON. */
export const customBody = (template: string, query: string, values: TemplateValues): unknown =>
  filledTemplate(template, query, values) ?? { query, count: values.maxResults };

/** Whether requests can follow a template. */
export const isBodyTemplate = (text: string) => filledTemplate(text, '', { maxResults: 1, key: '' }) !== null;

function filledTemplate(template: string, query: string, { maxResults, key }: TemplateValues): unknown {
  const values: Record<string, string> = {
    query: insideJsonText(query),
    count: String(maxResults),
    key: insideJsonText(key),
  };
  const filled = template.replace(PLACEHOLDER, (_, double, single) => values[double ?? single]!);
  return parseJson(filled);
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

const NAMES: Readonly<Record<keyof SearchResult, readonly string[]>> = {
  title: ['title', 'name', 'headline', 'subject'],
  url: ['url', 'link', 'href', 'uri', 'sourceUrl'],
  content: ['content', 'text', 'snippet', 'summary', 'description', 'body', 'excerpt'],
  date: ['date', 'publishedDate', 'datePublished', 'published_date', 'published_at'],
};

/** The members in which services usually send their results. The empty path is the reply itself. */
const PLACES = [
  '',
  'results',
  'items',
  'data',
  'hits',
  'organic',
  'documents',
  'data.results',
  'data.items',
  'data.value',
  'data.webPages.value',
  'webPages.value',
  'response.results',
  'response.docs',
];

/** How deep the rest of the reply is searched for results. */
const DEPTH = 3;

/** Finds the results in a reply. If the user's `path` leads to a list, that list counts, even when it is empty. */
export function parseLooseSearchPayload(payload: any, path = ''): SearchResultSet {
  const chosen = path && valueAt(payload, path);
  const list = Array.isArray(chosen) ? chosen : findResults(payload);
  return {
    answer: (textOf(payload?.answer) || textOf(payload?.data?.answer)).trim(),
    items: list.filter(isResult).map((entry) => ({
      title: textOfPart(entry, 'title'),
      url: textOfPart(entry, 'url'),
      content: textOfPart(entry, 'content'),
      date: textOfPart(entry, 'date'),
    })),
  };
}

const findResults = (payload: unknown): unknown[] =>
  PLACES.map((place) => valueAt(payload, place)).find(holdsResults) ?? searchDeeper(payload, DEPTH) ?? [];

const valueAt = (value: any, path: string): unknown =>
  path
    .split('.')
    .filter(Boolean)
    .reduce((inner, name) => inner?.[name], value);

const textOfPart = (entry: Record<string, unknown>, part: keyof SearchResult) =>
  textOf(NAMES[part].map((name) => entry[name]).find((value) => textOf(value).trim()));

const isResult = (entry: unknown): entry is Record<string, unknown> =>
  isRecord(entry) && Boolean(textOfPart(entry, 'url') || textOfPart(entry, 'title'));

const holdsResults = (value: unknown): value is unknown[] => Array.isArray(value) && value.some(isResult);

function searchDeeper(value: unknown, depth: number): unknown[] | null {
  if (depth === 0 || typeof value !== 'object' || value === null) return null;
  for (const inner of Object.values(value)) {
    const found = holdsResults(inner) ? inner : searchDeeper(inner, depth - 1);
    if (found) return found;
  }
  return null;
}
