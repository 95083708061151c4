/** The provider gave no reply at all. The message is for the user. */
export class Unreachable extends Error {}

/** What a failed connection means for the user; the code stays in the text for whoever helps. */
export function explainFailure(error: NodeJS.ErrnoException, host: string): Unreachable {
  const code = error.code ?? error.name;
  return new Unreachable(`${sentence(code, host)}（${code}）`, { cause: error });
}

function sentence(code: string, host: string): string {
  switch (code) {
    case 'ENOTFOUND':
    case 'EAI_AGAIN':
      return `找不到地址 ${host}。请检查 Base URL 有没有写错，电脑能不能上网。`;
    case 'ECONNREFUSED':
      return `${host} 没有接受连接。请检查 Base URL 和端口；如果模型服务在自己的电脑上，请先启动它。`;
    case 'ETIMEDOUT':
    case 'EHOSTUNREACH':
    case 'ENETUNREACH':
      return `连不上 ${host}。请检查网络和 Base URL，稍后再试。`;
    case 'ECONNRESET':
    case 'EPIPE':
      return `${host} 没有回复就断开了连接。请稍后再试；一直这样的话，请检查 Base URL 开头是 http 还是 https。`;
  }
  if (/CERT|LEAF_SIGNATURE/.test(code)) {
    return `${host} 的安全证书无效，为了保护密钥没有发送请求。请检查 Base URL 和电脑的日期时间。`;
  }
  if (/^(EPROTO|ERR_SSL|HPE_)/.test(code)) {
    return `${host} 的回复无法识别。请检查 Base URL 开头是 http 还是 https，端口对不对。`;
  }
  return `请求 ${host} 失败。请检查 Base URL 和网络后再试。`;
}
