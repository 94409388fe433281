/** Asks the author for a key, and for the provider it belongs to, when there is none or he wants another. */
import { isNativeBuild } from "../../src/platform/native-build.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { currentProvider, getApiKey, saveApiKey, verifyApiKey } from "./api-keys.ts";
import { PROVIDER_PRESETS, type ProviderPreset } from "./provider-presets.ts";
import { switchProvider } from "./provider-switch.ts";

const MIN_KEY_LENGTH = 10;

const PHONE_HINT = "密钥保存在系统安全存储，不会上传。";
const BROWSER_HINT = "密钥只保存在本浏览器的加密存储里，不会上传。请勿在公用或他人的设备上配置。";

/** The current provider's key; without one the author is offered to enter it. */
export async function requireApiKey(ctx: ProjectContext): Promise<string | undefined> {
  const key = await getApiKey(ctx);
  if (key) return key;
  const message = `尚未配置 ${currentProvider(ctx).label} API Key，无法生成内容。`;
  const answer = await ctx.adapter.interaction.confirm(message, ["现在配置"], { level: "warn", modal: true });
  return answer && promptForApiKey(ctx);
}

async function pickProvider(ctx: ProjectContext): Promise<ProviderPreset | undefined> {
  const current = currentProvider(ctx);
  const labels = PROVIDER_PRESETS.map(({ id, label }) => (id === current.id ? `${label}（当前）` : label));
  const picked = await ctx.adapter.interaction.pick(labels, "选择 AI 供应商");
  return picked === undefined ? undefined : (PROVIDER_PRESETS[labels.indexOf(picked)] ?? current);
}

function openConsole(ctx: ProjectContext, { platformUrl, platformLabel }: ProviderPreset): void {
  if (!isNativeBuild()) {
    // The provider's page gets no way back to this one, where the books are.
    window.open(platformUrl, "_blank", "noopener,noreferrer");
    return;
  }
  const { interaction, notify } = ctx.adapter;
  interaction.copyText(platformUrl).then(
    () => notify.info(`网址已复制，请到浏览器打开 ${platformLabel}`),
    () => notify.warn(`网址没能复制，请在浏览器里输入 ${platformUrl}`),
  );
}

/** "again": the author wants to correct the key. */
type KeyOutcome = "saved" | "again" | "given up";

async function checkAndSave(ctx: ProjectContext, { id, label }: ProviderPreset, key: string): Promise<KeyOutcome> {
  const { interaction, notify } = ctx.adapter;
  if (key.length < MIN_KEY_LENGTH) {
    notify.warn("API Key 看起来太短（不足 10 位），请检查后重新输入。");
    return "again";
  }
  // Another window may have chosen another provider since the question was put: its server would get this key.
  await switchProvider(ctx, id);
  const verdict = await interaction.withProgress({ title: "正在验证 API Key…" }, () => verifyApiKey(ctx, key));
  if (verdict === "invalid") {
    notify.warn("API Key 无效（服务器拒绝，HTTP 401/403），未保存。请检查后重新输入。");
    return "again";
  }
  if (verdict === "unreachable") {
    const message = `暂时连不上 ${label}，无法验证 Key（网络问题、API 基址不对或浏览器 CORS 拦截）。`;
    const choices = ["先保存，稍后再验证", "重新输入"] as const;
    const answer = await interaction.confirm(message, choices, { level: "warn", modal: true });
    if (answer !== "先保存，稍后再验证") return answer ? "again" : "given up";
  }
  await saveApiKey(ctx, id, key);
  // Or it has done so since then. He has just said which one he wants.
  await switchProvider(ctx, id);
  notify.info(verdict === "ok" ? `${label} API Key 已保存，验证通过。` : "API Key 已保存（未验证）。");
  return "saved";
}

/**
 * Lets the author pick a provider and enter its key, until a key is saved or he gives up. What it returns fits the settings
 * that are read right after it, as with `getApiKey`.
 */
export async function promptForApiKey(ctx: ProjectContext): Promise<string | undefined> {
  const provider = await pickProvider(ctx);
  if (!provider) return undefined;
  await switchProvider(ctx, provider.id);
  const hint = isNativeBuild() ? PHONE_HINT : BROWSER_HINT;
  const link = { label: `去 ${provider.platformLabel} 获取 →`, onClick: () => openConsole(ctx, provider) };
  const options = { secret: true, link };
  let key: string | undefined;
  let outcome: KeyOutcome = "again";
  while (outcome === "again") {
    key = (await ctx.adapter.interaction.input(hint, key, `${provider.label} API Key`, options))?.trim();
    if (!key) return undefined;
    outcome = await checkAndSave(ctx, provider, key);
  }
  return outcome === "saved" ? getApiKey(ctx) : undefined;
}
