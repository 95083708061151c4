/** Tells the user why npm has failed, and what to do. */
import { ROOT, WINDOWS } from './project.mjs';

const AGAIN = '再运行一次 npm start';
const WITH_PASSWORD =
  '请复制下面这一整行，粘贴到终端里，按回车。它会问这台电脑的登录密码（输入时不显示）。然后再运行一次 npm start，不要加 sudo';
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
    says: proxyIsOff,
  },
  {
    codes: /^ERR_INVALID_URL$/,
    says: `代理或下载源的地址写得不对。请检查环境变量 HTTPS_PROXY 和 HTTP_PROXY（密码里的 # 要写成 %23），${AGAIN}。`,
  },
  {
    codes: /^CERT_(NOT_YET_VALID|HAS_EXPIRED)$/,
    says: () => `下载源的证书不在有效期内。请看看这台电脑的日期和时间对不对，${AGAIN}。${leaveMirror()}`,
  },
  {
    codes: /CERT|^UNABLE_TO_/,
    says:
      '有软件或网络在检查加密的连接，所以下载不了。请依次试，每试一步就再运行一次 npm start，成功了就不用往下试：\n' +
      '1. 换一个网络，比如手机热点\n' +
      '2. 退出加速器，暂时退出杀毒软件，启动后再打开\n' +
      `3. 你的 Node.js 是 ${process.versions.node}。到 https://nodejs.org 安装标着 LTS 的新版，再重新打开终端`,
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
    says: () =>
      `没能连上下载用的服务器。请检查网络，${AGAIN}；已经下载好的不用重来。\n能打开网页却一直这样，就换一个网络（比如手机热点）试试。${leaveMirror()}`,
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

/** Old tutorials have users set mirrors that are closed by now. npm names the registry here only if it isn't the official one. */
const leaveMirror = () =>
  process.env.npm_config_registry ? `\n你的 npm 用的是另外设置的下载源，它可能已经停用。${OFFICIAL}，${AGAIN}。` : '';

function proxyIsOff() {
  const isNamed = process.env.HTTPS_PROXY || process.env.https_proxy;
  return `npm 要经过这台电脑上的代理（加速器、VPN 这类软件）才能下载，可是它没有运行。请打开它，${AGAIN}。
已经不用它了，就在系统的网络设置里关掉代理，再依次运行：
npm config delete proxy
npm config delete https-proxy
npm start${isNamed ? '\n环境变量里还有 HTTPS_PROXY，也要去掉。' : ''}`;
}

function cacheIsClosed(words) {
  if (WINDOWS) return `npm 存放下载文件的地方不能写。请运行 npm cache clean --force，${AGAIN}。`;
  const [command] = words.match(/sudo chown -R .*/) || [`sudo chown -R ${process.getuid()} ~/.npm`];
  return `npm 存放下载文件的文件夹属于管理员，多半是以前用 sudo 运行过 npm。\n${WITH_PASSWORD}：\n${command}`;
}

function folderOfOthers() {
  const folder = `'${ROOT.replace(/'/g, `'\\''`)}'`;
  return `这个文件夹里有些文件不属于你，多半是以前用 sudo 启动过。\n${WITH_PASSWORD}：\nsudo chown -R ${process.getuid()} ${folder}`;
}
