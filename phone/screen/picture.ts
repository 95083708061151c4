/** Pictures of what a display shows. */
import { DENSITY, type Display, type Surface } from './display.ts';

const SVG = 'http://www.w3.org/2000/svg';

/** A JPEG of the display, `scale` times as large as the screen's own pixels. Fails where the browser can't draw pages. */
export async function takePicture(display: Display, scale: number): Promise<string> {
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(display.width * DENSITY * scale);
  canvas.height = Math.round(display.height * DENSITY * scale);
  const pen = canvas.getContext('2d');
  if (!pen) throw new Error('这个浏览器画不出截图');
  pen.scale(canvas.width / display.width, canvas.height / display.height);
  for (const surface of display.surfaces) {
    const { clientWidth, clientHeight } = surface.frame;
    pen.drawImage(await drawPage(surface), surface.left, surface.top, clientWidth, clientHeight);
  }
  return canvas.toDataURL('image/jpeg', 0.85).split(',')[1] as string;
}

/** Draws a page by way of an SVG image, which can hold markup but loads nothing. */
async function drawPage({ frame }: Surface): Promise<HTMLImageElement> {
  const page = frame.contentDocument as Document;
  const root = page.documentElement;
  const copy = root.cloneNode(true) as HTMLElement;
  await Promise.all(pairs(root, copy).map(([shown, copied]) => keepLooks(shown, copied)));
  for (const left of copy.querySelectorAll('script, link, style, template, [data-user-only]')) left.remove();

  const { clientWidth: width, clientHeight: height } = frame;
  const svg = document.createElementNS(SVG, 'svg');
  // Styles for `:root` now mean the picture, and go by the attributes of the page.
  for (const { name, value } of root.attributes) svg.setAttribute(name, value);
  svg.setAttribute('width', String(width));
  svg.setAttribute('height', String(height));
  const style = document.createElement('style');
  const rules = [...page.styleSheets].flatMap((sheet) => [...sheet.cssRules].map((rule) => rule.cssText));
  // They would begin anew in the picture, which holds their first moment.
  const still = '*, ::before, ::after { animation: none !important; transition: none !important; }';
  style.textContent = [...rules, still].join('\n');
  const content = document.createElementNS(SVG, 'foreignObject');
  content.setAttribute('width', '100%');
  content.setAttribute('height', '100%');
  content.append(copy);
  svg.append(style, content);

  const image = new Image(width * DENSITY, height * DENSITY);
  image.src = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(svg))}`;
  await image.decode();
  return image;
}

/** Each element with its copy. */
function pairs(shown: Element, copy: Element): [Element, Element][] {
  const copies = copy.querySelectorAll('*');
  return [...shown.querySelectorAll('*')].map((element, index) => [element, copies[index] as Element]);
}

/** Writes into the copy what an element shows without having it in its markup. */
async function keepLooks(shown: Element, copy: Element) {
  const { scrollLeft, scrollTop } = shown;
  if (scrollLeft || scrollTop)
    for (const child of copy.children) (child as HTMLElement).style.translate = `${-scrollLeft}px ${-scrollTop}px`;
  if (shown.matches('textarea')) copy.textContent = (shown as HTMLTextAreaElement).value;
  if (shown.matches('input')) {
    copy.setAttribute('value', (shown as HTMLInputElement).value);
    copy.toggleAttribute('checked', (shown as HTMLInputElement).checked);
  }
  if (shown.matches('canvas'))
    Object.assign((copy as HTMLElement).style, {
      backgroundImage: `url(${(shown as HTMLCanvasElement).toDataURL()})`,
      backgroundSize: '100% 100%',
    });
  if (shown.matches('img')) copy.setAttribute('src', await dataUrl((shown as HTMLImageElement).currentSrc));
}

async function dataUrl(address: string): Promise<string> {
  if (!address || address.startsWith('data:')) return address;
  const blob = await fetch(address).then(
    (response) => response.blob(),
    () => null,
  );
  if (!blob) return '';
  return new Promise((resolve) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.readAsDataURL(blob);
  });
}
