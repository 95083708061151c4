/** The page of achievements: how far the user is, then a card for each. */
import { escapeHtml } from '../../base/html.ts';
import { achievementsHost } from '../../plugins/host/host.ts';
import { closeOverlay, isOverlayOpen, openOverlay, view, whenOverlay } from '../../state/view.ts';
import { controls } from '../../ui/controls.ts';
import { byId } from '../../ui/elements.ts';
import { closablePanel } from '../../ui/overlay.ts';
import { draw, html, nothing, repeat } from '../../ui/template.ts';
import { DEFS } from './definitions.ts';
import {
  type Achievement,
  achievementsChanged,
  evaluate,
  evaluateSoon,
  followAchievements,
  isUnlocked,
  listAchievements,
  refresh,
  unlock,
} from './records.ts';

/**
 * Connects the drawing to the state of the overlay, to changes of the records and to the doors
 * that plug-ins and other controls use. The listener is added before the records are followed, so
 * the first load already reaches it.
 */
export function startAchievements() {
  const panel = closablePanel(byId('achievementsOverlay'), byId('achCloseBtn'), closeOverlay);
  whenOverlay(
    'achievements',
    () => {
      // The list is drawn before the panel opens, so that it is current when it appears.
      render();
      panel.open();
    },
    panel.close,
  );
  // Records also change while the page is closed, as when a plug-in unlocks something. Nothing is
  // drawn then, since opening the page draws the list anew.
  achievementsChanged.add(() => isOverlayOpen('achievements') && render());
  controls.achievements.provide(openAchievements);
  achievementsHost.provide(OstrelAchievements);
  void followAchievements();
}

/** Opens the page. Counting long histories takes a moment, and what that unlocks shows as soon as it is known. */
function openAchievements() {
  openOverlay('achievements');
  // What this finds comes back through `achievementsChanged`, so the open page is drawn again at
  // most twice: after the records are counted, and after the messages.
  void evaluateSoon();
}

function render() {
  const all = listAchievements();
  // Filtering twice keeps the order of `DEFS` within both groups.
  const [unlocked, locked] = [true, false].map((is) => all.filter((achievement) => achievement.unlocked === is));
  byId('achCount').textContent = `${unlocked!.length} / ${all.length}`;
  draw(
    byId('achList'),
    html`${progress(unlocked!.length, all.length)}
    ${repeat([...unlocked!, ...locked!], ({ id }) => id, card)}`,
  );
}

function progress(unlocked: number, all: number) {
  // `all` is the length of `DEFS`, so it isn't zero. With 5 of 14 unlocked, 35.7 is rounded to 36.
  // The heading compares the counts instead, so rounding can't announce the end too early.
  const percentage = Math.round((unlocked / all) * 100);
  return html`<li class="ach-progress">
    <div class="dial" style="--v: ${percentage}">${unlocked}/${all}</div>
    <div class="ach-next">
      <span class="t-eyebrow">PROGRESS</span>
      <h3>${unlocked === all ? '旅途已经写满' : '下一枚徽章就在前面'}</h3>
      <p>已解锁 ${unlocked} 个成就，还有 ${all - unlocked} 个等待遇见。</p>
      <div class="meter"><span style="width: ${percentage}%"></span></div>
    </div>
  </li>`;
}

const LOCK = html`<span class="glyph glyph-lock">🔒</span>`;

/**
 * A locked card has an empty `detail` from `listAchievements`, so its note is left out.
 */
function card({ title, desc, icon, glyph, unlocked, memorial, unlockedAt, detail }: Achievement) {
  const mark = unlocked ? html`<span class="glyph glyph-${glyph}">${icon}</span>` : LOCK;
  return html`<li class="card ach-card ${unlocked ? 'badge-unlocked' : 'is-locked'} ${memorial ? 'is-memorial' : ''}">
    <span class="ach-mark" aria-hidden="true">${mark}</span>
    <div class="ach-copy">
      <h3 class="card-title">${title}</h3>
      <p class="card-text">${desc}</p>
      ${detail ? html`<p class="ach-detail">${detail}</p>` : nothing}
      ${unlocked ? time(unlockedAt) : html`<span class="sr-only">还没有解锁</span>`}
    </div>
  </li>`;
}

function time(unlockedAt: string) {
  const date = new Date(unlockedAt);
  // An unreadable date doesn't throw but has NaN as its time. The card then shows no date.
  if (Number.isNaN(date.getTime())) return nothing;
  return html`<time class="t-note" datetime=${unlockedAt}>${date.toLocaleString('zh-CN')}</time>`;
}

/** The achievements as plug-ins and the phone shell reach them. */
export const OstrelAchievements = {
  DEFS,
  list: listAchievements,
  unlock,
  isUnlocked,
  evaluate,
  open: openAchievements,
  // Another overlay that is open stays open.
  close: () => void (view.overlay === 'achievements' && closeOverlay()),
  /** Whether the page is open. Also true while it fades out. */
  isOpen: (): boolean => !document.getElementById('achievementsOverlay')!.classList.contains('hidden'),
  refresh,
  esc: escapeHtml,
};
