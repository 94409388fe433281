/** What is fixed about the AI providers: addresses, default models and the request options in which they differ. */

export type ThinkingField = "thinking" | "enable_thinking";
/** Ways to make a chat request search the web by itself. */
export type ModelWebSearchKind = "enable-search-param" | "glm-web-search";
/** Beside them, a search service of its own, which the feature that searches calls. */
export type WebSearchKind = ModelWebSearchKind | "deepseek-search-api";

export interface ProviderPreset {
  /** The value of the `provider` setting; also names the provider's key in the secret store. */
  id: string;
  label: string;
  /** OpenAI-compatible base address without a trailing "/". */
  baseUrl: string;
  defaultModel: string;
  /** The provider's console, where an author creates a key. */
  platformUrl: string;
  platformLabel: string;
  /** The request field that switches reasoning off; absent when the provider has none. */
  thinkingDisabledField?: ThinkingField;
  /** "implicit": the provider caches repeated prompt prefixes by itself. */
  cacheStrategy: "implicit" | { type: "kimi-prompt-cache"; ttl: string };
  webSearchSupport?: { kind: WebSearchKind };
}

/** Models whose id begins with this prefix always reason; they are asked to do so briefly instead of not at all. */
export const ALWAYS_THINKING_MODEL_PREFIX = "glm-5";

const DEEPSEEK: ProviderPreset = {
  id: "deepseek",
  label: "DeepSeek",
  baseUrl: "https://api.deepseek.com",
  defaultModel: "deepseek-flash",
  platformUrl: "https://platform.deepseek.com",
  platformLabel: "platform.deepseek.com",
  thinkingDisabledField: "thinking",
  cacheStrategy: "implicit",
  webSearchSupport: { kind: "deepseek-search-api" },
};

export const PROVIDER_PRESETS: readonly ProviderPreset[] = [
  DEEPSEEK,
  {
    id: "qwen",
    label: "阿里百炼（通义）",
    baseUrl: "https://dashscope.aliyuncs.com/compatible-mode/v1",
    defaultModel: "qwen3.7-plus",
    platformUrl: "https://bailian.console.aliyun.com",
    platformLabel: "bailian.console.aliyun.com",
    thinkingDisabledField: "enable_thinking",
    cacheStrategy: "implicit",
    webSearchSupport: { kind: "enable-search-param" },
  },
  {
    id: "glm",
    label: "智谱 GLM",
    baseUrl: "https://open.bigmodel.cn/api/paas/v4",
    defaultModel: "glm-5-turbo",
    platformUrl: "https://open.bigmodel.cn",
    platformLabel: "open.bigmodel.cn",
    thinkingDisabledField: "thinking",
    cacheStrategy: "implicit",
    webSearchSupport: { kind: "glm-web-search" },
  },
  {
    id: "kimi",
    label: "月之暗面 Kimi",
    baseUrl: "https://api.moonshot.cn/v1",
    defaultModel: "kimi-k3",
    platformUrl: "https://platform.moonshot.cn",
    platformLabel: "platform.moonshot.cn",
    cacheStrategy: { type: "kimi-prompt-cache", ttl: "1h" },
  },
  {
    id: "doubao",
    label: "火山方舟（豆包）",
    baseUrl: "https://ark.cn-beijing.volces.com/api/v3",
    defaultModel: "doubao-seed-2-1-pro-260915",
    platformUrl: "https://console.volcengine.com/ark",
    platformLabel: "console.volcengine.com/ark",
    thinkingDisabledField: "thinking",
    cacheStrategy: "implicit",
  },
];

export const DEFAULT_PROVIDER_ID = DEEPSEEK.id;
export const DEFAULT_BASE_URL = DEEPSEEK.baseUrl;
export const DEFAULT_MODEL = DEEPSEEK.defaultModel;
export const DEFAULT_MAX_OUTPUT_TOKENS = 8192;

/** Context windows in tokens by model-id prefix. The first prefix that fits wins, so the longer one stands first. */
export const MODEL_CONTEXT_WINDOWS: ReadonlyArray<readonly [prefix: string, tokens: number]> = [
  ["deepseek", 131072],
  ["qwen", 262144],
  ["glm-5", 204800],
  ["glm", 131072],
  ["kimi", 262144],
  ["doubao", 256000],
];

/** The preset with exactly this id; any other id means the first preset. */
export function providerPreset(id: string): ProviderPreset {
  return PROVIDER_PRESETS.find((preset) => preset.id === id) ?? DEEPSEEK;
}

/**
 * An address as a browser reads it: with capitals, Chinese full stops or the port that is meant anyway, it leads to the same
 * server. What is typed without "https://", or with a Chinese colon, is no address to a browser but a place on the site that
 * the program itself comes from, which would get the author's key.
 */
function readAddress(typed: string): URL | undefined {
  const [, scheme = "https", rest] = /^(?:(https?):)?\/*(.*)$/is.exec(typed.normalize("NFKC").trim()) ?? [];
  try {
    return new URL(`${scheme}://${rest}`);
  } catch {
    return undefined;
  }
}

function presetAt(address: URL | undefined): ProviderPreset | undefined {
  const host = address?.hostname.replace(/\.$/, "");
  return PROVIDER_PRESETS.find(({ baseUrl }) => new URL(baseUrl).hostname === host);
}

/** A path below a service's base address, which authors like to end with "/". `path` begins with one. */
export function serviceUrl(baseUrl: string, path: string): string {
  const address = readAddress(baseUrl);
  // A request to it fails, as it must: with the path behind it, what is no address could become one.
  if (!address) return "https://";
  // A key doesn't travel in the clear to a provider that needn't be asked that way.
  if (presetAt(address)) address.protocol = "https:";
  return address.href.replace(/\/+$/, "") + path;
}

/**
 * Where the provider's key may go: the address itself, unless it leads to another provider, directly or through a proxy
 * that knows all of them by their ids, as the program's own does.
 */
export function addressForProvider(baseUrl: string, { id, baseUrl: own }: ProviderPreset): string {
  const address = readAddress(baseUrl);
  const direct = presetAt(address);
  if (direct) return direct.id === id ? baseUrl : own;
  const steps = address?.pathname.toLowerCase().split("/") ?? [];
  const behindProxy = PROVIDER_PRESETS.find((preset) => steps.includes(preset.id));
  if (!address || !behindProxy || behindProxy.id === id) return baseUrl;
  // What follows is a path of the other provider's.
  const way = address.pathname.split("/").slice(0, steps.indexOf(behindProxy.id));
  return address.origin + [...way, id].join("/");
}

/** A model that another provider has by default: this one doesn't know it. */
export function isForeignModel(model: string, { id }: ProviderPreset): boolean {
  return PROVIDER_PRESETS.some((preset) => preset.id !== id && preset.defaultModel === model);
}
