/** Tells the user why npm has failed, and what to do. */
import { statSync } from 'node:fs';
import { ROOT, WINDOWS } from './project.mjs';

const AGAIN = '再运行一次 npm start';
const OFFICIAL = '想改用官方的下载源，就运行 npm config delete registry';

/** Causes by npm's codes and, where a code has several, by npm's words. The first that fits counts. */
const CAUSES = [
  { codes: /^ENOSPC$/, says: () => `磁盘满了。请腾出 1 GB 以上的空间，${AGAIN}。` },
  { codes: /^(EACCES|EPERM)$/, words: /_cacache|root-owned/, says: cacheIsClosed },
  {
    codes: /^(EBUSY|EPERM|EACCES)$/,
    words: /node\.exe/,
    says: () => `旧的程序还开着，新的换不上去。请先关掉它的窗口，${AGAIN}；还是不行，就重启电脑。`,
  },
  { codes: /^(EACCES|EPERM|EROFS)$/, says: folderIsClosed },
  {
    codes: /^(EBUSY|ENOTEMPTY|EEXIST|ENOENT|UNKNOWN|EIO)$/,
    says: () =>
      `有别的程序正在用这个文件夹：${ROOT}\n多半是网盘同步、杀毒软件或编辑器。请让它停一下，${AGAIN}；还是不行，就重启电脑。`,
  },
  {
    codes: /^ENAMETOOLONG$/,
    says: () => `文件夹的路径太长了：${ROOT}\n请把它移到浅一些的地方，${AGAIN}。`,
  },
  { codes: /^(EMFILE|ENFILE)$/, says: () => `系统打开的文件太多了。请关掉一些程序，${AGAIN}。` },
  {
    codes: /^ECONNREFUSED$/,
    words: /ECONNREFUSED (127\.[\d.]+:\d+|::1:\d+)/,
    says: ([, address]) =>
      `npm 要经过这台电脑上的代理（${address}）才能下载，可是它没有运行。请打开代理软件，${AGAIN}。\n` +
      '已经不用代理了，就运行 npm config delete proxy 和 npm config delete https-proxy；环境变量里的 HTTPS_PROXY 也要去掉。',
  },
  {
    codes: /^CERT_(NOT_YET_VALID|HAS_EXPIRED)$/,
    says: () => `下载源的证书不在有效期内。请看看这台电脑的日期和时间对不对，${AGAIN}。`,
  },
  {
    codes: /CERT|^UNABLE_TO_/,
    says: () =>
      `有软件在检查加密的连接，npm 不认识它的证书：多半是杀毒软件、加速器或公司的网络。请关掉它的「HTTPS 扫描」，或者换一个网络，${AGAIN}。\n` +
      '公司给了证书文件，就先运行 npm config set cafile 加上文件的路径。',
  },
  {
    codes: /^FETCH_ERROR$/,
    words: /invalid json/,
    says: () =>
      `收到的是一个网页，不是要下载的东西：这个网络多半要先登录。请用浏览器随便打开一个网页，登录好以后${AGAIN}。`,
  },
  {
    codes: /^(E401|E403|E407|ENEEDAUTH)$/,
    says: () => `npm 用的下载源（或代理）不让下载。请检查它的登录信息；${OFFICIAL}。然后${AGAIN}。`,
  },
  {
    codes: /^(E404|ETARGET)$/,
    says: () => `npm 用的下载源里缺了要用的版本，可能还没有同步到。请过几天再试；${OFFICIAL}，${AGAIN}。`,
  },
  {
    codes: /^EINTEGRITY$/,
    says: () => `下载到的文件是坏的。请运行 npm cache clean --force，${AGAIN}；还是不行，就换一个网络。`,
  },
  {
    codes: /^ENOTCACHED$/,
    says: () => `npm 被设成了离线，不能下载。请运行 npm config delete offline，${AGAIN}。`,
  },
  {
    codes: /^(EUSAGE|EJSONPARSE)$/,
    says: () => '这个程序的文件不全，或者被改动过。请重新下载，解压到一个新的文件夹，在那里运行 npm start。',
  },
  {
    codes: /^(ENOTFOUND|EAI_AGAIN|ETIMEDOUT|ECONN\w+|ENET\w+|EHOST\w+|ERR_SOCKET_TIMEOUT|FETCH_ERROR|E429|E5\d\d)$/,
    says: () => `没能连上下载用的服务器。请检查网络，${AGAIN}；已经下载好的不用重来。`,
  },
];

/** What the user reads of npm's errors. Those that nobody has foreseen speak for themselves. */
export function explain(errors) {
  const [, code = ''] = errors.match(/^npm (?:ERR!|error) code (\S+)/m) || [];
  for (const { codes, words = /^/, says } of CAUSES) {
    const found = codes.test(code) && errors.match(words);
    if (found) return `${says(found)}\n（npm 的错误代码：${code}）`;
  }
  return `${errors.trim()}\n\nnpm 没有装好，它说的在上面。请${AGAIN}；还是不行，就把上面的话发给会用 npm 的人看看。`;
}

function cacheIsClosed({ input }) {
  if (WINDOWS) return `npm 存放下载文件的地方不能写。请运行 npm cache clean --force，${AGAIN}。`;
  const [command] = input.match(/sudo chown -R .*/) || ['sudo chown -R $(whoami) ~/.npm'];
  return `npm 存放下载文件的文件夹属于管理员，多半是以前用 sudo 运行过 npm。请运行下面这一行，输入电脑的密码，${AGAIN}：\n${command}`;
}

function folderIsClosed() {
  // On Windows, both are 0.
  if (!WINDOWS && statSync(ROOT).uid === process.getuid()) {
    const folder = `'${ROOT.replace(/'/g, `'\\''`)}'`;
    return `这个文件夹里有些文件属于管理员，多半是以前用 sudo 启动过。请运行下面这一行，输入电脑的密码，${AGAIN}（不要加 sudo）：\nsudo chown -R $(whoami) ${folder}`;
  }
  return `这个文件夹不让写：${ROOT}\n请把它整个移到自己的地方，例如「文档」里，在那里${AGAIN}。`;
}
