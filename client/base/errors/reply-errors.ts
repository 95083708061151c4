import { lookupTable } from '../json.ts';
import { cutText } from '../text.ts';

// Each provider reports errors in its own form, hence `any`.

// The longest message that is read. Some error responses are megabytes long.
const MAX_MESSAGE = 2000;
const MAX_SEARCHED = 20_000;

/** Whether a reply is an error, which may come with status 200 or as an event of a stream. */
export function reportsFailure(payload: any): boolean {
  return Boolean(payload?.error || payload?.type === 'error' || payload?.base_resp?.status_code);
}

/** The provider's own error message, to show to the user. Empty without one. */
export function extractProviderErrorMessage(payload: any): string {
  // Google wraps errors in an array.
  const { base_resp, error, message, detail, msg } = [payload].flat()[0] ?? {};
  const places = [
    base_resp?.status_msg,
    error?.message,
    error,
    message,
    detail?.error?.message,
    detail?.message,
    detail,
    msg,
  ];
  return cutText(places.find((text) => typeof text === 'string' && text.trim())?.trim() ?? '', MAX_MESSAGE);
}

/** All texts and codes of an error response, to match patterns against. */
export function getApiErrorText(payload: any, rawText = ''): string {
  const { message, error, code, base_resp, detail } = payload ?? {};
  return [
    message,
    typeof error === 'string' ? error : error?.message,
    error?.code,
    code,
    base_resp?.status_msg,
    base_resp?.status_code,
    typeof detail === 'string' ? detail : detail?.error?.message,
    detail?.error?.code,
    rawText,
  ]
    .map(asText)
    .filter(Boolean)
    .join(' ')
    .slice(0, MAX_SEARCHED);
}

const MODEL_MISSING = /model_not_found|model.{0,24}not.{0,12}(available|exist|found)|no such model|invalid model/;
const KEY_REJECTED =
  /invalid.?api.?key|api.?key.?invalid|incorrect.?api.?key|key.{0,8}(invalid|expired)|unauthori[zs]ed|authentication/;
const QUOTA_USED_UP =
  /token[\s_-]?plan|quota|insufficient|balance|credit|billing|payment|(?<!rate.?)limit.?exceed|resource.?exhaust|arrearage|余额不足|欠费/;
/** The provider's check of the content let the request or its answer not pass. */
const CONTENT_BLOCKED =
  /content exists risk|data_?inspection_?failed|considered high risk|content_filter|不安全或敏感内容/;
const REGION_EXCLUDED =
  /unsupported_country|(country, region, or territory|user location is) not supported|request not allowed/;
const TOO_FREQUENT = /rate.?limit|too many requests|请求过于频繁/;

/** DashScope's codes for what users can mend, whose messages are in English. */
const DASHSCOPE_CODES = lookupTable<string>({
  InvalidApiKey: 'APP_KEY_INVALID',
  Arrearage: 'MINIMAX_QUOTA_EXHAUSTED',
  'AllocationQuota.FreeTierOnly': 'MINIMAX_QUOTA_EXHAUSTED',
  'Throttling.RateQuota': 'RATE_LIMITED',
  DataInspectionFailed: 'MODEL_DECLINED',
});

/** The code of an error response. The text is checked before the status, since it is more exact. */
export function inferApiErrorCode(status: number, payload: any, rawText = ''): string {
  // Numeric codes differ between providers. Their meaning is in the text.
  const code = typeof payload?.code === 'string' ? cutText(payload.code.trim(), 100) : '';
  const known = DASHSCOPE_CODES[code];
  if (known) return known;
  // Mistral has numbers in place of a code, and xAI whole sentences.
  const isName = /^[a-z][\w.-]*$/i.test(code);
  // This code opens the login page: only our own server may cause that, never the body of a response.
  if (isName && code !== 'LOCAL_SERVER_UNAUTHORIZED') return code;

  const text = getApiErrorText(payload, rawText).toLowerCase();
  const minimax = payload?.base_resp?.status_code;
  if (CONTENT_BLOCKED.test(text)) return 'MODEL_DECLINED';
  if (REGION_EXCLUDED.test(text)) return 'REGION_EXCLUDED';
  // Anthropic's whole message is "model: " and its name.
  if (MODEL_MISSING.test(text) || (status === 404 && text.startsWith('model:'))) return 'MODEL_NOT_FOUND';
  if (status === 401 || minimax === 1004 || KEY_REJECTED.test(text)) return 'APP_KEY_INVALID';
  if (status === 402 || minimax === 1008 || QUOTA_USED_UP.test(text)) return 'MINIMAX_QUOTA_EXHAUSTED';
  if (status === 429 || minimax === 1002 || TOO_FREQUENT.test(text)) return 'RATE_LIMITED';
  if (status >= 500) return 'UPSTREAM_UNAVAILABLE';
  if (status === 400) return 'BAD_REQUEST';
  return 'REQUEST_FAILED';
}

/** How services say that a model takes no pictures. */
const NO_PICTURES =
  /not a (multimodal|vlm)|not multimodal|does not support (image|vision|multimodal model)|(not|that) support image input|unknown variant `image_url`|content must be a string|content\.type 参数非法|(vision|image).*not supported|(不支持|无法).{0,4}图片/i;

/** Whether a model has refused a picture because it takes none. */
export function isPictureRefusal(error: unknown): boolean {
  // A model that declines may say that it can't describe this picture.
  const { code, message } = error as Error & { code?: string };
  return code !== 'MODEL_DECLINED' && NO_PICTURES.test(message);
}

/** A code as text. Codes are strings or numbers, and 0 means success. */
function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  return typeof value === 'number' && value !== 0 ? String(value) : '';
}
