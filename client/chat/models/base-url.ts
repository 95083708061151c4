import { state } from '../../state/app-state.ts';

/** The address below which chat requests go. Fails with a text for the user when it is missing or unusable. */
export function getChatBaseUrl(settings: { baseUrl: string } = state.settings): string {
  const baseUrl = settings.baseUrl.trim().replace(/\/$/, '');
  if (!baseUrl) throw new Error('请先在设置中填写 API Base URL');
  return checkedAddress(baseUrl);
}

/** The address, if it is a whole one. Half an address would lead to the page's own host, and the key with it. */
export function checkedAddress(url: string): string {
  if (!URL.canParse(url)) throw new Error('API Base URL 格式不正确');
  if (!/^https?:$/.test(new URL(url).protocol)) throw new Error('API Base URL 必须使用 HTTP 或 HTTPS');
  return url;
}

/** The address without the path of one operation, which users paste along with it. Versions stay as written. */
export function stripChatFunctionSuffix(url: string): string {
  return url
    .trim()
    .replace(/\/+$/, '')
    .replace(/\/(chat\/completions|completions|responses|messages)$/i, '');
}

/** For services whose paths begin with a version, which their users mostly leave out of the address. */
export function withVersion(baseUrl: string): string {
  return /\/v\d+$/i.test(baseUrl) ? baseUrl : `${baseUrl}/v1`;
}

/** For logs and texts: an address may hold a name and a password. */
export function withoutLogin(address: string): string {
  return address.replace(/\/\/[^/]*@/, '//');
}
