/** The reader for texts that come with plug-ins, and for skills. */
import { OstrelReadme } from '../base/markdown/index.ts';
import { showHeading } from './anchors.ts';
import { byId } from './elements.ts';
import { closablePanel } from './overlay.ts';
import { draw, html, nothing, unsafeHTML } from './template.ts';

interface Loaded {
  ok: boolean;
  text?: string;
  /** The name of the text's file. */
  name?: string;
  /** Why there is no text. */
  message?: string;
}
const panel = closablePanel(byId('modReadmeOverlay'), byId('modReadmeClose'));
const body = byId('modReadmeBody');
const outline = byId('modReadmeToc');

/** The last request. An earlier one may be answered later, and is then ignored. */
let wanted: symbol | undefined;

/** Opens the reader at once, and shows the text or the reason for its absence when `load` has answered. */
export async function openReader(label: string, load: () => Promise<Loaded>) {
  const request = Symbol(label);
  wanted = request;
  showReadmeNotice(label, '正在读取…');
  panel.open();
  // The arrow keys scroll the element with the focus.
  byId('modReadmeScroll').focus();
  const reply = await load().catch((error) => ({ ok: false, message: `读取失败：${error.message}` }));
  if (wanted !== request) return;
  if (reply.ok) renderReadmeDoc(label, reply);
  else showReadmeNotice(label, reply.message ?? '');
}

function showReadmeNotice(label: string, notice: string) {
  fill(label, '', html`<p class="readme-notice">${notice}</p>`);
}

function renderReadmeDoc(label: string, { text = '', name: file = 'README' }: Loaded) {
  const { lines, chars } = OstrelReadme.stats(text);
  const about = [file, ...(lines > 0 ? [`${lines} 行`, `${chars} 字`] : [])].join(' · ');
  const isBlank = text.trim() === '';
  fill(label, about, isBlank ? html`<p class="readme-notice">（空文件）</p>` : unsafeHTML(OstrelReadme.render(text)));
  const headings = [...body.querySelectorAll('.rmd-h2, .rmd-h3')].slice(0, OstrelReadme.outline(text).length);
  if (headings.length > 0) draw(outline, [html`<small>在本页</small>`, headings.map(linkTo)]);
}

function fill(label: string, about: string, content: unknown) {
  byId('modReadmeTitle').textContent = `${label} · 说明`;
  byId('modReadmeFile').textContent = about;
  draw(outline, nothing);
  draw(body, content);
  byId('modReadmeScroll').scrollTop = 0;
}

const linkTo = (heading: Element) =>
  html`<button type="button" class=${heading.matches('.rmd-h3') ? 'is-inner' : ''} @click=${() => showHeading(heading)}>
    ${heading.textContent}
  </button>`;
