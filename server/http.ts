import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import * as v from 'valibot';
import type { Refusal } from '../common/protocol/routes.ts';

/** Thrown by a route or anything it calls; the app replies with it as JSON. */
export class Refused extends Error {
  constructor(
    status: ContentfulStatusCode,
    code: string,
    message: string,
    extra: Pick<Refusal, 'key' | 'advice' | 'needHost'> = {},
  ) {
    super(message);
    this.status = status;
    this.body = { ok: false, code, message, ...extra };
  }
  readonly status: ContentfulStatusCode;
  readonly body: Refusal;
}

/**
 * The request's JSON body, validated against a schema.
 * Other content types are refused: another website can only send JSON after a CORS preflight, which fails.
 */
export async function readJson<S extends v.GenericSchema>(
  c: Context,
  schema: S,
  maxBytes: number,
): Promise<v.InferOutput<S>> {
  if (mediaType(c) !== 'application/json') throw new Refused(415, 'JSON_EXPECTED', '这个接口只接受 JSON。');
  const text = await readText(c, maxBytes);
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Refused(400, 'BAD_JSON', '请求内容不是有效的 JSON。');
  }
  return valid(schema, value, '请求内容');
}

/** The parameters in the request's address, validated against a schema. */
export const readQuery = <S extends v.GenericSchema>(c: Context, schema: S) =>
  valid(schema, c.req.query(), '地址里的参数');

const wholeNumber = v.pipe(v.string(), v.digits(), v.transform(Number), v.safeInteger());

/** A number among the parameters in an address. */
export const QueryNumber = v.optional(wholeNumber);
export const QueryLimit = v.optional(v.pipe(wholeNumber, v.minValue(1)));

function valid<S extends v.GenericSchema>(schema: S, value: unknown, what: string): v.InferOutput<S> {
  const checked = v.safeParse(schema, value);
  if (checked.success) return checked.output;
  throw new Refused(400, 'BAD_REQUEST', `${what}不合要求：${v.getDotPath(checked.issues[0]) ?? '正文'}`);
}

/** The fields of a form that a page has sent without a script, validated against a schema. */
export async function readForm<S extends v.GenericSchema>(
  c: Context,
  schema: S,
  maxBytes: number,
): Promise<v.InferOutput<S>> {
  const body = await readBytes(c, maxBytes, '表单太长了。');
  const headers = { 'content-type': c.req.header('content-type') ?? '' };
  const form = await new Response(body, { headers }).formData().catch(() => {
    throw new Refused(400, 'BAD_FORM', '请求内容不是有效的表单。');
  });
  return valid(schema, Object.fromEntries(form), '表单');
}

/** Like `c.json`, for long replies: Node sends a text many times slower than the same text as a buffer. */
export const longJson = (c: Context, reply: object) => jsonBody(c, Buffer.from(JSON.stringify(reply)));

export const jsonBody = (c: Context, json: Buffer<ArrayBuffer>) =>
  c.body(json, 200, { 'content-type': 'application/json' });

/** An object as JSON, with one more member that is JSON already. */
export const withMember = (head: object, name: string, json: readonly Uint8Array[]) =>
  Buffer.concat([Buffer.from(`${JSON.stringify(head).slice(0, -1)},"${name}":`), ...json, Buffer.from('}')]);

export const mediaType = (c: Context) => c.req.header('content-type')?.split(';')[0]?.trim().toLowerCase();

const readText = async (c: Context, maxBytes: number) =>
  (await readBytes(c, maxBytes, `请求内容超过 ${Math.floor(maxBytes / 1024 / 1024)} MB。`)).toString('utf8');

/** The request's body. One that is too large is refused as soon as that shows. */
export async function readBytes(c: Context, maxBytes: number, tooLarge: string): Promise<Buffer<ArrayBuffer>> {
  const refuse = () => new Refused(413, 'BODY_TOO_LARGE', tooLarge);
  if (Number(c.req.header('content-length')) > maxBytes) throw refuse();
  const chunks: Buffer[] = [];
  let size = 0;
  // Node's own stream is several times faster than the Request's, which matters for large values.
  for await (const chunk of (c.env as HttpBindings).incoming as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size > maxBytes) throw refuse();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks, size);
}

/** How long a page may read nothing before it counts as gone: longer than any sender may be silent. */
const PAGE_STALLED_MS = 45 * 60_000;

/**
 * Passes on what another computer sends. Resolves to whether the page got all of it.
 *
 * An error on one side closes the other, so the page never mistakes a truncated reply for a complete
 * one, and nobody goes on sending to a page that has left.
 */
export async function streamToPage(
  reply: IncomingMessage,
  page: ServerResponse,
  idleTimeoutMs: number,
): Promise<boolean> {
  page.setTimeout(PAGE_STALLED_MS);
  const idle = setTimeout(() => {
    // Backpressure: the page is reading slowly, so the sender isn't to blame for the silence.
    if (page.writableNeedDrain) idle.refresh();
    else reply.destroy(new Error('太久没有新数据'));
  }, idleTimeoutMs);
  reply.on('data', () => idle.refresh());
  page.on('drain', () => idle.refresh());
  try {
    await pipeline(reply, page);
    return true;
  } catch {
    return false;
  } finally {
    clearTimeout(idle);
  }
}
