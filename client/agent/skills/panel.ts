/** The skills page of the settings: the installed skills, their texts, and the installation of more. */
import type { SkillRecord } from '../../../common/protocol/plugins.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { renderInline } from '../../base/markdown/inline.ts';
import { askServer, sendPackage, unanswered } from '../../platform/server/ask.ts';
import { nameOfMod } from '../../plugins/host/registry.ts';
import { installedChanged } from '../../plugins/store/installed.ts';
import { keepUpToDate, settingsSections } from '../../settings/frame/sections.ts';
import { isOverlayOpen } from '../../state/view.ts';
import { whileBusy } from '../../ui/busy.ts';
import { showCustomConfirm } from '../../ui/dialogs.ts';
import { byId } from '../../ui/elements.ts';
import { onFileChosen } from '../../ui/file-input.ts';
import { hintLine } from '../../ui/outcome.ts';
import { openReader } from '../../ui/reader.ts';
import { draw, html, icon, nothing, repeat, unsafeHTML } from '../../ui/template.ts';
import { addressOfSkill, installedSkills, readSkill, skillsChanged, syncSkillKnowledge } from './skills.ts';

/**
 * Looked up while the module loads, so the page must already have this element.
 */
const showHint = hintLine(byId('skillsHint'));

/**
 * Connects the page's controls and the sources of change with the list. To be called once: a
 * second call would add another click listener to the install button.
 */
export function startSkillPanel() {
  const chooser = byId<HTMLInputElement>('skillsFileInput');
  byId('skillsInstallBtn').addEventListener('click', () => chooser.click());
  onFileChosen(chooser, (file) => void install(file));
  settingsSections.fill.add(() => showHint(''));
  // drawSkills does nothing while the settings are closed, so a list that arrives then has to be
  // drawn by the next fill.
  for (const change of [settingsSections.fill, skillsChanged]) change.add(drawSkills);
  keepUpToDate(byId('ext-skill'), syncSkillKnowledge);
  // Plug-ins bring skills of their own.
  installedChanged.add(syncSkillKnowledge);
}

function drawSkills() {
  if (!isOverlayOpen('settings')) return;
  const skills = installedSkills();
  // Only a list of length 0 shows the note. While the list is null, the length is undefined and
  // the note stays hidden, since nobody knows yet whether there are skills.
  byId('skillsEmpty').classList.toggle('hidden', skills?.length !== 0);
  // The id is the key, so the cards of the remaining skills keep their elements when one goes. The
  // removal relies on this when it moves the focus to a neighbour.
  draw(
    byId('skillsList'),
    repeat(skills ?? [], ({ id }) => id, card),
  );
}

/**
 * Only a local skill gets a button for its removal; any other names its plug-in instead. The
 * avatar is the name's first whole character, even if that takes two code units. unsafeHTML
 * inserts markup as it is, so a description must go through renderInline first.
 */
function card(skill: SkillRecord) {
  const { description, source, owner } = skill;
  const name = nameOf(skill);
  const isLocal = source === 'local';
  return html`<article class="card mod-card" aria-label=${name}>
    <div class="card-head">
      <span class="mod-avatar" aria-hidden="true">${[...skill.name][0] ?? '✦'}</span>
      <div class="mod-title">
        <strong class="card-title">${name}</strong>
        <span class="chip ${isLocal ? 'is-ok' : 'is-accent'}">${isLocal ? '本地' : `来自插件 ${nameOfMod(owner ?? '')}`}</span>
      </div>
    </div>
    ${description ? html`<p class="card-text mod-text">${unsafeHTML(renderInline(description))}</p>` : nothing}
    <div class="card-foot">
      <button type="button" class="btn-icon mod-act" title="查看 SKILL.md" aria-label="查看 SKILL.md：${name}" @click=${() => read(skill)}>
        ${icon('page')}
      </button>
      ${
        isLocal
          ? html`<button
              type="button"
              class="btn-icon mod-act danger mod-del-btn"
              title="卸载这个技能（含安装包）"
              aria-label="卸载这个技能（含安装包）：${name}"
              @click=${({ currentTarget }: Event) => remove(skill, currentTarget as HTMLElement)}
            >
              ${icon('trash')}
            </button>`
          : html`<small class="text-dim ml-auto" title="插件随附的技能住在插件目录里，删掉插件就一起没了">随插件删除</small>`
      }
    </div>
  </article>`;
}

/**
 * An empty name falls back to the id, too, which ?? would not do.
 */
const nameOf = ({ id, name }: SkillRecord) => name || id;

/** The head of a skill's file, which only programs read. The skill's card shows what it says. */
const HEAD = /^---[ \t]*\r?\n[^]*?\n---[ \t]*(?:\r?\n|$)/;

const read = (skill: SkillRecord) =>
  openReader(`${nameOf(skill)} · 技能`, async () => {
    const reply = await readSkill(skill.id);
    // Replaces the text of the reply and keeps its other fields. "---\nname: tea\n---\nBoil."
    // becomes "Boil."; a line of dashes further down stays, since the head must begin the text.
    return { ...reply, text: reply.text?.replace(HEAD, '') };
  });

async function install(file: File) {
  // Rounded, so a file of 300 bytes is shown as 0 KB.
  showHint(`上传中…（${Math.round(file.size / 1024)} KB）`);
  const { ok, message } = await sendPackage(ROUTES.installSkill, file, file.name);
  if (!ok) return showHint(`安装失败：${message}`, 'danger');
  showHint(`✅ ${message || '已安装'}`, 'ok');
  // The new card appears only through this: the fresh list calls skillsChanged, which draws.
  await syncSkillKnowledge();
}

async function remove(skill: SkillRecord, button: HTMLElement) {
  const name = nameOf(skill);
  const question = `卸载技能「${name}」？\n\n会把技能目录和安装包一起删掉（下次打开设置不会再出现）。\n\n注意：插件随附的技能不能这样卸 —— 它们住在插件目录里，要连同那个插件一起删。`;
  if (!(await showCustomConfirm(question, '卸载技能', { plain: true }))) return;
  await whileBusy(button, async () => {
    showHint(`正在卸载 ${name}…`);
    // A request that nobody answers is turned into a reply as well, so that it ends in the hint
    // like any other failure.
    const { ok, message, code } = await askServer(addressOfSkill(skill.id), { method: 'DELETE' }).catch(unanswered);
    // A skill that is gone already counts as removed: another device may have been faster.
    if (!ok && code !== 'NO_SKILL') return showHint(`卸载失败：${message}`, 'danger');
    showHint(`已卸载 ${name}`, 'ok');
    const own = button.closest('article')!;
    // The neighbour and the focus must be noted before the list is fetched, because a card that
    // has been taken out of the page has neither.
    const next = own.nextElementSibling ?? own.previousElementSibling;
    const hadFocus = own.contains(document.activeElement);
    await syncSkillKnowledge();
    // If the card is still there, the focus is left alone. Otherwise it goes to the neighbour's
    // first button, which opens the text, or to the install button after the last skill.
    if (hadFocus && !own.isConnected) (next?.querySelector('button') ?? byId('skillsInstallBtn')).focus();
  });
}
