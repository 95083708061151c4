/*
 * Runs copiedPictures on a table of clipboards and compares the names of the pictures it returns.
 * Each row gives file names, plain text and HTML, from which a plain object with just `files` and
 * `getData` is built.
 */
import { expect, test } from 'vitest';
import { copiedPictures } from './copied-pictures.ts';

/**
 * The name alone sets the type: a.txt becomes a text file, and every other name an image, even one
 * without an ending.
 */
const clipboard = (files: string[], texts: Record<string, string>) =>
  ({
    files: files.map((name) => new File([], name, { type: name.endsWith('.txt') ? 'text/plain' : 'image/x' })),
    getData: (type: string) => texts[type] ?? '',
  }) as unknown as DataTransfer;

// With 'a.txt\rb.png\rc.png' the text splits into three names that match all files, but a.txt has
// already dropped out by its type. The accent row matches only because both sides are normalized.
test.for<[copied: string, files: string[], text: string, html: string, pasted: string[]]>([
  ['a screenshot', ['image.png'], '', '', ['image.png']],
  ['a picture of a web page', ['image.png'], '', '<img src="a.png">', ['image.png']],
  ['one with its address', ['image.png'], 'https://x.y/a.png', '<!--x--><img src="a.png">', ['image.png']],
  ['a file', ['海.jpg'], '海.jpg', '', ['海.jpg']],
  ['a file that the browser has also drawn', ['image.png', '海.jpg'], '海.jpg', '', ['海.jpg']],
  ['a file that the browser has only drawn', ['image.png'], '海.jpg', '', ['image.png']],
  ['a file whose ending is hidden', ['截屏 10.00.01.png'], '截屏 10.00.01', '', ['截屏 10.00.01.png']],
  ['a file whose accent is a letter of its own', ['cafe\u0301.png'], 'caf\u00e9.png', '', ['cafe\u0301.png']],
  ['a file by its path', ['海.png'], '/home/me/海.png', '', ['海.png']],
  ['several files', ['a.txt', 'b.png', 'c.png'], 'a.txt\rb.png\rc.png', '', ['b.png', 'c.png']],
  ['cells', ['image.png'], '海.jpg', '<table></table>', []],
  ['a text', ['image.png'], '表格里的字', '', []],
  ['a file that is no picture', ['a.txt'], 'a.txt', '', []],
])('who has copied %s pastes that', ([, files, text, html, pasted]) => {
  const pictures = copiedPictures(clipboard(files, { 'text/plain': text, 'text/html': html }));
  // The order counts too, and a returned file keeps the spelling of its own name.
  expect(pictures.map(({ name }) => name)).toEqual(pasted);
});
