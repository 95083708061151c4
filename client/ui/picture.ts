/** Reads picture files, and draws them again at a size that is small enough to keep or to send. */

/** Photos of iPhones. Few browsers open them, and some don't even know that they are pictures. */
const isHeic = ({ type, name }: File) => /^image\/hei[cf]/.test(type) || /\.hei[cf]$/i.test(name);
const HEIC_ADVICE = '浏览器打不开 iPhone 的 HEIC 照片。请先把它另存为 JPG，再选一次';

export const isPicture = (file: File): boolean => file.type.startsWith('image/') || isHeic(file);

/** Opens a picture file. `failures` are the messages of the errors, for the user. */
export async function openPicture(
  file: File,
  failures: { unreadable: string; undecodable: string },
): Promise<HTMLImageElement> {
  const reader = new FileReader();
  await waitForEnd(reader, failures.unreadable, () => reader.readAsDataURL(file));
  const image = new Image();
  const undecodable = isHeic(file) ? HEIC_ADVICE : failures.undecodable;
  await waitForEnd(image, undecodable, () => (image.src = reader.result as string));
  return image;
}

function waitForEnd(target: EventTarget, failure: string, begin: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    target.addEventListener('load', () => resolve());
    target.addEventListener('error', () => reject(new Error(failure)));
    begin();
  });
}

/** Draws a picture by `paint`. The ground is white, since transparent parts of a JPEG would turn black. */
export function paintOnWhite(
  width: number,
  height: number,
  paint: (context: CanvasRenderingContext2D) => void,
  settings?: CanvasRenderingContext2DSettings,
): CanvasRenderingContext2D {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  const context = canvas.getContext('2d', settings)!;
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.imageSmoothingQuality = 'high';
  paint(context);
  return context;
}

/** Draws a picture by `paint` and returns it as a data URL. */
export const paintJpeg = (
  width: number,
  height: number,
  quality: number,
  paint: (context: CanvasRenderingContext2D) => void,
): string => paintOnWhite(width, height, paint).canvas.toDataURL('image/jpeg', quality);

const AVATAR_SIDE = 128;
const AVATAR_MAX_FILE_BYTES = 8 * 1024 * 1024;

/** Crops a picture to a small square and returns a data URL. Throws with a message for the user. */
export async function profileFileToAvatar(file: File | null | undefined): Promise<string> {
  if (!file || !isPicture(file)) throw new Error('不是图片文件');
  if (file.size > AVATAR_MAX_FILE_BYTES) throw new Error('图片太大（超过 8MB）');
  const image = await openPicture(file, { unreadable: '读取文件失败', undecodable: '图片解码失败' });
  const scale = Math.max(AVATAR_SIDE / image.width, AVATAR_SIDE / image.height);
  const [width, height] = [image.width * scale, image.height * scale];
  return paintJpeg(AVATAR_SIDE, AVATAR_SIDE, 0.85, (context) =>
    context.drawImage(image, (AVATAR_SIDE - width) / 2, (AVATAR_SIDE - height) / 2, width, height),
  );
}
