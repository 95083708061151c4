import { openPicture, paintJpeg } from './picture.ts';

const SIDE = 128;
const MAX_FILE_BYTES = 8 * 1024 * 1024;

/** Crops a picture to a small square and returns a data URL. Throws with a message for the user. */
export async function profileFileToAvatar(file: File | null | undefined): Promise<string> {
  if (!file?.type.startsWith('image/')) throw new Error('不是图片文件');
  if (file.size > MAX_FILE_BYTES) throw new Error('图片太大（超过 8MB）');
  const image = await openPicture(file, { unreadable: '读取文件失败', undecodable: '图片解码失败' });
  const scale = Math.max(SIDE / image.width, SIDE / image.height);
  const [width, height] = [image.width * scale, image.height * scale];
  return paintJpeg(SIDE, SIDE, 0.85, (context) =>
    context.drawImage(image, (SIDE - width) / 2, (SIDE - height) / 2, width, height),
  );
}
