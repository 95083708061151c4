/** Tells the user why npm has failed, and what to do. */
import { GET_NODE, ROOT, WINDOWS } from './project.mjs';

const AGAIN = '再运行一次 npm start';
const OFFICIAL = '想改用官方的下载源，就运行 npm config delete registry';
const HOME = '把它整个移到你的个人文件夹（「下载」和「文档」也在那里面）';
const IN_USE = `别的程序正在用这个文件夹，或者系统不让改动它：${ROOT}\n请关掉编辑器，暂停网盘同步，${AGAIN}；还是不行，就${HOME}。`;

/**
 * Causes by the codes of npm and of the system and, where a code has several, by the words that come with it. The first that
 * fits counts.
 */
const CAUSES = [
  { codes: /^ENOSPC$/, says: `磁盘满了。请腾出 1 GB 以上的空间，${AGAIN}。` },
  { codes: /^(EACCES|EPERM)$/, words: /_cacache|root-owned/, says: cacheIsClosed },
  {
    codes: /^(EBUSY|EPERM|EACCES)$/,
    words: /node\.exe/,
    says: `旧的程序还开着，新的换不上去。请先关掉它的窗口，${AGAIN}；还是不行，就重启电脑。`,
  },
  { codes: /^EACCES$/, says: WINDOWS ? IN_USE : folderOfOthers },
  { codes: /^EROFS$/, says: `这个文件夹只能读，不能写：${ROOT}\n请${HOME}，在那里${AGAIN}。` },
  {
    codes: /^(EPERM|EBUSY|ENOTEMPTY|EEXIST|ENOENT|UNKNOWN|EIO)$/,
    says: IN_USE,
  },
  { codes: /^ENAMETOOLONG$/, says: `文件夹的路径太长了：${ROOT}\n请把它移到浅一些的地方，${AGAIN}。` },
  // By these signals, the system and Node themselves end what needs too much.
  {
    codes: /^(ENOMEM|SIGKILL|SIGABRT)$/,
    says: `内存不够，没有做完。请关掉一些程序（浏览器占得多），${AGAIN}。`,
  },
  { codes: /^(EMFILE|ENFILE)$/, says: `系统打开的文件太多了。请关掉一些程序，${AGAIN}。` },
  {
    codes: /^ECONNREFUSED$/,
    words: /ECONNREFUSED (127\.|::1)/,
    says:
      `npm 要经过这台电脑上的代理才能下载，可是它没有运行。请打开代理软件，${AGAIN}。\n` +
      '已经不用代理了，就运行 npm config delete proxy 和 npm config delete https-proxy；环境变量里的 HTTPS_PROXY 也要去掉。',
  },
  {
    codes: /^CERT_(NOT_YET_VALID|HAS_EXPIRED)$/,
    says: `下载源的证书不在有效期内。请看看这台电脑的日期和时间对不对，${AGAIN}。`,
  },
  {
    codes: /CERT|^UNABLE_TO_/,
    says:
      '有软件在检查加密的连接，npm 不认识它的证书：多半是杀毒软件、加速器或公司的网络。\n' +
      `${GET_NODE}：它认得系统里的证书。已经是最新的，就关掉那个软件的「HTTPS 扫描」，或者换一个网络。`,
  },
  {
    codes: /^FETCH_ERROR$/,
    words: /invalid json/,
    says: `收到的是一个网页，不是要下载的东西：这个网络多半要先登录。请用浏览器随便打开一个网页，登录好以后${AGAIN}。`,
  },
  {
    codes: /^(E401|E403|E407|ENEEDAUTH)$/,
    says: `npm 用的下载源（或代理）不让下载。请检查它的登录信息；${OFFICIAL}。然后${AGAIN}。`,
  },
  {
    codes: /^(E404|ETARGET)$/,
    says: `npm 用的下载源里缺了要用的版本，可能还没有同步到。请过几天再试；${OFFICIAL}，${AGAIN}。`,
  },
  {
    codes: /^EINTEGRITY$/,
    says: `下载到的文件是坏的。请运行 npm cache clean --force，${AGAIN}；还是不行，就换一个网络。`,
  },
  { codes: /^ENOTCACHED$/, says: `npm 被设成了离线，不能下载。请运行 npm config delete offline，${AGAIN}。` },
  {
    codes: /^(EUSAGE|EJSONPARSE)$/,
    says: '这个程序的文件不全，或者被改动过。请重新下载，解压到一个新的文件夹，在那里运行 npm start。',
  },
  {
    codes: /^(ENOTFOUND|EAI_AGAIN|ETIMEDOUT|ECONN\w+|ENET\w+|EHOST\w+|ERR_SOCKET_TIMEOUT|FETCH_ERROR|E429|E5\d\d)$/,
    says: `没能连上下载用的服务器。请检查网络，${AGAIN}；已经下载好的不用重来。`,
  },
];

/** What the user reads of an error with this code and these words. One that nobody has foreseen speaks for itself. */
export function explain(code, words) {
  const cause = CAUSES.find((cause) => cause.codes.test(code) && (!cause.words || cause.words.test(words)));
  if (!cause) {
    return `${words.trim()}\n\n没有装好，原因在上面。请${AGAIN}；还是不行，就把上面的话发给懂电脑的人看看。`;
  }
  return `${typeof cause.says === 'string' ? cause.says : cause.says(words)}\n（错误代码：${code}）`;
}

function cacheIsClosed(words) {
  if (WINDOWS) return `npm 存放下载文件的地方不能写。请运行 npm cache clean --force，${AGAIN}。`;
  const [command] = words.match(/sudo chown -R .*/) || ['sudo chown -R $(whoami) ~/.npm'];
  return `npm 存放下载文件的文件夹属于管理员，多半是以前用 sudo 运行过 npm。请运行下面这一行，输入电脑的密码，${AGAIN}：\n${command}`;
}

function folderOfOthers() {
  const folder = `'${ROOT.replace(/'/g, `'\\''`)}'`;
  return `这个文件夹里有些文件不属于你，多半是以前用 sudo 启动过。请运行下面这一行，输入电脑的密码，${AGAIN}（不要加 sudo）：\nsudo chown -R $(whoami) ${folder}`;
}
