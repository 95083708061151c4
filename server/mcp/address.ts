import { StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import type { McpServerConfig } from '../../common/mcp.ts';
import type { Egress } from '../egress/egress.ts';

const MAX_MESSAGE_BYTES = 10 * 1024 * 1024;
const TOO_LONG = `它一次输出了超过 ${MAX_MESSAGE_BYTES / 1024 / 1024} MB，已经停止`;
const LINE_FEED = 10;
const CARRIAGE_RETURN = 13;

/**
 * Talks to a server at an address. Throws when address or headers, which the user has typed, can't be used. Whoever
 * calls this ends the connection at `giveUp`, which tells why: the library would wait on for an answer, or ask for more.
 */
export function addressTransport(
  { url, headers }: McpServerConfig,
  fetch: Egress['fetch'],
  giveUp: (reason: string) => void,
): StreamableHTTPClientTransport {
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
  return new StreamableHTTPClientTransport(address, {
    requestInit: { headers },
    fetch: async (target, options) => limited(await fetch(target, options), giveUp),
  });
}

/**
 * An answer that fails once it is too long: the library would collect an endless one until this server has no memory
 * left. A stream may go on for ever, so there each event counts by itself.
 */
function limited(answer: Response, giveUp: (reason: string) => void): Response {
  if (!answer.body) return answer;
  const isStream = answer.headers.get('content-type')?.toLowerCase().startsWith('text/event-stream');
  const lengthAfter = isStream ? eventLength() : totalLength();
  const limit = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform(chunk, output) {
      if (lengthAfter(chunk) > MAX_MESSAGE_BYTES) {
        if (isStream) giveUp(TOO_LONG);
        throw new Error(TOO_LONG);
      }
      output.enqueue(chunk);
    },
  });
  return new Response(answer.body.pipeThrough(limit), answer);
}

function totalLength() {
  let length = 0;
  return (chunk: Uint8Array) => (length += chunk.length);
}

/** Measures the event that is arriving. An empty line ends it; lines end with a line feed, a carriage return or both. */
function eventLength() {
  let length = 0;
  let last = 0;
  return (chunk: Uint8Array) => {
    for (const byte of chunk) {
      length++;
      const isLineEnd = byte === LINE_FEED || byte === CARRIAGE_RETURN;
      const isPair = last === CARRIAGE_RETURN && byte === LINE_FEED;
      if (isLineEnd && !isPair && (last === LINE_FEED || last === CARRIAGE_RETURN)) length = 0;
      last = byte;
    }
    return length;
  };
}
