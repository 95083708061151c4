/*
 * Sends the same request to the browser route from different addresses and at different stored
 * levels, and checks which refusal comes back. No row gets as far as starting a browser: it is
 * refused earlier, finds no executable, or has to ask the user first.
 */
import { Readable } from 'node:stream';
import { Hono } from 'hono';
import { expect, test, vi } from 'vitest';
import { ROUTES } from '../../common/protocol/routes.ts';
import type { Refused } from '../http.ts';
import { browserRoutes } from './routes.ts';

const MISSING = '/no/such/browser';

// The routes remove the profiles that browsers have left in the temporary folder.
vi.stubEnv('TMPDIR', '/no/such/folder');

// The rows also fix the order of the checks: access, then device, then browser. With a missing
// browser, the strict level doesn't ask the user for nothing; `process.execPath` serves as a file
// that exists.
test.for([
  ['off', '127.0.0.1', MISSING, { code: 'ACCESS_OFF' }],
  ['full', '192.168.1.7', MISSING, { code: 'OTHER_DEVICE' }],
  ['full', '127.0.0.1', MISSING, { code: 'NO_BROWSER' }],
  ['strict', '127.0.0.1', MISSING, { code: 'NO_BROWSER' }],
  ['strict', '127.0.0.1', process.execPath, { needApproval: true }],
] as const)('at the stored level "%s", a page at %s with the browser %s hears %o', async (row) => {
  const [level, remoteAddress, browser, answer] = row;
  const values = { part: () => JSON.stringify(level) };
  const { routes } = browserRoutes({
    browser,
    ownPorts: () => [],
    proxyFor: async () => null,
    knownFolders: async () => ({}),
    values,
    log: { info() {} },
  });
  const app = new Hono().route('/', routes).onError((error, c) => c.json((error as Refused).body));
  // Every row asks for full access, so what differs comes from the stored level.
  const body = JSON.stringify({ access: 'full', action: 'goto', args: { url: 'https://example.com' } });
  // A web request doesn't carry the sender's address, so this plays the Node request that has it
  // on its socket.
  const incoming = Object.assign(Readable.from([Buffer.from(body)]), { socket: { remoteAddress } });
  const headers = { 'content-type': 'application/json' };
  const reply = await app.request(ROUTES.agentBrowser, { method: 'POST', headers, body }, { incoming });
  expect(await reply.json()).toMatchObject({ ok: false, ...answer });
});
