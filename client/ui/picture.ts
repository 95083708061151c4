/** Picture files on their way to something small enough to keep or to send. */

/** The failures are texts for the user. */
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

/** What `paint` draws, as a data URL. A JPEG has no transparency, and see-through parts would turn black. */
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
