/*
 * Uploads generated PNGs through the profile's file input and reads back the face that the rail
 * shows, to prove that a picture that isn't square keeps its middle. Each picture is black but for
 * one coloured square in its centre, so the four corners of the face show that colour only if the
 * black sides were cut off.
 */
import type { Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { CHROMIUM } from './browser.ts';
import { stage } from './stage.ts';

/** A square of the given colour in the middle of a black picture, as a PNG. */
async function pictureWithSquare(page: Page, width: number, height: number, colour: string): Promise<Buffer> {
  const dataUrl = await page.evaluate(
    ([width, height, colour]) => {
      const canvas = Object.assign(document.createElement('canvas'), { width, height });
      const context = canvas.getContext('2d')!;
      context.fillRect(0, 0, width, height);
      context.fillStyle = colour;
      // The square is as long as the picture's short side. At 300 by 100 it starts at x = 100, y =
      // 0, so nothing black is left above or below it.
      context.fillRect((width - 100) / 2, (height - 100) / 2, 100, 100);
      return canvas.toDataURL();
    },
    [width, height, colour] as const,
  );
  return Buffer.from(dataUrl.split(',')[1]!, 'base64');
}

/** The colours near the corners of the user's face in the rail, as red, green and blue. */
function cornersOfFace(page: Page): Promise<string[]> {
  return page.locator('#railProfileBtn img').evaluate((image: HTMLImageElement) => {
    const context = document.createElement('canvas').getContext('2d')!;
    // Draws the image at its own size. Points outside it would read as 0,0,0 and fail the
    // comparison.
    context.drawImage(image, 0, 0);
    const corners = [
      [2, 2],
      [125, 2],
      [2, 125],
      [125, 125],
    ] as const;
    return corners.map(([x, y]) => {
      const [red, green, blue] = context.getImageData(x, y, 1, 1).data;
      // Rounding to 0 or 1 forgives small shifts from scaling or compression: 0, 250, 3 becomes
      // "0,1,0".
      return [red, green, blue].map((part) => Math.round(part! / 255)).join();
    });
  });
}

describe.skipIf(!CHROMIUM)('the user’s picture', () => {
  const { open } = stage();

  test.each([
    ['wide', 300, 100, 'lime', '0,1,0'],
    ['tall', 100, 300, 'blue', '0,0,1'],
  ])('keeps its middle when it is %s', async (_, width, height, colour, seen) => {
    const page = await open();
    await page.click('#railProfileBtn');
    const buffer = await pictureWithSquare(page, width, height, colour);
    await page.setInputFiles('#profileAvatarInput', { name: 'picture.png', mimeType: 'image/png', buffer });
    await expect.poll(() => cornersOfFace(page)).toEqual([seen, seen, seen, seen]);
  });
});
