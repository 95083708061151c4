/**
 * Keeps the page invisible until its first screen is built and its styles work. Inlined into the
 * head, right after the theme replay. A page that takes longer, as when the phone app's server is late, says so meanwhile.
 */
import { areStylesLoaded } from './styles-loaded.ts';

const LIMIT_MS = 3000;
/** Frames in a row that must be good; a single one may be followed by a jump. */
const GOOD_FRAMES = 2;
const ENTRANCE_MS = 260;

const root = document.documentElement;
const start = performance.now();
let stable = 0;
let appReady = false;
let revealed = false;

const utilsReady = () => document.body.classList.contains('fallback-ready') || areStylesLoaded();

function reveal() {
  if (revealed) return;
  revealed = true;
  delete root.dataset.uiBoot;
  if (!appReady) root.dataset.uiWaits = '1';
  root.dataset.uiIn = '1';
  setTimeout(() => delete root.dataset.uiIn, ENTRANCE_MS);
}

function tick() {
  try {
    if (performance.now() - start > LIMIT_MS) return reveal();
    stable = document.body && appReady && utilsReady() ? stable + 1 : 0;
    if (stable >= GOOD_FRAMES) return reveal();
  } catch {
    return reveal();
  }
  requestAnimationFrame(tick);
}

// In this stage, nothing is laid out. `shell/frame/index.ts` ends it, or else the reveal.
root.dataset.uiBoot = 'early';
Object.assign(window, {
  OstrelUiGate: {
    ready() {
      appReady = true;
      delete root.dataset.uiWaits;
    },
  },
});
requestAnimationFrame(tick);
