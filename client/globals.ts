/**
 * Everything that plug-ins and other scripts reach by name on the page's global object.
 * `OstrelUiGate` is there already: the head's gate script publishes it before any module.
 */
import { OstrelDiag } from '../common/diagnostics.ts';
import { chatStream } from './base/stream/index.ts';
import { ChatProviders } from './chat/providers/index.ts';
import { runtimeFacts } from './platform/runtime.ts';
import { Store } from './platform/store/index.ts';
import { OstrelTheme } from './shell/theme/index.ts';

const published = {
  Store,
  ChatStream: chatStream,
  ChatProviders,
  OstrelRuntime: runtimeFacts,
  OstrelDiag,
  OstrelTheme,
};

declare global {
  interface Window extends Readonly<typeof published> {
    readonly OstrelUiGate?: { ready(): void };
  }
}

Object.assign(window, published);
