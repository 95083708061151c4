/** The user's profile: their face in the page, and the dialog for name, picture and the persona's impression of them. */
import { cutText } from '../base/text.ts';
import { requestUserImpression } from '../chat/impression.ts';
import { state } from '../state/app-state.ts';
import { changes } from '../state/changes.ts';
import { MAX_USER_NAME, saveUserProfile, userProfileInitial } from '../state/profile.ts';
import { leaveForm, showCustomAlert } from '../ui/dialogs.ts';
import { byId, elements } from '../ui/elements.ts';
import { onFileChosen } from '../ui/file-input.ts';
import { isComposingKey } from '../ui/keyboard.ts';
import { closablePanel, type ClosablePanel } from '../ui/overlay.ts';
import { profileFileToAvatar } from '../ui/picture.ts';
import { draw, html, icon, type TemplateResult } from '../ui/template.ts';

/**
 * The first drawing is made by hand, since registering the function only covers later changes of
 * the profile.
 */
export function startProfileView() {
  changes.profile.add(applyUserProfileToUi);
  applyUserProfileToUi();
}

function applyUserProfileToUi() {
  const { avatar } = state.userProfile;
  const { classList, style } = document.documentElement;
  // The inner quotes are part of the value, which makes it a CSS string: the initial A is stored
  // as "A", quotes included.
  style.setProperty('--rd-user-initial', `"${userProfileInitial()}"`);
  // Without a picture the property is removed and not emptied, so that a var() that reads it can
  // take its fallback.
  if (avatar) style.setProperty('--rd-user-avatar', `url("${avatar}")`);
  else style.removeProperty('--rd-user-avatar');
  classList.toggle('rd-has-user-avatar', Boolean(avatar));
  const button = elements.railProfileBtn;
  // The values on the root element are set before this check, so they are up to date even in a
  // page without the button.
  if (!button) return;
  button.classList.toggle('has-photo', Boolean(avatar));
  draw(button, userFace());
}

/** The user's picture, or the initial where there is none. */
function userFace(): unknown {
  const { avatar } = state.userProfile;
  return avatar
    ? html`<img class="size-full object-cover" src=${avatar} alt="" draggable="false" />`
    : userProfileInitial();
}

const NO_IMPRESSION = '（还没有印象 —— 聊过几句之后，让欧丝翠写下一笔。）';
const SUCCESS_SHOWN_MS = 2500;

/**
 * The keys are the reasons that a failed request for an impression can give; renewImpression looks
 * up the status text by them.
 */
const FAILURES = {
  busy: '正在生成，稍候',
  empty: '还没有可参考的对话或记忆，先聊一段吧',
  'parse-fail': '这次没有生成出有效内容，再试一次',
  error: '生成失败（模型或网络问题），稍后再试',
};

/** The request for a new impression, as the panel shows it. */
const impression = { isRunning: false, status: '' };
/**
 * The timer that empties the status after a success. It is kept here so that the next status can
 * cancel it.
 */
let successTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * Set by buildProfilePanel before its first drawing; refreshProfilePanel draws into it.
 */
let overlay: HTMLElement;
let panel: ClosablePanel | undefined;

export function startProfilePanel() {
  elements.railProfileBtn?.addEventListener('click', openProfilePanel);
}

export function openProfilePanel() {
  // The panel is built at the first opening and then reused. This has to come first, because the
  // name field that the next step fills doesn't exist before.
  panel ??= buildProfilePanel();
  // Unsaved edits of the name are dropped.
  nameField().value = shownName = state.userProfile.name;
  panel.open();
}

/**
 * Looked up at each call, since the field is in the page only once the panel has been built.
 */
const nameField = () => byId<HTMLInputElement>('profileNameInput');
/** The name when the panel was opened. */
let shownName = '';
/**
 * Compares the text as typed, before any trimming, so a space added at the end already counts as
 * an edit.
 */
const isNameEdited = () => nameField().value !== shownName;

/**
 * The order matters: the overlay has to be in the page and drawn before byId can find the file
 * input and the close button. Both get their listeners only here, so later drawings must keep
 * these two elements instead of making new ones.
 */
function buildProfilePanel(): ClosablePanel {
  overlay = Object.assign(document.createElement('div'), { id: 'profileOverlay', className: 'modal-overlay hidden' });
  document.body.append(overlay);
  refreshProfilePanel();
  changes.profile.add(refreshProfilePanel);
  onFileChosen(byId('profileAvatarInput'), (file) => {
    changeAvatar(file).catch((error: Error) => showCustomAlert(error.message, '头像更换失败'));
  });
  // The callback reads `panel` when the user wants to leave. By then openProfilePanel has assigned
  // the value returned here.
  return closablePanel(overlay, byId('profileCloseBtn'), () => leaveForm(isNameEdited(), panel!.close));
}

/**
 * Runs after a change of the profile and for each status of the impression. The template sets no
 * value for the name field, only openProfilePanel does, so a drawing meanwhile has no stored name
 * to put over what is being typed.
 */
const refreshProfilePanel = () => draw(overlay, profilePanel());

const profilePanel = (): TemplateResult =>
  html`<section class="modal-panel" role="dialog" aria-modal="true" aria-labelledby="profileTitle" tabindex="-1">
    <div class="modal-head">
      <h2 id="profileTitle" class="modal-title">我的资料</h2>
      <button type="button" id="profileCloseBtn" class="btn-icon" title="关闭" aria-label="关闭">${icon('x')}</button>
    </div>
    <div class="modal-body grid gap-5">
      <div class="flex items-center gap-4">
        <button
          type="button"
          id="profileAvatarBtn"
          title="更换头像"
          aria-label="更换头像"
          class="rail-profile ${state.userProfile.avatar ? 'has-photo' : ''} mt-0 size-16 flex-none rounded-(--rd-radius-md)"
          @click=${() => byId('profileAvatarInput').click()}
        >
          ${userFace()}
        </button>
        <div class="row-copy"><strong>头像</strong><small>点击左侧头像选择图片，裁成方形后立即生效。</small></div>
        <input id="profileAvatarInput" class="hidden" type="file" accept="image/*" />
      </div>
      <label class="field">
        <span class="field-label">称呼</span>
        <input
          id="profileNameInput"
          class="input"
          type="text"
          maxlength=${MAX_USER_NAME}
          placeholder="旅人"
          autocomplete="off"
          @keydown=${saveByEnter}
        />
        <span class="field-hint">欧丝翠会用这个称呼叫你；留空则叫「旅人」。</span>
      </label>
      ${impressionView()}
    </div>
    <div class="modal-actions">
      <button type="button" id="profileSaveBtn" class="btn btn-primary" @click=${saveName}>保存</button>
    </div>
  </section>`;

function impressionView(): TemplateResult {
  // Two sources meet here: the text comes from the stored profile, while `impression` holds just
  // the progress of the request.
  const text = state.userProfile.impression;
  const { isRunning, status } = impression;
  // The button isn't disabled meanwhile, since it would lose the focus.
  return html`<section class="field">
    <h3 class="field-label">欧丝翠对你的印象</h3>
    <p id="profileImpressionText" class="ruled${text ? '' : ' is-empty text-dim'}">${text || NO_IMPRESSION}</p>
    <p class="field-hint">
      这段印象由欧丝翠在对话后自己写下，你不能编辑 —— 你的自我描述不会进入提示词，回答只反映真实相处。
    </p>
    <div class="mt-3 flex items-center gap-3">
      <button
        type="button"
        id="profileImpressionBtn"
        class="btn btn-quiet${isRunning ? ' opacity-60' : ''}"
        aria-disabled=${isRunning}
        @click=${renewImpression}
      >
        让欧丝翠更新印象
      </button>
      <span id="profileImpressionStatus" class="t-note" role="status">${status}</span>
    </div>
  </section>`;
}

/**
 * An Enter that belongs to an input method, for instance to accept a candidate, must not save a
 * half-written name.
 */
function saveByEnter(event: KeyboardEvent) {
  if (event.key !== 'Enter' || isComposingKey(event)) return;
  // Otherwise the same key press would also click the button that gets the focus back, and open the panel again.
  event.preventDefault();
  saveName();
}

function saveName() {
  // Another device may have changed the name meanwhile.
  if (isNameEdited()) {
    // Trimmed first and cut afterwards, so outer spaces don't use up the length: "  Ann " becomes
    // "Ann", and a name of spaces alone becomes empty.
    state.userProfile.name = cutText(nameField().value.trim(), MAX_USER_NAME);
    saveUserProfile();
  }
  panel!.close();
}

/**
 * A picture takes effect at once, without the save button. If the conversion fails, the function
 * ends before the assignment: the old picture stays, and the caller shows the error.
 */
async function changeAvatar(file: File) {
  const avatar = await profileFileToAvatar(file);
  // The record is read after the wait, since another device may have replaced it.
  state.userProfile.avatar = avatar;
  saveUserProfile();
}

async function renewImpression() {
  // The button is only marked as disabled and still takes clicks, so a second request has to be
  // stopped here. The flag is set before the wait begins.
  if (impression.isRunning) return;
  showImpressionStatus('欧丝翠正在写…', true);
  const result = await requestUserImpression();
  showImpressionStatus(result.ok ? '已更新' : FAILURES[result.reason]);
  // Started after the status is shown, because showing one clears the timer. It passes an empty
  // text after 2500 ms; a failure has no timer and stays until the next attempt.
  if (result.ok) successTimer = setTimeout(showImpressionStatus, SUCCESS_SHOWN_MS, '');
}

/**
 * Clearing the timer comes first. Otherwise a click 1000 ms after a success would have its
 * progress text wiped 1500 ms later, and `isRunning` would turn false in the middle of the
 * request.
 */
function showImpressionStatus(status: string, isRunning = false) {
  clearTimeout(successTimer);
  Object.assign(impression, { status, isRunning });
  refreshProfilePanel();
}
