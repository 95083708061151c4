import { validateHeaderName, validateHeaderValue } from 'node:http';
import { Refused } from '../http.ts';

export interface ProviderRequest {
  url: URL;
  method: 'POST' | 'GET';
  headers: Record<string, string>;
  body?: string | undefined;
  /** Where this very server listens. It is no provider: what it keeps is for nobody who gets in by the relay. */
  ownPort: number;
}

/** Describe the connection, which is the relay's own, or sign a browser in. */
const NOT_PASSED =
  /^(host|connection|keep-alive|content-length|transfer-encoding|te|trailer|upgrade|expect|proxy-.*|cookie)$/i;

export const isWebAddress = ({ protocol }: URL) => protocol === 'https:' || protocol === 'http:';

export function readUrl(text: string): URL {
  const url = URL.parse(text.trim());
  if (url && isWebAddress(url)) return url;
  throw new Refused(400, 'APP_BAD_URL', '服务商的地址无效。请检查设置里的 Base URL，它要以 https:// 或 http:// 开头。');
}

export function readHeaders(given: Record<string, string>): Record<string, string> {
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(given)) {
    if (NOT_PASSED.test(name)) continue;
    headers[name] = value.trim();
    try {
      validateHeaderName(name);
      validateHeaderValue(name, value.trim());
    } catch {
      throw new Refused(
        400,
        'BAD_HEADER',
        `请求头 ${name} 里有不能发送的字符，多半是 Key 里混进了中文或换行。请在设置里重新粘贴 Key。`,
      );
    }
  }
  return headers;
}
