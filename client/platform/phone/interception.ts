/**
 * The page of the phone app comes from the app itself, where nothing answers below `/api/`. So its requests go to the
 * server inside the app, or are answered here: those about plug-ins and models.
 */
import { ROUTES } from '../../../common/protocol/routes.ts';
import { openLogQueue } from './log-queue.ts';
import { isServerUrl, pingServer, serverReady } from './server.ts';

/** What the server inside the app answers: these routes, and all below them. */
const NODE_FIXED_PREFIXES = [
  '/api/logs/',
  ROUTES.clientLog,
  '/api/mods/status',
  '/api/memory/',
  '/api/auth/',
  '/api/tasks/',
  ROUTES.rescue,
];

/** The longest waits for the beginning of an answer. */
const NODE_TIMEOUT_MS = 30_000;
const NODE_UPLOAD_TIMEOUT_MS = 300_000;

/** After so many failures in a row, the server has to show that it is there at all. */
const MAX_FAILURES = 3;

/** The models' routes, also those that a plug-in of the server may answer. */
const MODELS = /^\/api\/live2d(\/|$)/;
const PLUGINS = /^\/api\/plugins(\/install.*|\/[^/]+(\/readme)?)?$/;

/**
 * Replaces `fetch` and `sendBeacon` for all code of the page. `send` asks the server inside the app. Returns what sends
 * the lines of the log that wait for it.
 */
export function interceptRequests(send: typeof fetch) {
  const direct = globalThis.fetch.bind(globalThis);
  let failures = 0;
  let isDown = false;

  const isUp = () => Boolean(globalThis.__nodeBase) && !isDown;

  const ask: typeof fetch = (input, request) =>
    send(input, request).catch((error) => {
      // It may have come back at another address, which the next request then finds.
      void serverReady();
      throw error;
    });

  async function forward(target: string, request: RequestInit = {}): Promise<Response> {
    const limit = request.signal ? undefined : new AbortController();
    const limitMs = target.startsWith('/api/live2d/upload') ? NODE_UPLOAD_TIMEOUT_MS : NODE_TIMEOUT_MS;
    const timer = limit && setTimeout(() => limit.abort(), limitMs);
    try {
      return await ask(globalThis.__nodeBase + target, limit ? { ...request, signal: limit.signal } : request);
    } catch (error) {
      failures += 1;
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  async function forwardOrAnswer(target: string, request?: RequestInit): Promise<Response> {
    try {
      const reply = await forward(target, request);
      failures = 0;
      return reply;
    } catch (error) {
      if (MODELS.test(target)) {
        console.warn('[Native] 转发内嵌服务失败，回落本地实现:', target, error);
        return answerModels(target, request);
      }
      if (failures >= MAX_FAILURES) await giveUpIfDead();
      throw error;
    }
  }

  async function giveUpIfDead() {
    const reply = await pingServer(send).catch(() => null);
    if (reply?.ok) return void (failures = 0);
    isDown = true;
    globalThis.__nodeRoutePrefixes = [];
    console.warn('[Native] 内嵌服务连续失败且 ping 不通，已停用转发（本次会话走本地实现，重启应用可恢复）');
  }

  globalThis.fetch = async (input, request) => {
    const target = input instanceof Request ? input.url : String(input);
    if (isUp() && isServed(target)) return forwardOrAnswer(target, request);
    if (MODELS.test(target)) return answerModels(target, request);
    if (PLUGINS.test(target)) return answerPlugins(target, request);
    if (!isServerUrl(target)) return direct(input, request);
    const reply = await ask(input, request);
    // The store goes on asking a silent server. Once that answers, memory and reminders need it, too.
    isDown = false;
    return reply;
  };

  const lines = openLogQueue({
    isUp,
    post: (body, keepalive) =>
      forward(ROUTES.clientLog, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body, keepalive }),
  });
  const sendBeacon = navigator.sendBeacon?.bind(navigator);
  if (sendBeacon)
    navigator.sendBeacon = (url, content) => {
      if (String(url).replace(/\?.*/, '') !== ROUTES.clientLog) return sendBeacon(url, content);
      void lines.add(content);
      return true;
    };
  return lines.flush;
}

/** Whether the server inside the app answers this, by itself or by one of its plug-ins. */
function isServed(target: string): boolean {
  // A plug-in may also serve files whose addresses are those of the page's own.
  if (!target.startsWith('/api/')) return false;
  const isBelow = (prefix: string) => target === prefix || target.startsWith(prefix.replace(/\/?$/, '/'));
  return [...NODE_FIXED_PREFIXES, ...(globalThis.__nodeRoutePrefixes ?? [])].some(isBelow);
}

// Only the phone loads these.
const answerModels = async (target: string, request: RequestInit = {}) =>
  (await import('./models.ts')).nativeLive2dFetch(target, request);
const answerPlugins = async (target: string, request: RequestInit = {}) =>
  (await import('./plugins.ts')).nativePluginsFetch(target, request);
