/** What readers said of each volume, and how much more or less of each kind of plot the next ones therefore get. */
import { PLOT_TYPE_TRAITS, PLOT_TYPES, type PlotType, type PlotWeights } from "../../craft/plot/plot-types.ts";
import { stripVolumePrefix } from "../../project/ledgers/volume-summaries.ts";
import { normalizeNewlines, splitLines } from "../../text/lines.ts";
import { collapseBlanks, joinLines } from "../../text/one-line.ts";
import { fieldValue, RETENTIONS, type Retention } from "./experiment-log.ts";

interface ReaderFeedback {
  /** YYYY-MM-DD, or "". */
  date: string;
  /** 0 for the whole book. */
  volumeNo: number;
  volumeTitle: string;
  retention: Retention | "";
  likes: string[];
  dislikes: string[];
  note: string;
}

export interface ReaderFeedbackState {
  /** In the order of the file. */
  entries: ReaderFeedback[];
  /** Only what differs from 0. */
  weights: PlotWeights;
}

export const READER_FEEDBACK_HEADER = [
  "# 读者反馈",
  "",
  "> 一行一条：`- 日期｜第N卷 卷名｜追读：高/中/低｜好评：关系、揭秘｜差评：日常｜备注：……`",
  "> 好评/差评只写情节类型或类型关键词（关系、揭秘、对抗、资源、探索、成长、日常、规则），软件据此校准后续卷的配方权重。",
].join("\n");

const NONE = "无";
const VOLUME_RE = /第\s?(\d{1,4})\s?卷/;
const WEIGHT_STEP = 2;
const WEIGHT_MAX = 4;
/** Where a note ends that is followed by another field on a line of its own. */
const NEXT_FIELD_RE = /\n[^\S\n]*(?:追读|好评|差评)[^\S\n]*[：:]/;

type FeedbackFields = Pick<ReaderFeedback, "retention" | "likes" | "dislikes" | "note">;

/** The fields of a text that names them, between bars or on lines of their own. Only a note may go on over several lines. */
export function readFeedbackFields(text: string): FeedbackFields {
  const plain = normalizeNewlines(text);
  const readValue = (label: string) => new RegExp(`${label}[^\\S\\n]*[：:]([^｜|\\n]*)`).exec(plain)?.[1] ?? "";
  const note = /备注[^\S\n]*[：:]([^｜|]*)/.exec(plain)?.[1] ?? "";
  return fieldsFrom(readValue("追读"), readValue("好评"), readValue("差评"), note.split(NEXT_FIELD_RE)[0]);
}

function fieldsFrom(retention = "", likes = "", dislikes = "", note = ""): FeedbackFields {
  return {
    retention: RETENTIONS.find((level) => retention.includes(level)) ?? "",
    likes: splitTerms(likes),
    dislikes: splitTerms(dislikes),
    note: note.trim() === NONE ? "" : collapseBlanks(note),
  };
}

function splitTerms(text: string): string[] {
  const terms = text.split(/[、，,/／；;]/).map((term) => term.trim());
  return terms.filter((term) => term !== "" && term !== NONE);
}

export function formatFeedbackLine(entry: ReaderFeedback): string {
  const { date, volumeNo, volumeTitle, retention, likes, dislikes, note } = entry;
  return [
    `- ${date}`,
    volumeNo > 0
      ? `第${volumeNo}卷 ${joinLines(stripVolumePrefix(volumeTitle).replace(/[｜|]/g, " "))}`.trim()
      : "全书",
    `追读：${retention || "未填"}`,
    `好评：${likes.join("、") || NONE}`,
    `差评：${dislikes.join("、") || NONE}`,
    `备注：${note || NONE}`,
  ].join("｜");
}

function parseFeedbackLine(line: string): ReaderFeedback | undefined {
  const text = line.trim();
  if (!text.startsWith("-")) return undefined;
  const parts = text.slice(1).split(/[｜|]/);
  if (parts.length < 2) return undefined;
  const fields = parts.map((part) => part.trim());
  const readValue = (label: string) => fieldValue(fields, label);
  const [prefix = "", volume = ""] = fields.map((part) => VOLUME_RE.exec(part)).find((match) => match) ?? [];
  const volumeField = fields.find((part) => prefix && part.includes(prefix)) ?? "";
  return {
    ...fieldsFrom(readValue("追读"), readValue("好评"), readValue("差评"), readValue("备注")),
    date: /\d{4}-\d{2}-\d{2}/.exec(text)?.[0] ?? "",
    volumeNo: Number(volume),
    volumeTitle: volumeField.replace(prefix, () => "").trim(),
  };
}

/** The kind of plot that a reader's word means: by its name, else by the words of its kind. */
export function plotTypeOfTerm(term: string): PlotType | undefined {
  const named = PLOT_TYPES.find((type) => term.includes(type));
  if (named) return named;
  let best: PlotType | undefined;
  let bestScore = 0;
  for (const type of PLOT_TYPES) {
    const keywords = PLOT_TYPE_TRAITS[type].keywords.filter((keyword) => term.includes(keyword));
    const score = keywords.reduce((sum, keyword) => sum + keyword.length, 0);
    if (score > bestScore) [best, bestScore] = [type, score];
  }
  return best;
}

export function parseReaderFeedback(text: string): ReaderFeedbackState {
  const entries = splitLines(text).flatMap((line) => parseFeedbackLine(line) ?? []);
  const sums = new Map<PlotType, number>();
  const add = (terms: readonly string[], step: number) => {
    for (const term of terms) {
      const type = plotTypeOfTerm(term);
      if (type) sums.set(type, (sums.get(type) ?? 0) + step);
    }
  };
  for (const { likes, dislikes } of entries) {
    add(likes, WEIGHT_STEP);
    add(dislikes, -WEIGHT_STEP);
  }
  const weights: PlotWeights = {};
  for (const [type, sum] of sums) if (sum !== 0) weights[type] = Math.max(-WEIGHT_MAX, Math.min(WEIGHT_MAX, sum));
  return { entries, weights };
}

/** One line for the author. */
export function readerFeedbackSummary({ entries, weights }: ReaderFeedbackState): string {
  if (entries.length === 0) return "还没有读者反馈：记录后再生成大纲，配方权重才会生效。";
  const changes = PLOT_TYPES.flatMap((type) => {
    const weight = weights[type];
    return weight ? [`${type} ${weight > 0 ? "+" : ""}${weight}`] : [];
  });
  return changes.length > 0
    ? `已按 ${entries.length} 条读者反馈校准后续卷配方：${changes.join("、")}（正数前置、负数后移，不改变卷数与篇幅）。`
    : `已记录 ${entries.length} 条读者反馈，但没有可折算的情节类型（好评/差评里没写类型名或关键词）。`;
}
