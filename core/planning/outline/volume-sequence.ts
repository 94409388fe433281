/** A volume's plot in units of a few chapters each: how a model writes them, and how they go into the next request. */
import { VOLUME_SEQUENCE_ACTS } from "../../craft/prompts/outline-roles.ts";
import { readChapterCount } from "../../project/outline/volume-plan.ts";
import { parseChineseNumber } from "../../text/chinese-number.ts";
import { replyLines } from "../../text/generated-document.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { type TableCell, withoutTables, withTabledFields } from "../../text/reply-tables.ts";

type SequenceAct = (typeof VOLUME_SEQUENCE_ACTS)[number];

interface SequenceUnit {
  /** From 1. */
  index: number;
  act: SequenceAct;
  title: string;
  goal: string;
  conflict: string;
  turn: string;
  hook: string;
  characters: string;
  /** Absent when the model gave no usable number. */
  chapters?: number;
}

export interface VolumeSequence {
  /** In the order of their numbers. */
  units: SequenceUnit[];
}

const MIN_UNITS = 3;
const MAX_UNITS = 8;
const MIN_FIELDS = 2;
const MAX_WRITTEN_NUMBER = 12;

const FIELD_LABELS = {
  目标: "goal",
  冲突: "conflict",
  转折: "turn",
  钩子: "hook",
  涉及人物: "characters",
} as const;
type UnitField = (typeof FIELD_LABELS)[keyof typeof FIELD_LABELS];
const PLOT_FIELDS: readonly UnitField[] = ["goal", "conflict", "turn", "hook"];

const HEADING_RE = /^(?:#{2,4}\s*|-\s+)?第\s?([0-9]+|[一二三四五六七八九十]+)\s?单元(.*)$/s;
/** The act stands before the title, in brackets or not. */
const ACT_RE = new RegExp(`^[（(【[「]?(${VOLUME_SEQUENCE_ACTS.join("|")})[）)】\\]」]?`);
const SEPARATORS_RE = /^[：:·\-—\s]+/;

/** "| 第1单元 | 入卷 | 空着的那一页 |" above its fields */
function unitEntry(row: readonly TableCell[]): string[] {
  const heading = row.filter(({ label }) => label !== "章数" && !Object.hasOwn(FIELD_LABELS, label));
  const fields = row.filter((cell) => !heading.includes(cell));
  const title = heading.map(({ value }) => value.replace(/^(\d+)$/, "第$1单元")).join(" ");
  return [`### ${title}`, ...fields.map(({ label, value }) => `- ${label}：${value}`)];
}

interface RawUnit {
  index: number;
  heading: string;
  count: string;
  fields: Record<UnitField, string>;
}

/** Nothing for a reply of fewer than three usable units. */
export function parseVolumeSequence(reply: string): VolumeSequence | undefined {
  const read: RawUnit[] = [];
  for (const rawLine of replyLines(withoutTables(withTabledFields(reply), unitEntry))) {
    const line = rawLine.trim();
    const heading = readHeading(line);
    if (heading) read.push({ ...heading, count: "", fields: emptyFields() });
    const unit = read.at(-1);
    if (!heading && unit) readField(unit, line);
  }
  const units = new Map<number, RawUnit>();
  for (const unit of read) {
    const filled = PLOT_FIELDS.filter((field) => unit.fields[field]).length;
    if (!units.has(unit.index) && filled >= MIN_FIELDS) units.set(unit.index, unit);
  }
  if (units.size < MIN_UNITS) return undefined;
  const kept = [...units.values()].sort((a, b) => a.index - b.index).slice(0, MAX_UNITS);
  return { units: kept.map((unit) => finishUnit(unit, kept.length)) };
}

function emptyFields(): RawUnit["fields"] {
  return { goal: "", conflict: "", turn: "", hook: "", characters: "" };
}

function readHeading(line: string): Pick<RawUnit, "index" | "heading"> | undefined {
  const [, number = "", rest = ""] = HEADING_RE.exec(line) ?? [];
  const index = parseChineseNumber(number) ?? 0;
  const isReadable = index > 0 && (/^[0-9]/.test(number) || index <= MAX_WRITTEN_NUMBER);
  return isReadable ? { index, heading: rest.replace(SEPARATORS_RE, "").trim() } : undefined;
}

function readField(unit: RawUnit, line: string): void {
  const text = withoutMark(line);
  const colon = text.search(/[：:]/);
  const label = text.slice(0, Math.max(0, colon)).trim();
  const value = text.slice(colon + 1).trim();
  if (label === "章数") unit.count = value;
  else if (Object.hasOwn(FIELD_LABELS, label)) unit.fields[FIELD_LABELS[label as keyof typeof FIELD_LABELS]] = value;
}

function finishUnit({ index, heading, count, fields }: RawUnit, total: number): SequenceUnit {
  const [mark = "", act] = ACT_RE.exec(heading) ?? [];
  const named = VOLUME_SEQUENCE_ACTS.find((known) => known === act);
  const title = heading.slice(mark.length).replace(SEPARATORS_RE, "");
  const chapters = readChapterCount(count);
  return {
    index,
    act: named ?? actAt(index, total),
    title: title || `单元 ${index}`,
    ...fields,
    ...(chapters && { chapters }),
  };
}

function actAt(index: number, total: number): SequenceAct {
  const last = VOLUME_SEQUENCE_ACTS.length - 1;
  const act = index >= total ? last : Math.floor(((index - 1) * VOLUME_SEQUENCE_ACTS.length) / total);
  return VOLUME_SEQUENCE_ACTS[act] ?? VOLUME_SEQUENCE_ACTS[last] ?? "决战";
}

/** The volume's length, when every unit has its own. */
export function sequenceChapterTotal({ units }: VolumeSequence): number | undefined {
  if (!units.every(({ chapters }) => chapters)) return undefined;
  return units.reduce((total, { chapters = 0 }) => total + chapters, 0) || undefined;
}

export function renderVolumeSequenceLines(sequence: VolumeSequence): string[] {
  const total = sequenceChapterTotal(sequence);
  const length = total
    ? `按每个单元标注的章数展开（合计 ${total} 章，可±1 章微调）`
    : "每个单元展开 2~5 章（总章数以本卷要求为准）";
  return [
    "## 本卷情节序列（作者已确认，按单元顺序展开；可微调，但不改变每幕功能）",
    ...sequence.units.map((unit) => `- 第${unit.index}单元（${unit.act}）${unit.title}：${unitText(unit)}`),
    "",
    `展开要求：${length}；单元标题可拆成章标题，但不得新增、删除或调换单元；单元末尾的钩子要落在对应章的结尾。`,
  ];
}

function unitText({ chapters, goal, conflict, turn, hook, characters }: SequenceUnit): string {
  const fields = [
    ["章数", chapters],
    ["目标", goal],
    ["冲突", conflict],
    ["转折", turn],
    ["钩子", hook],
    ["人物", characters],
  ] as const;
  return fields.flatMap(([label, value]) => (value ? [`${label}：${value}`] : [])).join("｜");
}
