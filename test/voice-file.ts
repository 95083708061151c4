import { writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { float32ToWavBase64 } from '../client/chat/speech/wav.ts';

const SAMPLE_RATE = 48_000;

/** What Chromium’s fake microphone hears. Its own beeps are too short for speech. */
export const VOICE_FILE = join(tmpdir(), `ostrel-voice-${process.pid}.wav`);

/** Fills it with a second of a steady tone. */
export function writeVoice(hertz: number) {
  const level = (_: unknown, at: number) => Math.sin((2 * Math.PI * hertz * at) / SAMPLE_RATE) / 2;
  const tone = Float32Array.from({ length: SAMPLE_RATE }, level);
  writeFileSync(VOICE_FILE, Buffer.from(float32ToWavBase64(tone, SAMPLE_RATE), 'base64'));
}
