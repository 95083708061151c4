import { StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import type { McpServerConfig } from '../../common/mcp.ts';

const MAX_MESSAGE_BYTES = 10 * 1024 * 1024;
const TOO_LONG = `它一次输出了超过 ${MAX_MESSAGE_BYTES / 1024 / 1024} MB，已经停止`;
const LINE_FEED = 10;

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
      // The error itself would repeat the value, which may be a key.
      throw new Error(`请求头「${name}」的名字或内容里有不能用的字符，例如中文、全角符号或换行，请检查 headers`);
    }
  }
  // The library follows redirects within the address's origin only, so that no key gets elsewhere.
  return new StreamableHTTPClientTransport(address, { requestInit: { headers }, fetch: limitedFetch });
}

/**
 * `fetch` with a limit for the length of a line: the library would collect an endless one until this server has no
 * memory left.
 */
async function limitedFetch(url: string | URL, options?: RequestInit): Promise<Response> {
  const response = await fetch(url, options);
  let lineLength = 0;
  const limit = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(chunk, output) {
      const lineEnd = chunk.lastIndexOf(LINE_FEED);
      lineLength = lineEnd < 0 ? lineLength + chunk.length : chunk.length - lineEnd;
      if (lineLength > MAX_MESSAGE_BYTES) throw new Error(TOO_LONG);
      output.enqueue(chunk);
    },
  });
  return response.body ? new Response(response.body.pipeThrough(limit), response) : response;
}
