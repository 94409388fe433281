/** What a saved teardown report says of a successful book, as facts that planning can use. Nothing here ever fails. */

import { formatBorrowableStructure, parseTeardownReport } from "../../project/review/teardown-report.ts";
import { bulletFieldValue } from "../../project/review/teardown-text.ts";
import { escapeRegExp } from "../../text/escape-regexp.ts";
import type { ReportContent } from "../desk/research-protocol.ts";
import { type DualTimelineRow, parseDualTimeline } from "./dual-timeline.ts";
import {
  INSPIRATIONS_MAX,
  mentionedText,
  missingTeardownSections,
  payoffSectionText,
  reportLines,
  sectionText,
  TEARDOWN_SECTIONS,
  teardownInspirationItems,
} from "./report-sections.ts";

export interface TeardownInsight {
  title: string;
  positioning: string;
  mechanism: string;
  payoff: string;
  /** Why the mechanism works in this genre. */
  coupling: string;
  opening: string;
  inspirations: string[];
  /** For `parseTeardownPlot`. */
  plotStructure: string;
  dualTimeline: DualTimelineRow[];
}

interface TeardownPlot {
  openingHooks: string;
  conflictSequence: string;
  volumeTurns: string;
  climaxTypes: string;
  payoffSpacing: string;
  emotionCurve: string;
  formulas: string;
}

/** The labels that may name each fact, as list lines and then in running text. */
const PAYOFF_SECTION_LABELS = {
  mechanism: {
    lines: ["金手指公式", "金手指", "核心钩子", "核心机制"],
    phrases: ["金手指", "核心钩子", "核心机制"],
  },
  payoff: { lines: ["爽点类型", "爽点", "兑现类型", "情绪兑现类型", "兑现点"], phrases: ["爽点", "兑现类型"] },
  coupling: { lines: ["与题材耦合点", "耦合点"], phrases: ["耦合点"] },
} as const;

const PLOT_LABELS: Readonly<Record<keyof TeardownPlot, readonly string[]>> = {
  openingHooks: ["开篇钩子类型"],
  conflictSequence: ["前 10 章冲突序列", "前 10 章推进序列"],
  volumeTurns: ["卷级转折模板"],
  climaxTypes: ["卷末高潮类型"],
  payoffSpacing: ["爽点间距", "爽点/兑现间距", "兑现间距"],
  emotionCurve: ["情绪曲线"],
  formulas: ["可复用结构公式"],
};

export function extractTeardownInsight(text: string, title: string): TeardownInsight {
  const lines = reportLines(text);
  const payoffSection = payoffSectionText(lines);
  const fact = (name: keyof typeof PAYOFF_SECTION_LABELS) => {
    const labels = PAYOFF_SECTION_LABELS[name];
    return firstLabelled(payoffSection, labels.lines) || firstPhrase(payoffSection, labels.phrases);
  };
  const insight: TeardownInsight = {
    title,
    positioning: mentionedText(sectionText(lines, TEARDOWN_SECTIONS.positioning)),
    mechanism: fact("mechanism"),
    payoff: fact("payoff") || payoffPhrase(payoffSection),
    coupling: fact("coupling"),
    opening: mentionedText(sectionText(lines, TEARDOWN_SECTIONS.opening)),
    inspirations: teardownInspirationItems(lines),
    plotStructure: sectionText(lines, TEARDOWN_SECTIONS.plot),
    dualTimeline: parseDualTimeline(text),
  };
  return { ...insight, ...deepReportFacts(text) };
}

/** What the author can do something with while the report is on the screen. */
export function readReportContent(text: string): ReportContent {
  return {
    text,
    incomplete: missingTeardownSections(text).length > 0,
    inspirations: teardownInspirationItems(reportLines(text)),
    dualTimeline: parseDualTimeline(text),
  };
}

/** A report made from the text of the book itself has sections of its own. */
function deepReportFacts(text: string): Partial<TeardownInsight> {
  const report = parseTeardownReport(text);
  if (!report?.summary) return {};
  const analysis = (name: string) => report.dimensions.find((dimension) => dimension.name === name)?.analysis ?? "";
  return {
    positioning: report.summary,
    payoff: analysis("爽点分布"),
    opening: analysis("黄金三章结构"),
    inspirations: report.structures.map(formatBorrowableStructure).slice(0, INSPIRATIONS_MAX),
  };
}

export function parseTeardownPlot(text: string): TeardownPlot {
  const plain = reportLines(text).join("\n");
  const field = (name: keyof TeardownPlot) => firstLabelled(plain, PLOT_LABELS[name]);
  const volumeTurns = field("volumeTurns");
  const [, climax = ""] = /卷末高潮类型[：:]([^；;\n]*)/.exec(volumeTurns) ?? [];
  return {
    openingHooks: field("openingHooks"),
    conflictSequence: field("conflictSequence"),
    volumeTurns,
    // Asked for within the line on the turns.
    climaxTypes: mentionedText(climax.trim()) || field("climaxTypes"),
    payoffSpacing: field("payoffSpacing"),
    emotionCurve: field("emotionCurve"),
    formulas: field("formulas"),
  };
}

function firstLabelled(text: string, labels: readonly string[]): string {
  return firstFound(labels, (label) => bulletFieldValue(text, label));
}

function firstPhrase(text: string, labels: readonly string[]): string {
  return firstFound(labels, (label) => {
    const phrase = new RegExp(`${escapeRegExp(label)}(?:公式|设定|类型|点)?[^\\S\\n]*[：:是为]([^，。；\\n]*)`).exec(
      text,
    )?.[1];
    return phrase?.replace(/[「」『』“”"]/g, "").trim() ?? "";
  });
}

/** A short phrase such as 打脸爽点 from prose without any label. The mark of a list is none. */
function payoffPhrase(text: string): string {
  return /[^\s\-*，。；][^，。；\n]{0,11}爽点/.exec(text)?.[0].trim() ?? "";
}

function firstFound(labels: readonly string[], find: (label: string) => string): string {
  for (const label of labels) {
    const found = mentionedText(find(label));
    if (found) return found;
  }
  return "";
}
