/** Draws on a screenshot what a model needs to name places on it, since models estimate pixels badly. */
import { toBase64 } from '../../../../base/base64.ts';
import { MAX_NUMBERED, type UiNode } from './nodes.ts';

export interface Size {
  width: number;
  height: number;
}

/** Cells of a game's board measure some 90 pixels, so that half a step between the lines still hits the right one. */
const GRID_STEP = 50;
const LABEL_STEP = 100;

/** Providers refuse pictures of several megabytes, and models don't see more on them. */
const MAX_LENGTH = 2_000_000;
const MAX_SIDE = 2560;

/**
 * The screenshot with a grid, and with a numbered dot on each of the controls. The grid is labelled with the screen's
 * coordinates, since the picture may be smaller than the screen. One that can't be drawn on comes back as it is.
 */
export const annotateScreenshot = (picture: string, screen: Size | null, nodes: readonly UiNode[] = []) =>
  redrawn(picture, nodes.length > 0 ? 0.8 : 0.85, (context) => {
    const { canvas } = context;
    const { width, height } = screen ?? canvas;
    const scale = { x: canvas.width / width, y: canvas.height / height };
    drawGrid(context, { width, height }, scale);
    drawDots(context, nodes, scale);
  });

/** The screenshot as a model can take it: a very large one is made smaller. */
export const screenshotForModel = async (picture: string) =>
  picture.length > MAX_LENGTH ? redrawn(picture, 0.8) : picture;

/** The part of the height that the system's clock and signs take at the top. */
const STATUS_BAR = 1 / 16;
/** Finger-sized cells: the smallest sign that an app shows changes the colour of one, and compression doesn't. */
const CELLS: Size = { width: 18, height: 40 };

/** The colours of a screenshot, cell by cell, to compare it with others. */
export async function coloursOf(picture: string): Promise<Uint8ClampedArray> {
  const image = await decoded(picture);
  const top = image.naturalHeight * STATUS_BAR;
  // In a single step, some pixels would count several times as much as others.
  const { canvas } = shrunk(image, { width: image.naturalWidth, height: image.naturalHeight - top }, 8, top);
  return shrunk(canvas, canvas, 1).getImageData(0, 0, CELLS.width, CELLS.height).data;
}

/** Draws a picture from `top` on, `scale` pixels for the side of a cell. */
function shrunk(picture: CanvasImageSource, { width, height }: Size, scale: number, top = 0): Context {
  const canvas = new OffscreenCanvas(CELLS.width * scale, CELLS.height * scale);
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, 0, top, width, height, 0, 0, canvas.width, canvas.height);
  return context;
}

async function decoded(picture: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = picture;
  await image.decode();
  return image;
}

async function redrawn(picture: string, quality: number, drawOn?: (context: Context) => void): Promise<string> {
  try {
    const image = await decoded(picture);
    const { naturalWidth, naturalHeight } = image;
    const ratio = Math.min(1, MAX_SIDE / Math.max(naturalWidth, naturalHeight));
    const canvas = new OffscreenCanvas(Math.round(naturalWidth * ratio), Math.round(naturalHeight * ratio));
    const context = canvas.getContext('2d')!;
    context.drawImage(image, 0, 0, canvas.width, canvas.height);
    drawOn?.(context);
    const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality });
    // Some 10 MB would otherwise wait for the garbage collector.
    canvas.width = 0;
    return `data:image/jpeg;base64,${toBase64(new Uint8Array(await jpeg.arrayBuffer()))}`;
  } catch (error) {
    console.warn('[Agent] 截图标注失败:', error);
    return picture;
  }
}

type Context = OffscreenCanvasRenderingContext2D;
type Point = Pick<UiNode, 'x' | 'y'>;

function drawGrid(context: Context, screen: Size, scale: Point) {
  const { width, height } = context.canvas;
  // On a small picture, labels of four digits would otherwise run into each other.
  const fontSize = Math.min(20, Math.floor((LABEL_STEP * scale.x) / 2.6));
  context.font = `bold ${fontSize}px monospace`;
  context.strokeStyle = 'white';
  context.lineWidth = 3;
  const drawLine = (at: number, line: { x: number; y: number } & Size, label: Point) => {
    // White lines alone would vanish on a white screen.
    context.fillStyle = 'rgba(0, 0, 0, 0.25)';
    context.fillRect(line.x + 1, line.y + 1, line.width, line.height);
    context.fillStyle = 'rgba(255, 255, 255, 0.42)';
    context.fillRect(line.x, line.y, line.width, line.height);
    if (at % LABEL_STEP !== 0) return;
    context.fillStyle = 'rgba(220, 38, 38, 0.9)';
    // Cut off at the picture's edge, the last label would read as another number.
    const x = Math.min(label.x, width - context.measureText(String(at)).width - 2);
    context.strokeText(String(at), x, label.y);
    context.fillText(String(at), x, label.y);
  };
  for (let at = GRID_STEP; at <= screen.width; at += GRID_STEP) {
    const x = Math.round(at * scale.x);
    drawLine(at, { x, y: 0, width: 1, height }, { x: x + 3, y: 22 });
  }
  for (let at = GRID_STEP; at <= screen.height; at += GRID_STEP) {
    const y = Math.round(at * scale.y);
    drawLine(at, { x: 0, y, width, height: 1 }, { x: 4, y: y - 4 });
  }
}

function drawDots(context: Context, nodes: readonly UiNode[], scale: Point) {
  const { width, height } = context.canvas;
  const radius = Math.max(10, Math.round(Math.min(width, height) * 0.018));
  context.font = `bold ${Math.round(radius * 1.25)}px sans-serif`;
  context.textAlign = 'center';
  context.textBaseline = 'middle';
  context.strokeStyle = 'white';
  context.lineWidth = Math.max(1, Math.round(radius * 0.12));
  for (const [at, node] of nodes.slice(0, MAX_NUMBERED).entries()) {
    const [x, y] = [node.x * scale.x, node.y * scale.y];
    context.beginPath();
    context.arc(x, y, radius, 0, Math.PI * 2);
    context.fillStyle = 'rgba(220, 38, 38, 0.85)';
    context.fill();
    context.stroke();
    context.fillStyle = 'white';
    context.fillText(String(at + 1), x, y + 1);
  }
}
