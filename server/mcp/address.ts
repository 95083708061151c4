import { StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import type { McpServerConfig } from '../../common/mcp.ts';

/** Talks to a server at an address. Throws when address or headers, which the user has typed, can't be used. */
export function addressTransport({ url, headers }: McpServerConfig): StreamableHTTPClientTransport {
  const address = URL.canParse(url) ? new URL(url) : null;
  if (!address || !/^https?:$/.test(address.protocol))
    throw new Error('地址不对：它要以 http:// 或 https:// 开头，请检查配置里的 url');
  if (address.username || address.password)
    throw new Error('地址里不能写用户名和密码，请改成 headers 里的 Authorization');
  for (const [name, value] of Object.entries(headers)) {
    try {
      new Headers({ [name]: value });
    } catch {
      // The error itself would repeat the value.
      throw new Error(`请求头「${name}」的名字或内容里有不能用的字符，例如中文、全角符号或换行，请检查 headers`);
    }
  }
  // The library follows redirects within the address's origin only, so that no key gets elsewhere.
  return new StreamableHTTPClientTransport(address, { requestInit: { headers } });
}
