/** Shows the chosen look on the page, and keeps it for the first frame of the next start. */
import { BOOT_STYLE_ID, type BootThemeSnapshot, DARK_BOOT_TOKENS } from '../../base/boot-theme.ts';
import { port } from '../../base/port.ts';
import { IS_MOBILE_DEVICE } from '../../platform/edition.ts';
import { Store } from '../../platform/store/index.ts';
import { prefersReducedMotion } from '../../ui/motion.ts';
import { choiceChanged, chosenTemplate, darkMode, DEFAULT_TEMPLATE, knownTemplate, styleOfTemplate } from './choice.ts';

const TOKENS_POLL_MS = 100;
/** The longest wait for the end of a transition. A background tab may never report it. */
const LONGEST_TRANSITION_MS = 900;

const root = document.documentElement;
const systemDark = matchMedia('(prefers-color-scheme: dark)');

/** The page has taken on the chosen template. */
export const templateShown = port<[]>('[Theme] 主题列表没有更新:');

export const systemPrefersDark = () => systemDark.matches;
export const isDark = () => root.dataset.theme === 'dark';
/** Whether the user's choice means dark at this moment. */
export const wantsDark = () => darkMode() === 'dark' || (darkMode() === 'system' && systemPrefersDark());

/** The template on the page. Before the store has been read, the first frame's template. */
export const shownTemplate = () => knownTemplate(root.getAttribute('data-theme-template') || chosenTemplate());

/** Shows the user's choice, and removes the start-up look once the style sheet is there. */
export function applyStored() {
  if (tokensDefined()) removeBootLayer();
  else waitForTokens();
  showDarkness();
  changeTemplate();
}

const token = (name: string) => getComputedStyle(root).getPropertyValue(name).trim();

/** Whether the theme's style sheet has loaded. */
const tokensDefined = () => token('--rd-bg') !== '';

let isWaiting = false;

/** Waits for the theme's style sheet. Until it has loaded, the page keeps the start-up look. */
function waitForTokens() {
  if (isWaiting) return;
  isWaiting = true;
  const timer = setInterval(() => {
    if (!tokensDefined()) return;
    clearInterval(timer);
    isWaiting = false;
    applyStored();
  }, TOKENS_POLL_MS);
}

/** Removes what the head's replay script has set; other inline values of the root stay. */
function removeBootLayer() {
  document.getElementById(BOOT_STYLE_ID)?.remove();
  root.style.removeProperty('background-color');
  delete root.dataset.ostrelBoot;
  for (const name of Object.keys(DARK_BOOT_TOKENS)) root.style.removeProperty(name);
}

function showDarkness() {
  if (wantsDark() === isDark()) changeDarkness();
  else radialTransition(changeDarkness);
}

// A transition makes its change some frames later. Both changes read the choice only then, so that
// the last of several quick choices wins.

function changeDarkness() {
  const dark = wantsDark();
  if (dark) root.dataset.theme = 'dark';
  else delete root.dataset.theme;
  // `colorScheme` is set for light pages, too: on a dark system, their option lists and scroll bars would be dark.
  root.style.colorScheme = dark ? 'dark' : 'light';
  syncThemeColorMeta();
  saveBootSnapshot();
  forceRepaint();
}

function changeTemplate() {
  const template = chosenTemplate();
  if (template === DEFAULT_TEMPLATE) root.removeAttribute('data-theme-template');
  else root.setAttribute('data-theme-template', template);
  saveBootSnapshot();
  templateShown.call();
}

function saveBootSnapshot() {
  const template = root.getAttribute('data-theme-template') ?? '';
  const snapshot: BootThemeSnapshot = {
    template: template || null,
    dark: root.getAttribute('data-theme') || null,
    colorScheme: root.style.colorScheme || null,
    bg: token('--rd-bg') || getComputedStyle(document.body).backgroundColor || null,
    css: styleOfTemplate(template),
  };
  Store.bootThemeSnapshot.set(JSON.stringify(snapshot));
}

function syncThemeColorMeta() {
  const canvas = token('--dived-canvas');
  const meta = document.querySelector<HTMLMetaElement>('meta[name="theme-color"]');
  if (meta && canvas) meta.content = canvas;
}

/**
 * Makes the browser paint the page anew. Some phones' web views leave parts of the screen in the old colours after a
 * change of the root's attributes. Other browsers don't need it, and would play every entrance animation again.
 */
function forceRepaint() {
  if (!IS_MOBILE_DEVICE) return;
  document.body.style.display = 'none';
  void document.body.offsetHeight;
  document.body.style.display = '';
}

let lastPress: { x: number; y: number } | null = null;
let runningTransitions = 0;

/**
 * Makes a change of look visible as a circle that opens from the last press. Without a press, and
 * where motion isn't wanted or supported, the change is made at once.
 */
function radialTransition(change: () => void) {
  if (!lastPress || !document.startViewTransition || prefersReducedMotion()) return change();

  const { x, y } = lastPress;
  const radius = Math.hypot(Math.max(x, innerWidth - x), Math.max(y, innerHeight - y));
  root.style.setProperty('--rd-theme-x', `${x}px`);
  root.style.setProperty('--rd-theme-y', `${y}px`);
  root.style.setProperty('--rd-theme-r', `${Math.ceil(radius)}px`);

  runningTransitions += 1;
  root.classList.add('rd-theme-switching');
  let isFinished = false;
  const finish = () => {
    if (isFinished) return;
    isFinished = true;
    runningTransitions -= 1;
    if (runningTransitions === 0) root.classList.remove('rd-theme-switching');
  };

  try {
    const transition = document.startViewTransition(change);
    // A transition that is skipped for the next one still makes its change.
    transition.ready.catch(() => {});
    transition.finished.then(finish, finish);
    setTimeout(finish, LONGEST_TRANSITION_MS);
  } catch {
    change();
    finish();
  }
}

addEventListener('pointerdown', ({ clientX: x, clientY: y }) => (lastPress = { x, y }), true);
choiceChanged.add((here) => {
  showDarkness();
  const shown = root.getAttribute('data-theme-template') || DEFAULT_TEMPLATE;
  if (here && chosenTemplate() !== shown) radialTransition(changeTemplate);
  else changeTemplate();
});
systemDark.addEventListener('change', () => darkMode() === 'system' && showDarkness());
