const SIDE = 128;
const MAX_FILE_BYTES = 8 * 1024 * 1024;

/** A small square picture from the middle of the chosen one, as a data URL. Fails with a text for the user. */
export async function profileFileToAvatar(file: File | null | undefined): Promise<string> {
  if (!file?.type.startsWith('image/')) throw new Error('不是图片文件');
  if (file.size > MAX_FILE_BYTES) throw new Error('图片太大（超过 8MB）');
  return cropToSquare(await decode(await readAsDataUrl(file)));
}

function readAsDataUrl(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(new Error('读取文件失败'));
    reader.readAsDataURL(file);
  });
}

function decode(dataUrl: string): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const image = new Image();
    image.onload = () => resolve(image);
    image.onerror = () => reject(new Error('图片解码失败'));
    image.src = dataUrl;
  });
}

function cropToSquare(image: HTMLImageElement): string {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = SIDE;
  const context = canvas.getContext('2d')!;
  // A JPEG has no transparency; without a background, see-through parts would turn black.
  context.fillStyle = 'white';
  context.fillRect(0, 0, SIDE, SIDE);
  context.imageSmoothingQuality = 'high';
  const scale = Math.max(SIDE / image.width, SIDE / image.height);
  const [width, height] = [image.width * scale, image.height * scale];
  context.drawImage(image, (SIDE - width) / 2, (SIDE - height) / 2, width, height);
  return canvas.toDataURL('image/jpeg', 0.85);
}
