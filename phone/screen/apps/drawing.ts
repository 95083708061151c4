/*
 * Draws on a canvas while the pointer is pressed; the lines exist only as its pixels, not in the
 * records.
 */
import { html } from 'lit-html';
import { screen, type App } from '../app.ts';

/** Its canvas has no controls: whoever reads only these sees an empty page. */
export const drawing: App = {
  package: 'cn.example.drawing',
  label: '画板',
  start() {
    const drawLine = (event: PointerEvent) => {
      const canvas = event.target as HTMLCanvasElement;
      const pen = canvas.getContext('2d');
      if (!pen || !event.buttons) return;
      // The canvas is 1080 pixels wide: shown at 360, an offset of 100 becomes 300.
      const x = event.offsetX * (canvas.width / canvas.clientWidth);
      const y = event.offsetY * (canvas.height / canvas.clientHeight);
      // Otherwise the new line would start where the last one ended.
      if (event.type === 'pointerdown') pen.beginPath();
      pen.lineWidth = 12;
      pen.lineCap = 'round';
      pen.strokeStyle = '#8a6a1f';
      pen.lineTo(x, y);
      pen.stroke();
    };
    return {
      view: () =>
        screen(
          '画板',
          html`<canvas width="1080" height="1800" @pointerdown=${drawLine} @pointermove=${drawLine}></canvas>`,
        ),
    };
  },
};
