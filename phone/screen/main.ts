/** The page on which one sees the phone, and the companion's page as an app of it. */
import { COMPANION } from './apps.ts';
import { createDevice } from './device.ts';
import { Display } from './display.ts';
import { System } from './system.ts';
import { showTrials } from './trials.ts';

const find = <Found extends HTMLElement>(selector: string) => document.querySelector(selector) as Found;
const frames = {
  app: find<HTMLIFrameElement>('#app iframe'),
  phone: find<HTMLIFrameElement>('#phone iframe'),
  second: find<HTMLIFrameElement>('#second iframe'),
};

const system = new System(frames.phone, frames.app);
const { screen } = system;
const second = new Display(frames.second);
// Stays off until `moduleDisplay` starts it or a step opens an app on it.
second.power(false);
window.phone = { device: createDevice(system, second), ask: (question) => system.ask(question) };

/** As on a phone, an app that isn't in front is hidden. */
let isAppVisible = true;
// Runs after every draw, so `isAppVisible` is kept to tell the page only of changes. When the
// system covers the companion in front, the body has neither class.
screen.onDraw = () => {
  const isInFront = screen.front === COMPANION.package;
  document.body.classList.toggle('shows-app', isInFront && !system.coversApp);
  document.body.classList.toggle('hides-app', !isInFront);
  if (isInFront !== isAppVisible) frames.app.contentWindow?.shell?.setVisible(isInFront);
  isAppVisible = isInFront;
};
// A page that loads while hidden has missed the last change and is told again.
frames.app.addEventListener('load', () => isAppVisible || frames.app.contentWindow?.shell?.setVisible(false));

// Loading gives a frame a new document, in which nothing is drawn yet.
for (const display of [screen, second]) display.frame.addEventListener('load', () => display.draw());

/** Makes the frames as large as the window allows. */
function fit() {
  const { style, classList } = document.body;
  classList.toggle('turned', screen.isTurned);
  style.setProperty('--width', `${screen.width}px`);
  style.setProperty('--height', `${screen.height}px`);
  const isNarrow = matchMedia('(max-width: 800px)').matches;
  const [free, high] = [innerWidth - (isNarrow ? 0 : 340), innerHeight - (isNarrow ? 48 : 96)];
  // The factors reserve room for a little over two displays, side by side or, when turned, one
  // above the other. A window of 1096 by 736 leaves 756 by 640: 756 / 2.1 / 360 is 1 and 640 / 800
  // is 0.8, so the scale is 0.8.
  const [across, down] = isNarrow ? [1, 1] : screen.isTurned ? [1, 2.1] : [2.1, 1];
  style.setProperty('--scale', String(Math.min(1, free / across / screen.width, high / down / screen.height)));
}
addEventListener('resize', fit);
find('#turn').addEventListener('click', () => {
  screen.isTurned = !screen.isTurned;
  fit();
  screen.draw();
});
fit();

find('#app .frame').addEventListener('click', () => screen.open(COMPANION.package));

/**
 * Also handed to `showTrials`. Each call loads the companion's page anew and brings it to the
 * front.
 */
const startApp = () => {
  frames.app.src = '/';
  screen.open(COMPANION.package);
};
startApp();
await showTrials(find('#trials'), startApp);
