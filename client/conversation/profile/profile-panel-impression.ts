/** The part of the profile panel that belongs to the persona: its impression of the user. */
import { requestUserImpression } from '../../chat/impression.ts';
import { state } from '../../state/app-state.ts';
import { changes } from '../../state/changes.ts';

/**
 * bindImpression finds the elements by these ids, so they have to stay the same in both places.
 */
export const IMPRESSION_MARKUP = `
<section class="field">
  <h3 class="field-label">欧丝翠对你的印象</h3>
  <p id="profileImpressionText" class="ruled"></p>
  <p class="field-hint">这段印象由欧丝翠在对话后自己写下，你不能编辑 —— 你的自我描述不会进入提示词，回答只反映真实相处。</p>
  <div class="mt-3 flex items-center gap-3">
    <button type="button" id="profileImpressionBtn" class="btn btn-quiet">让欧丝翠更新印象</button>
    <span id="profileImpressionStatus" class="t-note" role="status"></span>
  </div>
</section>`;

const NO_IMPRESSION = '（还没有印象 —— 聊过几句之后，让欧丝翠写下一笔。）';
const SUCCESS_SHOWN_MS = 2500;

const FAILURES = {
  busy: '正在生成，稍候',
  empty: '还没有可参考的对话或记忆，先聊一段吧',
  'parse-fail': '这次没有生成出有效内容，再试一次',
  error: '生成失败（模型或网络问题），稍后再试',
};

/**
 * The markup must be in the page before this runs, since the three elements are looked up once and
 * kept.
 */
export function bindImpression() {
  const text = document.getElementById('profileImpressionText')!;
  const button = document.getElementById('profileImpressionBtn') as HTMLButtonElement;
  const status = document.getElementById('profileImpressionStatus')!;
  let successTimer: ReturnType<typeof setTimeout> | undefined;

  function draw() {
    const { impression } = state.userProfile;
    // Set as text, so that characters such as < in an impression appear as they are and aren't
    // read as markup.
    text.textContent = impression || NO_IMPRESSION;
    text.classList.toggle('is-empty', !impression);
    text.classList.toggle('text-dim', !impression);
  }

  function setProfileImpressionUi(running: boolean) {
    // A request begun within 2500 ms of a success would otherwise lose its progress text to the
    // old timer.
    clearTimeout(successTimer);
    // A disabled button would lose the focus.
    button.ariaDisabled = String(running);
    button.classList.toggle('opacity-60', running);
    status.textContent = running ? '欧丝翠正在写…' : '';
  }

  button.addEventListener('click', async () => {
    // Clicks still arrive while the button is marked as disabled, and are dropped here. Before the
    // first request the mark isn't 'true', so the first click passes.
    if (button.ariaDisabled === 'true') return;
    setProfileImpressionUi(true);
    const result = await requestUserImpression();
    // This empties the status, so the result has to be written after it.
    setProfileImpressionUi(false);
    status.textContent = result.ok ? '已更新' : FAILURES[result.reason];
    if (result.ok) successTimer = setTimeout(() => (status.textContent = ''), SUCCESS_SHOWN_MS);
  });
  changes.profile.add(draw);
  draw();
}
