/*
 * Answers reads of the store from `values`, writes to it, and tells `live` of the writes. A read
 * has one of several forms, chosen by which query parameters are there: whole texts, histories as
 * ready JSON, the ends of histories, or what changed since a revision. A write is checked in full
 * before `values` gets it, and its result goes both to the subscribers of the stream and back to
 * the sender. The routes keep no state of their own between requests.
 */
import type { HttpBindings } from '@hono/node-server';
import { RESPONSE_ALREADY_SENT } from '@hono/node-server/utils/response';
import { Hono } from 'hono';
import * as v from 'valibot';
import { valueKeyOf, type PlaceInList } from '../../common/parts.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import {
  STORE_CLIENT_HEADER,
  type PartsSnapshot,
  type PartTree,
  type StoreSnapshot,
  type StoreWritten,
} from '../../common/protocol/store.ts';
import { jsonBody, longJson, QueryLimit, QueryNumber, Refused, readJson, readQuery, withMember } from '../http.ts';
import type { Live } from './live.ts';
import { leavePictures, pictureFile } from './pictures.ts';
import type { MessageForm } from './rows.ts';
import type { Values } from './values.ts';

/** The longest value, in characters: 64 MB of plain text, three times that in Chinese. */
const VALUE_LIMIT = 64 * 1024 * 1024;
/**
 * For a whole request, which may carry several values; each of them must also keep to
 * `VALUE_LIMIT`.
 */
const BODY_LIMIT = 256 * 1024 * 1024;

/**
 * A record with any keys, since plug-ins choose them. The library's own record leaves out a `constructor` without a
 * word.
 */
const byKey = <Schema extends v.GenericSchema>(value: Schema) =>
  v.custom<Record<string, v.InferOutput<Schema>>>(
    (given) =>
      given instanceof Object &&
      !Object.hasOwn(given, '__proto__') &&
      Object.values(given).every((each) => v.is(value, each)),
  );

const name = v.pipe(v.string(), v.maxLength(200));
const storeWrite = v.object({
  data: byKey(v.nullable(v.string())),
  parts: v.optional(v.literal(true)),
  save: v.optional(name),
  client: v.optional(name),
  bases: v.optional(byKey(v.array(name))),
  after: v.optional(v.array(name)),
});

const text = v.optional(v.string());
const storeQuery = v.object({
  parts: QueryNumber,
  history: text,
  before: text,
  after: text,
  limit: QueryLimit,
  pictures: v.optional(v.literal('apart')),
  key: text,
});

const pictureQuery = v.object({ message: v.string(), is: v.string() });

/** The store endpoint and its live stream. */
export function storeRoutes(values: Values, live: Live) {
  const routes = new Hono<{ Bindings: HttpBindings }>();

  routes.get(ROUTES.store, (c) => {
    const { parts, history, before, after, limit, pictures, key } = readQuery(c, storeQuery);
    // Read before any data: if something were written in between, asking for changes since this
    // number would give it again rather than miss it.
    const rev = values.revision();
    if ((parts ?? history ?? after) === undefined)
      return longJson(c, {
        ok: true,
        rev,
        data: values.texts(key === undefined ? undefined : [key]),
      } satisfies StoreSnapshot);
    // A request may name several histories, and `queries` gives them all, or undefined if there is
    // none.
    const histories = c.req.queries('history');
    // Plug-ins have the page stand still for this.
    if (!pictures && !limit && before === undefined && (histories ?? after) !== undefined) {
      const head = { ok: true, rev, damage: values.damage } satisfies Omit<PartsSnapshot, 'parts'>;
      // `after` is surely there, since the condition needs one of the two and it is reached only
      // without `histories`.
      const json = values.historiesJson(histories ?? values.historyNames(after!));
      return jsonBody(c, withMember(head, 'parts', [...json]));
    }
    const bare = new Set<string>();
    const form = pictures && leavePictures(bare);
    // Named histories go before `after`, and `after` before `parts`. `form` fills `bare` while it
    // runs, so the answer may list `bare` only once this is done.
    const found =
      histories !== undefined
        ? endsBefore(values, histories, c.req.queries('before'), limit, form)
        : after !== undefined
          ? values.historiesAfter(after, limit ?? Infinity, form)
          : changesSince(values, parts ?? 0, form);
    return longJson(c, {
      ok: true,
      rev,
      damage: values.damage,
      ...found,
      ...(pictures && { bare: [...bare] }),
    } satisfies PartsSnapshot);
  });

  routes.get(ROUTES.picture, (c) => {
    const { message, is } = readQuery(c, pictureQuery);
    // Looked up by fingerprint in the message's present text, so the address of a replaced picture
    // gives 404, not the new picture.
    const picture = pictureFile(values.part(message), is);
    if (!picture) throw new Refused(404, 'NO_PICTURE', '这张图片已经不在了。');
    return c.body(picture.bytes, 200, { 'content-type': picture.type });
  });

  routes.post(ROUTES.store, async (c) => {
    // Which value made the body too large isn't known here, so the refusal names no key and gives
    // the limit, 256 MB, as the size.
    const body = await readJson(c, storeWrite, BODY_LIMIT).catch((error) => {
      throw error instanceof Refused && error.status === 413 ? tooLarge(BODY_LIMIT) : error;
    });
    // Runs before the write, so one value that is too long refuses the whole request. Null and
    // empty texts pass.
    for (const [key, value] of Object.entries(body.data)) {
      if (value && value.length > VALUE_LIMIT) throw tooLarge(value.length, key);
    }
    const from = c.req.header(STORE_CLIENT_HEADER) ?? body.client ?? '';
    const { rev, data, late } = values.write(body);
    // The whole texts come from a function, so they are read only if `live` calls it. The set
    // names a value once, however many of its parts were written.
    if (rev > 0) live.publish({ data, from, rev }, () => values.texts([...new Set(Object.keys(data).map(valueKeyOf))]));
    return c.json({ ok: true, rev, ...(Object.keys(late).length > 0 && { late }) } satisfies StoreWritten);
  });

  routes.get(ROUTES.storeStream, (c) => {
    const { client = '', parts, alive } = c.req.query();
    // Being in the query is enough for `parts` and `alive`, even with an empty text.
    const subscriber = { client, parts: parts !== undefined, alive: alive !== undefined };
    live.subscribe(c.env.outgoing as import('node:http').ServerResponse, subscriber);
    // `live` has Node's own response, so Hono must not send another one.
    return RESPONSE_ALREADY_SENT;
  });

  return routes;
}

/** Answers with the last messages of each history, before one that may be named by its place, a blank, and its name. */
function endsBefore(
  values: Values,
  histories: readonly string[],
  before: readonly string[] = [],
  limit = Infinity,
  form?: MessageForm,
) {
  const parts: PartTree = {};
  const cut: string[] = [];
  for (const [at, history] of histories.entries()) {
    // `before` goes by position: the second one belongs to the second history. Without one, the
    // place is infinity, so reading starts at the very end.
    const { messages, hasMore } = values.earlier(history, placeFrom(before[at] ?? 'Infinity '), limit, form);
    parts[history] = Object.fromEntries(messages);
    if (hasMore) cut.push(history);
  }
  return { parts, cut };
}

/**
 * '12.5 abc' becomes [12.5, 'abc']. Only the first blank divides, so a name may have blanks
 * itself.
 */
const placeFrom = (text: string): PlaceInList => [Number.parseFloat(text), text.slice(text.indexOf(' ') + 1)];

function changesSince(values: Values, rev: number, form?: MessageForm) {
  // Revision 0, or null from `since`, leads to the whole outline. No changes at all is still an
  // object, and so stays an answer with `parts`.
  const parts = rev > 0 ? values.since(rev) : null;
  return parts ? { parts } : { whole: true as const, ...values.outline(form) };
}

function tooLarge(length: number, key?: string) {
  // Rounded up, so that a value one character over the limit is said to have 65 MB, not 64 of at
  // most 64.
  const size = Math.ceil(length / 1024 / 1024);
  return new Refused(
    413,
    'KEY_TOO_LARGE',
    `有一项数据约 ${size} MB，单项最多 ${VALUE_LIMIT / 1024 / 1024} MB`,
    key ? { key } : {},
  );
}
