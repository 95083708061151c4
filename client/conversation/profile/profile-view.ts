/** The user's face: in buttons, and as values from which the style sheets draw it beside every message. */
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { userProfileInitial } from '../../state/profile/index.ts';
import { elements } from '../../ui/elements.ts';
import { draw, html } from '../../ui/template.ts';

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
  const button = elements.railProfileBtn;
  if (!button) return;
  button.classList.toggle('has-photo', Boolean(avatar));
  draw(button, userFace());
}

/** The user's picture, or the initial where there is none. */
export function userFace(): unknown {
  const { avatar } = state.userProfile;
  return avatar
    ? html`<img class="size-full object-cover" src=${avatar} alt="" draggable="false" />`
    : userProfileInitial();
}
