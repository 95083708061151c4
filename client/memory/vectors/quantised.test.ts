/*
 * Checks the one-byte form of vectors and the similarity computed from it.
 */
import { expect, test } from 'vitest';
import { toBase64 } from '../../base/base64.ts';
import { cosine, quantise } from './quantised.ts';

test('vectors are stored in one form, whatever their length, and compared in it', () => {
  // The norm is 5, so 0.6 and 0.8 times 127 round to 76 and 102; with 128 added, the bytes are 204
  // and 230.
  expect(toBase64(quantise([3, 4]))).toBe('zOY=');
  expect(quantise([0.3, 0.4])).toEqual(quantise([3, 4]));
  expect(cosine(quantise([3, 4]), quantise([4, 3]))).toBeCloseTo(0.96, 2);
  expect(cosine(quantise([1, 0]), quantise([-1, 0]))).toBe(-1);
  // Zeros would divide by zero, and other lengths can't be compared; both give 0.
  for (const other of [[0, 0], [1, 0, 0], []]) expect(cosine(quantise([1, 0]), quantise(other))).toBe(0);
});
