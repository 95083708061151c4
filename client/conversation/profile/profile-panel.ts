/** The panel in which the user chooses a name and a face, and reads what the persona thinks of them. */
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';
import { MAX_USER_NAME } from '../../state/profile/index.ts';
import { onFileChosen } from '../../ui/choose-file.ts';
import { closablePanel } from '../../ui/closable-panel.ts';
import { isComposingKey } from '../../ui/composing.ts';
import { showCustomAlert } from '../../ui/dialogs.ts';
import { elements } from '../../ui/elements.ts';
import { changeUserAvatar, renameUser } from './profile-panel-edits.ts';
import { bindImpression, IMPRESSION_MARKUP } from './profile-panel-impression.ts';
import { drawUserFace } from './profile-view.ts';

/**
 * Starts hidden. The markup of the impression is set into it, so one insertion brings in all the
 * elements that buildProfilePanel and bindImpression look up.
 */
const MARKUP = `
<div id="profileOverlay" class="modal-overlay hidden">
  <section class="modal-panel" role="dialog" aria-modal="true" aria-labelledby="profileTitle" tabindex="-1">
    <div class="modal-head">
      <h2 id="profileTitle" class="modal-title">我的资料</h2>
      <button type="button" id="profileCloseBtn" class="btn-icon" title="关闭" aria-label="关闭">
        <svg class="icon"><use href="#i-x"/></svg>
      </button>
    </div>
    <div class="modal-body grid gap-5">
      <div class="flex items-center gap-4">
        <button type="button" id="profileAvatarBtn" title="更换头像" aria-label="更换头像"
          class="rail-profile mt-0 size-16 flex-none rounded-(--rd-radius-md)"></button>
        <div class="row-copy"><strong>头像</strong><small>点击左侧圆形选择图片，裁成方形后立即生效。</small></div>
        <input id="profileAvatarInput" class="hidden" type="file" accept="image/*">
      </div>
      <label class="field">
        <span class="field-label">称呼</span>
        <input id="profileNameInput" class="input" type="text" maxlength="${MAX_USER_NAME}" placeholder="旅人" autocomplete="off">
        <span class="field-hint">欧丝翠会用这个称呼叫你；留空则叫「旅人」。</span>
      </label>
      ${IMPRESSION_MARKUP}
    </div>
    <div class="modal-actions"><button type="button" id="profileSaveBtn" class="btn btn-primary">保存</button></div>
  </section>
</div>`;

/**
 * Undefined until the panel is first opened; the type follows from what buildProfilePanel returns.
 */
let panel: ReturnType<typeof buildProfilePanel> | undefined;

export function startProfilePanel() {
  elements.railProfileBtn?.addEventListener('click', openProfilePanel);
}

export function openProfilePanel() {
  // Built only once: a second build would insert the same ids again and register another set of
  // listeners for changes of the profile.
  panel ??= buildProfilePanel();
  panel.open();
}

export function closeProfilePanel() {
  // Does nothing if the panel has never been opened.
  panel?.close();
}

/**
 * Inserts the markup first, as everything after it looks up elements by id. The elements are kept
 * in constants and not looked up again.
 */
function buildProfilePanel() {
  document.body.insertAdjacentHTML('beforeend', MARKUP);
  // The id has to occur in MARKUP: the cast hides from the type checker that the lookup may give
  // null.
  const part = <T extends HTMLElement>(id: string) => document.getElementById(id) as T;
  const avatarButton = part('profileAvatarBtn');
  const avatarInput = part<HTMLInputElement>('profileAvatarInput');
  const nameInput = part<HTMLInputElement>('profileNameInput');
  const saveButton = part('profileSaveBtn');
  const { open, close } = closablePanel(part('profileOverlay'), part('profileCloseBtn'));

  // The file input is hidden, so the visible button passes its click on to it.
  avatarButton.addEventListener('click', () => avatarInput.click());
  onFileChosen(avatarInput, (file) => {
    // The error carries a text meant for the user, which is shown as it is.
    changeUserAvatar(file).catch((error: Error) => showCustomAlert(error.message, '头像更换失败'));
  });
  nameInput.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || isComposingKey(event)) return;
    // The key would go on to the button that gets the focus back, and open the panel again.
    event.preventDefault();
    // Enter goes through the button's own listener, so both ways of saving do the same.
    saveButton.click();
  });
  saveButton.addEventListener('click', () => {
    // The name is stored before the panel closes, and also when it is unchanged; renameUser trims
    // and cuts it.
    renameUser(nameInput.value);
    close();
  });
  bindImpression();

  const refreshProfilePanel = () => drawUserFace(avatarButton);
  changes.profile.add(refreshProfilePanel);
  // The avatar button is empty in the markup, so it needs a first drawing before any change of the
  // profile.
  refreshProfilePanel();

  return {
    /** A name that was typed and not saved is gone. */
    open() {
      nameInput.value = state.userProfile.name;
      // This is the `open` taken from closablePanel above, not the method itself: a method in an
      // object literal adds no name to its own scope, so there is no recursion.
      open();
    },
    close,
  };
}
