/** The installed skills: texts that she can read when she needs them, listed beside her operations. */
import { type SkillContentReply, type SkillListReply, type SkillRecord, ROUTES } from '../../common/protocol.ts';
import { isRecord, parseJson } from '../base/json.ts';
import { port } from '../base/port.ts';
import { shareNext } from '../base/share-next.ts';
import { cutText, inOneLine } from '../base/text.ts';
import { OstrelOps } from './ops.ts';

/** Of a description, which goes out with every request. */
const MAX_DESC = 400;

let skills: readonly SkillRecord[] = [];

export const installedSkills = () => skills;

/** The server has told which skills there are. */
export const skillsChanged = port<[]>('[Agent] 技能列表没有更新:');

/** Brings the skills of the server's list into hers. Without an answer, hers stays. */
export const syncSkillKnowledge = shareNext(async () => {
  const reply = await ask<SkillListReply>(ROUTES.skills).catch(() => null);
  if (!Array.isArray(reply?.skills)) return;
  skills = reply.skills;
  for (const { name } of OstrelOps.list('knowledge')) OstrelOps.undefine(name);
  for (const { id, description } of skills)
    OstrelOps.registerKnowledge(id, cutText(inOneLine(description), MAX_DESC) || '（技能资料）');
  skillsChanged.call();
});

export const readSkill = (id: string): Promise<SkillContentReply> =>
  ask(`${ROUTES.skills}/${encodeURIComponent(id)}/content`);

/** Empty when it can't be read. `name`: as it stands in her list. */
export async function readSkillText(name: string): Promise<string> {
  const reply = await readSkill(name.replace(/^skill:/, '')).catch(() => null);
  return reply?.ok ? (reply.text ?? '') : '';
}

async function ask<Reply>(address: string): Promise<Reply> {
  const response = await fetch(address, { cache: 'no-store' });
  const reply = parseJson(await response.text());
  return isRecord(reply) ? (reply as Reply) : ({ ok: false, message: `HTTP ${response.status}` } as Reply);
}
