import { generateKeyPairSync, randomBytes, sign, X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { isIPv4 } from 'node:net';
import { join } from 'node:path';
import { createSecureContext } from 'node:tls';
import { writePrivately } from './private-file.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
/** Safari refuses certificates for more than 825 days, and offers no way past. */
const VALID_DAYS = 800;
/** Most servers are started again within this time. */
const RENEWED_BEFORE_DAYS = 60;

/**
 * The certificate for HTTPS and its key, as PEM. The server signs it itself, so each browser warns once.
 *
 * It is kept even when the computer's addresses change: a browser would ask about any new certificate
 * again, also at the addresses it knows.
 */
export function openCertificate(dataDir: string, addresses: string[]): string {
  const file = join(dataDir, 'https.pem');
  const kept = read(file);
  if (kept) return kept;
  const made = makeCertificate(addresses);
  try {
    // One file, so that key and certificate always belong together.
    writePrivately(file, made);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    throw new Error(`证书存不进 ${file}（${code}）。请检查磁盘空间和文件夹的权限。`, { cause: error });
  }
  return made;
}

function read(file: string): string | null {
  try {
    const pem = readFileSync(file, 'utf8');
    // Throws unless the key belongs to the certificate.
    createSecureContext({ key: pem, cert: pem });
    const { validFromDate, validToDate } = new X509Certificate(pem);
    const rest = validToDate.getTime() - Date.now();
    return validFromDate.getTime() < Date.now() && rest > RENEWED_BEFORE_DAYS * DAY_MS ? pem : null;
  } catch {
    return null;
  }
}

/** For `localhost` and these addresses. */
function makeCertificate(addresses: string[]): string {
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const name = sequence(der(SET, sequence(oid(COMMON_NAME), der(UTF8_STRING, Buffer.from('ostrel')))));
  // Another device's clock may be behind.
  const from = Date.now() - DAY_MS;
  const toBeSigned = sequence(
    der(EXPLICIT_0, der(INTEGER, Buffer.from([2]))), // X.509 version 3
    der(INTEGER, serialNumber()),
    ECDSA_WITH_SHA256,
    name,
    sequence(time(from), time(from + VALID_DAYS * DAY_MS)),
    name,
    publicKey.export({ type: 'spki', format: 'der' }),
    der(
      EXPLICIT_3,
      sequence(
        extension(BASIC_CONSTRAINTS, sequence()),
        extension(EXTENDED_KEY_USAGE, sequence(oid(SERVER_AUTH))),
        extension(
          SUBJECT_ALT_NAME,
          sequence(
            der(DNS_NAME, Buffer.from('localhost')),
            ...addresses.map((address) => der(IP_ADDRESS, addressBytes(address))),
          ),
        ),
      ),
    ),
  );
  const certificate = sequence(
    toBeSigned,
    ECDSA_WITH_SHA256,
    der(BIT_STRING, NO_UNUSED_BITS, sign('sha256', toBeSigned, privateKey)),
  );
  return privateKey.export({ type: 'pkcs8', format: 'pem' }) + new X509Certificate(certificate).toString();
}

// DER, the binary form of certificates: each value is its type, its length and its content.

const INTEGER = 0x02;
const BIT_STRING = 0x03;
const OCTET_STRING = 0x04;
const OBJECT_ID = 0x06;
const UTF8_STRING = 0x0c;
const UTC_TIME = 0x17;
const GENERALIZED_TIME = 0x18;
const SEQUENCE = 0x30;
const SET = 0x31;
const EXPLICIT_0 = 0xa0;
const EXPLICIT_3 = 0xa3;
const DNS_NAME = 0x82;
const IP_ADDRESS = 0x87;

const COMMON_NAME = '550403';
const SUBJECT_ALT_NAME = '551d11';
const BASIC_CONSTRAINTS = '551d13';
const EXTENDED_KEY_USAGE = '551d25';
const SERVER_AUTH = '2b06010505070301';
const ECDSA_WITH_SHA256 = sequence(oid('2a8648ce3d040302'));

const NO_UNUSED_BITS = Buffer.from([0]);

function der(type: number, ...parts: Uint8Array[]): Buffer {
  const content = Buffer.concat(parts);
  const { length } = content;
  const size = length < 0x80 ? [length] : length < 0x100 ? [0x81, length] : [0x82, length >> 8, length & 0xff];
  return Buffer.concat([Buffer.from([type, ...size]), content]);
}

function sequence(...parts: Uint8Array[]) {
  return der(SEQUENCE, ...parts);
}

function oid(hex: string) {
  return der(OBJECT_ID, Buffer.from(hex, 'hex'));
}

const extension = (id: string, value: Buffer) => sequence(oid(id), der(OCTET_STRING, value));

/** Random: Firefox refuses a second certificate with the same name and number for good. */
function serialNumber(): Buffer {
  const bytes = randomBytes(16);
  // Positive, and without a zero in front, which DER forbids.
  bytes[0] = (bytes[0]! & 0x7f) | 0x40;
  return bytes;
}

/** With two digits for the year until 2049, as the standard wants it. */
function time(ms: number): Buffer {
  const digits = `${new Date(ms).toISOString().slice(0, 19).replace(/\D/g, '')}Z`;
  return digits < '2050' ? der(UTC_TIME, Buffer.from(digits.slice(2))) : der(GENERALIZED_TIME, Buffer.from(digits));
}

function addressBytes(address: string): Buffer {
  if (isIPv4(address)) return Buffer.from(address.split('.').map(Number));
  const [start = [], end = []] = address.split('::').map((half) => half.split(':').filter(Boolean));
  const zeros = Array<string>(8 - start.length - end.length).fill('0');
  return Buffer.from([...start, ...zeros, ...end].map((group) => group.padStart(4, '0')).join(''), 'hex');
}
