/**
 * What a service's error reply means: one of our codes, by the words that `reply-words.ts` finds in it. Each service has its
 * own form, hence `any`.
 */
import { lookupTable } from '../json.ts';
import { cutText } from '../text.ts';
import { CAUSES } from './causes.ts';
import { getApiErrorText, isWebPage } from './reply-words.ts';

/** Whether a reply is an error, which may come with status 200 or as an event of a stream. */
export function reportsFailure(payload: any): boolean {
  return Boolean(payload?.error || payload?.type === 'error' || payload?.base_resp?.status_code);
}

/** DashScope's codes for what users can mend, whose messages are in English. */
const DASHSCOPE_CODES = lookupTable<string>({
  InvalidApiKey: 'APP_KEY_INVALID',
  Arrearage: 'MINIMAX_QUOTA_EXHAUSTED',
  'AllocationQuota.FreeTierOnly': 'ACCOUNT_BLOCKED',
  'Throttling.RateQuota': 'RATE_LIMITED',
  DataInspectionFailed: 'MODEL_DECLINED',
});

/** MiniMax's numbers, which come with the status 200. */
const MINIMAX_CODES = lookupTable<string>({
  1002: 'RATE_LIMITED',
  1004: 'APP_KEY_INVALID',
  1008: 'MINIMAX_QUOTA_EXHAUSTED',
  1026: 'MODEL_DECLINED',
  1027: 'MODEL_DECLINED',
  1039: 'RATE_LIMITED',
  1041: 'RATE_LIMITED',
  2045: 'RATE_LIMITED',
  2049: 'APP_KEY_INVALID',
});

/** How services say that they have too many users at the moment, whatever the status. */
const OVERLOADED = /overload|(too|currently) busy|访问量过大|负载.{0,6}(饱和|过高)|服务繁忙/i;

/** Whether a service is merely busy, so that nothing is wrong with the user's settings. */
export const isOverloaded = ({ message }: Error) => OVERLOADED.test(message);

/**
 * How services, in lower case, say what paying, waiting or another key wouldn't change. The first that fits counts. Gaps
 * are short, since a long error text would take seconds to search.
 */
const MEANINGS: readonly [code: string, words: RegExp][] = [
  // Only the account's owner can change that, on the service's own page: a step of the registration, a switch, a ban.
  [
    'ACCOUNT_BLOCKED',
    /(bind|verify|activate) your [\w ]{0,30}(account|phone|identity|organi[sz]ation)|must be verified|real-name|实名|(手机|账号|账户).{0,4}绑定|绑定.{0,4}(手机|账号|账户)/,
  ],
  [
    'ACCOUNT_BLOCKED',
    /data policy|activated? the model|free tier only|safe experience mode|未开通|terms acceptance|enable it by visiting/,
  ],
  [
    'ACCOUNT_BLOCKED',
    /(organi[sz]ation|account|consumer)\b.{0,60}\b(been|is) (disabled|deactivated|restricted|banned|locked)|has been suspended|(用户|账号|账户)已?被?(封禁|锁定|冻结|禁用)/,
  ],
  // Keys of a plan for programmers, which are refused to everybody else.
  [
    'KEY_FOR_CODING',
    /only (available|authorized|allowed) (for|in|with)( use with)? (coding|claude code)|仅(允许|支持|限).{0,20}(claude code|编程)/,
  ],
  // A plan may have a model in its list and allow no request to it.
  ['MODEL_NOT_IN_PLAN', /limit: 0\b(?!\.\d)|套餐.{0,10}(未开放|不支持|不包含)/],
  ['UPSTREAM_UNAVAILABLE', OVERLOADED],
  // The provider's check of the content let the request or its answer not pass.
  [
    'MODEL_DECLINED',
    /content exists risk|data_?inspection_?failed|considered high risk|(prompt|input) was flagged|censorship/,
  ],
  [
    'MODEL_DECLINED',
    /content.?(filter|management|policy)|prohibited_content|(new_|inappropriate |unsafe )(sensitive|content)/,
  ],
  [
    'MODEL_DECLINED',
    /violat\w{1,9} (\w{1,40} )?usage (guideline|polic)|sensitive (content|info)|敏感(内容|信息|词)|内容安全/,
  ],
  [
    'REGION_EXCLUDED',
    /unsupported_country|(country, region, or territory|user location is) not supported|request not allowed/,
  ],
  ['REGION_EXCLUDED', /(available|supported) in your (region|country|location)/],
  [
    'MODEL_NOT_FOUND',
    /model_not_found|model.{0,60}not.{0,12}(available|exist|found)|no such model|not found the model/,
  ],
  [
    'MODEL_NOT_FOUND',
    /(invalid|unknown|unsupported|not support(ed)?) model|not a valid model|supported api model names/,
  ],
  ['MODEL_NOT_FOUND', /model.{0,60}(been|is|was) (deprecated|decommissioned|retired|discontinued|disabled|no longer)/],
  ['MODEL_NOT_FOUND', /no available channel|无可用渠道|模型.{0,40}(不存在|已下线|已停用)/],
  ['MODEL_NOT_FOUND', /no endpoints found (for|matching)/],
  [
    'MODEL_NOT_FOUND',
    /(no|not have) access to (the )?model|access to model denied|model access denied|\bmodel disabled|无权(访问|使用)/,
  ],
  // LM Studio says so with the status 400, and loads it again.
  ['UPSTREAM_UNAVAILABLE', /model (has )?(crashed|unloaded)|no models? loaded|model loading was stopped/],
  [
    'CONTEXT_TOO_LONG',
    /context.?(length|window|size|limit)|(prompt|input|request|body|entity|messages?)\b[^:]{0,20}too (long|large)/,
  ],
  ['CONTEXT_TOO_LONG', /input (token count|length)|(input|content)': string too long|tokens_limit_reached/],
  [
    'CONTEXT_TOO_LONG',
    /max_seq_len|max_new_tokens\W+must be|maximum (prompt|model) length|model token limit|exceeds max length|reduce the length/,
  ],
  ['CONTEXT_TOO_LONG', /超长|(输入|上下文|内容|文本|消息).{0,12}(过长|超过|超出|超限)|超[出过].{0,12}长度/],
];

const KEY_REJECTED =
  /invalid.?api.?key|api.?key.?invalid|api key not valid|incorrect.?api.?key|key.{0,8}(invalid|expired|revoked|disabled)|key (was reported as leaked|is currently blocked)|unauthori[zs]ed|authentication|authorization failed/;
/** Limits that are over within minutes, though services name ways to pay for more beside them. */
const TOO_FREQUENT =
  /rate.?limit|too many requests|per.?minute|\b[rt]pm\b|throttl|concurrency|请求过于频繁|频率过高|请求频率|速率限制|并发数/;
/** Such limits name the time until then. */
const RETRY_DELAY =
  /(?:retry|try again)\w{0,20}\W{1,8}(?:(?:in|after)\W)?((?:\d{1,9}(?:\.\d{1,20})?\s?(?:ms|[hms])[a-z]{0,9}\s?)+)|(\d{1,9}\s?秒)后/i;
const QUOTA_USED_UP =
  /token[\s_-]?plan|quota|balance|credit|funds|billing|payment|(?<!rate.?)limit.?exceed|(usage|spending) limit|free.?tier|resource.?exhaust|arrearage|overdue|good standing|subscription|余额不足|额度(不足|已用)|使用上限|欠费|套餐.{0,8}到期/;
/** How gateways refuse a key that they have given an allowance, with the status of a wrong key. */
const KEY_USED_UP = /额度(不足|已用)/;
/** Limits of a day. */
const USED_UP_FOR_LONG = /per.?day|today.?s (quota|limit)|daily limit|\b[rt]pd\b|[今每][天日].{0,6}额度/;

/** The code of an error response. The text is checked before the status, since it is more exact. */
export function inferApiErrorCode(status: number, payload: any, rawText = ''): string {
  const code = codeName(payload);
  // Our own server's refusals.
  if (code && payload.ok === false) return code;
  const known = DASHSCOPE_CODES[code] ?? MINIMAX_CODES[payload?.base_resp?.status_code];
  if (known) return known;

  // The rest of the response may quote the conversation.
  const words = getApiErrorText(payload, payload ? '' : rawText).toLowerCase();
  const meaning = MEANINGS.find(([, pattern]) => pattern.test(words));
  if (meaning) return meaning[0];
  // Anthropic's whole message is "model: " and its name.
  if (status === 404 && words.startsWith('model:')) return 'MODEL_NOT_FOUND';
  if (status === 413) return 'CONTEXT_TOO_LONG';

  const text = getApiErrorText(payload, rawText).toLowerCase();
  if ((status === 401 && !KEY_USED_UP.test(text)) || KEY_REJECTED.test(text)) return 'APP_KEY_INVALID';
  const isUsedUp = USED_UP_FOR_LONG.test(text);
  if ((TOO_FREQUENT.test(text) || RETRY_DELAY.test(words)) && !isUsedUp) return 'RATE_LIMITED';
  if (status === 402 || isUsedUp || QUOTA_USED_UP.test(text)) return 'MINIMAX_QUOTA_EXHAUSTED';
  if (status === 429) return 'RATE_LIMITED';
  if (status === 410) return 'SERVICE_ENDED';
  if (status >= 500 || status === 408 || isBarred(status, rawText)) return 'UPSTREAM_UNAVAILABLE';
  return code || (status === 400 || status === 422 ? 'BAD_REQUEST' : 'REQUEST_FAILED');
}

/** Whether a website's guard has answered in place of the service. It goes by where a request comes from. */
export const isBarred = (status: number, rawText: string): boolean =>
  status === 403 && (isWebPage(rawText) || /^error code: \d+\s*$/.test(rawText));

/** Statuses about keys, money, addresses or haste. */
const NOT_ABOUT_REQUEST: readonly number[] = [401, 402, 404, 405, 408, 410, 413, 429];

/**
 * Whether a failure's status may be about what was sent. Gateways that have begun their answer refuse with 200, and 501
 * says that the service can't do what is asked for.
 */
export const refusesRequest = (status: number): boolean =>
  status === 200 || status === 501 || (status >= 400 && status < 500 && !NOT_ABOUT_REQUEST.includes(status));

/** Whether a failure's code names a cause that the form of the request has no part in. */
export const hasOtherCause = (code: string): boolean => CAUSES[code] !== undefined;

/** A code that is a name; else empty. Many services have numbers there, Mistral as a text, and xAI whole sentences. */
function codeName(payload: any): string {
  const code = typeof payload?.code === 'string' ? cutText(payload.code.trim(), 100) : '';
  // This code opens the login page: only our own server may cause that, never the body of a response.
  return /^[a-z][\w.-]*$/i.test(code) && code !== 'LOCAL_SERVER_UNAUTHORIZED' ? code : '';
}

const UNITS_MS: Readonly<Record<string, number>> = { ms: 1, s: 1000, 秒: 1000, m: 60_000, h: 3_600_000 };

/** Servers on the user's own machines answer before they have read the model from the disk. */
const LOADING = /loading model|model is (currently |still )?loading/i;
const LOADING_MS = 20_000;

/** How long the service wants to be left alone, as in "try again in 7m12.5s"; 0 if it doesn't say. */
export function retryDelayIn(text: string): number {
  if (LOADING.test(text)) return LOADING_MS;
  const [, delay, seconds] = RETRY_DELAY.exec(text) ?? [];
  const parts = (delay ?? seconds ?? '').toLowerCase().matchAll(/(\d+(?:\.\d+)?)\s?(ms|[hms秒])/g);
  return [...parts].reduce((total, [, amount, unit]) => total + Number(amount) * UNITS_MS[unit!]!, 0);
}

/** How services say that a model takes no pictures. */
const NO_PICTURES =
  /not a (multimodal|vlm)|not multimodal|does not support (image|vision|multimodal model)|(not|that) support image input|(unknown variant|invalid value:) [`']image_url|content must be a string|content\.type 参数非法|(vision|image).*not supported|(不支持|无法).{0,4}图片/i;

/** Whether a model has refused a picture because it takes none. */
export function isPictureRefusal(error: unknown): boolean {
  // A model that declines may say that it can't describe this picture.
  const { code, message } = error as Error & { code?: string };
  return code !== 'MODEL_DECLINED' && NO_PICTURES.test(message);
}
