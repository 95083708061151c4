import { getCACertificates, setDefaultCACertificates } from 'node:tls';

/** Whether this process trusts whom the computer trusts. */
let isTrusting = false;

/**
 * Opens an encrypted connection. If the other side's certificate is refused, this trusts whom the computer trusts, and
 * tries again: companies and virus scanners read along with certificates of their own. To load those takes some tenths of
 * a second, which most users need never wait.
 */
export async function withSystemTrust<T>(open: () => Promise<T>): Promise<T> {
  const wasTrusting = isTrusting;
  try {
    return await open();
  } catch (error) {
    if (wasTrusting || !isAboutCertificate((error as NodeJS.ErrnoException).code)) throw error;
    if (!isTrusting) setDefaultCACertificates([...getCACertificates('default'), ...getCACertificates('system')]);
    isTrusting = true;
    return open();
  }
}

/** Whether an error's code says that the other side's certificate was refused. */
export const isAboutCertificate = (code = '') => /CERT|LEAF_SIGNATURE/.test(code);
