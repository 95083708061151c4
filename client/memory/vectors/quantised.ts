/** Vectors with one byte for each dimension, a quarter of their size. All have the same scale, since they are normalised first. */

export function quantise(vector: readonly number[]): Uint8Array {
  const norm = Math.sqrt(vector.reduce((sum, value) => sum + value * value, 0)) || 1;
  return Uint8Array.from(vector, (value) => Math.min(127, Math.max(-127, Math.round((value / norm) * 127))) + 128);
}

/** The similarity of two vectors from -1 to 1; 0 if they differ in length or one has only zeros. */
export function cosine(one: Uint8Array, other: Uint8Array): number {
  if (one.length !== other.length) return 0;
  let [product, oneSquared, otherSquared] = [0, 0, 0];
  for (let at = 0; at < one.length; at++) {
    const [a, b] = [one[at]! - 128, other[at]! - 128];
    product += a * b;
    oneSquared += a * a;
    otherSquared += b * b;
  }
  return product / Math.sqrt(oneSquared * otherSquared) || 0;
}
