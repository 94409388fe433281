/** What the settings page and its controller say to each other. */
import type { ApiKeyStatus } from "../api-keys.ts";
import type { PlatformProfile } from "./platform-profiles.ts";
import type { SettingsGroup } from "./settings-groups.ts";
import type { SettingKey } from "./settings-model.ts";

export type SettingValue = string | number | boolean;

/** How a setting is asked for. */
export interface SettingsSchemaEntry {
  readonly type: "string" | "number" | "boolean";
  readonly default: SettingValue;
  /** Bounds of the input. What a stored value reads as is the settings model's decision. */
  readonly minimum?: number;
  readonly maximum?: number;
  /** The allowed values, in display order. */
  readonly enum?: readonly string[];
  /** One text per allowed value: its label, and after a "：" what it means. */
  readonly enumDescriptions?: readonly string[];
  readonly description?: string;
}

export interface SettingsItem extends SettingsSchemaEntry {
  key: SettingKey;
  label: string;
  value: SettingValue;
  /** What the platform profiles recommend for this key. */
  profileHint?: string;
  /** The author has set this key, be it to the default. */
  modified: boolean;
}

export type SettingsGroupView = Omit<SettingsGroup, "items"> & { items: SettingsItem[] };

export type SettingsProfileView = Omit<PlatformProfile, "entries"> & {
  entries: { key: SettingKey; label: string; targetValue: SettingValue; note: string }[];
};

export interface SettingsPayload {
  groups: SettingsGroupView[];
  profiles: SettingsProfileView[];
  /** Never the key itself, only its masked form. */
  apiKey: ApiKeyStatus & { providerLabel: string; storage: string };
}

/** From the page. The host checks each field, whatever the type says. */
export type SettingsRequest =
  | { type: "ready" }
  | { type: "update"; key: SettingKey; value: string | boolean }
  | { type: "reset"; key: SettingKey }
  | { type: "testMirror"; key: SettingKey }
  | { type: "applyProfile"; profileId: string; keys: SettingKey[] }
  | { type: "setApiKey" };

/** From the host. */
export type SettingsAnswer =
  /** `show` is the setting that the author was sent to. */
  | { type: "init"; payload: SettingsPayload; show?: SettingKey | undefined }
  | { type: "values"; payload: SettingsPayload }
  | { type: "saved" | "saveFailed"; key: SettingKey }
  | { type: "mirrorTest"; key: string; ok: boolean; message: string }
  | { type: "profileApplied"; profileId: string; applied: number; failed: SettingKey[]; skipped: SettingKey[] };

/** A choice as it is offered: its description up to the first "：", or the bare value when there is none. */
export function optionLabel(choice: Pick<SettingsSchemaEntry, "enum" | "enumDescriptions">, value: unknown): string {
  const position = choice.enum?.indexOf(String(value)) ?? -1;
  return choice.enumDescriptions?.[position]?.split("：", 1)[0] ?? String(value);
}
