/** What users read of the failures whose code tells enough. A new code of this kind is a row here. */
import type { Gap } from '../gap.ts';
import { lookupTable } from '../json.ts';

interface Cause {
  /** By default only that the request has failed. */
  title?: string;
  /** What the user can do. Missing where the error itself says so, or it depends on more than the code. */
  text?: string;
  /** The same for a line with little room, where the first sentence isn't enough. */
  short?: string;
  /** What the user has to change. */
  field?: Gap;
}

const TOO_FREQUENT: Cause = { title: '请求过于频繁', text: '请求过于频繁，请稍后再试。' };

/** Another form of the request would change none of these. */
export const CAUSES = lookupTable<Cause>({
  APP_KEY_INVALID: {
    title: 'Key 无效',
    text: '当前 Key 错误或已失效，请在设置中更换新的 Key。',
    short: 'Key 无效或已失效，请在设置中更换',
    field: 'key',
  },
  KEY_FOR_CODING: {
    title: 'Key 不能用来聊天',
    text: '这是编程套餐的 Key，只能在编程工具里用。请换一个普通的 API Key。',
    short: '这个 Key 只能在编程工具里用，请换一个',
    field: 'key',
  },
  BAD_HEADER: { field: 'key' },
  APP_BAD_URL: { field: 'baseUrl' },
  ACCOUNT_BLOCKED: { title: '要先处理账号', short: '要先到服务商的网站上处理账号' },
  MINIMAX_QUOTA_EXHAUSTED: {
    title: '服务额度已耗尽',
    text: '当前服务商账号余额或额度不足，请登录服务商控制台检查。',
    short: '服务额度或余额不足，请检查服务商账号',
  },
  RATE_LIMITED: TOO_FREQUENT,
  UPSTREAM_RATE_LIMITED: TOO_FREQUENT,
  MODEL_NOT_FOUND: { title: '模型名不可用', field: 'model' },
  MODEL_NOT_IN_PLAN: {
    title: '套餐里没有这个模型',
    text: '你的套餐用不了这个模型。请换一个模型；免费套餐一般只有小一点的，例如 Gemini 的 Flash。',
    field: 'model',
  },
  ASR_STREAMING_UNSUPPORTED: { field: 'model' },
  MODEL_DECLINED: { title: '模型拒绝回答' },
  CONTEXT_TOO_LONG: {
    title: '内容太长',
    text: '这次发出去的内容，比这个模型或你的套餐一次能收的还长。长文字可以分几次发；如果平常的话也这样，就换一个能读更长内容的模型。',
  },
  REGION_EXCLUDED: { title: '所在地区用不了', text: '这个服务商不向你所在的地区提供服务，请换一个服务商。' },
  SERVICE_ENDED: { title: '服务已停止', text: '这项服务已经停止提供，请换一个服务商。' },
  REQUEST_TIMEOUT: { title: '模型响应超时', short: '请求超时，请稍后重试' },
  PROVIDER_UNREACHABLE: { title: '网络连接失败', short: '请求没能发出去（手机可能没联网）' },
  NETWORK_ERROR: {
    title: '网络连接失败',
    text: `请求没能发出去。Web 版最常见的原因是服务商没有返回 CORS 响应头 —— 浏览器会直接丢掉响应，报错就是一句 "Failed to fetch"，看不出真实原因。

· 用 npm start 启动、再从它打出的地址打开（默认 http://127.0.0.1:3999）：会自动走本机中转，可绕开这个限制；
· 直接双击 index.html 打开时不走中转；
· 也请确认地址没写错、电脑能上网。`,
    short: '请求没能发出去（网络或跨域问题）',
  },
});

/** What a code means, in half a sentence; empty if it doesn't tell enough. */
export const causeInShort = (code: string): string => CAUSES[code]?.short ?? CAUSES[code]?.text?.split('。')[0] ?? '';
