/**
 * Decides in which parts a picture goes to a model. A long screenshot that is reduced as a whole can't be read, and
 * services reduce long pictures once more.
 */
import { paintOnWhite } from '../../ui/picture.ts';

/** A rectangle of a picture. */
export interface Area {
  x: number;
  y: number;
  width: number;
  height: number;
}

interface Parts {
  source: CanvasImageSource;
  /** The parts of the source, from top to bottom or from left to right. */
  areas: Area[];
  /** The sizes in which they may go, until they are small enough. */
  sizes: readonly Size[];
}

interface Size {
  /** The longest side that a part may have. */
  side: number;
  /** The quality of the JPEG. */
  quality: number;
}

/** How many times as long as it is wide a long picture is at least. No phone's screen is that long. */
const LONG = 2.6;
const USUAL_SIZES: readonly Size[] = [
  { side: 1280, quality: 0.84 },
  { side: 1050, quality: 0.76 },
  { side: 861, quality: 0.68 },
  { side: 720, quality: 0.58 },
];
/** Shares of the full size. Small letters suffer more from fewer pixels than from a low quality. */
const SIZES_OF_PARTS = [
  [1, 0.84],
  [1, 0.6],
  [1, 0.4],
  [0.9, 0.25],
  [0.8, 0.2],
  [0.65, 0.2],
  [0.5, 0.2],
] as const;
const MOST_PARTS = 10;

/**
 * The sizes of parts that no known service reduces: tall ones, and wide ones for pages of a computer, whose letters are
 * small. Ten of either fit into the largest canvas that all browsers have.
 */
const TALL = { along: 1380, across: 768 };
const WIDE = { along: 680, across: 1500 };
/** Narrower pictures come from phones. */
const COMPUTER = 1200;

export function partsOf(image: HTMLImageElement): Parts {
  const { naturalWidth: width, naturalHeight: height } = image;
  const [short, long] = [Math.min(width, height), Math.max(width, height)];
  if (long <= USUAL_SIZES[0]!.side || long < LONG * short)
    return { source: image, areas: [{ x: 0, y: 0, width, height }], sizes: USUAL_SIZES };

  const scaleFor = ({ along, across }: typeof TALL) => Math.min(1, across / short, (MOST_PARTS * along) / long);
  const size = short > COMPUTER && scaleFor(WIDE) > scaleFor(TALL) ? WIDE : TALL;
  const scale = scaleFor(size);
  const [w, h] = [width, height].map((length) => Math.max(1, Math.round(length * scale))) as [number, number];
  // A large picture is decoded anew each time that it is drawn, so this happens only once.
  const reduced = paintOnWhite(w, h, (context) => context.drawImage(image, 0, 0, w, h), { willReadFrequently: true });
  const areas = cutAcross(reduced, Math.min(MOST_PARTS, Math.ceil((long * scale) / size.along)));
  const longest = longestSide(areas);
  return {
    source: reduced.canvas,
    areas,
    sizes: SIZES_OF_PARTS.map(([share, quality]) => ({ side: share * longest, quality })),
  };
}

export const longestSide = (areas: readonly Area[]) =>
  Math.max(...areas.flatMap(({ width, height }) => [width, height]));

function cutAcross(context: CanvasRenderingContext2D, count: number): Area[] {
  const { width, height } = context.canvas;
  const length = Math.max(width, height);
  const cuts = Array.from({ length: count - 1 }, (_, at) =>
    lineToCut(context, Math.round(((at + 1) * length) / count)),
  );
  return [...cuts, length].map((end, at) => {
    const start = cuts[at - 1] ?? 0;
    return height > width
      ? { x: 0, y: start, width, height: end - start }
      : { x: start, y: 0, width: end - start, height };
  });
}

/** How far a cut may be from its place: far enough for a gap between two messages. */
const REACH = 90;

/** A line across a picture, close to `place`, at which a cut goes through no letters. */
function lineToCut(context: CanvasRenderingContext2D, place: number): number {
  const { width, height } = context.canvas;
  const isTall = height > width;
  const start = place - REACH;
  const { data } = isTall
    ? context.getImageData(0, start, width, 2 * REACH)
    : context.getImageData(start, 0, 2 * REACH, height);
  const [length, toNextPixel, toNextLine] = isTall ? [width, 4, 4 * width] : [height, 8 * REACH, 4];
  const changes = Array.from({ length: 2 * REACH }, (_, line) => {
    let sum = 0;
    for (let at = 1; at < length; at++) {
      const pixel = line * toNextLine + at * toNextPixel;
      for (let i = pixel; i < pixel + 3; i++) sum += Math.abs(data[i]! - data[i - toNextPixel]!);
    }
    return sum;
  });
  return start + middleOfGap(changes);
}

/** How much of a text's changes a gap may have: photos and old JPEGs are never quite even. */
const NOISE = 0.05;

/** The middle of the widest gap, which parts messages or paragraphs rather than lines. `changes` tells of each line. */
function middleOfGap(changes: readonly number[]): number {
  const [least, most] = [Math.min(...changes), Math.max(...changes)];
  let widest = 0;
  let middle = 0;
  let first = 0;
  for (const [line, change] of changes.entries()) {
    if (change > least + NOISE * (most - least)) first = line + 1;
    else if (line - first >= widest) {
      widest = line - first + 1;
      middle = first + Math.round(widest / 2);
    }
  }
  return middle;
}
