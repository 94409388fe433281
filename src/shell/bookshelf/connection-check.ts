/** Finds out whether the provider answers with the author's key, and says what to do when it doesn't. */
import { promptForApiKey } from "../../../core/ai/api-key-dialog.ts";
import { getApiKey, tryApiKey } from "../../../core/ai/api-keys.ts";
import { withTimeout } from "../../../core/ai/llm-retry.ts";
import { serviceUrl } from "../../../core/ai/provider-presets.ts";
import { getSettings } from "../../../core/ai/settings/settings-model.ts";
import { isNativeBuild } from "../../platform/native-build.ts";
import type { PageHost } from "../router/view-table.ts";
import { showCorsGuide } from "./proxy-guide.ts";

const ANSWER_TIMEOUT_MS = 15_000;

export async function testApiConnection({ ctx, interaction, toasts }: PageHost): Promise<void> {
  const key = (await getApiKey(ctx)) ?? (await promptForApiKey(ctx));
  if (!key) return;
  const { baseUrl } = getSettings(ctx);
  const status = await interaction.withProgress({ title: "正在测试 API 连接…" }, async () => {
    const answer = await tryApiKey(ctx, key);
    // A browser blocks at once. It doesn't tell that from a dead line, but it knows when there is no line at all.
    if (answer !== "failed" || isNativeBuild() || !navigator.onLine) return answer;
    return (await isThere(baseUrl)) ? "blocked" : "nobody there";
  });
  if (status === "blocked") {
    toasts.error("浏览器直连被拦截（CORS）——稿子与 Key 都没问题，自救指南已打开。");
    showCorsGuide(document.body, interaction);
  } else if (status === "nobody there") toasts.error(`连不上 ${baseUrl}，请检查「API 基址」和网络。`);
  else if (status === "web page") toasts.warn("API 返回的是网页，请检查设置页的 baseUrl。");
  else if (typeof status === "string") toasts.error("网络请求失败，请检查网络连接后重试。");
  else if (status >= 200 && status < 300) toasts.info("API 直连可用，可以开始生成。");
  else if (status === 401 || status === 403) toasts.warn(`API Key 无效（HTTP ${status}），请到设置页检查密钥。`);
  else toasts.warn(`API 返回 HTTP ${status}，请检查设置页的 baseUrl。`);
}

/** Whether anybody answers at the address. Asked without the key, and in the way that no rule of the browser forbids. */
async function isThere(baseUrl: string): Promise<boolean> {
  const answer = fetch(serviceUrl(baseUrl, "/models"), { mode: "no-cors", credentials: "omit" });
  return withTimeout(answer, ANSWER_TIMEOUT_MS, "").then(
    () => true,
    () => false,
  );
}
