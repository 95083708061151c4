/** The installed skills: texts that the persona can read when she needs them, listed beside her operations. */
import type { SkillContentReply, SkillListReply, SkillRecord } from '../../../common/protocol/plugins.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { port } from '../../base/port.ts';
import { shareNext } from '../../base/share-next.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { askServer } from '../../platform/server/ask.ts';
import { OstrelOps } from '../ops.ts';

/** The longest description of a skill, in characters. It is sent with every request. */
const MAX_DESC = 400;

/** The skills in the server's last answer. */
let skills: readonly SkillRecord[] | null = null;

/** The skills on the server; null while it can't tell. */
export const installedSkills = () => skills;

/** The server has sent the list of skills. */
export const skillsChanged = port<[]>('[Agent] 技能列表没有更新:');

/** Puts the server's skills into the list of what the persona can do. Without an answer, that list stays as it is. */
export const syncSkillKnowledge = shareNext(async () => {
  const reply = await askServer<SkillListReply>(ROUTES.skills).catch(() => null);
  if (!reply?.ok || !Array.isArray(reply.skills)) return;
  skills = reply.skills;
  for (const { name } of OstrelOps.list('knowledge')) OstrelOps.undefine(name);
  for (const skill of skills) OstrelOps.registerKnowledge(skill.id, describe(skill));
  skillsChanged.call();
});

/** What the prompt says of a skill. The user calls it by the name on its card, which may have nothing of its id. */
function describe({ id, name, description }: SkillRecord): string {
  const shown = name && !id.endsWith(name) ? `「${name}」` : '';
  return shortDescription(shown + description) || '（技能资料）';
}

/**
 * A skill's description for the prompt. Others have written it: without brackets, it contains no tag that the persona
 * could repeat.
 */
const shortDescription = (description: string) => cutText(inOneLine(description.replace(/[[\]]/g, ' ')), MAX_DESC);

/** The name in her list of a skill that she calls as its card does, or without "skill:"; empty if there is none. */
export function listedName(called: string): string {
  const wanted = called.trim().replace(/^skill:/, '');
  const skill = skills?.find(({ id, name }) => id === wanted || name === wanted);
  return skill ? `skill:${skill.id}` : '';
}

export const addressOfSkill = (id: string) => `${ROUTES.skills}/${encodeURIComponent(id)}`;

/** Fetches a skill's text. Rejects when nobody answers. */
export const readSkill = (id: string) => askServer<SkillContentReply>(`${addressOfSkill(id)}/content`);

const MORE_FILES =
  '（它的文件夹里还有别的文件，例如参考资料或脚本，你打不开，也运行不了。正文要你去看它们时，只用正文里已有的内容。）';

/** A skill's text as the persona reads it; empty when it can't be fetched. `name` is its name in her list. */
export async function readSkillText(name: string): Promise<string> {
  const reply = await readSkill(name.replace(/^skill:/, '')).catch(() => null);
  if (!reply?.ok || !reply.text?.trim()) return '';
  return reply.hasOtherFiles ? `${reply.text}\n\n${MORE_FILES}` : reply.text;
}
