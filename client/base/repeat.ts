import { pause } from './pause.ts';

/** Asks until the answer is truthy, with pauses in between. Undefined when the time is up. */
export async function repeat<Answer>(
  ask: () => Answer | Promise<Answer>,
  pauseMs: number,
  limitMs: number,
): Promise<Answer | undefined> {
  const end = performance.now() + limitMs;
  while (performance.now() < end) {
    const answer = await ask();
    if (answer) return answer;
    await pause(pauseMs);
  }
  return undefined;
}
