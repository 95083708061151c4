/*
 * Turns failures into sentences that tell the user what is wrong and what to try. There are two
 * ways in: an error with the server's configuration, where the first case that fits picks the
 * sentence, or the words that a program has written, which are matched against patterns. HTTP
 * answers branch off by their status. Nothing is kept between calls, but the order of the cases
 * matters.
 */
import type { McpServerConfig } from '../../common/mcp.ts';
import { cutText } from '../../common/text.ts';
import { reasonHere } from '../egress/reasons.ts';

/** What the library and Node tell of a failure. */
interface Failure extends Error {
  code?: unknown;
  cause?: unknown;
  data?: { status?: number; text?: string; contentType?: string; timeout?: number };
}

const MAX_ANSWER = 300;

/** Why a server can't be reached or doesn't do what it was asked for, and what the user can do about it. */
export function reasonOf(error: Failure, { url, command }: McpServerConfig): string {
  const { code, message, data } = error;
  const cause = (error.cause as NodeJS.ErrnoException | undefined)?.code;
  // Null for an empty or malformed url, as when the server is a program; the later cases then
  // decide.
  const address = URL.parse(url);
  const here = address && reasonHere(error.cause, address);
  if (here) return here;
  if (data?.status) return reasonOfStatus(data.status, message, data.text);
  if (code === 'REQUEST_TIMEOUT') return `它 ${(data?.timeout ?? 0) / 1000} 秒没有回答，这一步已经取消`;
  if (code === 'CONNECTION_CLOSED') return '连接断了';
  if (code === 'INVALID_RESULT' || error instanceof SyntaxError) return '它的回答不合 MCP 的格式';
  if (code === 'CLIENT_HTTP_UNEXPECTED_CONTENT')
    return `这个地址回答的不是 MCP 消息（${data?.contentType || '类型不明'}）${/html/.test(data?.contentType ?? '') ? '，而是一个网页' : ''}，请检查 url`;
  if (code === 'ENOENT')
    return /\s/.test(command)
      ? `找不到程序「${command}」。command 里只写程序名，参数写进 args`
      : `找不到程序 ${command}。请先装好它，或在 command 里写出它的完整路径`;
  if (code === 'ETIMEDOUT') return '它要用的文件夹或磁盘一直没有回应。请检查网络磁盘，再点「刷新」';
  if (code === 'EACCES') return `没有权限运行 ${command}`;
  if (url && cause === 'ECONNREFUSED') return '那个地址没有程序在听，请先启动它，并检查端口';
  if (url && (cause === 'ENOTFOUND' || cause === 'EAI_AGAIN')) return '找不到这个地址，请检查 url 和网络';
  // Must come after the two cases above: fetch gives the same message for a refused connection and
  // an unknown name, and only `cause` tells them apart.
  if (url && message === 'fetch failed')
    return `那个地址没有正常回应，请检查 url、网络和代理（${cause ?? '原因不明'}）`;
  return message;
}

/** Why package runners couldn't get a package, by words that they write. */
const COMPLAINTS: readonly (readonly [RegExp, string])[] = [
  [/npm error code E404/i, '没有这个程序包，请检查 args 里的包名'],
  [
    /npm error code (?:EAI_AGAIN|ENOTFOUND|ECONN\w+|ETIMEDOUT)/i,
    '下载不了它的程序包。请检查网络；要走代理，就在配置的 env 里写上 HTTPS_PROXY，再点「刷新」',
  ],
  [
    /^(?![^]*npm error)[^]*(?:EACCES|EROFS|EPERM|PermissionError|Read-only file system)/,
    '它没有权限写文件。请在配置里加上 cwd，写明让它放文件的文件夹',
  ],
];

/** The reason in a program's last words; empty when they don't tell. */
export const reasonInWords = (words: string): string =>
  COMPLAINTS.find(([complaint]) => complaint.test(words))?.[1] ?? '';

function reasonOfStatus(status: number, message: string, answer = ''): string {
  // A blank answer is left out, and so is one that starts with `<`, such as a web page.
  const said = answer.trim() && !/^\s*</.test(answer) ? `。它的回答：${cutText(answer.trim(), MAX_ANSWER)}` : '';
  if (status === 401 || status === 403)
    return `它不认这份密钥，或者要先登录（HTTP ${status}）。请在 headers 里填好它要的密钥，例如 Authorization${said}`;
  if (status >= 300 && status < 400) {
    const target = /https?:\S+[^\s;,]/.exec(message)?.[0] ?? '别处';
    return `它转到了 ${target}。密钥不会跟着发过去；如果那就是要用的服务器，请把 url 改成这个地址`;
  }
  if (status === 404 || status === 405)
    return `这个地址没有 Streamable HTTP 的 MCP 服务（HTTP ${status}）。请检查 url；只支持旧式 SSE 的服务器不能用，可以问它的作者要新的地址，通常以 /mcp 结尾${said}`;
  return `它回答了 HTTP ${status}${said}`;
}
