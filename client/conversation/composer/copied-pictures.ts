/** Tells what the user has copied: a text, or a picture that comes with a text. */
import { isPicture } from '../../ui/picture.ts';

const PICTURE_NAME = /\.(png|jpe?g|gif|webp|avif|bmp|tiff?|hei[cf])$/i;

/**
 * The pictures that are meant when the user pastes. Office programs copy a text also as its picture; then the text is
 * meant. Beside a copied file, the text is only its name or its path.
 */
export function copiedPictures(clipboard: DataTransfer): File[] {
  const pictures = [...clipboard.files].filter(isPicture);
  const text = clipboard.getData('text/plain').normalize();
  if (!text) return pictures;
  const html = clipboard.getData('text/html');
  // A picture of a web page comes with its address.
  if (/<img/i.test(html) && !html.replace(/<[^>]*>/g, '').trim()) return pictures;
  // File managers copy no formatted text.
  if (html) return [];
  const names = text.split(/[\r\n]+/).map((line) => line.slice(line.lastIndexOf('/') + 1));
  const named = pictures.filter(({ name }) => names.some((known) => isNameOf(name.normalize(), known)));
  // Some browsers bring the picture itself, without its name.
  return named.length === 0 && PICTURE_NAME.test(names[0]!) ? pictures : named;
}

/** Macs may hide the ending, as they do for screenshots. */
const isNameOf = (file: string, known: string) => known !== '' && (file === known || file.startsWith(`${known}.`));
