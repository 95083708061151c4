import { cutText } from '../../base/text.ts';
import { state } from '../../state/app-state.ts';
import { profileFileToAvatar } from '../../ui/avatar.ts';
import { MAX_USER_NAME, saveUserProfile } from '../../state/profile/index.ts';

export function renameUser(name: string) {
  state.userProfile.name = cutText(name.trim(), MAX_USER_NAME);
  saveUserProfile();
}

/** Fails with a text for the user; the old picture stays. */
export async function changeUserAvatar(file: File | undefined) {
  const avatar = await profileFileToAvatar(file);
  // Another device may have replaced the record meanwhile.
  state.userProfile.avatar = avatar;
  saveUserProfile();
}
