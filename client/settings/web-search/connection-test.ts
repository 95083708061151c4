/** Tries the chosen search service with a real query: a key that is valid may still have nothing left to spend. */
import { alternateSearchProviderId, currentSearchProvider, SEARCH_PROVIDERS } from '../../chat/web-search/providers.ts';
import { requestSearch, type SearchFailure } from '../../chat/web-search/request.ts';

interface Verdict {
  title: string;
  text: string;
  /** The field that has to be filled first. */
  gap?: 'key' | 'baseUrl';
}

/** What the user reads afterwards. */
export async function testSearchConnection(): Promise<Verdict> {
  const { id, def } = currentSearchProvider();
  const outcome = await requestSearch(id, '连接测试', { maxResults: 1, depth: 'basic', timeoutMs: 20_000 });
  if (outcome.ok)
    return {
      title: '联网搜索正常',
      text: `${def.label} 可用，测试查询返回了 ${outcome.results.items.length} 条结果。`,
    };
  const alternate = alternateSearchProviderId(id);
  return VERDICTS[outcome.reason](def.label, outcome, alternate && SEARCH_PROVIDERS[alternate].label);
}

/** `other` is a service that could step in, or empty. */
const VERDICTS: Readonly<
  Record<SearchFailure['reason'], (label: string, failure: SearchFailure, other: string) => Verdict>
> = {
  'no key': (label) => ({ title: '还没填 Key', text: `请先填写 ${label} 的 API Key。`, gap: 'key' }),
  'no address': () => ({
    title: '还没填地址',
    text: '请先在下面填写自定义搜索源的地址（https:// 开头）。',
    gap: 'baseUrl',
  }),
  'unsafe address': () => ({
    title: '地址不安全',
    text: '自定义搜索源的地址必须以 https:// 开头。\n\nKey 会随请求发出去，明文 http 等于把 Key 交给链路上的任何人。',
    gap: 'baseUrl',
  }),
  unreachable: (label, { detail }, other) => ({
    title: `${label} 连不上`,
    text: `${label} 连不上：\n${detail}\n\n${
      other
        ? `可以直接把「搜索服务商」换成 ${other}（你已经填过它的 Key）。`
        : '换个网络环境再试，或在下面换一家服务商并填上它的 Key。'
    }`,
  }),
  refused: (label, { status, detail, hint, switchable }, other) => ({
    title: switchable ? '这一家暂时用不了' : '测试失败',
    text: [
      `${label} 返回 HTTP ${status}`,
      hint,
      detail && `服务商返回：${detail}`,
      switchable &&
        (other
          ? `可以先把「搜索服务商」换成 ${other}（你已经填过它的 Key），那边还有额度就能继续搜。`
          : '换一家服务商并填上它的 Key 就能继续搜。'),
    ]
      .filter(Boolean)
      .join('\n\n'),
  }),
};
