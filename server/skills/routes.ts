/*
 * Maps requests to list, install, read and remove skills onto the `skills` object that is passed
 * in, and wraps its results into JSON replies; failures are left to whoever mounts these routes.
 */
import { Hono } from 'hono';
import { describeRefused } from '../../common/plugins/package.ts';
import type { SkillContentReply, SkillListReply } from '../../common/protocol/plugins.ts';
import { ROUTES } from '../../common/protocol/routes.ts';
import { cutMaterial } from '../../common/text.ts';
import { installUpload } from '../plugins/upload.ts';
import type { Skills } from './skills.ts';

export function skillRoutes(skills: Skills) {
  const routes = new Hono();

  routes.get(ROUTES.skills, async (c) => c.json({ ok: true, skills: await skills.list() } satisfies SkillListReply));

  routes.post(ROUTES.installSkill, async (c) => {
    const { ids, refused } = await installUpload(c, skills.install, 'skill.zip');
    const what = ids.length > 1 ? `${ids.length} 个技能` : ids[0];
    return c.json({ ok: true, message: `已安装 ${what}${describeRefused(refused)}` });
  });

  // An id can contain slashes, as `tarot/skills/牌阵` does. The caller encodes it, so it fills one
  // segment of the path, and `param` gives it back decoded.
  routes.get(`${ROUTES.skills}/:id/content`, async (c) => {
    const { text, hasOtherFiles } = await skills.read(c.req.param('id'));
    return c.json({ ok: true, name: 'SKILL.md', text: cutMaterial(text), hasOtherFiles } satisfies SkillContentReply);
  });

  routes.delete(`${ROUTES.skills}/:id`, async (c) => {
    await skills.remove(c.req.param('id'));
    return c.json({ ok: true });
  });

  return routes;
}
