/** The host API: all that a plug-in can do in the page. */
import { options, readingIn, text } from '../../../base/arguments.ts';
import { isSafeComposerImageDataUrl } from '../../../base/image-data.ts';
import { lookupTable } from '../../../base/json.ts';
import { isOnServersComputer } from '../../../base/servers-computer.ts';
import { postMessage, userMessage } from '../../../conversation/composer/composer.ts';
import { findConversation, state } from '../../../state/app-state.ts';
import type { ChatMessage, Conversation } from '../../../state/records.ts';
import { appReadyDetail, dispatch, on } from '../bus.ts';
import { guardModAsync } from '../faults.ts';
import { OstrelHost } from '../host.ts';
import { modLog, type ModLog } from '../log.ts';
import { modBase, resolveModAsset } from '../paths.ts';
import { promptHintOf } from '../prompt-hints.ts';
import { describeMod, findByKey, type ModApi } from '../registry.ts';
import type { ModRun } from '../run.ts';
import { registerService } from '../services.ts';
import { hasModSettings, openModSettings } from '../slots/settings-window.ts';
import { registerSlot, slotNames, type SlotSpec } from '../slots/slots.ts';
import { createModStorage } from '../storage.ts';
import { addStyleSheet } from '../style-sheets.ts';
import { declaredApiGroups, optionalHostApi, type HostApiContext, type OptionalHostApi } from './groups.ts';

/** What a plug-in's factory is given. The optional members are there if its manifest asks for their group. */
export type HostApi = ReturnType<typeof coreHostApi> & OptionalHostApi;

export function createHostApi(run: ModRun, name: string): HostApi {
  const log = modLog(name);
  const context: HostApiContext = { run, name, log, groups: declaredApiGroups(run.manifest.capabilities, log) };
  const core = readingIn(coreHostApi(context), { sendUserMessage: [text, options], speak: [text, options] });
  return { ...core, ...optionalHostApi(context) };
}

/** What every plug-in gets. */
function coreHostApi(context: HostApiContext) {
  const { run, log, groups } = context;
  return {
    ...ownSide(context),
    ...conversationApi(),
    ...voiceApi(run.manifest.id),
    alert: (message: string, title?: string) => OstrelHost.showCustomAlert(message, title),
    confirm: (message: string, title?: string) => OstrelHost.showCustomConfirm(message, title),
    storage: createModStorage(run.manifest.id),
    ...contributionsApi(context),
    on: (event: string, handler: (detail: any) => unknown) => subscribe(run, log, event, handler),
    emit: dispatch,
    has(capability: string): boolean {
      const test = HOST_CAPABILITIES[capability];
      if (test) return test();
      log('warn', `host.has 不认识的能力名「${capability}」，可用：${Object.keys(HOST_CAPABILITIES).join('、')}`);
      return false;
    },
    capabilities: () => Object.keys(HOST_CAPABILITIES),
    grantedGroups: () => [...groups],
  };
}

/** What concerns the plug-in itself: its names, its files, its lines in the log, and its dealings with other plug-ins. */
function ownSide({ run, name, log }: HostApiContext) {
  const { manifest, signal } = run;
  const { id, dir, version } = manifest;
  const pluginVersion = version || '0.0.0';
  return {
    id: name,
    manifestId: id,
    version: pluginVersion,
    pluginVersion,
    hostVersion: OstrelHost.version,
    /** Aborted when the plug-in is deleted or started anew, not when it is only switched off. */
    signal,
    service: (serviceName: string, api: object) => registerService(run, serviceName, api),
    /** The address of a file in the plug-in's folder; empty for one outside. */
    assetUrl: (path?: string): string => resolveModAsset(manifest, path, 'assetUrl') ?? '',
    assetBase: () => modBase(dir),
    require: requireMod,
    log: (...values: unknown[]) => log('log', ...values),
    warn: (...values: unknown[]) => log('warn', ...values),
    error: (...values: unknown[]) => log('error', ...values),
  };
}

/** The open conversation. */
const conversationApi = () => ({
  getConversation,
  /** The messages themselves, to be read only. */
  getMessages: (): ChatMessage[] => getConversation()?.messages ?? [],
  getUiMode: () => ({ notes: state.notesMode, diary: false }),
  sendUserMessage,
  /** The markup of a message, with Markdown and formulas. */
  renderText: OstrelHost.renderMessageText,
});

/** Sends a text, and maybe a picture, as if the user had typed it. False when there is nothing to send or nowhere to send it. */
function sendUserMessage(text: string, { imageDataUrl }: { imageDataUrl?: string } = {}): boolean {
  const message = userMessage(text);
  const conversation = getConversation();
  if (!message.text || !conversation) return false;
  if (isSafeComposerImageDataUrl(imageDataUrl)) message.imageDataUrl = imageDataUrl;
  postMessage(message, conversation);
  return true;
}

const getConversation = (): Conversation | null =>
  findConversation(state.currentConversationId) ?? state.conversations[0] ?? null;

/** Speaks, and listens to the user. */
function voiceApi(id: string) {
  const { speech, dictation } = OstrelHost;
  const guarded = (where: string, call: (() => unknown) | undefined) => () =>
    void guardModAsync(id, where, () => call?.());
  return {
    /** Speaks a text. Fails when the voice can't be made. */
    speak: (text: string, { messageId, onStart, onEnd }: NonNullable<Parameters<typeof speech.speak>[1]> = {}) =>
      speech.speak(text, {
        messageId,
        onStart: guarded('朗读开始回调', onStart),
        onEnd: guarded('朗读结束回调', onEnd),
      }),
    speechConfigured: () => speech.configured,
    stopSpeech: speech.stop,
    /** Presses the microphone button. False when there was nothing to start or to stop. */
    dictate: (action?: 'start' | 'stop' | 'toggle'): boolean =>
      (action === 'start' ? dictation.start : action === 'stop' ? dictation.stop : dictation.toggle)(),
    dictationConfigured: () => dictation.configured,
    dictationState: () => dictation.state,
  };
}

/** What a plug-in adds to the page and to the prompt. */
function contributionsApi({ run, log }: HostApiContext) {
  const promptHint = promptHintOf(run);
  return {
    /** Puts something into a place of the host's screens. Null when the host refuses; the log says why. */
    slot: (slotName: string, spec: SlotSpec) => registerSlot(run, slotName, spec, log),
    slots: slotNames,
    openSettings: openModSettings,
    hasSettings: hasModSettings,
    injectStyle: (href: string) => addStyleSheet(run, href, 'injectStyle'),
    /** Adds a text to every prompt, in place of the last one. */
    setPromptHint: promptHint.set,
    clearPromptHint: promptHint.clear,
  };
}

/**
 * Calls a plug-in at an event, and also for "app-ready" if that is over. Returns a function that ends the subscription.
 */
function subscribe(run: ModRun, log: ModLog, event: string, handler: (detail: any) => unknown): () => void {
  if (typeof handler !== 'function') {
    log('error', 'host.on 的第二个参数必须是函数，已忽略');
    return () => {};
  }
  const deliver = (where: string) => (detail: unknown) => guardModAsync(run.manifest.id, where, () => handler(detail));
  let leave = () => {};
  return run.add({
    activate() {
      leave = on(event, deliver(`事件 ${event}`));
      const detail = event === 'app-ready' && appReadyDetail();
      if (detail) deliver('app-ready 处理')(detail);
    },
    deactivate: () => leave(),
  });
}

/** Finds another plug-in by its id, its folder or its own name, so that nobody has to guess paths. */
function requireMod(key: string): RequireResult {
  const entry = findByKey(String(key ?? ''));
  if (!entry) return { ok: false, reason: `找不到插件「${key}」。请先在「设置 → 扩展 → 插件」里安装并启用它。` };
  const found = describeMod(entry);
  if (entry.state !== 'ready') {
    const why = entry.error ? `：${entry.error}` : '。';
    return { ok: false, reason: `插件「${key}」当前状态是 ${entry.state}，还不能使用${why}`, found };
  }
  const { id, dir, regName } = found;
  return {
    ok: true,
    id,
    dir,
    regName,
    api: entry.api,
    url: (path) => resolveModAsset(entry.manifest, path, 'require().url') ?? '',
    base: () => modBase(dir),
  };
}

type RequireResult =
  | { ok: false; reason: string; found?: ReturnType<typeof describeMod> }
  | {
      ok: true;
      id: string;
      dir: string;
      regName: string;
      api: ModApi | null;
      /** The address of a file in the other plug-in's folder; empty for one outside. */
      url(path: string): string;
      base(): string;
    };

/**
 * Answers `host.has(name)`. Plug-ins ask for these and not for the page's global names, so that those can change. Other
 * functions tell whether speech and dictation are set up.
 */
const HOST_CAPABILITIES = lookupTable<() => boolean>({
  sendUserMessage: () => true,
  refreshAutoConversationTitle: () => true,
  renderText: () => true,
  dialogs: () => true,
  theme: () => OstrelHost.theme !== null,
  achievements: () => OstrelHost.achievements !== null,
  desktopWindow: () => OstrelHost.shellBridge !== null,
  appUi: () => true,
  conversations: () => true,
  speech: () => true,
  dictation: () => true,
  localServer: isOnServersComputer,
});
