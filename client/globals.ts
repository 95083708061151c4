/**
 * Everything that plug-ins and other scripts find on the page's global object.
 * `OstrelUiGate` isn't here: the head's gate script publishes it before any module runs.
 */
import { OstrelDiag } from '../common/diagnostics.ts';
import { OstrelMcp } from './agent/operations/mcp/registration.ts';
import { screenWatchNote } from './agent/operations/phone/watch.ts';
import { operationsFor, tagsFor } from './agent/ops-of-plugins.ts';
import { OstrelOps } from './agent/ops.ts';
import { AgentRun } from './agent/run.ts';
import { OstrelTags } from './agent/tags.ts';
import { callback, container, list, optional, options, reading, readingIn, record, text } from './base/arguments.ts';
import { OstrelReadme } from './base/markdown/index.ts';
import { unfoldSection } from './conversation/list/home-list.ts';
import { syncConvFilterLabels } from './memory/page/conversation-filter.ts';
import { nativeFs, OstrelRuntime } from './platform/edition.ts';
import { Store } from './platform/store/index.ts';
import { forCallers } from './plugins/host/callers.ts';
import { OstrelHost } from './plugins/host/host.ts';
import { OstrelMods } from './plugins/host/index.ts';
import { decorateMessageSlots } from './plugins/host/slots/message-actions.ts';
import { slotNames } from './plugins/host/slots/slots.ts';
import { OstrelMarket } from './plugins/store/index.ts';
import { ChatProviders, ChatStream } from './providers/chat/for-plugins.ts';
import { OstrelAchievements } from './shell/achievements/index.ts';
import { OstrelRdVisual } from './shell/display.ts';
import { showStoreSaveAlert } from './shell/server-notices.ts';
import { OstrelTheme } from './shell/theme/index.ts';
import { showCustomModal, showCustomPrompt, showToast } from './ui/dialogs.ts';
import { bindFlatDragSort } from './ui/drag-sort/drag-sort.ts';
import { closeOverlayPanel, openOverlayPanel } from './ui/overlay.ts';
import { OstrelAnnounce } from './upkeep/announcements/index.ts';
import { LogViewer } from './upkeep/log/viewer.ts';
import { OstrelUpdate } from './upkeep/update/index.ts';

/** Its third button may answer with null. */
const modalOptions = (given: unknown) => ({ ...options(given), altValue: record(given).altValue });
/** What scripts say of an operation. What it does, they add with `setExec` and `setManual`. */
const SAID = [
  'ns',
  'desc',
  'schema',
  'risk',
  'system',
  'foreign',
  'indexHidden',
  'tag',
  'hints',
  'available',
  'isAnswer',
];
/**
 * Copies a script's definition member by member, so that nothing outside `name`, `tool` and `SAID`
 * gets through: `{ name: 'song', tool: 'play_song', manual: 5 }` arrives without `manual`. A
 * further member that scripts may set has to be added to `SAID`, or it is dropped without a
 * message.
 */
const definition = (given: unknown) => {
  const all = options(given);
  // Every member in `SAID` becomes a key of the result, even one that the script left out. Code
  // that reads a definition must therefore test the value, not whether the key exists.
  return {
    name: text(all.name),
    tool: text(all.tool),
    ...Object.fromEntries(SAID.map((member) => [member, all[member]])),
  };
};
/**
 * Lets a context through only if its `run` is a real `AgentRun`. Null, a missing context and an
 * object that merely looks like one, such as `{ run: {} }`, all become undefined, so that `invoke`
 * never works with a made-up run.
 */
const operationContext = (given: any) => (given?.run instanceof AgentRun ? given : undefined);
/**
 * Wrapped once and published under two names, `OstrelModsDragSort.bindFlatDragSort` and
 * `__ostrelBindFlatDragSort`. The readers stand in the order of the function's parameters.
 */
const dragSort = reading(bindFlatDragSort, container, callback, options);
/**
 * Also published twice: by itself and as a member of `OstrelHostSlots`.
 */
const decorate = reading(decorateMessageSlots, container);

/** Only plug-ins that draw the persona need the models' code. */
const models = () => import('./platform/phone/models.ts');
/**
 * `nativeFs` is there at once, but the functions first wait for `models()`. The import happens at
 * the first call, and later calls get the same module. If it can't be loaded, the promise of the
 * call rejects.
 */
const OstrelCoreNative = {
  nativeFs,
  initNativeLive2dStorage: async () => (await models()).initNativeLive2dStorage(),
  seedBundledLive2dModels: async () => (await models()).seedBundledLive2dModels(),
  // The published form reads its arguments first, `target` as text and `request` as options, so
  // plug-ins don't reach this function with raw values.
  nativeLive2dFetch: async (target: string, request: object) => (await models()).nativeLive2dFetch(target, request),
};

/**
 * `readingIn` takes, for each method named, a list with one reader per argument, in the order of
 * the parameters; `reading` does the same for a single function. This is how
 * `OstrelMarket.updateBatch(null)` comes to answer with an empty list. When a method gains or
 * swaps parameters, its list must change too, or values are read as the wrong kind.
 */
const published = {
  Store: readingIn(Store, { getItem: [text], setItem: [text], removeItem: [text] }),
  ChatStream: readingIn(ChatStream, { consumeStream: [record] }),
  ChatProviders: readingIn(ChatProviders, {
    convertOpenAIToAnthropicMessages: [list],
    convertOpenAIToResponsesInput: [list],
    rejectedRequestParam: [record],
    toolsAllowedFor: [text, text],
  }),
  OstrelMcp: readingIn(OstrelMcp, { opName: [text, text] }),
  OstrelMods: readingIn(OstrelMods, { service: [text], registerSettingsOpener: [text, optional] }),
  OstrelMarket: readingIn(OstrelMarket, { checkUpdates: [list], updateBatch: [list] }),
  OstrelHost,
  OstrelHostSlots: { names: slotNames, decorateMessageSlots: decorate },
  decorateMessageSlots: decorate,
  OstrelModsDragSort: { bindFlatDragSort: dragSort },
  __ostrelBindFlatDragSort: dragSort,
  OstrelRuntime: OstrelRuntime,
  OstrelCoreNative: readingIn(OstrelCoreNative, { nativeLive2dFetch: [text, options] }),
  OstrelDiag: readingIn(OstrelDiag, {
    title: [text],
    checklist: [(given) => list(given).map(options)],
    problem: [(given) => ({ what: '', ...options(given) })],
    summary: [(given) => list(given).map(text), options],
  }),
  OstrelTheme,
  OstrelRdVisual,
  OstrelAchievements,
  OstrelReadme,
  OstrelAnnounce,
  OstrelUpdate,
  LogViewer,
  syncConvFilterLabels,
  __ostrelExpandConvFolder: reading(unfoldSection, text),
  __screenWatchNote: reading(screenWatchNote, text),
  showCustomModal: reading(showCustomModal, modalOptions),
  showCustomAlert: OstrelHost.showCustomAlert,
  showCustomConfirm: OstrelHost.showCustomConfirm,
  showCustomPrompt: reading(showCustomPrompt, text, text, text),
  showToast: reading(showToast, text, options),
  showStoreSaveAlert: reading(showStoreSaveAlert, options),
  openOverlayPanel: reading(openOverlayPanel, container),
  closeOverlayPanel: reading(closeOverlayPanel, container, callback),
};

/** What plug-ins add to these goes with them. */
const publishedForEach = {
  OstrelOps: forCallers((run) =>
    readingIn(run ? operationsFor(run) : OstrelOps, {
      define: [definition],
      registerKnowledge: [text, text],
      undefine: [text],
      manualFor: [text],
      resolve: [text],
      opsForIntent: [text],
      invoke: [text, record, operationContext],
    }),
  ),
  OstrelTags: forCallers((run) =>
    readingIn(run ? tagsFor(run) : OstrelTags, {
      strip: [text],
      drive: [text],
      dispatchOperations: [text],
      extractOperations: [text],
      registerOperationHandler: [callback, callback],
    }),
  ),
};

declare global {
  // Takes its types from `published`, so a member added there is known on `window` without another
  // entry here. `Readonly` binds only the type checker; at run time the properties can be written.
  interface Window extends Readonly<typeof published> {
    /**
     * Optional, so callers use `?.`, as `main.ts` does when it reports the page as ready.
     */
    readonly OstrelUiGate?: { ready(): void };
    /**
     * These two are declared by hand because `publishedForEach` holds property descriptors, whose
     * types aren't those of the values that scripts see.
     */
    readonly OstrelOps: typeof OstrelOps;
    readonly OstrelTags: typeof OstrelTags;
  }
}

// Runs on import, so a script finds these members only after this module has been evaluated.
Object.assign(window, published);
// The values are descriptors made by `forCallers`, hence not `Object.assign`, which would publish
// the descriptors themselves. Given a run, the members come from `operationsFor` or `tagsFor`;
// without one, from the shared `OstrelOps` and `OstrelTags`.
Object.defineProperties(window, publishedForEach);
