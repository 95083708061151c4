/** The pictures in messages: pages leave them here until somebody looks at them, and name their addresses meanwhile. */
import { valueKeyOf } from '../../common/parts.ts';
import {
  lacksPictures,
  picturesIn,
  pictureAddress,
  pictureNamed,
  type PictureSize,
  replaceAddresses,
  replacePictures,
} from '../../common/pictures-apart.ts';
import type { StorePatch } from '../../common/protocol/store.ts';
import { CONVERSATIONS_KEY } from '../../common/record-lists.ts';
import type { MessageForm } from './rows.ts';

/** The beginning of a picture, in which its size stands. */
const HEADER_CHARACTERS = 4000;

/** Gives messages with the addresses of their pictures, and adds to `bare` the histories that lack any. */
export function leavePictures(bare: Set<string>): MessageForm {
  return (history, messages) =>
    messages.map(([name, text]) => [
      name,
      replacePictures(text, (picture) => {
        bare.add(history);
        return pictureAddress(`${history}/${name}`, picture, sizeOf(picture));
      }),
    ]);
}

/** The picture with this fingerprint in a message's text, as browsers want it. */
export function pictureFile(text: string | null, print: string) {
  const picture = picturesIn(text).get(print);
  if (!picture) return null;
  const [head, data] = picture.split(',') as [string, string];
  return { type: head.slice('data:'.length, head.indexOf(';')), bytes: Buffer.from(data, 'base64') };
}

/**
 * A patch with the pictures whose addresses its messages have. `standing` gives the texts before the patch, which may
 * delete a message and add it elsewhere.
 */
export function withPictures(patch: StorePatch, standing: (part: string) => string | null): StorePatch {
  function complete(part: string, text: string): string {
    return replaceAddresses(text, (address) => {
      const { message, print } = pictureNamed(address);
      const own = picturesIn(standing(part));
      // Another device may have replaced the picture since.
      const [present = ''] = own.values();
      return own.get(print) ?? picturesIn(standing(message)).get(print) ?? present;
    });
  }
  return Object.fromEntries(
    Object.entries(patch).map(([part, text]) => [
      part,
      text && valueKeyOf(part) === CONVERSATIONS_KEY && lacksPictures(text) ? complete(part, text) : text,
    ]),
  );
}

/** The size of a JPEG, so that a page can keep room for it; nothing for what isn't one, or has its size further behind. */
function sizeOf(picture: string): PictureSize {
  const header = Buffer.from(picture.slice(picture.indexOf(',') + 1, HEADER_CHARACTERS), 'base64');
  // Segments follow each other, each with a marker and its length. One of those from C0 to C2 has the size.
  for (let at = 2; at + 9 <= header.length && header[at] === 0xff; at += 2 + header.readUInt16BE(at + 2)) {
    if (header[at + 1]! < 0xc0 || header[at + 1]! > 0xc2) continue;
    return { width: String(header.readUInt16BE(at + 7)), height: String(header.readUInt16BE(at + 5)) };
  }
  return {};
}
