/** The picture attached to the next message. */
import { isSafeComposerImageDataUrl } from '../../base/image-data.ts';
import { port } from '../../base/port.ts';
import type { ChatMessage } from '../../state/records.ts';
import { openPicture, paintJpeg } from '../../ui/picture.ts';

const MAX_COMPOSER_IMAGE_SOURCE_BYTES = 12 * 1024 * 1024;
const MAX_COMPOSER_IMAGE_DATA_URL_CHARS = 900_000;
const FIRST_SIDE = 1280;
const LEAST_SIDE = 720;
const QUALITIES = [0.84, 0.76, 0.68, 0.58];
const PREVIEW = { side: 360, quality: 0.72 };

interface ComposerImage {
  /** The picture for the model. */
  dataUrl: string;
  /** A smaller picture for the conversation. */
  previewDataUrl: string;
  name: string;
  width: number;
  height: number;
}

/** Reduces a picture file to the size that is sent. Rejects with a message for the user. */
async function compressComposerImage(file: File): Promise<ComposerImage> {
  if (!file.type.startsWith('image/')) throw new Error('请选择图片文件');
  if (file.size > MAX_COMPOSER_IMAGE_SOURCE_BYTES) throw new Error('图片不能超过 12 MB');
  const image = await openPicture(file, { unreadable: '图片读取失败', undecodable: '无法解析这张图片' });
  let side = FIRST_SIDE;
  for (const quality of QUALITIES) {
    const picture = scaled(image, side, quality);
    if (picture.dataUrl.length <= MAX_COMPOSER_IMAGE_DATA_URL_CHARS) {
      return {
        ...picture,
        previewDataUrl: scaled(image, PREVIEW.side, PREVIEW.quality).dataUrl,
        name: file.name || 'image.jpg',
      };
    }
    side = Math.max(LEAST_SIDE, Math.round(side * 0.82));
  }
  throw new Error('图片压缩后仍然过大，请选择尺寸更小的图片');
}

function scaled(image: HTMLImageElement, side: number, quality: number) {
  const { naturalWidth, naturalHeight } = image;
  const scale = Math.min(1, side / Math.max(naturalWidth, naturalHeight));
  const [width, height] = [naturalWidth, naturalHeight].map((length) => Math.max(1, Math.round(length * scale))) as [
    number,
    number,
  ];
  return {
    width,
    height,
    dataUrl: paintJpeg(width, height, quality, (context) => context.drawImage(image, 0, 0, width, height)),
  };
}

let pending: ComposerImage | null = null;
let processing = false;

export const pictureChanged = port<[]>('[Composer] 待发送的图片没有显示好:');

export const pendingComposerImage = () => pending;
export const isProcessingPicture = () => processing;

/** Attaches a picture to the next message. Rejects with a message for the user; no picture is attached then. */
export async function attachPicture(file: File) {
  processing = true;
  pictureChanged.call();
  try {
    pending = await compressComposerImage(file);
  } catch (error) {
    pending = null;
    throw error;
  } finally {
    processing = false;
    pictureChanged.call();
  }
}

export function consumePendingComposerImage(): ComposerImage | null {
  const taken = pending;
  pending = null;
  pictureChanged.call();
  return taken;
}

export function attachComposerImageToMessage(message: ChatMessage, image: ComposerImage | null): ChatMessage {
  if (!image || !isSafeComposerImageDataUrl(image.dataUrl)) return message;
  const { dataUrl, previewDataUrl, name } = image;
  const imageDataUrl = isSafeComposerImageDataUrl(previewDataUrl) ? previewDataUrl : dataUrl;
  return Object.assign(message, { imageDataUrl, imageName: name, imageRequestDataUrl: dataUrl });
}
