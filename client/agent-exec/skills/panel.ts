/** The skills page of the settings: what is installed, its text, and packages of more. */
import { ROUTES, type SkillRecord } from '../../../common/protocol.ts';
import { installedSkills, readSkill, skillsChanged, syncSkillKnowledge } from '../../agent/skills.ts';
import { parseJson } from '../../base/json.ts';
import { renderInline } from '../../base/markdown/inline.ts';
import { installedChanged } from '../../market/installed.ts';
import { openReadme } from '../../market/plugin-panel/readme.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { onFileChosen } from '../../ui/file-input.ts';
import { draw, html, icon, nothing, repeat, unsafeHTML } from '../../ui/template.ts';

/**
 * The type parameter is a bare cast: neither the element's kind nor its presence is checked.
 */
const byId = <T extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as T;

export function startSkillPanel() {
  const chooser = byId<HTMLInputElement>('skillsFileInput');
  byId('skillsInstallBtn').addEventListener('click', () => chooser.click());
  onFileChosen(chooser, (file) => void install(file));
  skillsChanged.add(drawSkills);
  // Plug-ins bring skills of their own.
  installedChanged.add(() => void syncSkillKnowledge());
}

function drawSkills() {
  const skills = installedSkills();
  byId('skillsEmpty').classList.toggle('hidden', skills.length > 0);
  draw(
    byId('skillsList'),
    repeat(skills, ({ id }) => id, card),
  );
}

/**
 * A skill whose source is `local` gets a delete button; any other is shown as its plug-in's. The
 * avatar spreads the name into characters, which keeps an emoji of two UTF-16 units whole where
 * `name[0]` would cut it. A blank name gives ✦.
 */
function card(skill: SkillRecord) {
  const { id, name, description, source, owner } = skill;
  const isLocal = source === 'local';
  return html`<article class="card mod-card" aria-label=${name || id}>
    <div class="card-head">
      <span class="mod-avatar" aria-hidden="true">${[...name.trim()][0] ?? '✦'}</span>
      <div class="mod-title">
        <strong class="card-title">${name || id}</strong>
        <span class="chip ${isLocal ? 'is-ok' : 'is-accent'}">${isLocal ? '本地' : `来自插件 ${owner}`}</span>
      </div>
    </div>
    ${description ? html`<p class="card-text mod-text">${unsafeHTML(renderInline(description))}</p>` : nothing}
    <div class="card-foot">
      <button type="button" class="btn-icon mod-act" title="查看 SKILL.md" aria-label="查看 SKILL.md：${name || id}" @click=${() => open(skill)}>
        ${icon('page')}
      </button>
      ${
        isLocal
          ? html`<button type="button" class="btn-icon mod-act danger" title="卸载这个技能（含安装包）" aria-label="卸载：${name || id}" @click=${() => remove(skill)}>
              ${icon('trash')}
            </button>`
          : html`<small title="插件随附的技能住在插件目录里，删掉插件就一起没了">随插件删除</small>`
      }
    </div>
  </article>`;
}

const open = ({ id, name }: SkillRecord) =>
  openReadme(`${name || id} · 技能`, async () => {
    // A reply without a text shows as empty, one without a name as SKILL.md. A refusal is thrown,
    // since the returned text and file name have no room for an error.
    const { ok, text = '', name: file = 'SKILL.md', message } = await readSkill(id);
    if (!ok) throw new Error(message);
    return { text, file };
  });

function hint(text: string, tone: 'dim' | 'ok' | 'danger' = 'dim') {
  byId('skillsHint').textContent = text;
  // Replaces the whole class, so the tone of the hint before doesn't linger.
  byId('skillsHint').className = `text-${tone}`;
}

/**
 * Shared by `install` and `remove`: a failed request or a refusal ends in the hint, so neither has
 * to catch it. `failure` goes before the reason, and `done` words the success from the server's
 * message.
 */
async function change(address: string, request: RequestInit, failure: string, done: (message: string) => string) {
  try {
    const response = await fetch(address, request);
    const reply = parseJson(await response.text());
    // Status and body must both agree: a 200 with `ok: false` fails with the body's message, and a
    // 500 without a message fails as HTTP 500.
    if (!response.ok || !reply?.ok) throw new Error(reply?.message || `HTTP ${response.status}`);
    hint(done(reply.message), 'ok');
    // Only after the server has agreed, since what the page knows of the skills is out of date
    // from then on.
    await syncSkillKnowledge();
  } catch (error) {
    hint(`${failure}：${(error as Error).message}`, 'danger');
  }
}

async function install(file: File) {
  // Rounded to whole units: 1536 bytes show as 2 KB, and fewer than 512 as 0 KB.
  hint(`上传中…（${Math.round(file.size / 1024)} KB）`);
  const request = { method: 'POST', headers: { 'Content-Type': 'application/zip' }, body: file };
  // The body is the bare file, so its name travels in the query. Unencoded, `a&b.zip` would end at
  // the `&`.
  const address = `${ROUTES.installSkill}?name=${encodeURIComponent(file.name)}`;
  await change(address, request, '安装失败', (message) => `✅ ${message || '已安装'}`);
}

async function remove({ id, name }: SkillRecord) {
  const question = `卸载技能「${name || id}」？\n\n会把技能目录和安装包一起删掉（下次打开设置不会再出现）。\n\n注意：插件随附的技能不能这样卸 —— 它们住在插件目录里，要连同那个插件一起删。`;
  if (!(await showCustomConfirm(question, '卸载技能'))) return;
  hint(`正在卸载 ${name || id}…`);
  // Encoded, an id such as `a/b` stays one segment of the path, as `a%2Fb`.
  await change(
    `${ROUTES.skills}/${encodeURIComponent(id)}`,
    { method: 'DELETE' },
    '卸载失败',
    () => `已卸载 ${name || id}`,
  );
}
