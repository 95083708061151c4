/** The picture attached to the next message. */
import { isSafeComposerImageDataUrl } from '../../base/image-data.ts';
import { inSlices } from '../../base/in-slices.ts';
import type { ChatMessage } from '../../state/records.ts';
import { type ComposerImage, keepUnsent, openUnsent, unsentChanged } from '../../state/unsent.ts';
import { isPicture, openPicture, paintJpeg } from '../../ui/picture.ts';
import { type Area, longestSide, partsOf } from './picture-parts.ts';

const MAX_COMPOSER_IMAGE_SOURCE_BYTES = 12 * 1024 * 1024;
/** The parts of a picture have this room together: they are kept in the browser's storage. */
const MAX_COMPOSER_IMAGE_DATA_URL_CHARS = 900_000;
const PREVIEW = { side: 360, quality: 0.72 };

/** Reduces a picture file to the size that is sent. Rejects with a message for the user. */
async function compressComposerImage(file: File): Promise<ComposerImage> {
  if (!isPicture(file)) throw new Error('请选择图片文件');
  if (file.size > MAX_COMPOSER_IMAGE_SOURCE_BYTES) throw new Error('图片不能超过 12 MB');
  const image = await openPicture(file, { unreadable: '图片读取失败', undecodable: '无法解析这张图片' });
  const { source, areas, sizes } = partsOf(image);
  for (const { side, quality } of sizes) {
    const dataUrls = await scaled(source, areas, side, quality);
    if (!dataUrls) continue;
    // Of a long picture, the conversation shows the beginning. As a whole it would be a thin line.
    const [previewDataUrl] = (await scaled(source, areas.slice(0, 1), PREVIEW.side, PREVIEW.quality))!;
    return { dataUrls, previewDataUrl: previewDataUrl!, name: file.name || 'image.jpg' };
  }
  throw new Error('图片压缩后仍然过大，请选择尺寸更小的图片');
}

/** Areas of a picture in one scale, so that none is longer than `side`; null if there is no room for them. */
async function scaled(source: CanvasImageSource, areas: readonly Area[], side: number, quality: number) {
  const scale = Math.min(1, side / longestSide(areas));
  const dataUrls: string[] = [];
  let room = MAX_COMPOSER_IMAGE_DATA_URL_CHARS;
  for await (const { x, y, width, height } of inSlices(areas)) {
    const [w, h] = [width, height].map((length) => Math.max(1, Math.round(length * scale))) as [number, number];
    const paint = (context: CanvasRenderingContext2D) => context.drawImage(source, x, y, width, height, 0, 0, w, h);
    const dataUrl = paintJpeg(w, h, quality, paint);
    room -= dataUrl.length;
    if (room < 0) return null;
    dataUrls.push(dataUrl);
  }
  return dataUrls;
}

export const pendingComposerImage = () => openUnsent().picture;
export const isProcessingPicture = () => openUnsent().pictureFile !== null;

/**
 * Attaches a picture to the next message of the open conversation, whatever is open when the picture has been read.
 * Rejects with a message for the user; no picture is attached then.
 */
export async function attachPicture(file: File) {
  const unsent = openUnsent();
  unsent.pictureFile = file;
  unsentChanged.call();
  const [read] = await Promise.allSettled([compressComposerImage(file)]);
  // A long picture takes so much longer that one chosen later may overtake it.
  if (unsent.pictureFile !== file) return;
  unsent.picture = read.status === 'fulfilled' ? read.value : null;
  unsent.pictureFile = null;
  keepUnsent();
  unsentChanged.call();
  if (read.status === 'rejected') throw read.reason;
}

export function removePicture() {
  consumePendingComposerImage();
  keepUnsent();
}

/** Takes the picture for a message. It stays in the storage until that is saved. */
export function consumePendingComposerImage(): ComposerImage | null {
  const unsent = openUnsent();
  const taken = unsent.picture;
  unsent.picture = null;
  unsentChanged.call();
  return taken;
}

export function attachComposerImageToMessage(message: ChatMessage, image: ComposerImage | null): ChatMessage {
  if (!image || !image.dataUrls.every(isSafeComposerImageDataUrl)) return message;
  const { dataUrls, previewDataUrl, name } = image;
  const imageDataUrl = isSafeComposerImageDataUrl(previewDataUrl) ? previewDataUrl : dataUrls[0];
  return Object.assign(message, { imageDataUrl, imageName: name });
}
