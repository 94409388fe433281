/**
 * What a scan of the rankings was limited to. A snapshot says so in one line, because lists of different scope can't be
 * compared.
 */

import { splitLines } from "../../text/lines.ts";
import { joinLines } from "../../text/one-line.ts";

export interface HotListScope {
  platform?: string;
  /** For whom the books are written. */
  channel?: "male" | "female";
  track?: string;
}

const CHANNEL_LABELS = { male: "男频", female: "女频" } as const;
const NO_LIMIT = "不限";
/** Of a snapshot from before there were scope lines. */
const SNAPSHOT_SCOPE_UNLABELED = "未标注";

/** Tells the model what the author is after; "" for no wish. */
export function scanFocusText({ platform, channel, track }: HotListScope): string {
  const wishes = [
    channel && `频道：${CHANNEL_LABELS[channel]}`,
    platform?.trim() && `平台：${platform.trim()}`,
    track?.trim() && `赛道：${track.trim()}`,
  ];
  return wishes.filter(Boolean).join(" · ");
}

export function snapshotScopeLine({ platform, channel, track }: HotListScope): string {
  // A bar inside a value would end it when the line is read.
  const value = (text = "") => joinLines(text).replace(/[｜|]/g, "／") || NO_LIMIT;
  return `口径：平台=${value(platform)}｜频道=${value(channel && CHANNEL_LABELS[channel])}｜赛道=${value(track)}`;
}

export function parseSnapshotScope(text: string): HotListScope {
  const line = scopeValue(text) ?? "";
  if (line.includes(SNAPSHOT_SCOPE_UNLABELED)) return {};
  const values = new Map<string, string>();
  for (const piece of line.split(/[｜|]/)) {
    const [key = "", ...rest] = piece.split("=");
    const value = rest.join("=").trim();
    if (value && value !== NO_LIMIT) values.set(key.trim(), value);
  }
  const platform = values.get("平台");
  const channel = readChannel(values.get("频道"));
  const track = values.get("赛道");
  return { ...(platform && { platform }), ...(channel && { channel }), ...(track && { track }) };
}

function readChannel(value: string | undefined): HotListScope["channel"] {
  if (value === "male" || value === CHANNEL_LABELS.male) return "male";
  return value === "female" || value === CHANNEL_LABELS.female ? "female" : undefined;
}

/** What stands behind 口径; nothing for a text without such a line. */
function scopeValue(text: string): string | undefined {
  for (const rawLine of splitLines(text)) {
    const value = /^(?:>\s*)?口径\s*[：:](.*)$/s.exec(rawLine.trim())?.[1];
    if (value !== undefined) return value.trim();
  }
  return undefined;
}

/** Equal for lists that can be compared; "" for any without limits. */
export function snapshotScopeKey({ platform, channel, track }: HotListScope): string {
  const parts = [platform?.trim(), channel, track?.trim()];
  return parts.some(Boolean) ? parts.join("|") : "";
}

function snapshotScopeLabel({ platform, channel, track }: HotListScope): string {
  const parts = [platform?.trim(), channel && CHANNEL_LABELS[channel], track?.trim()];
  return parts.filter(Boolean).join(" · ") || NO_LIMIT;
}

export function snapshotFileScopeLabel(text: string): string {
  const scope = parseSnapshotScope(text);
  if (snapshotScopeKey(scope)) return snapshotScopeLabel(scope);
  return scopeValue(text) === undefined ? SNAPSHOT_SCOPE_UNLABELED : NO_LIMIT;
}
