/** The page's longer messages, looked at field by field before anything of them is used. */
import { isDocKind } from "../../src/platform/project-layout.ts";
import type { CastEntry } from "../project/bible/cast-overview.ts";
import { isChapterId } from "../project/outline/chapter-id.ts";
import { STRUCTURE_TITLE_MAX, type StructureOp } from "../project/outline/structure-ops.ts";
import { isRecord } from "../text/json-record.ts";
import { cutToLength } from "../text/word-count.ts";
import {
  CAST_BLURB_MAX,
  CAST_LIST_MAX,
  CAST_NAME_MAX,
  CAST_TIER_MAX,
  DRAFT_CHAPTERS_MAX,
  DRAFT_MATERIALS_MAX,
  DRAFT_TEXT_MAX,
  type DraftText,
  type StudioDrafts,
} from "./studio-protocol.ts";

const STRUCTURE_SUMMARY_MAX = 800;

export function isPositiveInteger(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) > 0;
}

/** A place in a list, a line or a column. */
export function isPosition(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 0;
}

/**
 * The name of a file directly inside the materials folder. Files that the author put there himself may have longer names
 * than he can give them here.
 */
export function isMaterialFileName(name: unknown): name is string {
  return typeof name === "string" && /^[^./\\][^/\\]*\.md$/.test(name);
}

export function validateStructureOp(op: unknown): StructureOp {
  const checked = isRecord(op) ? readStructureOp(op) : undefined;
  if (!checked) throw new Error("结构操作参数不合法，已拒绝。");
  return checked;
}

function readStructureOp(op: Record<string, unknown>): StructureOp | undefined {
  const { id, title, volumeIndex, beforeId, summary } = op;
  const hasId = isChapterId(id);
  const hasTitle = typeof title === "string" && title.trim() !== "" && title.length <= STRUCTURE_TITLE_MAX;
  const hasVolume = isPosition(volumeIndex);
  const hasPlace = hasVolume && (beforeId === null || isChapterId(beforeId));
  switch (op.kind) {
    case "insert": {
      if (!hasPlace || !hasTitle) return undefined;
      const plan = typeof summary === "string" && summary.trim() ? cutToLength(summary, STRUCTURE_SUMMARY_MAX) : "";
      return { kind: "insert", volumeIndex, beforeId, title, ...(plan && { summary: plan }) };
    }
    case "move":
      return hasId && hasPlace ? { kind: "move", id, volumeIndex, beforeId } : undefined;
    case "remove":
    case "merge":
      return hasId ? { kind: op.kind, id } : undefined;
    case "rename":
    case "split":
      return hasId && hasTitle ? { kind: op.kind, id, title } : undefined;
    case "addVolume":
      return hasTitle ? { kind: "addVolume", title } : undefined;
    case "renameVolume":
      return hasVolume && hasTitle ? { kind: "renameVolume", volumeIndex, title } : undefined;
    case "removeVolume":
      return hasVolume ? { kind: "removeVolume", volumeIndex } : undefined;
    case "ensureIds":
      return { kind: "ensureIds" };
    default:
      return undefined;
  }
}

/**
 * Undefined when any row breaks the rules: the list is saved whole or not at all. Rows that are `written` already may be as
 * long and as many as their author, or a model, has made them.
 */
export function validateCastList(entries: unknown, written: readonly CastEntry[] = []): CastEntry[] | undefined {
  if (!Array.isArray(entries) || entries.length > Math.max(CAST_LIST_MAX, written.length)) return undefined;
  const known = new Set(written.map(rowKey));
  const cast = new Map<string, CastEntry>();
  for (const entry of entries) {
    if (!isRecord(entry)) return undefined;
    const fields = [entry.name, entry.blurb, entry.tier].map((field = "") => field);
    if (!fields.every((field) => typeof field === "string")) return undefined;
    const [name = "", blurb = "", tier = ""] = fields.map((field) => field.trim());
    if (!name) continue;
    const isShort = name.length <= CAST_NAME_MAX && blurb.length <= CAST_BLURB_MAX && tier.length <= CAST_TIER_MAX;
    if (/[：:\r\n]/.test(name) || !(isShort || known.has(rowKey({ name, blurb, tier })))) return undefined;
    if (!cast.has(name)) cast.set(name, { name, blurb, tier });
  }
  return [...cast.values()];
}

const rowKey = ({ name, blurb, tier }: CastEntry) => JSON.stringify([name, blurb, tier]);

/** Keeps every sound draft; undefined for what is no record of drafts at all. */
export function validateDraftPayload(drafts: unknown): StudioDrafts | undefined {
  if (!isRecord(drafts)) return undefined;
  const docs = Object.entries(isRecord(drafts.docs) ? drafts.docs : {}).flatMap(([kind, entry]) => {
    const draft = isRecord(entry) && isDocKind(kind) && readDraftText(entry);
    return draft ? [[kind, draft]] : [];
  });
  return {
    docs: Object.fromEntries(docs),
    chapters: readDrafts(drafts.chapters, DRAFT_CHAPTERS_MAX, ({ id, index }) =>
      (id === "" || isChapterId(id)) && isPositiveInteger(index) ? { id, index } : undefined,
    ),
    materials: readDrafts(drafts.materials, DRAFT_MATERIALS_MAX, ({ name, scope }) =>
      isMaterialFileName(name) ? { name, ...(scope === "global" && { scope }) } : undefined,
    ),
  };
}

function readDrafts<Address extends object>(
  list: unknown,
  max: number,
  readAddress: (entry: Record<string, unknown>) => Address | undefined,
): (Address & DraftText)[] {
  return (Array.isArray(list) ? list.slice(0, max) : []).filter(isRecord).flatMap((entry) => {
    const address = readAddress(entry);
    const draft = readDraftText(entry);
    return address && draft ? { ...address, ...draft } : [];
  });
}

function readDraftText({ current, baseline }: Record<string, unknown>): DraftText | undefined {
  return isDraftText(current) && isDraftText(baseline) ? { current, baseline } : undefined;
}

const isDraftText = (text: unknown): text is string => typeof text === "string" && text.length <= DRAFT_TEXT_MAX;
