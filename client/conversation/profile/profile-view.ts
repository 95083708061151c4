/** The user's face: in buttons, and as values from which the style sheets draw it beside every message. */
import { changes } from '../../state/changes.ts';
import { state } from '../../state/app-state.ts';
import { userProfileInitial } from '../../state/profile/index.ts';
import { build } from '../../ui/build.ts';
import { elements } from '../../ui/elements.ts';

export function startProfileView() {
  changes.profile.add(applyUserProfileToUi);
  applyUserProfileToUi();
}

function applyUserProfileToUi() {
  const { avatar } = state.userProfile;
  const { classList, style } = document.documentElement;
  style.setProperty('--rd-user-initial', `"${userProfileInitial()}"`);
  if (avatar) style.setProperty('--rd-user-avatar', `url("${avatar}")`);
  else style.removeProperty('--rd-user-avatar');
  classList.toggle('rd-has-user-avatar', Boolean(avatar));
  if (elements.railProfileBtn) drawUserFace(elements.railProfileBtn);
}

/** The user's picture, or the initial where there is none. */
export function drawUserFace(button: HTMLElement) {
  const { avatar } = state.userProfile;
  button.classList.toggle('has-photo', Boolean(avatar));
  if (!avatar) {
    button.textContent = userProfileInitial();
    return;
  }
  const image = button.querySelector('img') ?? build('img', 'size-full object-cover');
  Object.assign(image, { src: avatar, alt: '', draggable: false });
  button.replaceChildren(image);
}
