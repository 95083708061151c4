/** Finds what a service says in its error reply. Each has its own form, hence `any`, and relays pass on those of others. */
import { SERVICES } from '../../../common/services.ts';
import { asText, isRecord, parseJson } from '../json.ts';
import { cutText } from '../text.ts';

// Some error responses are megabytes long.
const MAX_MESSAGE = 2000;
const MAX_SEARCHED = 20_000;
/** Beyond that, a text may take the browser seconds to parse. */
const MAX_PARSED = 1_000_000;
const MAX_ENTRIES = 10;
/** The longest text from a place that isn't meant for messages alone: it may quote the conversation. */
const MAX_QUOTED = 300;
/** A relay's reply may hold the reply of the next one. */
const MAX_DEPTH = 8;

/** The JSON of an error reply, which some services write as an event of a stream; null for any other text. */
export const parseErrorReply = (rawText: string): any =>
  rawText.length > MAX_PARSED ? null : (parseJson(rawText) ?? parseJson(/^data:(.+)/m.exec(rawText)?.[1] ?? ''));

/** The provider's own error message, to show to the user. Empty without one. */
export function extractProviderErrorMessage(payload: any, rawText = ''): string {
  const [words = ''] = wordsIn(payload ?? rawText);
  return cutText(words, payload === null ? MAX_QUOTED : MAX_MESSAGE);
}

/** Services write pages of advice in their errors. The alert should still fit on a phone. */
const LONGEST_QUOTE = 200;
/** What takes room in an error and tells the user nothing: where to read more, and numbers for the service's staff. */
const NOISE = /\b(For|To) [^.:]{0,60}: ?https?:\/\/\S+\s*|\s*\(?[Rr]equest id: ?[\w-]+\)?/g;

/** The end of the sentence that is under way at the longest quote: it often says what to do. */
const WITH_SENTENCE = new RegExp(`^[^]{${LONGEST_QUOTE},${LONGEST_QUOTE + 150}}?([。！？\\n]|[.!?](?=\\s|$))`);

/** A service's words, short enough for an alert, and with the part that tells something. */
export function quoteOf(words: string): string {
  if (words.length <= LONGEST_QUOTE) return words;
  const told = words.replace(NOISE, '').trim();
  if (told.length <= LONGEST_QUOTE) return told;
  const sentences = WITH_SENTENCE.exec(told)?.[0].trim();
  if (!sentences) return `${cutText(told, LONGEST_QUOTE)}…`;
  return sentences === told ? told : `${sentences} …`;
}

/** All texts and codes of an error response, to match patterns against. */
export function getApiErrorText(payload: any, rawText = ''): string {
  const { error, type, code, base_resp, detail } = payload ?? {};
  // The code 0 means success.
  const codes = [error?.code, error?.type, type, code, base_resp?.status_code, detail?.error?.code].map((value) =>
    asText(value || ''),
  );
  return [wordsOf(payload), ...codes, plainWords(rawText)].filter(Boolean).join(' ').slice(0, MAX_SEARCHED);
}

/** The first messages in a reply. Those that quote the whole conversation leave room for the codes. */
function wordsOf(reply: unknown): string {
  let text = '';
  for (const words of wordsIn(reply)) {
    text += text ? ` ${words}` : words;
    if (text.length > MAX_SEARCHED / 2) break;
  }
  return text.slice(0, MAX_SEARCHED / 2);
}

/** Where a sentence stands beside a message that says nothing, such as "Provider returned error". */
const ASIDES = ['details', ...Object.values(SERVICES).flatMap(({ reason }) => reason ?? [])].map((path) =>
  path.split('.'),
);

/** The members that hold the message, or a record with it. Of several, the first says most. */
const MEMBERS = ['base_resp', 'status_msg', 'error', 'errors', 'message', 'detail', 'msg'];
/** What other services call theirs, such as "error_msg" or "Message". But "messages" are the conversation's. */
const OTHER_MEMBERS = /(msg|message|error|reason|description|^response)$/i;

/** The messages in a reply, the most telling first. */
function* wordsIn(reply: unknown, depth = 0): Generator<string> {
  if (depth > MAX_DEPTH) return;
  if (typeof reply === 'string') {
    const inner = parseErrorReply(reply);
    if (inner && typeof inner === 'object') yield* wordsIn(inner, depth + 1);
    else if (plainWords(reply)) yield plainWords(reply);
  } else if (Array.isArray(reply)) {
    for (const entry of reply.slice(0, MAX_ENTRIES)) yield* wordsIn(entry, depth + 1);
  } else if (isRecord(reply)) {
    for (const path of ASIDES) {
      const aside: unknown = path.reduce((value, name) => value?.[name], reply);
      if (isSentence(aside)) for (const words of wordsIn(aside, depth + 1)) yield cutText(words, MAX_QUOTED);
    }
    const others = Object.keys(reply).filter((name) => OTHER_MEMBERS.test(name) && !MEMBERS.includes(name));
    for (const name of [...MEMBERS, ...others])
      for (const words of wordsIn(reply[name], depth + 1)) yield placeOf(reply) + words;
  }
}

/** Most services only have the name of a field there. */
const isSentence = (value: unknown): value is string => typeof value === 'string' && /\s|[^\0-\x7F]/.test(value);

export const isWebPage = (text: string): boolean => /^\s*<[!a-z]/i.test(text);

/** A text without white space around it. Of a web page, only its heading. */
const plainWords = (text: string): string =>
  (isWebPage(text) ? (/<(?:title|h1)>([^<]+)/i.exec(text)?.[1] ?? '') : text).trim();

/** The field that a schema's check complains of, which its message doesn't name. */
const placeOf = ({ loc }: Record<string, any>): string =>
  Array.isArray(loc) && loc.length > 1 ? `${loc.slice(1).join('.')}: ` : '';
