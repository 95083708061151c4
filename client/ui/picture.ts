/** Reads picture files, and draws them again at a size that is small enough to keep or to send. */

/** `failures` are the messages of the errors, for the user. */
export async function openPicture(
  file: File,
  failures: { unreadable: string; undecodable: string },
): Promise<HTMLImageElement> {
  const reader = new FileReader();
  await ended(reader, failures.unreadable, () => reader.readAsDataURL(file));
  const image = new Image();
  await ended(image, failures.undecodable, () => (image.src = reader.result as string));
  return image;
}

function ended(target: EventTarget, failure: string, begin: () => void): Promise<void> {
  return new Promise((resolve, reject) => {
    target.addEventListener('load', () => resolve());
    target.addEventListener('error', () => reject(new Error(failure)));
    begin();
  });
}

/** What `paint` draws, as a data URL. On white, since transparent parts of a JPEG would turn black. */
export function paintJpeg(
  width: number,
  height: number,
  quality: number,
  paint: (context: CanvasRenderingContext2D) => void,
): string {
  const canvas = document.createElement('canvas');
  Object.assign(canvas, { width, height });
  const context = canvas.getContext('2d')!;
  context.fillStyle = 'white';
  context.fillRect(0, 0, width, height);
  context.imageSmoothingQuality = 'high';
  paint(context);
  return canvas.toDataURL('image/jpeg', quality);
}
