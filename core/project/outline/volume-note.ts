/** The note under a volume heading: where the volume goes, its rhythm, and the author's inspiration for it. */
import { freeTextLines, readHeading, trimBlankLines, withoutHeadingMarks } from "./outline-headings.ts";
import type { VolumeNote } from "./outline-model.ts";

const LABELS = { 卷走向: "brief", 节奏相位: "phase", 原作进度: "canonProgress", 卷灵感: "inspiration" } as const;
type NoteField = (typeof LABELS)[keyof typeof LABELS];

const LABEL_RE = /^[ \t\u3000]*(卷走向|节奏相位|原作进度|卷灵感)[ \t\u3000]*[:：][ \t\u3000]*(.*)$/s;
const LIST_ITEM_RE = /^\s*(?:[-*+]|\d+[.)])\s/;

export function emptyVolumeNote(): VolumeNote {
  return { free: [], brief: "", inspiration: "" };
}

export function isEmptyVolumeNote(note: VolumeNote): boolean {
  return !note.free.length && Object.values(LABELS).every((field) => !note[field]?.trim());
}

export function mergeVolumeNote(base: VolumeNote, patch: Partial<VolumeNote>): VolumeNote {
  const phase = patch.phase ?? base.phase;
  const canonProgress = patch.canonProgress ?? base.canonProgress;
  return {
    free: patch.free ?? base.free,
    brief: patch.brief ?? base.brief,
    ...(phase !== undefined && { phase }),
    ...(canonProgress !== undefined && { canonProgress }),
    inspiration: patch.inspiration ?? base.inspiration,
  };
}

/** Lines after a label belong to it until the next label. `labelsOnly` drops what stands before the first one. */
export function parseVolumeNote(lines: readonly string[], options: { labelsOnly?: boolean } = {}): VolumeNote {
  const free: string[] = [];
  const fields: Record<NoteField, string[]> = { brief: [], phase: [], canonProgress: [], inspiration: [] };
  let target = free;
  for (const line of lines) {
    const [, label, rest = ""] = LABEL_RE.exec(line) ?? [];
    if (label) target = fields[LABELS[label as keyof typeof LABELS]];
    target.push(label ? rest : line);
  }
  const value = (field: NoteField) => fields[field].join("\n").trim();
  const phase = value("phase");
  const canonProgress = value("canonProgress");
  return {
    free: options.labelsOnly ? [] : trimBlankLines(free),
    brief: value("brief"),
    ...(phase && { phase }),
    ...(canonProgress && { canonProgress }),
    inspiration: value("inspiration"),
  };
}

export function formatVolumeNote(note: VolumeNote): string[] {
  // Free lines were the file's own; a "# " line among them names the book and stays.
  const lines = trimBlankLines(note.free).map((line) =>
    readHeading(line)?.level === 1 ? line : withoutHeadingMarks(line),
  );
  for (const [label, field] of Object.entries(LABELS)) {
    const [first = "", ...rest] = freeTextLines(note[field]?.trim() ?? "");
    if (!first) continue;
    if (lines.length) lines.push("");
    if (LIST_ITEM_RE.test(first)) lines.push(`${label}：`, first, ...rest);
    else lines.push(`${label}：${first}`, ...rest);
  }
  return lines;
}
