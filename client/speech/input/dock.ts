/** Shows the state of speaking and thinking: to the user by a dock on the composer, to plug-ins by an event. */
import { IS_MOBILE_DEVICE } from '../../platform/edition.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { view } from '../../state/view.ts';
import { elements } from '../../ui/elements.ts';
import { closeLayer, type Layer, openLayer } from '../../ui/layers.ts';
import { giveFocusBack } from '../../ui/overlay.ts';

const dock = elements.floatingMic!;
const homeComposer = document.querySelector<HTMLElement>('.initial-composer-shell')!;
const conversationComposer = document.querySelector<HTMLElement>('.conversation-composer')!;

const STATUS = {
  idle: '点击麦克风开始说话',
  listening: '正在聆听...',
  thinking: '欧丝翠思考中...',
  error: '发生错误',
};

/** What the user reads while a recording goes on or waits: a title, and what to do. */
const PHASES = {
  opening: { title: '正在打开麦克风', hint: '浏览器询问时点「允许」' },
  listening: { title: '正在聆听', hint: '说完后点击麦克风发送' },
  full: { title: '已录满 60 秒', hint: '点击麦克风发送' },
  lost: { title: '麦克风断开了', hint: '点击麦克风，发送说过的话' },
  left: { title: '麦克风已关闭', hint: '点击麦克风，发送说过的话' },
  failed: { title: '还没有识别成功', hint: '话还在，点击麦克风再试一次' },
};
export type DockPhase = keyof typeof PHASES;
let phase: DockPhase = 'opening';

/** The composer under the dock. */
let covered: HTMLElement | null = null;
/**
 * The dock as a layer. Going back only switches the microphone off, since it happens by accident. Escape does so only from
 * the composer: the key has other meanings elsewhere.
 */
const layer: Layer = {
  element: dock,
  hearsEscape: (target) => target === document.body || covered!.contains(target as Node),
};
/** What the user has said and not sent is no layer any more: only its cross drops it, and going back leads past it. */
const isLayer = () => phase === 'opening' || phase === 'listening';
let focusedBefore: Element | null = null;
let toldState = '';

export function startDock(end: () => void, cancel: () => void, leave: () => void) {
  for (const button of [elements.floatingMicBtn, elements.floatingEndBtn]) button!.addEventListener('click', end);
  elements.floatingCancelBtn!.addEventListener('click', cancel);
  // The text field keeps the focus, and a phone its keyboard.
  dock.addEventListener('mousedown', (event) => event.preventDefault());
  layer.leave = leave;
  changes.voiceState.add(showVoiceState);
  changes.view.add(placeDock);
  showVoiceState();
}

export function showRecording(next: DockPhase) {
  phase = next;
  // The dock moves only while the microphone hears the user.
  dock.classList.toggle('is-listening', phase === 'listening');
  if (!isLayer()) closeLayer(layer);
  if (covered) writeTexts(PHASES[phase]);
}

function showVoiceState() {
  const { voiceState } = state;
  elements.statusText!.textContent = STATUS[voiceState];
  placeDock();
  if (voiceState === toldState) return;
  toldState = voiceState;
  dispatchEvent(new CustomEvent('voice-state', { detail: { state: voiceState } }));
}

function placeDock() {
  const shown = view.chat === 'home' ? homeComposer : conversationComposer;
  const composer = state.voiceState === 'listening' && !view.page ? shown : null;
  if (composer === covered) return;
  if (covered) removeFrom(covered);
  covered = composer;
  if (composer) showOn(composer);
}

function showOn(composer: HTMLElement) {
  composer.append(dock);
  dock.classList.remove('hidden');
  if (isLayer()) openLayer(layer);
  // Screen readers only read what is written into a status that is already there.
  requestAnimationFrame(() => covered && writeTexts(PHASES[phase]));

  focusedBefore = document.activeElement;
  // Without the focus in a text field, a phone closes its keyboard.
  if (IS_MOBILE_DEVICE && focusedBefore instanceof HTMLTextAreaElement) return;
  elements.floatingMicBtn!.focus({ preventScroll: true });
  // The hidden parts of the composer are inert, so that Tab doesn't lead there.
  for (const part of composer.children) part.toggleAttribute('inert', part !== dock);
}

function removeFrom(composer: HTMLElement) {
  const hadFocus = dock.contains(document.activeElement);
  for (const part of composer.children) part.removeAttribute('inert');
  dock.classList.add('hidden');
  closeLayer(layer);
  writeTexts({ title: '', hint: '' });
  if (hadFocus) giveFocusBack(focusedBefore);
}

function writeTexts({ title, hint }: { title: string; hint: string }) {
  elements.floatingVoiceTitle!.textContent = title;
  elements.floatingVoiceHint!.textContent = hint;
}
