/*
 * Runs the skills panel in a real document against a stubbed fetch. Requests without a method get
 * the list in skills, and all others go to the mock change, whose reply each test sets first. The
 * panel is started once, and the list it has fetched lives on from test to test, so the first test
 * has to run before any list has arrived.
 */
import { beforeAll, expect, test, vi } from 'vitest';
import type { SkillRecord } from '../../../common/protocol/plugins.ts';
import { openOverlay } from '../../state/view.ts';
import { byId } from '../../ui/elements.ts';
import { startSkillPanel } from './panel.ts';
import { syncSkillKnowledge } from './skills.ts';

/** The skills on the server; null when it can't tell. */
let skills: SkillRecord[] | null = null;
const change = vi.fn<(address: string, request: RequestInit) => Promise<Response>>();
const words = (element: Element) => element.textContent.replace(/\s+/g, ' ').trim();
const cards = () => [...document.querySelectorAll('#skillsList article')].map(words);
const hint = () => [byId('skillsHint').textContent, byId('skillsHint').className];
const button = (label: string) => document.querySelector<HTMLElement>(`#skillsList [aria-label="${label}"]`)!;
const isEmptyShown = () => !byId('skillsEmpty').classList.contains('hidden');
const local = (id: string, name = id, description = ''): SkillRecord => ({ id, name, description, source: 'local' });

beforeAll(() => {
  vi.stubGlobal('fetch', async (address: string, request: RequestInit) => {
    // Only installing and removing name a method. The 404 has no JSON in it, so the panel's list
    // stays as it was.
    if (request.method) return change(address, request);
    return skills ? Response.json({ ok: true, skills }) : new Response('', { status: 404 });
  });
  startSkillPanel();
  openOverlay('settings');
});

async function show(...records: SkillRecord[]) {
  skills = records;
  await syncSkillKnowledge();
}

test('the cards say whose a skill is; without a server there is neither card nor error', async () => {
  // No list has come yet, which must not look like an empty one: the note that there are no skills
  // stays hidden.
  await syncSkillKnowledge();
  expect([cards(), isEmptyShown(), hint()[0]]).toEqual([[], false, '']);
  await show();
  expect(isEmptyShown()).toBe(true);
  // The first skill has no name, so its card shows the id and the star in place of a first letter.
  // Its description may be bold, but the image tag must come out as plain text.
  await show(local('x', '', '**粗** <img src=x>'), { ...local('tarot/s', '牌阵'), source: 'mod', owner: 'tarot' });
  expect(cards()).toEqual(['✦ x 本地 粗 <img src=x>', '牌 牌阵 来自插件 tarot 随插件删除']);
  expect([isEmptyShown(), document.querySelectorAll('#skillsList img').length]).toEqual([false, 0]);
});

test('a zip is uploaded, and its skill is there at once', async () => {
  await show();
  const upload = async (reply: Response) => {
    change.mockReset().mockResolvedValue(reply);
    const chooser = byId<HTMLInputElement>('skillsFileInput');
    // An input's files can't be filled by a script, so the property is replaced. It is
    // configurable because the next upload replaces it again. 2048 bytes make the 2 KB of the
    // hint.
    Object.defineProperty(chooser, 'files', { configurable: true, value: [new File(['x'.repeat(2048)], '茶 1.zip')] });
    chooser.dispatchEvent(new Event('change'));
    // Needs no waiting, since the hint is set before the upload's first await.
    expect(hint()).toEqual(['上传中…（2 KB）', 'text-dim']);
    await expect.poll(() => hint()[0]).not.toContain('上传中');
  };
  // Set before the upload, because the panel asks for the list right after a successful one.
  skills = [local('茶')];
  await upload(Response.json({ ok: true, message: '已安装 茶' }));
  expect(hint()).toEqual(['✅ 已安装 茶', 'text-ok']);
  await expect.poll(cards).toEqual(['茶 茶 本地']);
  expect(change.mock.calls[0]).toMatchObject(['/api/skills/install?name=%E8%8C%B6%201.zip', { method: 'POST' }]);
  await upload(Response.json({ ok: false, message: '包里没有 SKILL.md' }, { status: 400 }));
  expect(hint()).toEqual(['安装失败：包里没有 SKILL.md', 'text-danger']);
  // An answer that isn't JSON has no message, so the status stands in for it.
  await upload(new Response('<html>', { status: 502 }));
  expect(hint()).toEqual(['安装失败：HTTP 502', 'text-danger']);
});

test('a skill is removed after a question, and the focus goes on to the next one', async () => {
  await show(local('a'), local('b'));
  const remove = async (name: string, reply: Response) => {
    change.mockReset().mockResolvedValue(reply);
    // A click from a script doesn't move the focus, and the panel only passes the focus on if the
    // removed card had it.
    button(`卸载这个技能（含安装包）：${name}`).focus();
    button(`卸载这个技能（含安装包）：${name}`).click();
    await expect.poll(() => byId('customModalMessage').textContent).toContain(`卸载技能「${name}」？`);
    byId('customModalConfirmBtn').click();
  };
  await remove('a', Response.json({ ok: false, message: '磁盘只读' }, { status: 500 }));
  await expect.poll(hint).toEqual(['卸载失败：磁盘只读', 'text-danger']);
  // A failure ends the removal before the list is fetched again, so both cards stay.
  expect(cards()).toEqual(['a a 本地', 'b b 本地']);
  skills = [local('b')];
  await remove('a', Response.json({ ok: true }));
  await expect.poll(hint).toEqual(['已卸载 a', 'text-ok']);
  await expect.poll(cards).toEqual(['b b 本地']);
  await expect.poll(() => document.activeElement).toBe(button('查看 SKILL.md：b'));
});
