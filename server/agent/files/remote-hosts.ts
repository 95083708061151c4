import { isLocalAddress } from '../../../common/local-address.ts';
import type { Bases } from './paths.ts';

/**
 * The computer in a Windows path such as `\\NAS\照片`, with the service that reaches it if that is named in front:
 * `\\;LanmanRedirector\NAS\照片`. Undefined if the path leads to a drive of this computer.
 */
const hostOf = (path: string) => /^\\\\((?:;[^\\]*\\)*[^\\]+)/.exec(path)?.[1]?.toLowerCase();

/**
 * The computer that the user has to hear of before anything touches a path: Windows offers it their login as soon as it
 * looks there. Undefined for this computer, the local network, and wherever the user's own folders lie.
 */
export async function strangerIn(path: string, { home, workspace, knownFolders }: Bases): Promise<string | undefined> {
  const host = hostOf(path);
  // Windows takes more than names here, such as `nas@80`.
  const isName = /^[\p{L}\p{M}\p{N}._$-]+$/u.test(host ?? '');
  if (!host || (isName && isLocalAddress(`http://${host}`))) return undefined;
  const own = [home, workspace, ...Object.values(await knownFolders())];
  return own.some((folder) => hostOf(folder) === host) ? undefined : host;
}
