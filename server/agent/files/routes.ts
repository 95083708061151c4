/*
 * Serves the persona's file operations over HTTP. Apart from the list of roots, a request settles
 * its access level and path first, and a stranger's computer has to be agreed to before the file
 * worker looks at anything there. The worker then finds the real target, and the user is asked
 * about that target where the level needs it. A question ends the request, and a later one has to
 * bring the answer. Reading and writing share a map of what she has seen of each file, against
 * which overwriting is checked.
 */
import { type Context, Hono } from 'hono';
import * as v from 'valibot';
import type { AgentAccess } from '../../../common/agent-access.ts';
import type {
  AgentDeleteReply,
  AgentReadReply,
  AgentRootsReply,
  AgentWriteReply,
} from '../../../common/protocol/agent.ts';
import { ROUTES } from '../../../common/protocol/routes.ts';
import { fileWorkerFor } from '../../ask-file-worker.ts';
import { readJson, Refused } from '../../http.ts';
import { activeAccessFor, loginOf } from '../access-level.ts';
import { explained } from '../errors.ts';
import type * as work from '../file-work.ts';
import { namedFolders } from '../free-places.ts';
import type { AgentSetting } from '../setting.ts';
import type { Target } from './change.ts';
import { checkKnown, type Seen } from './losses.ts';
import { absolutePath } from './paths.ts';
import { strangerIn } from './remote-hosts.ts';

const inFileWorker = fileWorkerFor<typeof work>();

const MAX_BODY_BYTES = 32 * 1024 * 1024;

/** What every request has. The page leaves out what the model didn't give. */
const step = { access: v.optional(v.unknown()), path: v.optional(v.string(), ''), host: v.optional(v.string()) };
const Write = v.object({ ...step, content: v.string(), overwrite: v.optional(v.boolean()) });
const Delete = v.object({ ...step, confirmed: v.optional(v.boolean()) });

const NOT_FREE =
  '「自动通过」时，AI 只在自己的工作区里直接写文件，在桌面、文档、下载、图片里直接写普通文档。别的写入都先问你。';
const NO_COPY = '原来的内容没法留副本（太长、可能有密码，或者没有地方），所以先问你。';

/** The persona's file operations, as far as the user's access level lets her. */
export function fileRoutes(setting: AgentSetting) {
  const { values, consents, log, workspace, home, knownFolders, dataDir, programDir } = setting;
  const grounds = { dataDir, programDir, workspace, home };
  const routes = new Hono();
  /** What she knows of each file, by its real path. */
  const known = new Map<string, Seen>();

  const levelFor = (claimed: unknown) => activeAccessFor(claimed, values);

  /**
   * The path that a step names. Throws if it lies on a stranger's computer, unless the user has agreed to that `host`, or
   * to everything.
   */
  async function locate(c: Context, level: AgentAccess, given: string, host?: string): Promise<string> {
    const bases = { home, workspace, knownFolders };
    const path = await absolutePath(given, bases);
    // This has to come before any call to the worker with the path, since a mere look already
    // contacts the other computer.
    const stranger = level === 'full' ? undefined : await strangerIn(path, bases);
    if (!stranger) return path;
    const question = { login: loginOf(c), kind: 'host', subject: stranger };
    // The request has to name the very computer found in its path: agreement to one host doesn't
    // open another. Without it, the question is put and the request fails with the host in
    // `needHost`.
    if (host === stranger && consents.redeem(question)) return path;
    consents.ask(question);
    throw new Refused(409, 'ASK_FOR_HOST', `连接 ${stranger} 要先得到用户同意。`, { needHost: stranger });
  }

  /**
   * Whether the user has agreed to this very change. If not, the question counts as put, and the page has to ask it.
   * The question includes the path as it was `asked`: a refused one must not count for another link to the same file.
   */
  function isAgreed(c: Context, kind: string, { path }: Pick<Target, 'path'>, asked: string, claim = false): boolean {
    // JSON keeps the two paths apart, so that no other pair gives the same subject. If `/a/link`
    // leads to `/b/x.txt`, the subject is `["/a/link","/b/x.txt"]`, and agreement to it doesn't
    // count for `/b/x.txt` asked for directly.
    const question = { login: loginOf(c), kind, subject: JSON.stringify([asked, path]) };
    // The claim comes from the request and proves nothing alone: `consents` has to know the same
    // question for this login, too.
    if (claim && consents.redeem(question)) return true;
    consents.ask(question);
    return false;
  }

  // Null stands for no free place, also when the worker stays silent for ten seconds. A slow drive
  // therefore leads to a question, not to an unasked write.
  const placeOf = async (target: Target) =>
    inFileWorker('placeOf', [target, await namedFolders(setting)], { longestSilenceMs: 10_000, ifSilent: null });

  routes.get(ROUTES.agentRoots, async (c) => {
    levelFor(c.req.query('access'));
    const { desktop, documents, downloads, pictures } = await knownFolders();
    const roots = [
      { label: '桌面', path: desktop },
      { label: '文档', path: documents },
      { label: '下载', path: downloads },
      { label: '图片', path: pictures },
      { label: '用户目录', path: home },
    ];
    // Folders that the system doesn't name are dropped. Inside this handler, `known` is this list
    // and hides the map of seen files.
    const known = roots.flatMap(({ label, path }) => (path ? [{ label, path }] : []));
    const paths = known.map(({ path }) => path);
    // Pages ask for this as soon as they open, when nobody may need the worker for long.
    const terms = { longestSilenceMs: 3000, ifSilent: { areThere: paths.map(() => true) }, isLast: true } as const;
    const { areThere, system } = await inFileWorker('surveyComputer', [paths], terms);
    // The answers are matched by position, so `paths` must keep the order of `known`. If the
    // worker is silent, each folder counts as there and `system` is missing from the reply.
    const found = known.filter((_, at) => areThere[at]);
    return c.json({
      ok: true,
      roots: [...found, { label: '工作区', path: workspace }],
      system,
    } satisfies AgentRootsReply);
  });

  routes.get(ROUTES.agentList, async (c) => {
    const { access, path: given, host } = c.req.query();
    // A path that is missing or only blanks means the workspace, which `listFolder` makes if need
    // be.
    const path = await locate(c, levelFor(access), given?.trim() || workspace, host);
    const stopped = c.req.raw.signal;
    return c.json(await explained(path, () => inFileWorker('listFolder', [path, grounds], { stopped })));
  });

  routes.get(ROUTES.agentRead, async (c) => {
    const { access, path: given = '', host, confirmed } = c.req.query();
    const level = levelFor(access);
    const path = await locate(c, level, given, host);
    const stopped = c.req.raw.signal;
    const read = await explained(path, () => inFileWorker('readText', [path, grounds], { stopped }));
    // `seen` and `isSecret` are for the server alone and mustn't reach the page with the rest.
    const { seen, isSecret, ...reply } = read;
    const target = { path: reply.path! };
    // The text has been read by now, as only the worker can tell whether the real path may hold
    // secrets, but it isn't sent. Query values are strings, so `confirmed` is compared with
    // 'true': even 'false' would count as truthy.
    if (isSecret && level !== 'full' && !isAgreed(c, 'read', target, path, confirmed === 'true')) {
      const message = `${target.path} 里可能有密钥或密码，读取要先得到用户同意。`;
      return c.json({ ok: false, ...target, needRead: true, message } satisfies AgentReadReply);
    }
    // Noted only once the text really goes out. Set before the question, it would make a file
    // count as seen that she was never shown.
    known.set(target.path, seen);
    return c.json(reply satisfies AgentReadReply);
  });

  routes.post(ROUTES.agentWrite, async (c) => {
    const asked = await readJson(c, Write, MAX_BODY_BYTES);
    const stopped = c.req.raw.signal;
    const level = levelFor(asked.access);
    const path = await locate(c, level, asked.path, asked.host);
    const target = await explained(path, () => inFileWorker('findForWriting', [path, grounds], { stopped }));
    const isNew = target.kind === 'new';
    // Compares the file as it is now with what she last read or wrote. The map lives in memory, so
    // after a restart nothing is known of a file until she reads it again.
    if (target.state) checkKnown(target.path, target.state, asked.content, known.get(target.path));
    const place = level === 'auto' ? await placeOf(target) : null;
    // With 'auto', a new text in the documents is free, but an existing one only if `isKept`
    // holds. With 'strict', `place` is null, so each write needs agreement.
    const isFree = level === 'full' || place === 'workspace' || (place === 'documents' && (isNew || target.isKept));
    // `overwrite` answers both questions, but the kind differs. If the user agreed to create a
    // file and one has appeared there since, the kind is now 'overwrite' and they are asked again.
    if (!isFree && !isAgreed(c, isNew ? 'create' : 'overwrite', target, path, asked.overwrite)) {
      // A place that was found but isn't free means an existing document without a copy, hence
      // NO_COPY; no place at all means NOT_FREE.
      const reason = level === 'auto' ? (place ? NO_COPY : NOT_FREE) : undefined;
      const question = isNew
        ? { needCreate: true as const, message: `${target.path} 还不存在，新建要先得到用户同意。` }
        : {
            needOverwrite: true as const,
            isKept: target.isKept,
            message: `${target.path} 已经存在，覆盖要先得到用户同意。`,
          };
      return c.json({ ok: false, path: target.path, reason, ...question } satisfies AgentWriteReply);
    }
    // A stop doesn't break this off: it would leave half a file.
    const written = await explained(path, () => inFileWorker('writeText', [target, asked.content, grounds]));
    // She wrote the whole content herself, so she can overwrite the file again without reading it
    // first.
    known.set(target.path, { state: written.state, isWhole: true });
    log.info('Agent', `${isNew ? '新建' : '覆盖'}了文件：${target.path}`);
    return c.json({
      ok: true,
      path: target.path,
      copy: written.copy,
      oldLength: written.oldLength,
    } satisfies AgentWriteReply);
  });

  routes.post(ROUTES.agentDelete, async (c) => {
    const asked = await readJson(c, Delete, MAX_BODY_BYTES);
    // The request tells this only from here on, and a look through a large folder takes a while.
    const stopped = c.req.raw.signal;
    const level = levelFor(asked.access);
    // Refused before the path is looked at, so no question about a computer is put for a deletion
    // that can't happen.
    if (level === 'auto')
      throw new Refused(
        403,
        'NO_DELETION',
        'AI 权限是「自动通过（禁止删除）」，不能直接删除文件。可以用电脑命令删，会先问用户；用户也可以自己删，或在「设置 → 能力 → AI 权限」里改成别的。',
      );
    const path = await locate(c, level, asked.path, asked.host);
    const documents = Object.values(await knownFolders());
    const target = await explained(path, () =>
      inFileWorker('findForDeletion', [path, grounds, documents], { stopped }),
    );
    const isDir = target.kind === 'folder';
    // Only 'strict' asks: 'auto' was refused above, and 'full' needs no agreement. The kind is
    // part of the question, so agreement to delete a file doesn't cover a folder that has since
    // taken its place.
    if (level === 'strict' && !isAgreed(c, `delete ${target.kind}`, target, path, asked.confirmed)) {
      const message = `删除 ${target.path} 要先得到用户同意。`;
      return c.json({ ok: false, path: target.path, needDelete: true, isDir, message } satisfies AgentDeleteReply);
    }
    await explained(path, () => inFileWorker('remove', [target, grounds], { stopped }));
    log.info('Agent', `删除了${isDir ? '文件夹' : '文件'}：${target.path}`);
    return c.json({ ok: true, path: target.path, wasDir: isDir } satisfies AgentDeleteReply);
  });

  return routes;
}
