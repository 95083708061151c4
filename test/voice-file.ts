import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { float32ToWavBase64 } from '../client/providers/speech/wav.ts';

const SAMPLE_RATE = 48_000;

/** The sound that Chromium’s fake microphone hears. Its own beeps are too short for speech. */
export const VOICE_FILE = join(tmpdir(), `ostrel-voice-${process.pid}.wav`);

/** A second of a steady tone as a WAV file, in base64. */
export function voice(hertz: number): string {
  const level = (_: unknown, at: number) => Math.sin((2 * Math.PI * hertz * at) / SAMPLE_RATE) / 2;
  return float32ToWavBase64(Float32Array.from({ length: SAMPLE_RATE }, level), SAMPLE_RATE);
}

export const writeVoice = (hertz: number) => writeFileSync(VOICE_FILE, voice(hertz), 'base64');
