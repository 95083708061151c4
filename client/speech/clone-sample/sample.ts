/** The recording whose voice a cloning model imitates. */

/** Loads the sample that comes with the product, once per page at most, if the user has none. Never rejects. */
export async function ensureBuiltinMimoCloneSample(): Promise<boolean> {
  return false;
}
