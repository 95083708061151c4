/**
 * The recording whose voice a cloning model imitates: one for all providers, in the settings. It is kept
 * as a WAV file, whatever the user picks, since each request for speech carries it.
 */
import { fromBase64 } from '../../base/base64.ts';
import { nextTask } from '../../base/in-slices.ts';
import { port } from '../../base/port.ts';
import { Store } from '../../platform/store/index.ts';
import { float32ToWavBase64, WAV_URL_PREFIX, decodeMono } from '../../providers/speech/wav.ts';
import { changeSettings } from '../../settings/save.ts';
import { state } from '../../state/app-state.ts';

const BUILTIN_MIMO_CLONE_SAMPLE_URL = '/audio/mimo-ostrel-jp.m4a';
const BUILTIN_MIMO_CLONE_SAMPLE_NAME = '欧丝翠·日语参考（内置）';

const MIMO_TTS_CLONE_SAMPLE_MAX_BYTES = 5 * 2 ** 20;
/** The sample rate of the voice that the model returns. */
const SAMPLE_RATE = 24_000;
/** The longest sample. It makes four megabytes of text; a few seconds are enough for the model. */
const MAX_SECONDS = 70;

/** Why a file can't become the sample. */
export type Refusal = 'tooLarge' | 'tooLong' | 'unreadable';

/** The built-in sample couldn't be loaded, perhaps while nobody looked at the settings. */
export const builtinSampleFailed = port<[]>('[MiMo TTS] 内置样本的提示没能显示:');

/** The number of the user's latest choice, so that a slow one doesn't replace a later one. */
let lastChoice = 0;
let storedChoice = 0;

function storeChoice(choice: number, sample: string, name: string) {
  if (choice < storedChoice) return;
  storedChoice = choice;
  storeSample(sample, name);
}

/** Changes the sample unasked, unless the user has changed it meanwhile, here or on another device. */
function replaceUnchanged(before: string, sample: string, name: string) {
  if (state.settings.mimoTtsCloneSample === before) storeSample(sample, name);
}

function storeSample(mimoTtsCloneSample: string, mimoTtsCloneSampleName: string) {
  changeSettings(() => Object.assign(state.settings, { mimoTtsCloneSample, mimoTtsCloneSampleName }));
  // The sample is saved soon: it is too long for what a page can still send, or keep in the browser, while it is being
  // closed.
  setTimeout(Store._flush);
}

/**
 * Makes a file the sample. Resolves with null when that was done, else with the reason. The earlier sample then stays.
 */
export async function chooseCloneSample(file: File): Promise<Refusal | null> {
  if (file.size > MIMO_TTS_CLONE_SAMPLE_MAX_BYTES) return 'tooLarge';
  const choice = ++lastChoice;
  try {
    const bytes = await file.arrayBuffer();
    const format = mimoSampleFormatFromHead(new Uint8Array(bytes, 0, Math.min(16, bytes.byteLength)));
    const size = `${(file.size / 1024).toFixed(0)}KB`;
    console.log(`[MiMo TTS] 参考样本 ${file.name || '(未命名)'}：原始格式=${format} ${size} → 转为 wav`);
    storeChoice(choice, await toWav(bytes), file.name);
    return null;
  } catch (error) {
    console.warn('[MiMo TTS] 样本转码失败：', error);
    return error instanceof RangeError ? 'tooLong' : 'unreadable';
  }
}

export function clearMimoTtsCloneSample() {
  automaticLoad = Promise.resolve(false);
  storeChoice(++lastChoice, '', '');
}

let builtinCloneLoading: Promise<string> | null = null;
let automaticLoad: Promise<boolean> | undefined;

/** Replaces the sample by the built-in one. Resolves with whether it could be loaded. */
export function loadBuiltinMimoCloneSample(): Promise<boolean> {
  const choice = ++lastChoice;
  return loadBuiltin((...sample) => storeChoice(choice, ...sample));
}

/**
 * Loads the built-in sample if the user has none, but only once per page, so that the user can clear it. Never rejects;
 * after a failure, the next call tries again.
 */
export async function ensureBuiltinMimoCloneSample(): Promise<boolean> {
  const { mimoTtsCloneSample: before } = state.settings;
  if (before.trim()) return false;
  const choice = lastChoice;
  return (automaticLoad ??= loadBuiltin((...sample) => replaceUnchanged(before, ...sample)).then((isLoaded) => {
    if (!isLoaded && choice === lastChoice) automaticLoad = undefined;
    return isLoaded;
  }));
}

async function loadBuiltin(keep: typeof storeSample): Promise<boolean> {
  try {
    builtinCloneLoading ??= fetchBuiltin().finally(() => (builtinCloneLoading = null));
    keep(await builtinCloneLoading, BUILTIN_MIMO_CLONE_SAMPLE_NAME);
    return true;
  } catch (error) {
    console.warn('[MiMo TTS] 内置参考样本不可用（可手动上传）：', error);
    builtinSampleFailed.call();
    return false;
  }
}

async function fetchBuiltin(): Promise<string> {
  const response = await fetch(BUILTIN_MIMO_CLONE_SAMPLE_URL, { cache: 'force-cache' });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return toWav(await response.arrayBuffer());
}

/** Converts a sample that an older version stored in another format. */
export async function repairMimoTtsCloneSamplePrefix(): Promise<void> {
  const { mimoTtsCloneSample: sample, mimoTtsCloneSampleName: name } = state.settings;
  if (!sample.includes(',') || sample.startsWith(WAV_URL_PREFIX)) return;
  const file = fromBase64(sample.slice(sample.indexOf(',') + 1));
  if (!file) return;
  try {
    replaceUnchanged(sample, await toWav(file.buffer), name);
  } catch (error) {
    console.warn('[MiMo TTS] 已存样本转码失败（保留原样）：', error);
  }
}

/**
 * The sound as a data URL. Throws a `RangeError` if it is too long, as the browser does for one that exceeds its
 * memory.
 */
async function toWav(file: ArrayBuffer): Promise<string> {
  const samples = await decodeMono(file, SAMPLE_RATE);
  if (samples.length > MAX_SECONDS * SAMPLE_RATE) throw new RangeError('The sample is too long');
  await nextTask();
  return WAV_URL_PREFIX + float32ToWavBase64(samples, SAMPLE_RATE);
}

/** The format of a file, for the log. */
function mimoSampleFormatFromHead(head: Uint8Array): string {
  const text = String.fromCharCode(...head);
  const [, format] = FORMATS.find(([pattern]) => pattern.test(text)) ?? [];
  return format ?? '(未知)';
}

const FORMATS: readonly (readonly [RegExp, string])[] = [
  [/^RIFF[^]{4}WAVE/, 'wav'],
  [/^fLaC/, 'flac'],
  [/^OggS/, 'ogg'],
  [/^[^]{4}ftyp/, 'm4a'],
  [/^ID3|^\xff[\xe0-\xff]/, 'mp3'],
];
