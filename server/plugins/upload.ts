import type { Context } from 'hono';
import { MAX_PACKAGE_BYTES, packageTooLarge } from '../../common/plugins/package.ts';
import { PackageError } from '../../common/plugins/zip.ts';
import { mediaType, readBytes, Refused } from '../http.ts';

/** Installs the package that a request carries. */
export async function installUpload<Installed>(
  c: Context,
  install: (zip: Uint8Array<ArrayBuffer>, fileName: string) => Promise<Installed>,
  unnamed: string,
): Promise<Installed> {
  // Another website can only send this type after a CORS preflight, which fails.
  if (mediaType(c) !== 'application/zip') throw new Refused(415, 'ZIP_EXPECTED', '这个接口只接受 zip 文件。');
  const zip = await readBytes(c, MAX_PACKAGE_BYTES, packageTooLarge().message);
  if (zip.length === 0) throw new Refused(400, 'NO_FILE', '无文件');
  try {
    return await install(zip, c.req.query('name') || unnamed);
  } catch (error) {
    if (error instanceof PackageError) throw new Refused(400, 'BAD_PACKAGE', error.message);
    throw error;
  }
}
