/** Whether the page's own server lets this page in. */
import { ROUTES } from '../../../common/protocol/routes.ts';
import { parseJson } from '../../base/json.ts';
import { port } from '../../base/port.ts';
import { HAS_EMBEDDED_SERVER } from '../edition.ts';
import { sendToServer } from './send.ts';

/** Called when the server has refused a request, and may refuse this page altogether. */
export const turnedAway = port<[]>('[Server] 没能查明服务为什么拒绝:');

export type Admission = 'admitted' | 'unreachable' | 'login' | { refusal: string };

/** The longest wait for the answer: the user waits to hear it. */
const ANSWER_MS = 5000;

export async function askForAdmission(): Promise<Admission> {
  try {
    // Every page that is let in may ask this.
    const reply = await sendToServer(ROUTES.authStatus, {
      cache: 'no-store',
      signal: AbortSignal.timeout(ANSWER_MS),
    });
    if (reply.ok) return 'admitted';
    // A phone app's server lets its own page in. Without that server, the app itself answers.
    if (HAS_EMBEDDED_SERVER) return 'unreachable';
    if (reply.status === 401) return 'login';
    return { refusal: parseJson(await reply.text())?.message || `HTTP ${reply.status}` };
  } catch {
    return 'unreachable';
  }
}
