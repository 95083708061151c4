import { KeyObject, X509Certificate } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { createSecureContext } from 'node:tls';
import { writePrivately } from './private-file.ts';

const DAY_MS = 24 * 60 * 60 * 1000;
/** How long a certificate is valid. Safari refuses one for more than 825 days, and offers no way past. */
const VALID_DAYS = 800;
/** How long before its end a certificate is replaced. Most servers are started again within this time. */
const RENEWED_BEFORE_DAYS = 60;

/**
 * The certificate for HTTPS and its key, as PEM. The server signs it itself, so each browser warns once.
 *
 * It is kept even when the computer's addresses change: a browser would ask about any new certificate
 * again, also at the addresses it knows.
 */
export async function openCertificate(dataDir: string, addresses: string[]): Promise<string> {
  const file = join(dataDir, 'https.pem');
  const kept = read(file);
  if (kept) return kept;
  const made = await makeCertificate(addresses);
  try {
    // Key and certificate lie in one file, so that they always belong together.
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
    // `createSecureContext` throws unless the key belongs to the certificate.
    createSecureContext({ key: pem, cert: pem });
    const { validFromDate, validToDate } = new X509Certificate(pem);
    const rest = validToDate.getTime() - Date.now();
    return validFromDate.getTime() < Date.now() && rest > RENEWED_BEFORE_DAYS * DAY_MS ? pem : null;
  } catch {
    return null;
  }
}

/** Makes a certificate for `localhost` and these addresses. */
async function makeCertificate(addresses: string[]): Promise<string> {
  // The library needs `reflect-metadata`. Both take a while to load, and are needed once in two years.
  await import('reflect-metadata');
  const x509 = await import('@peculiar/x509');
  const keys = await crypto.subtle.generateKey({ name: 'ECDSA', namedCurve: 'P-256' }, true, ['sign', 'verify']);
  // Another device's clock may be behind.
  const from = Date.now() - DAY_MS;
  const certificate = await x509.X509CertificateGenerator.createSelfSigned({
    // The serial number is random: Firefox refuses a second certificate with the same name and number for good.
    name: 'CN=ostrel',
    notBefore: new Date(from),
    notAfter: new Date(from + VALID_DAYS * DAY_MS),
    keys,
    signingAlgorithm: { name: 'ECDSA', hash: 'SHA-256' },
    extensions: [
      new x509.BasicConstraintsExtension(false),
      new x509.ExtendedKeyUsageExtension([x509.ExtendedKeyUsage.serverAuth]),
      new x509.SubjectAlternativeNameExtension([
        { type: 'dns', value: 'localhost' },
        ...addresses.map((value) => ({ type: 'ip', value }) as const),
      ]),
    ],
  });
  const key = KeyObject.from(keys.privateKey).export({ type: 'pkcs8', format: 'pem' });
  return `${key}${certificate.toString('pem')}\n`;
}
