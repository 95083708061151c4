/** The user's profile: name, avatar, and the persona's impression of the user. */
import { USER_PROFILE_KEY } from '../../common/protocol/store-keys.ts';
import { isAvatarDataUrl } from '../base/image-data.ts';
import { isRecord } from '../base/json.ts';
import { cutText } from '../base/text.ts';
import { whenChangedElsewhere } from '../platform/multi-device-sync.ts';
import { state } from './app-state.ts';
import { changes } from './changes.ts';
import { readStored, writeStored } from './stored.ts';

export const MAX_USER_NAME = 12;
export const MAX_IMPRESSION = 120;

export function loadUserProfile() {
  const stored: Record<string, unknown> = readStored(USER_PROFILE_KEY, isRecord, { absent: {}, unreadable: {} });
  state.userProfile = {
    name: shortText(stored.name, MAX_USER_NAME),
    avatar: isAvatarDataUrl(stored.avatar) ? stored.avatar : '',
    impression: shortText(stored.impression, MAX_IMPRESSION),
  };
  changes.profile.call();
}

const shortText = (value: unknown, max: number) => (typeof value === 'string' ? cutText(value.trim(), max) : '');

export function saveUserProfile() {
  writeStored(USER_PROFILE_KEY, state.userProfile);
  changes.profile.call();
}

export function getUserProfileName(): string {
  return state.userProfile.name.trim();
}

/** The name on screens. A user without one is a traveller. */
export const userDisplayName = () => getUserProfileName() || '旅人';

/** The initial of the user's name, in place of a missing avatar. */
export function userProfileInitial(): string {
  return getUserProfileName().match(/[\p{L}\p{N}]/u)?.[0] ?? '旅';
}

whenChangedElsewhere([USER_PROFILE_KEY], loadUserProfile);
