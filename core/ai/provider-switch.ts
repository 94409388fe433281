/** What changes together with the provider: the address that gets his key, and the models that he is asked for. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { currentProvider } from "./api-keys.ts";
import { addressForProvider, isForeignModel, type ProviderPreset, providerPreset } from "./provider-presets.ts";
import { getSettings, type Settings } from "./settings/settings-model.ts";

const TIER_MODELS = ["modelCreative", "modelPlanning", "modelCheap"] as const;
const MODELS = ["model", ...TIER_MODELS] as const;

/** Offers the provider's own address and models where the author has others. No answer means that he keeps his. */
async function offerProviderDefaults(ctx: ProjectContext, provider: ProviderPreset): Promise<boolean> {
  const { label, baseUrl, defaultModel } = provider;
  const current = getSettings(ctx);
  if (!hasOwnValues(current, provider)) return true;
  const hasTierModels = TIER_MODELS.some((key) => current[key] && current[key] !== defaultModel);
  const message = [
    `已切换到 ${label}。是否同时把 API 基址与全局模型回填为该家默认值？`,
    `API 基址 → ${baseUrl}`,
    `全局模型 → ${defaultModel}`,
    ...(hasTierModels ? ["单独指定的分档模型 → 留空，改用全局模型"] : []),
  ].join("\n");
  try {
    const answer = await ctx.adapter.interaction.confirm(message, ["回填默认值", "保留现值"], { modal: true });
    return answer === "回填默认值";
  } catch (error) {
    console.warn("[墨灯] 供应商默认值未能回填", error);
    return false;
  }
}

/** Whether there is anything that he could keep: what belongs to another provider goes with it. */
function hasOwnValues(settings: Settings, provider: ProviderPreset): boolean {
  const isKept = (model: string) => model !== "" && model !== provider.defaultModel && !isForeignModel(model, provider);
  return (
    addressForProvider(settings.baseUrl, provider) !== provider.baseUrl || MODELS.some((key) => isKept(settings[key]))
  );
}

/**
 * Provider, address and models change in one step, after the author has answered: a batch at work, or a program that is
 * ended and started again while he thinks, would send the new provider's key to the server of the old one. So would an
 * address that he keeps, or has kept before. Of his models he keeps those that aren't known to be another provider's.
 */
export async function switchProvider(ctx: ProjectContext, providerId: string): Promise<void> {
  const { config, notify } = ctx.adapter;
  const provider = providerPreset(providerId);
  if (provider.id === currentProvider(ctx).id) {
    const { baseUrl } = getSettings(ctx);
    if (addressForProvider(baseUrl, provider) !== baseUrl) await changeAddress(ctx, baseUrl);
    return;
  }
  const takesDefaults = await offerProviderDefaults(ctx, provider);
  // As they are now: another window may have changed them while he was asked.
  const before = getSettings(ctx);
  const baseUrl = takesDefaults ? provider.baseUrl : addressForProvider(before.baseUrl, provider);
  const isDropped = (model: string) =>
    takesDefaults ? model !== provider.defaultModel : isForeignModel(model, provider);
  const dropped = MODELS.filter((key) => before[key] && isDropped(before[key]));
  const isMoved = baseUrl !== before.baseUrl;
  // An emptied model is the provider's own, also when a later version of this program knows a newer one.
  const emptied: Partial<Settings> = Object.fromEntries(dropped.map((key) => [key, ""]));
  await config.update({ provider: provider.id, ...(isMoved && { baseUrl }), ...emptied });
  if (takesDefaults) return;
  const changed = [
    isMoved && `API 基址已改为 ${baseUrl}`,
    dropped.includes("model") && `全局模型已改为 ${provider.defaultModel}`,
    dropped.some((key) => key !== "model") && "单独指定的分档模型已留空",
  ].filter(Boolean);
  if (changed.length > 0) notify.info(changed.join("，"));
}

/** What he types may lead to another provider than the one in use, which he may have chosen in another window. */
export async function changeAddress(ctx: ProjectContext, typed: string): Promise<void> {
  const { config, notify } = ctx.adapter;
  const baseUrl = addressForProvider(typed, currentProvider(ctx));
  await config.update({ baseUrl });
  if (baseUrl !== typed) notify.info(`API 基址已改为 ${baseUrl}`);
}
