/*
 * Checks that a stored profile is trimmed, shortened and stripped of unusable values when it is
 * loaded, and which initial stands in for an avatar.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { emptyStore } from '../../test/memory-store.ts';
import { state } from './app-state.ts';
import { loadUserProfile, userProfileInitial } from './profile.ts';

beforeEach(() => emptyStore());

const AVATAR = 'data:image/jpeg;base64,AAAA';
const EMPTY = { name: '', avatar: '', impression: '' };
// The long name has 11 characters and a moon that takes two UTF-16 units, 13 in all. A plain cut
// at 12 would split the moon, so it is dropped whole.
test.each([
  [
    'fits',
    { name: ' 小满 ', avatar: AVATAR, impression: ' 话少 ' },
    { name: '小满', avatar: AVATAR, impression: '话少' },
  ],
  [
    'is too long',
    { name: `${'一'.repeat(11)}🌙`, impression: '二'.repeat(130) },
    { ...EMPTY, name: '一'.repeat(11), impression: '二'.repeat(120) },
  ],
  ['names a foreign picture', { avatar: 'https://example.com/a.png' }, EMPTY],
  ['breaks out of a style value', { avatar: `${AVATAR}"); color: red` }, EMPTY],
  ['holds other kinds of values', { name: 1, avatar: null, impression: [] }, EMPTY],
  ['is no record', [], EMPTY],
])('a stored profile that %s', (_, stored, profile) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  emptyStore({ ostrel_user_profile: stored });
  loadUserProfile();
  expect(state.userProfile).toEqual(profile);
});

// Brackets, emoji and dots are skipped; without any letter or digit, the fallback is used.
test.each([
  ['「小满」', '小'],
  ['🌙 7th', '7'],
  ['……', '旅'],
  ['', '旅'],
])('the initial of %j is %s', (name, initial) => {
  state.userProfile = { ...EMPTY, name };
  expect(userProfileInitial()).toBe(initial);
});
