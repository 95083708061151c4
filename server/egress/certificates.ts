import { getCACertificates, setDefaultCACertificates } from 'node:tls';

let isTrusting = false;

/**
 * Opens an encrypted connection. If the other side's certificate is refused, this trusts whom the computer trusts, and
 * tries again: companies and virus scanners read along with certificates of their own. To load those takes some tenths of
 * a second, which most users need never wait.
 */
export async function withSystemTrust<T>(open: () => Promise<T>): Promise<T> {
  try {
    return await open();
  } catch (error) {
    if (isTrusting || !/CERT|LEAF_SIGNATURE/.test((error as NodeJS.ErrnoException).code ?? '')) throw error;
    isTrusting = true;
    setDefaultCACertificates([...getCACertificates('default'), ...getCACertificates('system')]);
    return open();
  }
}
