import { X509Certificate } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createSecureContext } from 'node:tls';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openCertificate } from './certificate.ts';

const DAY_MS = 24 * 60 * 60 * 1000;

let dataDir: string;
let file: string;
beforeEach(async () => {
  dataDir = await mkdtemp(join(tmpdir(), 'ostrel-certificate-'));
  file = join(dataDir, 'https.pem');
});
afterEach(async () => {
  vi.useRealTimers();
  await rm(dataDir, { recursive: true });
});

test('the certificate is what browsers ask of a server’s own, and only its owner can read the key', async () => {
  const pem = await openCertificate(dataDir, ['127.0.0.1', '::1', '192.168.1.5', 'fd00::2:0:7']);
  const certificate = new X509Certificate(pem);
  expect(certificate.verify(certificate.publicKey)).toBe(true);
  expect([certificate.ca, certificate.keyUsage, certificate.publicKey.asymmetricKeyDetails?.namedCurve]).toEqual([
    false,
    ['1.3.6.1.5.5.7.3.1'],
    'prime256v1',
  ]);
  expect(certificate.subjectAltName).toBe(
    'DNS:localhost, IP Address:127.0.0.1, IP Address:0:0:0:0:0:0:0:1, IP Address:192.168.1.5, IP Address:FD00:0:0:0:0:2:0:7',
  );
  const { validFromDate, validToDate } = certificate;
  expect(validToDate.getTime() - validFromDate.getTime()).toBeLessThanOrEqual(825 * DAY_MS);
  expect([await readdir(dataDir), (await stat(file)).mode & 0o777]).toEqual([['https.pem'], 0o600]);
});

test('it stays the same, also with other addresses, until it is about to end', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const first = await openCertificate(dataDir, ['192.168.1.5']);
  vi.setSystemTime(Date.now() + 700 * DAY_MS);
  expect(await openCertificate(dataDir, ['192.168.1.6'])).toBe(first);
  vi.setSystemTime(Date.now() + 70 * DAY_MS);
  const second = await openCertificate(dataDir, ['192.168.1.6']);
  expect(new X509Certificate(second).validToDate.getTime()).toBeGreaterThan(Date.now() + 700 * DAY_MS);
  expect(new X509Certificate(second).serialNumber).not.toBe(new X509Certificate(first).serialNumber);
});

const KEY = /-----BEGIN PRIVATE KEY-----[^]*-----END PRIVATE KEY-----\n/;

test.for<[string, (pem: string, other: string) => string]>([
  ['cut off', (pem) => pem.slice(0, -200)],
  ['with the key of another', (pem, other) => pem.replace(KEY, KEY.exec(other)![0])],
  ['without a key', (pem) => pem.replace(KEY, '')],
  ['empty', () => ''],
])('a file that is %s leads to a new pair', async ([, damage]) => {
  const other = join(dataDir, 'other');
  await mkdir(other);
  const good = await openCertificate(dataDir, []);
  await writeFile(file, damage(good, await openCertificate(other, [])));
  const made = await openCertificate(dataDir, []);
  createSecureContext({ key: made, cert: made });
  expect(made).not.toBe(good);
  expect(await readFile(file, 'utf8')).toBe(made);
});
