import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { populateGlobal, type Environment } from 'vitest/runtime';
import { DOM_BUNDLE } from './bundle-dom.ts';

const { Window }: typeof import('happy-dom') = await import(DOM_BUNDLE);

/** Names that stay Node's own: tests send real requests to a fake provider. */
const KEPT = [
  'fetch',
  'Request',
  'Response',
  'Headers',
  'FormData',
  'Blob',
  'File',
  'URL',
  'URLSearchParams',
  'AbortController',
  'AbortSignal',
  'ReadableStream',
  'WritableStream',
  'TransformStream',
  'MessagePort',
  'Buffer',
  'performance',
  'queueMicrotask',
  'setTimeout',
  'clearTimeout',
  'setInterval',
  'clearInterval',
  'setImmediate',
  'clearImmediate',
];

type StartTimer = (run: () => void, ms?: number, ...given: []) => NodeJS.Timeout;

/** The DOM of all module tests: the built page without its scripts. */
export default {
  name: 'page',
  viteEnvironment: 'client',
  setup(global) {
    const window = new Window({
      url: 'http://localhost:3999/',
      settings: {
        disableJavaScriptFileLoading: true,
        disableJavaScriptEvaluation: true,
        disableCSSFileLoading: true,
        handleDisabledFileLoadingAsSuccess: true,
      },
    });
    const { document } = window;
    // happy-dom lacks this property, and libraries would take that for quirks mode.
    Object.assign(document, { compatMode: 'CSS1Compat' });
    // Nor does it know this element.
    Object.assign(window, { HTMLFontElement: window.HTMLUnknownElement });
    const kept = Object.fromEntries(KEPT.map((name) => [name, global[name]]));
    const { keys, originals } = populateGlobal(global, window, { bindFunctions: true });
    Object.assign(global, kept);
    // Reading the page takes half the time of this set-up, and most files never look at it.
    Object.defineProperty(global, 'document', {
      configurable: true,
      get() {
        Object.defineProperty(global, 'document', { value: document, configurable: true, writable: true });
        document.write(
          readFileSync(join(import.meta.dirname, '../dist/index.html'), 'utf8').replace(/<script[^]*?<\/script>/g, ''),
        );
        return document;
      },
    });
    // As in a browser, timers end with their page. Without it they would fail, and the test run with them.
    const timers: NodeJS.Timeout[] = [];
    const noted =
      (start: StartTimer): StartTimer =>
      (...timer) => {
        const started = start(...timer);
        timers.push(started);
        return started;
      };
    Object.assign(global, { setTimeout: noted(setTimeout), setInterval: noted(setInterval) });
    return {
      async teardown() {
        for (const timer of timers) clearTimeout(timer);
        await window.happyDOM.close();
        for (const key of keys) delete global[key];
        for (const [key, value] of originals) global[key] = value;
      },
    };
  },
} satisfies Environment;
