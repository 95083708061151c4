import { gapNeed, type ProviderRef } from '../gap.ts';
import { isOnServersComputer } from '../servers-computer.ts';
import { CAUSES } from './causes.ts';
import { ClientApiError, toClientApiError } from './client-api-error.ts';
import { isBarred, isOverloaded, isPictureRefusal } from './reply-errors.ts';
import { extractProviderErrorMessage, quoteOf } from './reply-words.ts';

interface ErrorPresentation {
  title: string;
  message: string;
}

/** The alert for a failure: what went wrong, and what the user can do. `provider`: the one that was asked. */
export function getClientErrorPresentation(failure: unknown, provider?: ProviderRef): ErrorPresentation {
  const error = toClientApiError(failure);
  if (error.cause instanceof ClientApiError) return getClientErrorPresentation(error.cause, provider);
  const { code, message, status, words, advice, hint } = error;
  const { kind, id = '' } = provider ?? error.provider ?? {};
  const hearsSpeech = kind === 'asr';
  const detail = quoteOf(message.trim());
  /** Whether the service gave no reason, so that the message is our own. */
  const hasNoWords = status > 0 && !words;
  const reason = words && `服务商返回：${quoteOf(words)}`;
  // `code` only tells of a missing key. For other fields, `gap` names the one that is empty.
  if (error.gap && error.gap !== 'key') return { title: gapNeed(error.gap), message };
  if (error.isHere) return { title: '网络连接失败', message };
  // Services say so with all kinds of statuses.
  if (error.imageHint && isPictureRefusal(error))
    return { title: '当前模型看不了图片', message: paragraphs(READS_ONLY_WORDS, reason) };
  if (code === 'CONTEXT_TOO_LONG' && error.isOwnMachine)
    return { ...CONTEXT_TOO_SMALL, message: paragraphs(CONTEXT_TOO_SMALL.message, reason) };
  if (code === 'UPSTREAM_UNAVAILABLE' && error.isOwnMachine)
    return words
      ? { title: '模型没有运行起来', message: paragraphs(OWN_MODEL_FAILED, reason) }
      : { title: '模型没有回应', message: paragraphs(OWN_MODEL_SILENT, detail && `原因：${detail}`) };

  const { title = '请求失败', text } = CAUSES[code] ?? {};
  switch (code) {
    case 'APP_KEY_MISSING':
      return {
        title: '需要填写 Key',
        message: paragraphs(message || '请先在设置中填写对应服务商的 API Key。', kind === 'chat' && whereKeysAre(id)),
      };
    case 'ACCOUNT_BLOCKED':
      return { title, message: paragraphs(whatIsBlocked(words), reason) };
    case 'CONTEXT_TOO_LONG':
      return { title, message: paragraphs(error.imageHint ? PICTURE_TOO_LARGE : text, reason) };
    case 'PROVIDER_UNREACHABLE':
      return { title, message: paragraphs(OFFLINE, detail && `手机给出的原因：${detail}`) };
    case 'LOCAL_SERVER_UNREACHABLE':
      return describeSilence();
    case 'LOCAL_SERVER_UNAUTHORIZED':
      return { title: '本机服务需要重新登录', message: LOGIN_LAPSED };
    case 'MODEL_NOT_FOUND':
      return {
        title,
        message: paragraphs(
          `地址和 Key 都是通的，但这个服务商没有你要的模型${NO_ACCESS.test(detail) ? '，或者这个 Key 用不了它' : ''}。`,
          detail && `接口返回：${detail}`,
          error.successor
            ? `它现在有「${error.successor}」，和你选的最接近。换成它，这条消息会自动重新发送。`
            : '点「获取模型」从列表里挑一个，或按服务商文档填写正确的模型名。',
        ),
      };
    case 'REQUEST_TIMEOUT':
      return { title, message: paragraphs(message, WAITED_IN_VAIN) };
    case 'BAD_REQUEST':
      return {
        title: '请求内容有误',
        message: paragraphs(
          `本次请求内容有误（HTTP ${status || 400}）。`,
          hasNoWords ? UNEXPLAINED : detail && `服务商返回：${detail}`,
          hearsSpeech ? OTHER_SPEECH_FORMAT : !hasNoWords && badRequestHint(error, detail),
        ),
      };
    case 'EMPTY_MODEL_OUTPUT':
      return { title: '模型未生成回复', message: message || '模型返回了空内容或仅返回思考内容，请重试。' };
    case 'MODEL_DECLINED':
      return {
        title,
        // With a status, it was the provider's own check of the content, whose words say little.
        message: paragraphs(
          status ? `服务商的内容审核没有通过${words ? `：${quoteOf(words)}` : '。'}` : message,
          '换个说法再试一次，或者换一个模型。',
        ),
      };
    case 'SERVER_MISCONFIGURED':
    case 'UPSTREAM_KEY_INVALID':
    case 'UPSTREAM_UNAVAILABLE':
      if (advice) return { title: status ? '服务暂时不可用' : '连不上服务商', message: paragraphs(advice, reason) };
      if (reason && isOverloaded(error)) return { title: '服务商太忙', message: paragraphs(TOO_BUSY, reason) };
      return {
        title: '服务暂时不可用',
        message: paragraphs(
          '服务商接口暂时不可用，请检查 Base URL、模型名和账号状态。',
          detail && `接口返回：${detail}`,
        ),
      };
    default:
      return {
        title,
        message: paragraphs(
          advice || text || (reason ? REFUSED : message || '请求服务商失败，请检查设置后重试。'),
          hint,
          code === 'APP_KEY_INVALID' && hearsSpeech && OTHER_SPEECH_FORMAT,
          reason,
        ),
      };
  }
}

function paragraphs(...texts: (string | false | undefined)[]): string {
  return texts.filter(Boolean).join('\n\n');
}

function badRequestHint({ imageHint }: ClientApiError, detail: string): string {
  if (/max_tokens/i.test(detail) && /thinking/i.test(detail)) return THINKING_SUFFIX;
  if (imageHint || /image|vision|multimodal|多模态|图片/i.test(detail)) return PICTURE_REFUSED;
  return REQUEST_REFUSED;
}

/** What the service wants done first, by what it says, which is mostly English. */
const STEPS_OF_ACCOUNT: readonly [said: RegExp, step: string][] = [
  [/real-name|实名/i, '到服务商的网站上做完实名认证'],
  [/\bbind\b|绑定/i, '到服务商的网站上绑定它要的账号或手机号'],
  [/activated? the model|未开通/i, '到服务商的控制台开通这个模型'],
  [/free tier only/i, '免费额度用完了，要到服务商的控制台关掉「免费额度用完即停」（之后会收费）'],
];

function whatIsBlocked(words: string): string {
  const step = STEPS_OF_ACCOUNT.find(([said]) => said.test(words))?.[1];
  return `不用换 Key，是账号的事：${step ?? '照服务商下面这句话，到它的网站上处理好'}，再重新发送；或者换一个模型。`;
}

const TOO_BUSY = '服务商现在太忙，和你的设置无关。过几分钟再试，或者换一个模型。';

const REFUSED = '服务商没有接受这次请求。照它下面这句话处理好再试，或者换一个模型。';

/** How services say that a key can't use a model. Some won't tell whether they have it at all. */
const NO_ACCESS = /access|permission|denied|\bplan\b|无权|渠道|channel/i;

const PICTURE_TOO_LARGE = '图片连同对话太大，模型收不下。换一张小一点的图片，或者换一个能读更长内容的模型。';

/** Newcomers may have no key, and not know that they can do without. */
function whereKeysAre(providerId: string): string {
  // Without a provider, the alert's button leads to the choice of one.
  const way = providerId && '：到「设置 → 模型 → 我的模型」点「＋ 新增」';
  return `Key 在服务商的网站上申请。模型在自己电脑上（如 Ollama）就不用 Key${way}。`;
}

const OWN_MODEL_SILENT =
  '这个模型在你自己的电脑上。先看看运行它的程序（如 Ollama、LM Studio）是不是开着，再试一次。如果是内存不够，就换一个小一点的模型。';

const OWN_MODEL_FAILED =
  '这个模型在你自己的电脑上。请在运行它的程序里重新加载它；如果是内存不够，就关掉别的程序，或者换一个小一点的模型。';

/** The alert about a model on the user's own machine that can't read all that the persona is made of. */
export const CONTEXT_TOO_SMALL: ErrorPresentation = {
  title: '上下文长度太小',
  message: `这个模型一次能读的内容太少，装不下她的设定和你们的对话。请把上下文长度调到 16384 或更大：

· Ollama：在它的设置里调大「Context length」，或者先设好环境变量 OLLAMA_CONTEXT_LENGTH=16384 再启动；
· LM Studio：加载模型时调大「Context Length」；
· llama.cpp：启动时加上 -c 16384。`,
};

/** What the user reads when a website's guard has answered in place of the service; else empty. */
export function guardNotice(status: number, rawText: string): string {
  if (!isBarred(status, rawText)) return '';
  const title = extractProviderErrorMessage(null, rawText);
  return `这家服务的网站防护拦下了请求${title && `（${title}）`}。请换一个网络再试，或者问问这家服务。`;
}

const OFFLINE =
  '请求没能发出去：手机可能没联网，或者服务商的地址写错了。检查网络，再看看「设置 → 模型」里的地址，然后重新发送。';

const KEPT = '这期间的改动先存在浏览器，恢复后补上。';

/** The server hasn't answered. From another device, that is mostly the network's fault. */
function describeSilence(): ErrorPresentation {
  const title = '服务断开了';
  if (isOnServersComputer()) return { title, message: SERVER_STOPPED };
  return navigator.onLine ? { title, message: COMPUTER_UNREACHABLE } : { title: '没有联网', message: DEVICE_OFFLINE };
}

/** What the user reads beside a message that waits for the server. */
export function outageNotice(): string {
  const reason = isOnServersComputer()
    ? '本机服务没有回应，请用 npm start 重新启动'
    : navigator.onLine
      ? '连不上电脑。请叫醒它，并和它连同一个 Wi-Fi'
      : '这台设备没有联网。请和电脑连同一个 Wi-Fi';
  return `${reason}。连上后，这条消息会自动发出去。`;
}

const SERVER_STOPPED = `请求没能发出去：本机服务没有回应，可能已经停止。

请在运行它的电脑上用 npm start 重新启动，然后再试一次。${KEPT}`;

const COMPUTER_UNREACHABLE = `请求没能发出去：连不上运行本应用的电脑。

先看看这台设备和那台电脑连的是不是同一个 Wi-Fi，再看看电脑有没有睡眠或关机。都没问题，就在电脑上用 npm start 重新启动服务。${KEPT}`;

const DEVICE_OFFLINE = `请求没能发出去：这台设备没有联网。

连上和电脑同一个 Wi-Fi，然后再试一次。${KEPT}`;

const LOGIN_LAPSED = `本机服务的登录状态已失效：访问密码可能改过，或者离上次登录已经太久。

点确定会跳到登录页，重新输入访问密码即可。`;

const WAITED_IN_VAIN = `等待太久没有收到模型数据，连接已自动断开。常见原因与对策：
· 网络不稳或服务商繁忙：稍等片刻再发一次通常就好；
· 开了思考的模型（尤其高强度）首字可能要等一两分钟，连续超时可先关思考或换更快的模型；
· 换一个服务商地址（中转站拥堵时最容易这样）。`;

const THINKING_SUFFIX = `这条报错来自模型名里的 -thinking 后缀：中转站看到它就会开启 Claude 的扩展思考，而扩展思考的预算要求 max_tokens 更大（应用已自动抬高到安全值，若仍报错说明该中转站限制更严）。
· 不想要思考：把模型名里的 -thinking 去掉，例如 claude-sonnet-4-5-thinking → claude-sonnet-4-5；
· 想要思考：可以用 -thinking-<数字> 指定预算，但数字越大越慢、也越贵。`;

const READS_ONLY_WORDS = `当前对话模型只能读文字，所以没有回答。

在「图片转述」里选一个能看图的模型，它会先把图片转成文字；或者换一个支持图片的对话模型，再点「重新发送」。`;

const PICTURE_REFUSED =
  '图片转述常见原因：视觉模型名不对、图片过大、或该模型不支持图片。请检查 设置 → 模型 → 使用偏好 → 图片转述 的模型名，或换用 Qwen-VL 等支持图片的模型。';

/** Services that speak another format complain of the key or of the request. */
const OTHER_SPEECH_FORMAT =
  '如果填的是自己的地址：语音识别只支持阿里百炼和小米 MiMo 的接口，Whisper 等别的接口用不了。';

const UNEXPLAINED = '服务商没有说明原因，多半是模型名不对，或者这个模型用不了。请换一个模型试试。';

const REQUEST_REFUSED =
  '常见原因：服务商对请求格式有额外要求（例如只接受一条 system 消息）、模型名与接口不匹配、或该模型不支持当前参数。上面「服务商返回」那行通常已经写明了真正的原因。';
