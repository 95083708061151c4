import { pause } from './pause.ts';

/** The longest task of the page that the user doesn't notice. */
const SLICE_MS = 10;

/** Lets the page react before the work goes on. */
export const nextTask = () => pause(0);

/** The items of a long list, with pauses in which the page can react. */
export async function* inSlices<T>(items: Iterable<T> | AsyncIterable<T>): AsyncGenerator<T> {
  let end = performance.now() + SLICE_MS;
  for await (const item of items) {
    yield item;
    if (performance.now() < end) continue;
    await nextTask();
    end = performance.now() + SLICE_MS;
  }
}
