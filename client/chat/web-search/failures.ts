/** What a search service's refusal means, and whether another service may do better. */
import { cutText } from '../../base/text.ts';
import type { EgressResult } from '../../platform/egress/index.ts';
import type { SearchProviderDef } from './providers.ts';

const BAD_KEY = 'Key 无效或没有权限，检查一下填的 Key';
const NOT_IN_PLAN = '当前套餐不支持这个参数，把搜索深度改成 basic 试试';

/** Another service helps where the account failed, not where the request did. */
const REFUSALS: Readonly<Record<number, { hint: string; switchable: boolean }>> = {
  401: { hint: BAD_KEY, switchable: true },
  402: { hint: '额度用完了，或这个 Key 的花费上限被触发了。', switchable: true },
  403: { hint: BAD_KEY, switchable: true },
  429: { hint: '请求太频繁或额度用完了', switchable: true },
  432: { hint: NOT_IN_PLAN, switchable: false },
  433: { hint: NOT_IN_PLAN, switchable: false },
};

export function describeSearchFailure(
  status: number,
  detail: string,
  { quotaHint }: Pick<SearchProviderDef, 'quotaHint'>,
) {
  const { hint, switchable } = REFUSALS[status] ?? { hint: '', switchable: false };
  return { hint: status === 402 ? `${hint} ${quotaHint}` : hint, switchable, tail: detail && `：${detail}` };
}

/** The status and the words of a refusal; null for a success. Some services refuse within a reply of status 200. */
export function readRefusal({ ok, status, payload, rawText }: EgressResult): { status: number; detail: string } | null {
  const code = String(payload?.code ?? '').trim();
  if (ok && !/^[45]\d\d$/.test(code)) return null;
  const { detail, error, message } = payload ?? {};
  const words = [detail?.error, detail, error?.message, error, message, rawText].find(Boolean) ?? '';
  return {
    status: status || Number(code) || 0,
    detail: cutText(typeof words === 'string' ? words : JSON.stringify(words), 300),
  };
}
