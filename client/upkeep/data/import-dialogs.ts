/** Leads the user through an import. */
import type { BroughtByBackup, ImportMode, Losses } from '../../../common/protocol/backup.ts';
import { ACCESS_LABELS } from '../../agent/prompt-texts.ts';
import { pause } from '../../base/pause.ts';
import { cutText, inOneLine } from '../../base/text.ts';
import { withoutLogin } from '../../providers/base-url.ts';
import { showCustomModal } from '../../ui/dialogs.ts';
import type { ModalOptions } from '../../ui/modal/modal.ts';
import { type Decision, takeOver } from './import.ts';
import { arrivedOf, findLosses } from './requests.ts';

const modes = (lost: string) => `请选择导入方式：

**合并导入**：只覆盖备份里包含的数据（聊天记录 / 人设卡 / 记忆 / 设置 / 插件 / 技能），本机其它数据保留。

**覆盖导入**：先清空本机的聊天记录、人设卡、记忆与设置，再按备份重建；备份里没有的部分不会恢复${lost && `：**${lost}**`}。

拿不准就用合并导入 —— 它不会删掉备份以外的数据。`;

const LOST: Record<keyof Losses, string> = {
  conversations: '个对话',
  messages: '条消息',
  characters: '张人设卡',
  memoryEntries: '条记忆',
  favorites: '条收藏',
  folders: '个文件夹',
  tasks: '个提醒',
  achievements: '个成就',
  profiles: '份个人资料',
  keys: '个密钥',
};

/** Asks the user how to import a backup. Null when they have cancelled. */
export async function chooseImportMode(title: string, backup: Blob, note = ''): Promise<ImportMode | null> {
  const losses = await readBackup(backup);
  if (!losses) return null;
  const lost = Object.entries(LOST).flatMap(([kind, what]) => {
    const count = losses[kind as keyof Losses];
    return count ? [`${count} ${what}`] : [];
  });
  const text = modes(lost.join('、'));
  const answer = await showCustomModal({
    title,
    message: note ? `${note}\n\n${text}` : text,
    confirmText: '合并导入（推荐）',
    altText: '覆盖导入',
    altValue: 'replace',
  });
  return answer === true ? 'merge' : answer === 'replace' ? answer : null;
}

/** How long the server may read a backup before the page shows how far it is. */
const AT_ONCE_MS = 1000;

/** Has the server read a backup. Null when the user has stopped that. */
async function readBackup(backup: Blob): Promise<Losses | null> {
  const [stopped, done] = [new AbortController(), new AbortController()];
  const notice = setTimeout(async () => {
    await showProgress({ title: '正在读取备份', message: '正在上传…', signal: done.signal }, async (time) => {
      const arrived = await arrivedOf(backup);
      return arrived < 1 ? `已上传 ${Math.floor(arrived * 100)}%，${time}。` : `已上传，正在检查里面的内容，${time}。`;
    });
    stopped.abort();
  }, AT_ONCE_MS);
  try {
    return await findLosses(backup, stopped.signal);
  } catch (error) {
    if (stopped.signal.aborted) return null;
    throw error;
  } finally {
    clearTimeout(notice);
    done.abort();
  }
}

const EVERY_MS = 1000;

/** Covers the page while something goes on, until the signal comes or the user stops it. */
function showProgress(
  options: ModalOptions & { signal: AbortSignal },
  describe: (time: string) => string | Promise<string>,
) {
  const startedAt = Date.now();
  const goesOn = async (say: (message: string) => void) => {
    while (!options.signal.aborted) {
      const seconds = Math.round((Date.now() - startedAt) / 1000);
      const minutes = Math.floor(seconds / 60);
      const time = `已用${minutes ? ` ${minutes} 分` : ''} ${seconds % 60} 秒`;
      // Without an answer, the request that all this is about fails, too.
      await Promise.resolve(describe(time)).then(say, () => {});
      await pause(EVERY_MS);
    }
  };
  return showCustomModal({ ...options, confirmText: '', onShow: (say) => void goesOn(say) });
}

/**
 * Imports a backup. Resolves to true once the page has to be loaded anew, and to false when the user has changed their
 * mind. Rejects with a message for them. Unless it was true, everything is as before.
 */
export async function importBackup(backup: Blob, mode: ImportMode): Promise<boolean> {
  const notice = openNotice();
  let isDone = false;
  try {
    isDone = await takeOver(backup, mode, async (brought) => {
      notice.close();
      const decision = await askAboutBrought(brought);
      if (decision) notice.open();
      return decision;
    });
    return isDone;
  } finally {
    if (!isDone) notice.close();
  }
}

/**
 * Covers the page during an import: whatever the user did there would be lost. Without buttons, the notice stays until
 * the page is loaded anew.
 */
function openNotice() {
  let closing = new AbortController();
  const open = () => {
    closing = new AbortController();
    const message = '备份越大，用时越久。完成后页面会自动刷新，这之前请别关闭它。';
    const notice = { title: '正在导入', message, showCancel: false, signal: closing.signal };
    void showProgress(notice, (time) => `${message}\n\n${time}。`);
  };
  open();
  return { open, close: () => closing.abort() };
}

/** Asks about what a backup would let run on this computer or be asked from there, or allow the persona. */
async function askAboutBrought(brought: BroughtByBackup): Promise<Decision> {
  const { plugins, programs, access, operates, store, services = [] } = brought;
  const runs = plugins.length + programs.length > 0;
  const kinds = [
    ...(access || operates ? ['更高的 AI 权限'] : []),
    ...(programs.length > 0 ? [`${programs.length} 个程序`] : []),
    ...(plugins.length > 0 ? [`${plugins.length} 个插件`] : []),
    ...(store ? ['另一个插件商店'] : []),
    ...(services.length > 0 ? [`${services.length} 个网络服务`] : []),
  ];
  const answer = await showCustomModal({
    title: '这些要一起导入吗？',
    message: `除了你的数据，这份备份还带来${kinds.join('、').replace(/^\d/, ' $&')}：`,
    literal: linesOf(brought).join('\n'),
    note: `${services.length > 0 ? '你们的对话会发给这些服务，她怎么回答、做什么也由它们决定。' : ''}${runs ? '程序和插件导入后会自己运行，也读得到你的对话和密钥。' : ''}${access ? '权限提高后，她动手之前会少问你，甚至不再问你。' : ''}${store ? '以后插件和公告都从那个商店来。' : ''}**备份是你自己导出的，就选「一起导入」；是别人给的，信得过才选。**
不带它们，其余内容照样导入${services.length > 0 ? '，模型和密钥还用这里原来的，没有就要重新填' : ''}${programs.length > 0 ? '；程序关着留在「设置 → 扩展 → MCP」里，以后也能打开' : ''}。`,
    confirmText: '不带它们导入',
    altText: '一起导入',
    altValue: 'all',
  });
  return answer === 'all' ? answer : answer === true ? 'rest' : null;
}

const LABELS = { ...ACCESS_LABELS, off: '关闭' };
const OPERATED = { browser: '允许 AI 用浏览器', phone: '允许 AI 操作手机' };

export const linesOf = ({
  plugins,
  programs,
  access,
  operates = [],
  store,
  services = [],
}: BroughtByBackup): string[] => [
  ...(access ? [`AI 权限从「${LABELS[access.now]}」变成「${LABELS[access.then]}」`] : []),
  ...operates.map((name) => OPERATED[name]),
  ...programs.map(({ name, command, args, cwd, variables }) => {
    const place = cwd && `，在 ${short(cwd, 100)}`;
    const setting = variables.length > 0 ? `，带着变量 ${short(variables.join('、'), 100)}` : '';
    return `程序「${short(name)}」：${short([command, ...args].map(quoted).join(' '), 300)}${place}${setting}`;
  }),
  ...plugins.map(({ id, name, version }) => `插件「${short(name)}」：${id} ${short(version)}`.trim()),
  ...(store
    ? [`插件商店的地址变成 ${short(withoutLogin(URL.canParse(store) ? new URL(store).href : store), 200)}`]
    : []),
  ...services.map((host) => `网络服务 ${endOf(host)}`),
];

/** A host in a length that can be read. Its end says whose it is. */
const endOf = (host: string, max = 100) =>
  host.length > max ? `（共 ${host.length} 个字）…${host.slice(-max)}` : host;

/**
 * A text in one short line. Others have chosen it, so it mustn't pass for another line, or push the others out of
 * sight.
 */
function short(text: string, max = 40): string {
  const line = inOneLine(text);
  return line.length > max ? `${cutText(line, max)}…（共 ${line.length} 个字）` : line;
}

const quoted = (argument: string) => (/^[^\s"']+$/.test(argument) ? argument : JSON.stringify(argument));
