/*
 * Holds the table of known model providers and finds the entry that belongs to an address. The
 * address given and those in the table pass through the same normalisation before they are
 * compared, so spelling differences do not matter but a different path does. An address without an
 * entry gives null, and callers then fall back on their own defaults.
 */
import type { ApiWire } from './api-services.ts';

/** What is known of a provider before its service is added. */
export interface ModelProvider {
  /**
   * Becomes the id of a service added at this address, with a number behind it when the id is
   * taken, as in `kimi-2`. `deepseekHost` also looks up the entry `deepseek` by this id.
   */
  readonly id: string;
  readonly name: string;
  readonly baseUrl: string;
  /** Where people get their key. */
  readonly keyUrl: string;
  /** To choose from when the service does not list its models. */
  readonly models: readonly string[];
  /**
   * Copied into a new service; an address that is not in the table gets `responses` instead.
   */
  readonly wire: ApiWire;
  /**
   * Becomes `search` of a new service. The agent's own search also needs a wire other than `chat`,
   * so true has no effect together with that wire.
   */
  readonly webSearch: boolean;
  readonly note: string;
  /** The day on which all this was last compared with what the provider says. */
  readonly checked: string;
}

/** The provider whose address this is, however its letters and last slashes are written. */
export function providerFor(baseUrl: string): ModelProvider | null {
  const address = normalizeAddress(baseUrl);
  // Text that does not parse as an absolute URL, such as one without a scheme, has no provider.
  if (!address) return null;
  return providers.find((provider) => normalizeAddress(provider.baseUrl) === address) ?? null;
}

function normalizeAddress(address: string): string | null {
  const url = URL.parse(address);
  return url && (url.origin + url.pathname.replace(/(?<!\/)\/+$/, '')).toLowerCase();
}

/**
 * Besides being the address of an entry below, this is the fallback for old settings without a
 * usable address, and its host decides whether a service at an unknown path can search.
 */
export const officialBase = 'https://api.openai.com/v1';

const bailianKeys = 'https://bailian.console.aliyun.com/cn-beijing/?tab=model#/api-key';
/**
 * One date for the whole table: changing it vouches for every entry that uses it.
 */
const checked = '2026-10-27';

export const providers: readonly ModelProvider[] = [
  {
    id: 'ark-coding',
    name: '火山方舟 Coding Plan',
    baseUrl: 'https://ark.cn-beijing.volces.com/api/coding/v3',
    keyUrl: 'https://console.volcengine.com/ark/region:ark+cn-beijing/apiKey',
    models: [
      'doubao-seed-2.1-pro',
      'doubao-seed-2.1-lite',
      'doubao-seed-2.0-mini',
      'deepseek-v4-pro',
      'deepseek-v4-flash',
      'glm-5.3',
      'kimi-k3',
      'kimi-k3.1-pro',
    ],
    wire: 'responses',
    webSearch: true,
    note: '包月套餐，用套餐专属密钥；开通“豆包搜索”后可用网页搜索。',
    checked,
  },
  {
    id: 'bailian',
    name: '阿里云百炼（按量）',
    baseUrl: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    keyUrl: bailianKeys,
    models: [],
    wire: 'responses',
    webSearch: false,
    note: '通义千问，按用量计费。',
    checked,
  },
  {
    id: 'bailian-token',
    name: '阿里云百炼 Token Plan',
    baseUrl: 'https://token-plan.cn-beijing.maas.aliyuncs.com/compatible-mode/v1',
    keyUrl: bailianKeys,
    models: [],
    wire: 'responses',
    webSearch: false,
    note: '用套餐专属密钥，与按量密钥不通用。',
    checked,
  },
  {
    id: 'deepseek',
    name: 'DeepSeek',
    baseUrl: 'https://api.deepseek.com/v1',
    keyUrl: 'https://platform.deepseek.com/api_keys',
    models: ['deepseek-v4-pro', 'deepseek-flash'],
    wire: 'responses',
    webSearch: true,
    note: '按用量计费；Responses 与 Chat Completions 都提供，自带网页搜索只有 deepseek-v4-pro 会用。',
    checked,
  },
  {
    id: 'openai',
    name: 'OpenAI',
    baseUrl: officialBase,
    keyUrl: 'https://platform.openai.com/api-keys',
    models: [],
    wire: 'responses',
    webSearch: true,
    note: '官方接口。',
    checked,
  },
  {
    id: 'kimi',
    name: 'Kimi（月之暗面）',
    baseUrl: 'https://api.moonshot.cn/v1',
    keyUrl: 'https://platform.kimi.com/console/api-keys',
    models: [],
    wire: 'chat',
    webSearch: false,
    note: '按用量计费。',
    checked,
  },
  {
    id: 'zhipu',
    name: '智谱 GLM',
    baseUrl: 'https://open.bigmodel.cn/api/paas/v4',
    keyUrl: 'https://bigmodel.cn/usercenter/proj-mgmt/apikeys',
    models: [],
    wire: 'chat',
    webSearch: false,
    note: '按用量计费。',
    checked,
  },
  {
    id: 'bailian-coding',
    name: '阿里云百炼 Coding Plan',
    baseUrl: 'https://coding.dashscope.aliyuncs.com/v1',
    keyUrl: bailianKeys,
    models: [],
    wire: 'chat',
    webSearch: false,
    note: '包月套餐，用套餐专属密钥。',
    checked,
  },
  {
    id: 'siliconflow',
    name: '硅基流动',
    baseUrl: 'https://api.siliconflow.cn/v1',
    keyUrl: 'https://cloud.siliconflow.cn/account/ak',
    models: [],
    wire: 'chat',
    webSearch: false,
    note: '多家开源模型，按用量计费。',
    checked,
  },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    baseUrl: 'https://openrouter.ai/api/v1',
    keyUrl: 'https://openrouter.ai/settings/keys',
    models: [],
    wire: 'chat',
    webSearch: false,
    note: '可选 GPT、Claude、Gemini 等，需要境外支付。',
    checked,
  },
];
