/** A task of the page that lasts longer is felt. */
const SLICE_MS = 10;

/** The items of a long list, with pauses in which the page can react. */
export async function* inSlices<T>(items: Iterable<T> | AsyncIterable<T>): AsyncGenerator<T> {
  let end = performance.now() + SLICE_MS;
  for await (const item of items) {
    yield item;
    if (performance.now() < end) continue;
    await new Promise((later) => setTimeout(later));
    end = performance.now() + SLICE_MS;
  }
}
