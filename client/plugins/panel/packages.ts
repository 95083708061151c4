/** What the user does with packages and their folder in the panel: uploads one, and looks into `mods/`. */
import { whileBusy } from '../../ui/busy.ts';
import { draw, html, nothing } from '../../ui/template.ts';
import { installPackage, listFolder, openFolder } from '../host/requests.ts';
import { takeIntoUse } from '../store/install.ts';
import { pointAt, showHint } from './feedback.ts';

export async function uploadPackage(file: File) {
  showHint(`上传中…（${Math.round(file.size / 1024)} KB）`);
  const { ok, message, id = '' } = await installPackage(file, file.name);
  if (!ok) return showHint(`安装失败：${message}`, 'danger');
  const { state, advice } = await takeIntoUse(id);
  const use = { runs: '，已加载生效', waits: `（${advice}）`, off: `，${advice}`, failed: `，${advice}` }[state];
  showHint(`✅ ${message || '已安装'}${use}`, state === 'failed' ? 'warn' : 'ok');
  pointAt(id);
}

/**
 * Opens `mods/` and also lists it in the page: the server's computer may have no file manager, or be another one than
 * the user's.
 */
export const browseFolder = (button: HTMLElement) =>
  whileBusy(button, async () => {
    const box = document.getElementById('modsBrowseResult')!;
    const show = (content: unknown) => {
      box.classList.remove('hidden');
      draw(box, content);
    };
    showHint('正在打开 mods/…');
    show(html`<p class="text-dim">正在打开 mods/ …</p>`);
    const opened = await openFolder();
    const { ok, path = 'mods/', entries = [], message } = await listFolder();
    const folders = entries.filter(({ dir }) => dir);
    const others = entries.filter(({ dir }) => !dir);
    show([
      opened.ok
        ? html`<p class="text-ok">已在文件管理器中打开</p>`
        : html`<p class="text-warn">文件管理器没能打开：${opened.message}</p>`,
      ok ? html`<p><strong>路径</strong>：${path}</p>` : html`<p class="text-danger">读取目录失败：${message}</p>`,
      folders.length > 0
        ? html`<p><strong>文件夹</strong>：${folders.map(({ name }) => html`<span class="chip">${name}</span> `)}</p>`
        : nothing,
      others.length > 0
        ? html`<p><strong>其它文件</strong>：${others.map(({ name }) => name).join('、')}</p>`
        : nothing,
      ok && entries.length === 0 ? html`<p>（目录是空的）</p>` : nothing,
    ]);
    if (opened.ok) showHint('已打开 mods/');
    else showHint('已列出 mods/（窗口没开，可照下面的路径手动打开）', 'warn');
  });
