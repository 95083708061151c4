/**
 * A page leaves the pictures in messages on the server until somebody looks at them. In the text of a part, a message's
 * `imageDataUrl` then is the picture's address.
 */
import { fingerprint } from './fingerprint.ts';
import { ROUTES } from './protocol/routes.ts';

/** A picture as short as this stays in its message. */
const SHORT = 1000;

/** As `JSON.stringify` writes it. In a text that somebody has written, a backslash stands before each quotation mark. */
const MEMBER = '"imageDataUrl":"';

const isPicture = (value: string) => value.length > SHORT && /^data:image\/(jpeg|png|webp);base64,/.test(value);
export const isPictureAddress = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith(`${ROUTES.picture}?`);

/** In pixels, if it is known. */
export interface PictureSize {
  width?: string;
  height?: string;
}

/** The address of the picture in a message. A later picture there has another one. */
export const pictureAddress = (message: string, picture: string, size: PictureSize = {}) =>
  `${ROUTES.picture}?${new URLSearchParams({ message, is: fingerprint(picture), ...size })}`;

/** The message that an address names, and the fingerprint of the picture in it. */
export function pictureNamed(address: string) {
  const {
    message = '',
    is: print = '',
    ...size
  } = Object.fromEntries(new URLSearchParams(address.slice(address.indexOf('?'))));
  return { message, print, size: size as PictureSize };
}

/** Changes the `imageDataUrl` of each record in a part's text. */
function eachPicture(text: string, change: (value: string) => string): string {
  let changed = '';
  let done = 0;
  for (let at = text.indexOf(MEMBER); at >= 0; at = text.indexOf(MEMBER, done)) {
    const start = at + MEMBER.length;
    const end = text.indexOf('"', start);
    if (end < 0) break;
    const value = text.slice(start, end);
    // Behind a backslash, the mark belongs to the value, which is neither a picture nor its address.
    changed += text.slice(done, start) + (value.endsWith('\\') ? value : change(value));
    done = end;
  }
  return done > 0 ? changed + text.slice(done) : text;
}

/** A part's text with something else in place of each picture, such as its address. */
export const replacePictures = (text: string, replace: (picture: string) => string): string =>
  text.length > SHORT ? eachPicture(text, (value) => (isPicture(value) ? replace(value) : value)) : text;

/** A part's text as the server keeps it when it has lost the pictures. */
export const withoutPictures = (text: string): string => replacePictures(text, () => '');

/** A part's text with something else in place of each address of a picture, such as the picture. */
export const replaceAddresses = (text: string, replace: (address: string) => string): string =>
  eachPicture(text, (value) => (isPictureAddress(value) ? replace(value) : value));

/** The pictures in a part's text, by their fingerprints. */
export function picturesIn(text: string | null | undefined): ReadonlyMap<string, string> {
  const pictures = new Map<string, string>();
  replacePictures(text ?? '', (picture) => {
    pictures.set(fingerprint(picture), picture);
    return picture;
  });
  return pictures;
}

export const lacksPictures = (text: string): boolean => text.includes(`${MEMBER}${ROUTES.picture}?`);

/** A part's text with those of the pictures that it lacks which another text has. */
export function withPicturesOf(other: string | null | undefined, text: string): string {
  if (!other || !lacksPictures(text)) return text;
  const pictures = picturesIn(other);
  return replaceAddresses(text, (address) => pictures.get(pictureNamed(address).print) ?? address);
}

/** Fingerprints a part's text, the same with pictures and with their addresses. */
export const partPrint = (text: string | null): string =>
  fingerprint(text && replaceAddresses(replacePictures(text, fingerprint), (address) => pictureNamed(address).print));

/** Whether a text is among those with these fingerprints. Older versions have made them of the text with its pictures. */
export const isAmong = (prints: readonly string[], text: string | null): boolean =>
  prints.includes(partPrint(text)) || prints.includes(fingerprint(text));
