/** The host's side of the settings screen: answers its questions and writes what the author changes, key by key. */
import { isNativeBuild } from "../../../src/platform/native-build.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { failureText } from "../../text/failure-text.ts";
import { promptForApiKey } from "../api-key-dialog.ts";
import { type ApiKeyStatus, apiKeyStatus, currentProvider } from "../api-keys.ts";
import { DEFAULT_PROVIDER_ID } from "../provider-presets.ts";
import { changeAddress, switchProvider } from "../provider-switch.ts";
import { testMirror } from "./mirror-probe.ts";
import { PLATFORM_PROFILES, type PlatformProfile, platformProfileHint } from "./platform-profiles.ts";
import { SETTINGS_GROUPS, settingLabel } from "./settings-groups.ts";
import { DEFAULT_SETTINGS, getSettings, isSettingKey, type SettingKey, type Settings } from "./settings-model.ts";
import type {
  SettingsAnswer,
  SettingsPayload,
  SettingsRequest,
  SettingsSchemaEntry,
  SettingValue,
} from "./settings-protocol.ts";
import { SETTINGS_SCHEMA } from "./settings-schema.ts";

/** The value in the kind that the setting declares, or undefined when it can't be one. Ranges are not judged here. */
function coerceSettingValue(
  entry: Pick<SettingsSchemaEntry, "type"> | undefined,
  value: unknown,
): SettingValue | undefined {
  if (entry?.type === "boolean") return value === true;
  if (entry?.type === "number") {
    const number = typeof value === "string" ? Number(value) : value;
    return typeof number === "number" && Number.isFinite(number) ? number : undefined;
  }
  return String(value ?? "").trim();
}

/** Also shown for a key that can't be read: the author can enter it again, and every setting stays within reach. */
const NO_KEY: ApiKeyStatus = { configured: false, source: "none", masked: "" };

/** Where a key lies, in the author's words. */
const PHONE_KEYS = "密钥保存在系统凭据库中，不会写入配置文件，也不会显示在此页面。";
const BROWSER_KEYS = "密钥加密保存在本浏览器里，这里只显示末四位。";

async function buildSettingsPayload(ctx: ProjectContext): Promise<SettingsPayload> {
  // The key first, since it has to be waited for: the settings are then as they stand when the message leaves.
  const apiKey = await apiKeyStatus(ctx).catch(() => NO_KEY);
  const settings = getSettings(ctx);
  const { label: providerLabel, baseUrl, defaultModel } = currentProvider(ctx);
  const defaults: Settings = { ...DEFAULT_SETTINGS, baseUrl, model: defaultModel };
  return {
    groups: SETTINGS_GROUPS.map((group) => ({
      ...group,
      items: group.items.map(({ key, label }) => {
        const profileHint = platformProfileHint(key);
        return {
          key,
          label,
          ...SETTINGS_SCHEMA[key],
          default: defaults[key],
          value: settings[key],
          ...(profileHint !== undefined && { profileHint }),
          modified: ctx.adapter.config.isModified(key),
        };
      }),
    })),
    profiles: PLATFORM_PROFILES.map(({ entries, ...profile }) => ({
      ...profile,
      entries: entries.map(({ key, value, note }) => ({ key, label: settingLabel(key), targetValue: value, note })),
    })),
    apiKey: { ...apiKey, providerLabel, storage: isNativeBuild() ? PHONE_KEYS : BROWSER_KEYS },
  };
}

export class SettingsController {
  readonly #ctx: ProjectContext;
  readonly #post: (answer: SettingsAnswer) => void;
  readonly #takeShown: () => SettingKey | undefined;

  /** `takeShown` gives the setting that the author was sent to, once. */
  constructor(
    ctx: ProjectContext,
    post: (answer: SettingsAnswer) => void,
    takeShown: () => SettingKey | undefined = () => undefined,
  ) {
    this.#ctx = ctx;
    this.#post = post;
    this.#takeShown = takeShown;
  }

  /** One message of the page; whatever is malformed is ignored. */
  async handleMessage(message: unknown): Promise<void> {
    if (typeof message !== "object" || message === null) return;
    const { type, key, value, profileId, keys } = message as Record<string, unknown>;
    switch (type as SettingsRequest["type"]) {
      case "ready":
        return this.pushInit();
      case "update":
        if (isSettingKey(key)) await this.#update(key, value);
        return;
      case "reset":
        if (isSettingKey(key)) await this.#reset(key);
        return;
      case "testMirror": {
        const result = await testMirror(this.#ctx, key);
        this.#post({ type: "mirrorTest", key: typeof key === "string" ? key : "", ...result });
        return;
      }
      case "applyProfile": {
        const profile = PLATFORM_PROFILES.find(({ id }) => id === profileId);
        if (profile && Array.isArray(keys)) await this.#applyProfile(profile, keys);
        return;
      }
      case "setApiKey":
        // A store that refuses the key says why, in a sentence for the author.
        await promptForApiKey(this.#ctx).catch((error) =>
          this.#ctx.adapter.notify.error(failureText(error, "API Key 没有存下来，请重试。")),
        );
        return this.pushValues();
    }
  }

  async pushInit(): Promise<void> {
    const payload = await buildSettingsPayload(this.#ctx);
    this.#post({ type: "init", payload, show: this.#takeShown() });
  }

  async pushValues(): Promise<void> {
    this.#post({ type: "values", payload: await buildSettingsPayload(this.#ctx) });
  }

  async #update(key: SettingKey, value: unknown): Promise<void> {
    const stored = coerceSettingValue(SETTINGS_SCHEMA[key], value);
    const isRefused = stored === undefined;
    if (isRefused || (await this.#report(key, () => this.#change(key, stored)))) await this.pushValues();
  }

  #change(key: SettingKey, value: SettingValue): Promise<void> {
    if (key === "provider") return switchProvider(this.#ctx, String(value));
    if (key === "baseUrl") return changeAddress(this.#ctx, String(value));
    return this.#store(key, value);
  }

  async #reset(key: SettingKey): Promise<void> {
    if (await this.#report(key, () => this.#restore(key))) await this.pushValues();
  }

  async #restore(key: SettingKey): Promise<void> {
    if (key === "provider") await switchProvider(this.#ctx, DEFAULT_PROVIDER_ID);
    return this.#ctx.adapter.config.reset(key);
  }

  async #report(key: SettingKey, write: () => Promise<void>): Promise<boolean> {
    const saved = await succeeds(write);
    this.#post({ type: saved ? "saved" : "saveFailed", key });
    return saved;
  }

  #store(key: SettingKey, value: SettingValue): Promise<void> {
    return this.#ctx.adapter.config.update({ [key]: value });
  }

  async #applyProfile(profile: PlatformProfile, requested: readonly unknown[]): Promise<void> {
    const failed: SettingKey[] = [];
    const skipped: SettingKey[] = [];
    let applied = 0;
    // The models that the tuned profiles name exist with one provider only.
    const foreignModels = !profile.reset && currentProvider(this.#ctx).id !== DEFAULT_PROVIDER_ID;
    for (const key of requested) {
      const entry = profile.entries.find((candidate) => candidate.key === key);
      if (!entry) continue;
      if (foreignModels && entry.key.startsWith("model")) {
        skipped.push(entry.key);
        continue;
      }
      const isDefault = profile.reset || entry.value === DEFAULT_SETTINGS[entry.key];
      const done = await succeeds(() =>
        isDefault ? this.#ctx.adapter.config.reset(entry.key) : this.#store(entry.key, entry.value),
      );
      if (done) applied++;
      else failed.push(entry.key);
    }
    this.#post({ type: "profileApplied", profileId: profile.id, applied, failed, skipped });
    await this.pushValues();
  }
}

async function succeeds(write: () => Promise<void>): Promise<boolean> {
  try {
    await write();
    return true;
  } catch {
    return false;
  }
}
