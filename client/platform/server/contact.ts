/**
 * Whether the page reaches its server and is let in. The live stream shows first that something is wrong; then the server
 * is asked, so that no slow answer is taken for a missing server.
 */
import type { ServerAlive } from '../../../common/protocol/store.ts';
import { pause } from '../../base/pause.ts';
import { port } from '../../base/port.ts';
import { HAS_EMBEDDED_SERVER } from '../edition.ts';
import { type Admission, askForAdmission, turnedAway } from './admission.ts';
import { sendToServer } from './send.ts';

/** How long the server may be gone before that counts. A restart takes less, and a question without an answer longer. */
const RESTART_MS = 4500;
/** The pause before the server is asked again. Someone may have logged in meanwhile, in another tab. */
const AGAIN_MS = 10_000;

/** A sign of life from the server, every few seconds while the live stream stands. */
export const signOfLife = port<[ServerAlive]>('[Server] 处理服务的心跳时出错:');

/** Called when something begins or ceases to keep the page from its server. */
export const admissionChanged = port<[]>('[Server] 显示连接状态时出错:');

let known: Admission = 'admitted';
export const admission = () => known;

let outages = 0;
/** How often the server has been out of reach since the page began. */
export const outageCount = () => outages;

/** When the server has last given a sign of life. The phone app's gives none, and is waited for. */
let heardAt = HAS_EMBEDDED_SERVER ? Infinity : 0;
signOfLife.add(() => void (heardAt = performance.now()));

/** Called when requests that the server hasn't heard can't reach it any more. */
const lostRequests = port<[]>('[Server] 结束没有送达的请求时出错:');

let isGone = false;
/** Until then, a missing server is taken for one that starts again. */
let patientUntil = 0;
let question = 0;
let next: ReturnType<typeof setTimeout> | undefined;

/** To be called with each connection and each break of the live stream. */
export function noteConnection(isThere: boolean) {
  if (!isThere) {
    if (!isGone) patientUntil = performance.now() + RESTART_MS;
    isGone = true;
    if (known === 'admitted') void checkAdmission();
    return;
  }
  isGone = false;
  question++;
  clearTimeout(next);
  settle('admitted');
}

/** Asks the server, and again until it lets the page in. */
async function checkAdmission() {
  const asked = ++question;
  const answer = await askForAdmission();
  // A newer question has been asked meanwhile.
  if (asked !== question) return;
  clearTimeout(next);
  const patience = answer === 'unreachable' ? patientUntil - performance.now() : 0;
  if (patience <= 0) settle(answer);
  if (isGone || answer !== 'admitted') next = setTimeout(checkAdmission, patience > 0 ? patience : AGAIN_MS);
}
turnedAway.add(checkAdmission);

/** To be called when a request has found nobody, which no restart explains away. */
export async function lookForServer() {
  patientUntil = 0;
  await checkAdmission();
}

/** Completes when the server is within reach. */
export const whenReached = () =>
  new Promise<void>((done) => {
    const check = () => {
      if (known === 'unreachable') return;
      leave();
      done();
    };
    const leave = admissionChanged.add(check);
    check();
  });

/** The pause before a question is asked again that the server hasn't answered. */
const REPEAT_MS = 3000;

/** Completes when it is worth asking the server again: after a pause, and once it lets the page in. */
export async function worthAskingAgain() {
  do await pause(REPEAT_MS);
  while (known !== 'admitted');
}

function settle(answer: Admission) {
  const before = known;
  known = answer;
  if (answer === 'unreachable' && before !== answer) outages++;
  // What was sent during an outage is lost, too, once the server is back.
  if (answer === 'unreachable' || before === 'unreachable') lostRequests.call();
  if (answer !== before) admissionChanged.call();
}

/**
 * `sendToServer` for requests that may take long. Fails once the server is out of reach, unless it has given a sign of life
 * since: then it may be at work on the answer.
 */
export async function sendWithinReach(route: string, request: RequestInit = {}): Promise<Response> {
  const lost = new AbortController();
  const sentAt = performance.now();
  const leave = lostRequests.add(() => {
    if (heardAt < sentAt) lost.abort(new TypeError('The server is out of reach'));
  });
  const signal = request.signal ? AbortSignal.any([request.signal, lost.signal]) : lost.signal;
  return sendToServer(route, { ...request, signal }).finally(leave);
}
