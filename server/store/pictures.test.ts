/*
 * Follows a picture in a message from the store to a page that loads with `pictures=apart`, and
 * back. Such a page gets an address in place of the data, fetches the picture from it, and later
 * saves the message with the address still in it; the store has to put the picture back.
 * `openStore` sets up a database in memory with the real routes, `loadApart` gives the message as
 * such a page has it, and `stored` reads what the store holds after a write.
 */
import { DatabaseSync } from 'node:sqlite';
import { Hono } from 'hono';
import { expect, test } from 'vitest';
import { fingerprint } from '../../common/fingerprint.ts';
import { jsonOf } from '../../common/parts.ts';
import { partPrint } from '../../common/pictures-apart.ts';
import type { PartsSnapshot, StoreWrite } from '../../common/protocol/store.ts';
import { migrate } from '../database.ts';
import type { Refused } from '../http.ts';
import { openLive } from './live.ts';
import { storeRoutes } from './routes.ts';
import { Values } from './values.ts';

const KEY = 'ostrel_open_conversations';
const HISTORY = `${KEY}/a/messages`;
/** The beginning of a JPEG of 360 × 240 pixels: a segment of the format's name, then that of the size. */
const JPEG = 'ffd8ffe000104a46494600010100000100010000ffc0001108 00f0 0168 03012200021101031101'.replaceAll(' ', '');
const pictureOf = (tail: string) =>
  `data:image/jpeg;base64,${Buffer.concat([Buffer.from(JPEG, 'hex'), Buffer.from(tail.repeat(2000))]).toString('base64')}`;
const [PICTURE, OTHER] = [pictureOf('1'), pictureOf('2')];
/**
 * Looks like a message with an address, but is only what somebody has said. It must come through
 * unchanged while the true `imageDataUrl` is replaced.
 */
const SAID = 'Look: {"imageDataUrl":"/api/store/picture?message=x&is=y"}';

function openStore() {
  const values = new Values(migrate(new DatabaseSync(':memory:')));
  const routes = storeRoutes(
    values,
    openLive(() => ({ version: '', page: '', answering: [] })),
  );
  // Turns a `Refused` into its status, so that tests can see a 404.
  const app = new Hono().route('/', routes).onError((error, c) => c.body(null, (error as Refused).status));
  const conversation = (id: string, ...messages: object[]) => ({ id, messages });
  const message = { id: 'm', role: 'user', text: SAID, imageDataUrl: PICTURE, imageName: 'x.jpg' };
  values.write({ data: { [KEY]: JSON.stringify([conversation('a', message), conversation('b', { id: 'n' })]) } });
  const load = async (query: string): Promise<PartsSnapshot> => (await app.request(`/api/store?${query}`)).json();
  // A part has its place before its JSON, as in `5 {…}`; `jsonOf` gives the JSON alone.
  const stored = (part = `${HISTORY}/m`) => JSON.parse(jsonOf(values.part(part)!));
  return { app, values, message, load, stored };
}

const loadApart = async ({ load }: ReturnType<typeof openStore>) =>
  (await load(`history=${HISTORY}&pictures=apart`)).parts[HISTORY]!.m!;

test.each([
  ['parts=0', false],
  [`history=${HISTORY}`, false],
  [`history=${HISTORY}&before=9 z&limit=100`, false],
  ['after=', false],
  ['parts=1', true],
])('a page that leaves the pictures here gets their addresses with ?%s, and others get all', async (query, isNews) => {
  const { app, values, message, load } = openStore();
  values.write({ data: { [`${HISTORY}/m`]: `5 ${JSON.stringify(message)}` }, parts: true });
  const whole = await load(query);
  expect([JSON.parse(jsonOf(whole.parts[HISTORY]!.m!)), whole.bare]).toEqual([message, undefined]);
  const { parts, bare } = await load(`${query}&pictures=apart`);
  const { imageDataUrl, ...rest } = JSON.parse(jsonOf(parts[HISTORY]!.m!));
  // With the picture put back, the message must equal the original, so nothing but the address may
  // differ. `bare` names the histories that came without pictures; with `parts=1` it is empty, and
  // the picture is still there.
  expect([{ ...rest, imageDataUrl: PICTURE }, bare]).toEqual([message, isNews ? [] : [HISTORY]]);
  if (isNews) return expect(imageDataUrl).toBe(PICTURE);
  // The size comes from the header of `JPEG`: `0168` is 360 and `00f0` is 240.
  expect(imageDataUrl).toMatch(/^\/api\/store\/picture\?.+&width=360&height=240$/);
  const file = await app.request(imageDataUrl);
  expect(file.headers.get('content-type')).toBe('image/jpeg');
  expect(Buffer.from(await file.arrayBuffer()).toString('base64')).toBe(PICTURE.split(',')[1]);
});

test('nothing but a picture is given as one', async () => {
  const { app, values } = openStore();
  const imageDataUrl = `data:text/html;base64,${'A'.repeat(2000)}`;
  values.write({ data: { [`${HISTORY}/m`]: `0 ${JSON.stringify({ id: 'm', imageDataUrl })}` }, parts: true });
  // Even the fingerprint of the very text that is stored gets a 404, since its type is
  // `text/html`.
  for (const is of [fingerprint(imageDataUrl), '', 'x'])
    expect(
      (await app.request(`/api/store/picture?${new URLSearchParams({ message: `${HISTORY}/m`, is })}`)).status,
    ).toBe(404);
});

// In JSON the mark is written `\"`. Taking it for the end of the address would cut the message
// apart.
test.each([`data:image/png;base64,${'A'.repeat(2000)}"`, '/api/store/picture?message=x&is="y"'])(
  'an address of a picture with a quotation mark damages no message',
  async (imageDataUrl) => {
    const { values, load, stored } = openStore();
    const message = { id: 'm', imageDataUrl };
    values.write({ data: { [`${HISTORY}/m`]: `0 ${JSON.stringify(message)}` }, parts: true });
    const { parts } = await load(`history=${HISTORY}&pictures=apart`);
    expect([stored(), JSON.parse(jsonOf(parts[HISTORY]!.m!))]).toEqual([message, message]);
  },
);

type Store = ReturnType<typeof openStore>;
const changed = (text: string) => text.replace('x.jpg', 'y.jpg');
const inParts = (data: StoreWrite['data'], more: Partial<StoreWrite> = {}) => ({ data, parts: true as const, ...more });

// Each case makes a write from the message as loaded without its picture; `part` says where to
// look afterwards, and `picture` what to find there. `bases` holds prints of the version that the
// page has known. Both the print of the text with the address and that of the stored text with the
// picture must pass for the current version.
test.each<[string, (store: Store, text: string) => StoreWrite, part?: string, picture?: string]>([
  ['is saved', (_, text) => inParts({ [`${HISTORY}/m`]: changed(text) })],
  [
    'comes after days, with what its page has known',
    (_, text) => inParts({ [`${HISTORY}/m`]: changed(text) }, { bases: { [`${HISTORY}/m`]: [partPrint(text)] } }),
  ],
  [
    'comes from a page that has known the picture',
    ({ values }, text) =>
      inParts(
        { [`${HISTORY}/m`]: changed(text) },
        { bases: { [`${HISTORY}/m`]: [fingerprint(values.part(`${HISTORY}/m`))] } },
      ),
  ],
  [
    'is saved with the whole value',
    (_, text) => ({ data: { [KEY]: `[{"id":"a","messages":[${changed(jsonOf(text))}]}]` } }),
  ],
  [
    'moves to another conversation',
    (_, text) => inParts({ [`${HISTORY}/m`]: null, [`${KEY}/b/messages/m`]: changed(text) }),
    `${KEY}/b/messages/m`,
  ],
  [
    'has got another picture meanwhile',
    ({ values }, text) => {
      // The picture changes between loading and saving. The page's old address must not bring
      // `PICTURE` back, though its new `imageName` is taken.
      values.write(inParts({ [`${HISTORY}/m`]: values.part(`${HISTORY}/m`)!.replace(PICTURE, OTHER) }));
      return inParts({ [`${HISTORY}/m`]: changed(text) });
    },
    `${HISTORY}/m`,
    OTHER,
  ],
  [
    'names a picture that has never been here',
    (_, text) => inParts({ [`${KEY}/b/messages/new`]: changed(text).replaceAll('%2Fm&is=', '%2Fgone&is=') }),
    `${KEY}/b/messages/new`,
    '',
  ],
])('a message without its picture %s', async (_case, write, part, picture = PICTURE) => {
  const store = openStore();
  const body = write(store, await loadApart(store));
  expect(store.values.write(body).late).toEqual({});
  expect(store.stored(part)).toEqual({ ...store.message, imageDataUrl: picture, imageName: 'y.jpg' });
});

test('a message that others have changed stays as they have left it', async () => {
  const store = openStore();
  const text = await loadApart(store);
  const part = `${HISTORY}/m`;
  store.values.write(inParts({ [part]: text.replace('x.jpg', 'theirs') }));
  // The base is the version before `theirs`, so this write comes too late and must not replace it.
  store.values.write(inParts({ [part]: changed(text) }, { bases: { [part]: [partPrint(text)] } }));
  expect(store.stored()).toEqual({ ...store.message, imageName: 'theirs' });
});
