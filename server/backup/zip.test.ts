/*
 * Packs 65,536 small files with `zipOf` and has yauzl read them back, so that an independent
 * reader confirms the count, the last name and the last content.
 */
import { buffer } from 'node:stream/consumers';
import { crc32, deflateRawSync } from 'node:zlib';
import { expect, test } from 'vitest';
import { fromBufferPromise } from 'yauzl';
import { zipOf } from './zip.ts';

test('a zip file can hold more files than its first format allows', async () => {
  // One more than 0xffff, so `endOf` has to add the 64-bit records.
  const [count, content] = [65_536, Buffer.from('她记得')];
  const packed = [deflateRawSync(content)];
  async function* files() {
    const sums = () => ({ size: content.length, crc: crc32(content) });
    for (let at = 0; at < count; at++) yield { path: `技能/${at}.txt`, packed, sums };
  }
  const zip = await fromBufferPromise(await buffer(zipOf(files())));
  let last;
  for await (const entry of zip.eachEntry()) last = entry;
  expect([zip.entryCount, last!.fileName]).toEqual([count, `技能/${count - 1}.txt`]);
  expect(await buffer(await zip.openReadStreamPromise(last!))).toEqual(content);
});
