/*
 * Bundles the module for pictures of the phone's screen into one script, loads it into an empty
 * page and checks its results in a real browser. The tests draw their input on a canvas, hand it
 * over as a data URL and measure what comes back. Code inside `page.evaluate` runs in the page,
 * where the module is the global `Pictures`; only plain values return to the test.
 */
import { join } from 'node:path';
import { build, type Rolldown } from 'vite';
import { expect, onTestFinished, test } from 'vitest';
import { CHROMIUM, launchBrowser } from './browser.ts';

/**
 * For the types alone: the value exists in the page, not in the process of the test.
 */
declare const Pictures: typeof import('../client/agent/operations/phone/screen/pictures.ts');

const PICTURES = join(import.meta.dirname, '../client/agent/operations/phone/screen/pictures.ts');

/** The module as a script that puts its exports on the global object. */
async function bundle(entry: string, name: string): Promise<string> {
  const lib = { entry, name, formats: ['iife' as const] };
  // Ignores the project's own Vite configuration and returns the code instead of writing it to
  // disk. One format gives an array of one result.
  const built = await build({ configFile: false, logLevel: 'warn', build: { lib, write: false } });
  const [{ output }] = built as [Rolldown.RolldownOutput];
  return output[0].code;
}

/** Opens an empty page that has the module. */
async function openPictures() {
  const [browser, script] = await Promise.all([launchBrowser(), bundle(PICTURES, 'Pictures')]);
  // Tied to the running test, so `openPictures` must be called inside one; the browser is closed
  // even if the test fails.
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.addScriptTag({ content: script });
  return page;
}

test.skipIf(!CHROMIUM)('a screenshot of half the size gets its grid and dots at the screen’s coordinates', async () => {
  const page = await openPictures();
  const seen = await page.evaluate(async () => {
    const black = Object.assign(document.createElement('canvas'), { width: 200, height: 400 });
    black.getContext('2d')!.fillRect(0, 0, 200, 400);
    // In the picture of half the size this node lies at 165, 315. The dot is sampled 7 pixels to
    // the left of that, and 15 pixels to the right the picture must still be dark.
    const nodes = [{ label: '', id: '', x: 330, y: 630 }];
    const picture = new Image();
    const screen = { width: 400, height: 800 };
    picture.src = await Pictures.annotateScreenshot(black.toDataURL('image/jpeg'), screen, nodes);
    await picture.decode();
    const context = black.getContext('2d')!;
    context.drawImage(picture, 0, 0);
    const colourAt = (x: number, y: number) => [...context.getImageData(x, y, 1, 1).data.slice(0, 3)];
    // The weakest of the three channels decides, so a line has to be greyish or white, not just
    // red.
    const isLine = (x: number, y: number) => Math.min(...colourAt(x, y)) > 60;
    // Row 110 and column 110 run between the grid lines at 100 and 125, so each scan crosses only
    // the lines of the other direction.
    return {
      columns: Array.from({ length: 200 }, (_, x) => x).filter((x) => isLine(x, 110)),
      rows: Array.from({ length: 370 }, (_, at) => at + 30).filter((y) => isLine(110, y)),
      dot: colourAt(158, 315),
      beside: colourAt(180, 315),
    };
  });
  // The end is left out: `every25(25, 200)` gives 25, 50 and so on to 175. The rows are expected
  // from 50 because their scan starts at 30 and misses the line at 25.
  const every25 = (from: number, to: number) => Array.from({ length: (to - from) / 25 }, (_, at) => from + at * 25);
  expect([seen.columns, seen.rows]).toEqual([every25(25, 200), every25(50, 400)]);
  const [red = 0, green = 0] = seen.dot;
  expect([red > 150, green < 90, Math.max(...seen.beside) < 60]).toEqual([true, true, true]);
});

test.skipIf(!CHROMIUM)('the last label of the grid isn’t cut off where the picture ends', async () => {
  const page = await openPictures();
  const columns = await page.evaluate(async () => {
    const black = Object.assign(document.createElement('canvas'), { width: 1020, height: 40 });
    const context = black.getContext('2d')!;
    context.fillRect(0, 0, 1020, 40);
    const picture = new Image();
    picture.src = await Pictures.annotateScreenshot(black.toDataURL('image/jpeg'), null);
    await picture.decode();
    context.drawImage(picture, 0, 0);
    // A column counts if any of its upper 30 pixels is red. A pixel has four bytes, so `at` is its
    // red and `at + 1` its green.
    const isRed = (x: number) => {
      const { data } = context.getImageData(x, 0, 1, 30);
      return Array.from({ length: 30 }, (_, y) => y * 4).some((at) => data[at]! > 150 && data[at + 1]! < 110);
    };
    const redColumns = (from: number, to: number) =>
      Array.from({ length: to - from }, (_, at) => from + at).filter(isRed).length;
    // The second range begins well before 1000, which leaves room for a label that is moved to the
    // left to fit.
    return { 900: redColumns(900, 945), 1000: redColumns(945, 1020) };
  });
  // It has a digit more than the one before.
  expect(columns[1000]).toBeGreaterThan(columns[900]);
});

test.skipIf(!CHROMIUM)(
  'a screenshot of many megabytes reaches a model as a smaller one, any other as it is',
  async () => {
    const page = await openPictures();
    const [plain, large, broken] = await page.evaluate(async () => {
      const [width, height] = [1400, 3000];
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      const context = canvas.getContext('2d')!;
      const plain = canvas.toDataURL();
      // Random pixels hardly compress as PNG, while the blank canvas of the same size gives a
      // short URL.
      const noise = new Uint32Array(width * height).map(() => Math.random() * 2 ** 32);
      context.putImageData(new ImageData(new Uint8ClampedArray(noise.buffer), width, height), 0, 0);
      const large = canvas.toDataURL();
      // The last one is as long as a large picture but can't be decoded; it has to come back as it
      // is.
      const pictures = [plain, large, `${large.slice(0, 30)}broken${large}`];
      const sent = await Promise.all(pictures.map(Pictures.screenshotForModel));
      return sent.map((picture, at) => picture.length / pictures[at]!.length);
    });
    expect([plain, large! < 0.3, broken]).toEqual([1, true, 1]);
  },
);

test.skipIf(!CHROMIUM)(
  'screenshots differ by what an app shows, not by the system’s clock nor by compression',
  async () => {
    const page = await openPictures();
    const differences = await page.evaluate(async () => {
      const [width, height] = [1080, 2400];
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      const context = canvas.getContext('2d')!;
      const look = (time: string, draw: () => void = () => {}, quality = 0.8) => {
        context.fillStyle = 'white';
        context.fillRect(0, 0, width, height);
        context.fillStyle = 'black';
        context.font = '40px sans-serif';
        context.fillText(time, 60, 80);
        for (let y = 300; y < height; y += 120) context.fillText('一行文字 some words', 60, y);
        draw();
        // `toDataURL` reads the canvas at once, so the looks can share it although their results
        // are awaited together.
        return Pictures.coloursOf(canvas.toDataURL('image/jpeg', quality));
      };
      const before = await look('10:08');
      const greatest = (after: Uint8ClampedArray) =>
        Math.max(...after.map((colour, at) => Math.abs(colour - before[at]!)));
      // The first two must count as unchanged, with another time or stronger compression. The
      // other two must count as changed, though they add only a bar of 5 by 50 pixels and the
      // outline of a small box.
      const others = [
        look('10:09'),
        look('10:08', undefined, 0.6),
        look('10:08', () => context.fillRect(700, 1000, 5, 50)),
        look('10:08', () => context.strokeRect(900, 1500, 40, 40)),
      ];
      return (await Promise.all(others)).map(greatest);
    });
    // Each default fails its own check, so a missing result can't pass.
    const [clock = 9, compression = 9, cursor = 0, box = 0] = differences;
    expect([clock <= 4, compression <= 4, cursor > 4, box > 4]).toEqual([true, true, true, true]);
  },
);
