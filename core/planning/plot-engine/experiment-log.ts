/**
 * What the author made of plans, with the plot engine and without it: one line per event in a log that he may read and
 * edit, and a report that compares the two sides.
 */
import type { Fidelity } from "../../project/outline/outline-model.ts";
import { splitLines } from "../../text/lines.ts";

/** How many readers went on to the next volume. */
export const RETENTIONS = ["高", "中", "低"] as const;
export type Retention = (typeof RETENTIONS)[number];

interface EventDetails {
  outline: { accepted: boolean; volumes: number; chapters: number; fidelity?: Record<Fidelity, number> };
  "volume-reroll": { volumeTitle: string };
  "range-expand": { volumeTitle: string; chapters: number };
  "synopsis-rewrite": { chapter: number };
  retention: { retention: Retention };
}

export type PlotEventInput = { [Kind in keyof EventDetails]: { kind: Kind } & EventDetails[Kind] }[keyof EventDetails];

export type PlotEvent = PlotEventInput & {
  /** YYYY-MM-DD; "" in a line without a date. */
  date: string;
  /** Whether the engine was on. */
  engine: boolean;
};

interface PlotSideSummary {
  outlines: number;
  accepted: number;
  /** Of all generated outlines. */
  volumes: number;
  rerolls: number;
  rangeExpands: number;
  synopsisRewrites: number;
  /** Chapters of the accepted outlines. */
  fidelity: Record<Fidelity, number>;
  feedback: number;
  retentionAverage: number;
  acceptRate: number;
  rerollPerVolume: number;
}

export interface PlotExperimentSummary {
  engineOn: PlotSideSummary;
  engineOff: PlotSideSummary;
  events: number;
  enoughSamples: boolean;
}

export const PLOT_EXPERIMENT_HEADER = [
  "# 情节引擎实验记录",
  "",
  "> 软件自动追加，一行一条；用于比较开/关情节引擎（PDE）的追读与重 roll 率。",
].join("\n");

const MIN_OUTLINES = 3;
const RETENTION_SCORES: Readonly<Record<Retention, number>> = { 高: 3, 中: 2, 低: 1 };

export function formatPlotEvent(event: PlotEvent): string {
  return `- ${event.date}｜引擎：${event.engine ? "开" : "关"}｜事件：${eventText(event)}`;
}

function eventText(event: PlotEvent): string {
  switch (event.kind) {
    case "outline": {
      const { accepted, volumes, chapters, fidelity } = event;
      const levels = fidelity ? `｜细度：目的${fidelity.purpose}/细纲${fidelity.detail}/成稿${fidelity.ready}` : "";
      return `大纲${accepted ? "接受" : "放弃"}｜卷：${volumes}｜章：${chapters}${levels}`;
    }
    case "volume-reroll":
      return `重排本卷｜卷名：${asFieldValue(event.volumeTitle)}`;
    case "range-expand":
      return `区间续排｜卷名：${asFieldValue(event.volumeTitle)}｜章：${event.chapters}`;
    case "synopsis-rewrite":
      return `改章梗概｜章：${event.chapter}`;
    case "retention":
      return `读者反馈｜追读：${event.retention}`;
  }
}

/** A bar would end the field. */
function asFieldValue(text: string): string {
  return text.replace(/[｜|]/g, "／");
}

/** Lines of any other form are the author's own. */
export function parsePlotEvents(text: string): PlotEvent[] {
  return splitLines(text).flatMap((rawLine) => {
    const line = rawLine.trim();
    if (!line.startsWith("-")) return [];
    const fields = line.slice(1).split(/[｜|]/);
    const value = (label: string) => fieldValue(fields, label);
    const details = readDetails(value);
    const date = /\d{4}-\d{2}-\d{2}/.exec(line)?.[0] ?? "";
    return details ? [{ ...details, date, engine: value("引擎") === "开" }] : [];
  });
}

/** What stands behind a label and its colon in one of the fields of a line; "" when nothing does. */
export function fieldValue(fields: readonly string[], label: string): string {
  for (const field of fields) {
    const text = field.trim();
    if (!text.startsWith(label)) continue;
    const rest = text.slice(label.length).trimStart();
    if (/^[：:]/.test(rest)) return rest.slice(1).trim();
  }
  return "";
}

function readDetails(value: (label: string) => string): PlotEventInput | undefined {
  const count = (label: string) => (/^\d+$/.test(value(label)) ? Number(value(label)) : 0);
  const event = value("事件");
  switch (event) {
    case "大纲接受":
    case "大纲放弃": {
      const levels = /^目的\s*(\d+)\s*\/\s*细纲\s*(\d+)\s*\/\s*成稿\s*(\d+)/.exec(value("细度"));
      const [purpose = 0, detail = 0, ready = 0] = levels?.slice(1).map(Number) ?? [];
      return {
        kind: "outline",
        accepted: event === "大纲接受",
        volumes: count("卷"),
        chapters: count("章"),
        ...(levels && { fidelity: { purpose, detail, ready } }),
      };
    }
    case "重排本卷":
      return { kind: "volume-reroll", volumeTitle: value("卷名") };
    case "区间续排":
      return { kind: "range-expand", volumeTitle: value("卷名"), chapters: count("章") };
    case "改章梗概":
      return { kind: "synopsis-rewrite", chapter: count("章") };
    case "读者反馈": {
      const retention = value("追读");
      return isRetention(retention) ? { kind: "retention", retention } : undefined;
    }
    default:
      return undefined;
  }
}

function isRetention(value: string): value is Retention {
  return Object.hasOwn(RETENTION_SCORES, value);
}

export function summarizePlotEvents(events: readonly PlotEvent[]): PlotExperimentSummary {
  const engineOn = summarizeSide(events.filter(({ engine }) => engine));
  const engineOff = summarizeSide(events.filter(({ engine }) => !engine));
  const enoughSamples = Math.min(engineOn.outlines, engineOff.outlines) >= MIN_OUTLINES;
  return { engineOn, engineOff, events: events.length, enoughSamples };
}

function summarizeSide(events: readonly PlotEvent[]): PlotSideSummary {
  const ofKind = <Kind extends PlotEvent["kind"]>(kind: Kind) =>
    events.filter((event): event is Extract<PlotEvent, { kind: Kind }> => event.kind === kind);
  const outlines = ofKind("outline");
  const accepted = outlines.filter((event) => event.accepted);
  const retention = ofKind("retention");
  const volumes = sum(outlines.map((event) => event.volumes));
  const rerolls = ofKind("volume-reroll").length;
  const chaptersAt = (level: Fidelity) => sum(accepted.map(({ fidelity }) => fidelity?.[level] ?? 0));
  const share = (part: number, whole: number) => (whole ? part / whole : 0);
  return {
    outlines: outlines.length,
    accepted: accepted.length,
    volumes,
    rerolls,
    rangeExpands: ofKind("range-expand").length,
    synopsisRewrites: ofKind("synopsis-rewrite").length,
    fidelity: { purpose: chaptersAt("purpose"), detail: chaptersAt("detail"), ready: chaptersAt("ready") },
    feedback: retention.length,
    retentionAverage: share(sum(retention.map((event) => RETENTION_SCORES[event.retention])), retention.length),
    acceptRate: share(accepted.length, outlines.length),
    rerollPerVolume: share(rerolls, volumes),
  };
}

function sum(values: readonly number[]): number {
  return values.reduce((total, value) => total + value, 0);
}

export function renderPlotExperimentReport(summary: PlotExperimentSummary): string {
  const sides = [
    ["引擎开", summary.engineOn],
    ["引擎关", summary.engineOff],
  ] as const;
  const fidelity = sides.flatMap(([name, side]) => fidelityLine(name, side));
  return [
    "# 情节引擎 A/B 报告",
    "",
    ...sides.map(([name, side]) => sideLine(name, side)),
    "",
    ...fidelity,
    ...(fidelity.length ? [""] : []),
    verdict(summary),
  ].join("\n");
}

function sideLine(name: string, side: PlotSideSummary): string {
  if (!side.outlines && !side.feedback) return `- ${name}：还没有记录。`;
  const retention = side.feedback ? `${fixed(side.retentionAverage, 1)}（${side.feedback} 条）` : "暂无";
  return `- ${name}：大纲 ${side.outlines} 次，接受 ${side.accepted} 次（${percent(side.acceptRate)}）；重排本卷 ${side.rerolls} 次（每卷 ${fixed(side.rerollPerVolume, 2)}）；追读均值 ${retention}；区间续排 ${side.rangeExpands} 次；改章梗概 ${side.synopsisRewrites} 次。`;
}

function fidelityLine(name: string, { fidelity }: PlotSideSummary): string[] {
  const { purpose, detail, ready } = fidelity;
  const total = purpose + detail + ready;
  if (!total) return [];
  const level = (label: string, count: number) => `${label} ${count} 章（${percent(count / total)}）`;
  const levels = [level("目的", purpose), level("细纲", detail), level("成稿", ready)];
  return [`- ${name}精度分布（已接受大纲）：${levels.join(" / ")}。`];
}

function verdict({ engineOn, engineOff, events, enoughSamples }: PlotExperimentSummary): string {
  if (!events) {
    return "还没有实验记录：生成大纲、重排本卷、记录读者反馈都会自动写入 materials/情节引擎实验.md。";
  }
  if (!enoughSamples) {
    return `样本不足：每边至少 ${MIN_OUTLINES} 次大纲生成才能比较；当前开 ${engineOn.outlines} 次 / 关 ${engineOff.outlines} 次。`;
  }
  // Readers are rarely asked while the engine is off: no answer is not a bad one.
  const isComparable = engineOn.feedback > 0 && engineOff.feedback > 0;
  const differences = [
    engineOn.acceptRate - engineOff.acceptRate,
    isComparable ? engineOn.retentionAverage - engineOff.retentionAverage : 0,
  ];
  if (differences.some((difference) => difference > 0)) {
    return "结论：目前开引擎的接受率或追读均值更高；继续记录可提高置信度。";
  }
  if (differences.some((difference) => difference < 0)) {
    return "结论：目前关引擎的表现更好；可在设置里关闭「情节引擎」，继续记录对比。";
  }
  return "结论：两边目前持平；继续记录再判断。";
}

function percent(share: number): string {
  return `${Math.round(share * 100)}%`;
}

/** Halves go up: `toFixed` alone would follow the number's binary form. */
function fixed(value: number, digits: number): string {
  const scale = 10 ** digits;
  return (Math.round((value + Number.EPSILON) * scale) / scale).toFixed(digits);
}
