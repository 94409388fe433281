/** Says whether the author's key is there. The key itself never reaches this page. */
import { html, type Markup } from "../../../text/markup.ts";
import { panel } from "../panel.ts";

export function apiKeyChip(): Markup {
  const { configured, masked } = panel.state?.apiKey ?? {};
  return configured
    ? html`<span class="apikey-chip ok" title="密钥加密保存在本机，此处仅显示脱敏形态">API Key 已配置（${masked}）</span>`
    : html`<span class="apikey-chip">API Key 未配置</span>`;
}

export function apiKeyButtonLabel(): string {
  return panel.state?.apiKey.configured ? "更换 API Key" : "设置 API Key";
}
