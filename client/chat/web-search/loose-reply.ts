/** Reads the reply of a search service that nobody has described. */
import { isRecord } from '../../base/json.ts';
import { textOf, type SearchResult, type SearchResultSet } from './results.ts';

const NAMES: Readonly<Record<keyof SearchResult, readonly string[]>> = {
  title: ['title', 'name', 'headline', 'subject'],
  url: ['url', 'link', 'href', 'uri', 'sourceUrl'],
  content: ['content', 'text', 'snippet', 'summary', 'description', 'body', 'excerpt'],
  date: ['date', 'publishedDate', 'datePublished', 'published_date', 'published_at'],
};

/** Where services keep their results; the first path is the reply itself. */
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

/** How deep results are looked for in other places. */
const DEPTH = 3;

/** A path that leads to a list is believed, also when the list is empty. */
export function parseLooseSearchPayload(payload: any, path = ''): SearchResultSet {
  const chosen = path && follow(payload, path);
  const list = Array.isArray(chosen) ? chosen : findResults(payload);
  return {
    answer: (textOf(payload?.answer) || textOf(payload?.data?.answer)).trim(),
    items: list.filter(isResult).map((entry) => ({
      title: read(entry, 'title'),
      url: read(entry, 'url'),
      content: read(entry, 'content'),
      date: read(entry, 'date'),
    })),
  };
}

const findResults = (payload: unknown): unknown[] =>
  PLACES.map((place) => follow(payload, place)).find(holdsResults) ?? search(payload, DEPTH) ?? [];

const follow = (value: any, path: string): unknown =>
  path
    .split('.')
    .filter(Boolean)
    .reduce((inner, name) => inner?.[name], value);

const read = (entry: Record<string, unknown>, part: keyof SearchResult) =>
  textOf(NAMES[part].map((name) => entry[name]).find((value) => textOf(value).trim()));

const isResult = (entry: unknown): entry is Record<string, unknown> =>
  isRecord(entry) && Boolean(read(entry, 'url') || read(entry, 'title'));

const holdsResults = (value: unknown): value is unknown[] => Array.isArray(value) && value.some(isResult);

function search(value: unknown, depth: number): unknown[] | null {
  if (depth === 0 || typeof value !== 'object' || value === null) return null;
  for (const inner of Object.values(value)) {
    const found = holdsResults(inner) ? inner : search(inner, depth - 1);
    if (found) return found;
  }
  return null;
}
