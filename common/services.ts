/**
 * What the program knows of AI and search services, for page and server. A new service is a row here, and no other file
 * names a host.
 */

/** How chat completions turn thinking on and off: the name of the field, or "template" for the model's prompt template. */
export type ThinkingSwitch = 'thinking' | 'enable_thinking' | 'reasoning_effort' | 'reasoning' | 'template';

/** An address of a service that takes keys of its own: that of a plan, or of the site for another part of the world. */
export interface Site {
  /** What users know it by, such as "Token Plan". */
  name: string;
  /** For chat requests, with the version. */
  baseUrl: string;
  /** How its keys begin, where that shows whose they are. */
  keyPrefix?: string;
  /** Whether the service's main address says of its keys that the account is empty. */
  seemsUnpaid?: boolean;
}

/** What a service speaks with at OpenAI's path `/audio/speech`. */
export interface SpeechOffer {
  /** Missing where the names that most services know are right. */
  model?: string;
  voice?: string;
  /** The day on which the service ends it, such as "2027-01-06". */
  ends?: string;
}

export interface Service {
  /** What users call it. */
  name: string;
  /** Its origin, on which presets build their URLs. */
  address: string;
  /** How its keys begin, where that shows whose they are. */
  keyPrefix?: string;
  /** The path of chat requests below the address, with its version. Missing where nobody chats. */
  chat?: string;
  /** The page of its website where users get their key. */
  keyUrl?: string;
  /** The membership for its own app, which many take for a way to pay for requests. */
  membership?: string;
  /** By default "thinking". */
  thinking?: ThinkingSwitch;
  speech?: SpeechOffer;
  /** Whether each customer has a host of their own below the service's. */
  hasOwnHosts?: boolean;
  /** Its other addresses. */
  sites?: readonly Site[];
  /** Addresses that it no longer gives out, though users still have them. */
  formerly?: readonly string[];
  /** Where its errors say what is wrong, if not in the usual places: a path into the JSON. */
  reason?: string;
}

const services = {
  deepseek: {
    name: 'DeepSeek',
    address: 'https://api.deepseek.com',
    chat: '/v1',
    keyUrl: 'https://platform.deepseek.com/api_keys',
  },
  openai: {
    name: 'OpenAI',
    address: 'https://api.openai.com',
    keyPrefix: 'sk-proj-',
    chat: '/v1',
    keyUrl: 'https://platform.openai.com/api-keys',
    membership: 'ChatGPT Plus',
    thinking: 'reasoning_effort',
    speech: { ends: '2027-01-06' },
  },
  azure: {
    name: 'Azure OpenAI',
    address: 'https://openai.azure.com',
    chat: '/openai/v1',
    thinking: 'reasoning_effort',
    hasOwnHosts: true,
  },
  anthropic: {
    name: 'Anthropic',
    address: 'https://api.anthropic.com',
    keyPrefix: 'sk-ant-',
    chat: '/v1',
    keyUrl: 'https://platform.claude.com/settings/keys',
    membership: 'Claude Pro',
  },
  gemini: {
    name: 'Google Gemini',
    address: 'https://generativelanguage.googleapis.com',
    keyPrefix: 'AIza',
    chat: '/v1beta/openai',
    keyUrl: 'https://aistudio.google.com/apikey',
    thinking: 'reasoning_effort',
  },
  mimo: {
    name: '小米 MiMo',
    address: 'https://api.xiaomimimo.com',
    chat: '/v1',
    keyUrl: 'https://platform.xiaomimimo.com/#/console/api-keys',
    // The message is always "Param Incorrect".
    reason: 'error.param',
    sites: [{ name: 'Token Plan', baseUrl: 'https://token-plan-cn.xiaomimimo.com/v1', keyPrefix: 'tp-' }],
  },
  minimax: {
    name: 'MiniMax',
    address: 'https://api.minimaxi.com',
    chat: '/v1',
    keyUrl: 'https://platform.minimaxi.com/user-center/basic-information/interface-key',
    sites: [
      { name: 'Token Plan', baseUrl: 'https://api.minimaxi.com/v1', keyPrefix: 'sk-cp-' },
      { name: '国际站', baseUrl: 'https://api.minimax.io/v1' },
    ],
    formerly: ['https://api.minimax.chat/v1'],
  },
  dashscope: {
    name: '阿里百炼',
    address: 'https://dashscope.aliyuncs.com',
    chat: '/compatible-mode/v1',
    keyUrl: 'https://bailian.console.aliyun.com/?tab=model#/api-key',
    thinking: 'enable_thinking',
    sites: [
      {
        name: 'Token Plan',
        baseUrl: 'https://token-plan.cn-beijing.maas.aliyuncs.com/compatible-mode/v1',
        keyPrefix: 'sk-sp-',
      },
    ],
  },
  siliconflow: {
    name: '硅基流动',
    address: 'https://api.siliconflow.cn',
    chat: '/v1',
    keyUrl: 'https://cloud.siliconflow.cn/account/ak',
    thinking: 'enable_thinking',
    speech: { model: 'FunAudioLLM/CosyVoice2-0.5B', voice: 'alex' },
    sites: [{ name: '国际站', baseUrl: 'https://api.siliconflow.com/v1' }],
  },
  zhipu: {
    name: '智谱',
    address: 'https://open.bigmodel.cn',
    chat: '/api/paas/v4',
    keyUrl: 'https://open.bigmodel.cn/usercenter/proj-mgmt/apikeys',
    sites: [
      { name: 'Coding Plan', baseUrl: 'https://open.bigmodel.cn/api/coding/paas/v4', seemsUnpaid: true },
      { name: '国际站', baseUrl: 'https://api.z.ai/api/paas/v4' },
    ],
  },
  moonshot: {
    name: 'Kimi',
    address: 'https://api.moonshot.cn',
    chat: '/v1',
    keyUrl: 'https://platform.moonshot.cn/console/api-keys',
    sites: [{ name: '国际站', baseUrl: 'https://api.moonshot.ai/v1' }],
  },
  ark: {
    name: '火山方舟',
    address: 'https://ark.cn-beijing.volces.com',
    chat: '/api/v3',
    keyUrl: 'https://console.volcengine.com/ark/region:ark+cn-beijing/apiKey',
  },
  stepfun: {
    name: '阶跃星辰',
    address: 'https://api.stepfun.com',
    chat: '/v1',
    keyUrl: 'https://platform.stepfun.com/interface-key',
  },
  tokenhub: {
    name: '腾讯 TokenHub',
    address: 'https://tokenhub.tencentmaas.com',
    chat: '/v1',
    thinking: 'reasoning_effort',
  },
  openrouter: {
    name: 'OpenRouter',
    address: 'https://openrouter.ai',
    keyPrefix: 'sk-or-',
    chat: '/api/v1',
    keyUrl: 'https://openrouter.ai/settings/keys',
    thinking: 'reasoning',
    // The message is "Provider returned error", whatever the maker behind it has said.
    reason: 'error.metadata.raw',
  },
  groq: {
    name: 'Groq',
    address: 'https://api.groq.com',
    chat: '/openai/v1',
    keyUrl: 'https://console.groq.com/keys',
    thinking: 'reasoning_effort',
  },
  cerebras: {
    name: 'Cerebras',
    address: 'https://api.cerebras.ai',
    chat: '/v1',
    keyUrl: 'https://cloud.cerebras.ai',
    thinking: 'reasoning_effort',
  },
  mistral: {
    name: 'Mistral',
    address: 'https://api.mistral.ai',
    chat: '/v1',
    keyUrl: 'https://console.mistral.ai/api-keys',
    thinking: 'reasoning_effort',
  },
  xai: {
    name: 'xAI',
    address: 'https://api.x.ai',
    chat: '/v1',
    keyUrl: 'https://console.x.ai',
    thinking: 'reasoning_effort',
  },
  nvidia: {
    name: 'NVIDIA',
    address: 'https://integrate.api.nvidia.com',
    chat: '/v1',
    keyUrl: 'https://build.nvidia.com/settings/api-keys',
    thinking: 'template',
  },
  jina: { name: 'Jina', address: 'https://api.jina.ai' },
  tavily: { name: 'Tavily', address: 'https://api.tavily.com' },
} as const satisfies Readonly<Record<string, Service>>;

export type ServiceId = keyof typeof services;

export const SERVICES: Readonly<Record<ServiceId, Service>> = services;

/** The origin of each service. */
export const ADDRESSES = Object.fromEntries(Object.entries(services).map(([id, { address }]) => [id, address])) as {
  readonly [Id in ServiceId]: (typeof services)[Id]['address'];
};

/** The base URL of a service's chat requests. */
export const chatUrl = (id: ServiceId): string => SERVICES[id].address + (SERVICES[id].chat ?? '');

/** A service's domain, without the part that only names its interface. */
export const domainOf = (address: string) => new URL(address).hostname.replace(/^api\./, '');

/** All base URLs at which a service takes chat requests. */
export const chatUrls = (id: ServiceId): readonly string[] => [
  chatUrl(id),
  ...(SERVICES[id].sites ?? []).map(({ baseUrl }) => baseUrl),
];

/** How keys begin, where that tells them from other words. */
export const KEY_PREFIXES: readonly string[] = [
  'sk-',
  ...Object.values<Service>(services).flatMap(({ keyPrefix, sites = [] }) =>
    [keyPrefix, ...sites.map((site) => site.keyPrefix)].flatMap((prefix) => prefix ?? []),
  ),
];

/** Whether a text is certainly a service's key, and nothing else. */
export const isServiceKey = (text: string): boolean =>
  /^[\w-]{20,200}$/.test(text) &&
  /\w{16}/.test(text) &&
  /\d/.test(text) &&
  KEY_PREFIXES.some((prefix) => text.startsWith(prefix));

/** Whether a text has dots in place of a key, or of a part of it, as websites show the keys that they have given out. */
export const isMaskedKey = (text: string): boolean => /^\s*[•●*]+\s*$|[•●*]{3}/.test(text);

const domains = Object.entries<Service>(services).map(([id, { address, sites = [], formerly = [] }]) => {
  return { id: id as ServiceId, domains: [address, ...sites.map(({ baseUrl }) => baseUrl), ...formerly].map(domainOf) };
});

/**
 * The service whose domain a URL's host is, or a subdomain of it; null for any other. Only the host counts: this decides
 * which key is sent there.
 */
export function serviceAt(address: string): ServiceId | null {
  if (!URL.canParse(address)) return null;
  const host = `.${new URL(address).hostname}`;
  return domains.find((service) => service.domains.some((domain) => host.endsWith(`.${domain}`)))?.id ?? null;
}
