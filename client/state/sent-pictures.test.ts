/*
 * Tests the record of sent pictures from two sides: the module as imported here, which also
 * remembers pictures in memory, and a newly loaded copy, which has only what reached the browser's
 * storage. The cleanup after each test empties both, so that no test starts with another's
 * pictures.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { browserStorage } from '../platform/store/local.ts';
import { forgetSentPictures, keepSentPicture, sentPicture, sentPicturesIn } from './sent-pictures.ts';

const pictureOf = (conversationId: string, length = 10) => ({ conversationId, dataUrls: ['x'.repeat(length)] });

afterEach(() => {
  vi.restoreAllMocks();
  forgetSentPictures(() => true);
  expect(localStorage.length).toBe(0);
});

/** The same record in a page that has just opened. */
async function inNewPage() {
  // Without the reset, the import would return the loaded module with its filled map, and storage
  // would go untested.
  vi.resetModules();
  return import('./sent-pictures.ts');
}

test('the next page has the newest pictures that there is room for, and this one has all', async () => {
  // Three times 400,000 characters exceed the room of 1,000,000, so storage drops a. Keeping b
  // again moves it behind c, hence the order c, b below.
  for (const id of ['a', 'b', 'c']) keepSentPicture(id, pictureOf('talk', 400_000));
  keepSentPicture('b', { ...sentPicture('b')!, description: '一座桥' });
  expect([...sentPicturesIn('talk').keys()].toSorted()).toEqual(['a', 'b', 'c']);
  const page = await inNewPage();
  expect(page.sentPicture('b')).toMatchObject({ description: '一座桥' });
  expect([...page.sentPicturesIn('talk').keys()]).toEqual(['c', 'b']);
  expect(page.sentPicturesIn('other').size).toBe(0);
});

test('a full storage costs the page nothing', async () => {
  vi.spyOn(browserStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  keepSentPicture('a', pictureOf('talk'));
  expect(sentPicture('a')).toEqual(pictureOf('talk'));
  expect((await inNewPage()).sentPicture('a')).toBeUndefined();
});

test('what is forgotten is gone here and for the next page, and nothing else', async () => {
  keepSentPicture('a', pictureOf('talk'));
  keepSentPicture('b', pictureOf('other'));
  forgetSentPictures(({ conversationId }) => conversationId === 'talk');
  // A picture left in either the map or storage would still be found.
  for (const page of [{ sentPicture }, await inNewPage()])
    expect([page.sentPicture('a'), page.sentPicture('b')]).toEqual([undefined, pictureOf('other')]);
});
