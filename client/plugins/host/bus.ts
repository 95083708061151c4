/** Events between the host and plug-ins, and among plug-ins. */
type Handler = (detail: any) => unknown;

/** What comes with the event "app-ready". */
interface AppReady {
  /** Whether the notice for new users is about to open. */
  announcementPending?: boolean;
}

const bus = new Map<string, Set<Handler>>();
let appReady: AppReady | null = null;

/** Calls all handlers of an event, even if one of them fails. */
export function dispatch(event: string, detail?: unknown) {
  for (const handler of [...(bus.get(event) ?? [])]) {
    try {
      handler(detail);
    } catch (error) {
      console.error(`[Mod] 事件回调出错（已隔离）：${event}`, error);
    }
  }
}

/** Calls the handler at each event of that name. Returns a function that ends the subscription. */
export function on(event: string, handler: Handler): () => void {
  const handlers = bus.get(event) ?? new Set();
  bus.set(event, handlers.add(handler));
  return () => void handlers.delete(handler);
}

export const hasListeners = (event: string): boolean => (bus.get(event)?.size ?? 0) > 0;

/** The details of "app-ready" for plug-ins that come after it; null until then. */
export const appReadyDetail = () => appReady;

export function markAppReady(detail: AppReady = {}) {
  if (appReady) return;
  appReady = detail;
  dispatch('app-ready', detail);
}
