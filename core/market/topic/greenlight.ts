/**
 * Whether a story engine can carry a hundred chapters: what can be seen from its fields, what a story doctor says, and what
 * the author says. Only his word turns the light green.
 */

import { splitLines } from "../../text/lines.ts";
import { withoutMark, withoutPictures } from "../../text/list-marks.ts";
import type { StoryEngine } from "../story-engine.ts";
import {
  afterMark,
  labelledListLines,
  leadingVerdict,
  linesWithoutBold,
  replyListItems,
  replySection,
} from "./reply-reading.ts";
import { engineLeakText, findLeakedTitle } from "./text-likeness.ts";

export type Light = "red" | "yellow" | "green";

interface GreenlightItem {
  key: string;
  label: string;
  status: Light;
  note: string;
}

export interface GreenlightPrecheck {
  items: GreenlightItem[];
  verdict: Light;
}

/** Short of these, a field can't say what it has to. */
const CORE_MIN_LENGTH = 8;
const LOGLINE_MIN_LENGTH = 20;
const ENOUGH = 3;

export function greenlightPrecheck(engine: StoryEngine, referenceTitles: readonly string[] = []): GreenlightPrecheck {
  const protagonist = engine.protagonist.trim();
  const differentiation = engine.differentiation.trim();
  const logline = engine.logline.trim();
  const levels = engine.escalation.length;
  const uses = engine.mechanismUses.length;
  const sources = engine.sustainability.length;
  const { mechanism, mechanismForm, mechanismCost, mechanismLimit } = engine;
  const isMechanismWhole = [mechanism, mechanismForm, mechanismCost, mechanismLimit].every((text) => text.trim());
  const leaked = findLeakedTitle(engineLeakText(engine), referenceTitles);

  const items: GreenlightItem[] = [
    {
      key: "protagonist",
      label: "主角主动",
      status: protagonist.length >= CORE_MIN_LENGTH ? "green" : "red",
      note: protagonist ? "主角内核已填写。" : "缺主角内核：主角想要什么、怕什么不清楚。",
    },
    {
      key: "antagonist",
      label: "对手升级",
      status: !engine.antagonist.trim() ? "red" : levels >= ENOUGH ? "green" : "yellow",
      note: levels >= ENOUGH ? "对手有 3 级升级。" : "对手升级不足 3 级，后段容易失去压力。",
    },
    {
      key: "mechanism",
      label: "机制形态/边界/用法",
      status: isMechanismWhole && uses >= ENOUGH ? "green" : "red",
      note:
        uses >= ENOUGH
          ? "机制形态与代价/边界已交代（「无代价」也算交代，只要写明张力从哪来），冲突用法 ≥3 种。"
          : "机制缺形态/代价/边界，或冲突用法不足 3 种。",
    },
    {
      key: "differentiation",
      label: "差异化改变选择",
      status: differentiation.length >= CORE_MIN_LENGTH ? "green" : "red",
      note: differentiation
        ? "有差异化变量；请确认它会改变主角的选择/关系/代价。"
        : "缺差异化变量：只是换皮，读者没有追的理由。",
    },
    {
      key: "logline",
      label: "一句话故事完整",
      status: !logline ? "red" : logline.length >= LOGLINE_MIN_LENGTH ? "green" : "yellow",
      note: logline ? "一句话故事已填写。" : "缺一句话故事。",
    },
    {
      key: "promise",
      label: "读者承诺",
      status: engine.promise.trim() ? "green" : "red",
      note: engine.promise.trim() ? "读者承诺已填写。" : "缺读者承诺：读者不知道追这本书能得到什么。",
    },
    {
      key: "sustainability",
      label: "可持续性",
      status: sources === 0 ? "red" : sources >= ENOUGH ? "green" : "yellow",
      note: sources >= ENOUGH ? "有 3 个卷级冲突源。" : "卷级冲突源不足 3 个，可能撑不到 100 章。",
    },
    {
      key: "originality",
      label: "原创性",
      status: leaked ? "red" : "green",
      note: leaked ? `出现参考书名「${leaked}」，可能照搬。` : "没有发现参考书名泄漏。",
    },
  ];
  const has = (light: Light) => items.some(({ status }) => status === light);
  return { items, verdict: has("red") ? "red" : has("yellow") ? "yellow" : "green" };
}

// The doctor's word

interface GreenlightReviewItem {
  label: string;
  status: "fail" | "doubt" | "pass" | "unknown";
  reason: string;
}

export interface GreenlightReview {
  verdict: Light;
  reason: string;
  items: GreenlightReviewItem[];
  crashPoints: string[];
  suggestions: string[];
  raw: string;
  parsed: boolean;
}

const LAMPS = ["绿灯", "黄灯", "红灯", "green", "yellow", "red"] as const;
const LIGHT_OF_LAMP: Readonly<Record<(typeof LAMPS)[number], Light>> = {
  绿灯: "green",
  黄灯: "yellow",
  红灯: "red",
  green: "green",
  yellow: "yellow",
  red: "red",
};
const ITEMS_MIN = 4;

export function parseGreenlightDoctor(reply: string): GreenlightReview {
  const raw = reply.trim();
  const lines = linesWithoutBold(raw);
  const conclusion = withoutPictures(withoutMark(replySection(lines, "结论")));
  const items = labelledListLines(splitLines(replySection(lines, "逐项"))).flatMap(({ label, value }) =>
    label && value ? greenlightItem(label, value) : [],
  );
  return {
    verdict: lightOf(conclusion),
    reason: conclusion.replace(/^(?:绿灯|黄灯|红灯|green|yellow|red)\s*[：:\n]/i, "").trim(),
    items,
    crashPoints: replyListItems(replySection(lines, "写崩")),
    suggestions: replyListItems(replySection(lines, "修改建议")),
    raw,
    parsed: conclusion !== "" && items.length >= ITEMS_MIN,
  };
}

/** Of several lamps without one that decides, the worst counts: so does a choice left as the request prints it. */
function lightOf(conclusion: string): Light {
  const [firstLine = ""] = splitLines(conclusion);
  const lamp = leadingVerdict(firstLine, LAMPS);
  if (lamp) return LIGHT_OF_LAMP[lamp];
  if (/红灯|red/i.test(conclusion)) return "red";
  return /绿灯|green/i.test(conclusion) ? "green" : "yellow";
}

/** "✅ 一句话故事：有人，有时限" tells the status in front. */
function greenlightItem(written: string, value: string): GreenlightReviewItem {
  const label = withoutPictures(written);
  const status = itemStatus(value);
  return { label, status: status === "unknown" ? itemStatus(written) : status, reason: itemReason(value) };
}

function itemStatus(text: string): GreenlightReviewItem["status"] {
  if (/不通过|未通过|fail|❌/i.test(text)) return "fail";
  if (/存疑|待确认|不确定|doubt|maybe|⚠/i.test(text)) return "doubt";
  return /通过|pass|green|可以|✅/i.test(text) ? "pass" : "unknown";
}

function itemReason(text: string): string {
  return afterMark(withoutPictures(text).replace(/^(?:通过|存疑|不通过|待确认)/, "")).replace(/^理由[：:]/, "");
}

// The author's word

const JUDGED_VERDICTS = ["pass", "doubt", "fail", "pending"] as const;
export type JudgedVerdict = (typeof JUDGED_VERDICTS)[number];

/** For what a panel sent. */
export function isJudgedVerdict(value: unknown): value is JudgedVerdict {
  return JUDGED_VERDICTS.some((known) => known === value);
}

export interface GreenlightJudgement {
  key: string;
  label: string;
  /** A book fails with this item. */
  hard: boolean;
  verdict: JudgedVerdict;
  /** What holds until the author has judged. */
  suggested: JudgedVerdict;
  authorJudged: boolean;
  note: string;
}

export interface GreenlightRubric {
  items: GreenlightJudgement[];
  verdict: Light;
}

const HARD_GREENLIGHT_KEYS: readonly string[] = ["protagonist", "antagonist", "mechanism", "differentiation"];
const SUGGESTED: Readonly<Record<Light, JudgedVerdict>> = { red: "fail", yellow: "doubt", green: "pending" };

/** `verdicts` are the author's, by the keys of the items. */
export function judgeGreenlight(
  { items }: GreenlightPrecheck,
  verdicts: Readonly<Record<string, unknown>>,
): GreenlightRubric {
  const judged = items.map(({ key, label, status, note }): GreenlightJudgement => {
    const suggested = SUGGESTED[status];
    const own = Object.hasOwn(verdicts, key) ? verdicts[key] : undefined;
    const authorJudged = isJudgedVerdict(own);
    const verdict = authorJudged ? own : suggested;
    return { key, label, hard: HARD_GREENLIGHT_KEYS.includes(key), verdict, suggested, authorJudged, note };
  });
  return { items: judged, verdict: greenlightVerdict(judged) };
}

function greenlightVerdict(items: readonly GreenlightJudgement[]): Light {
  const hard = items.filter((item) => item.hard).map(({ verdict }) => verdict);
  const others = items.filter((item) => !item.hard).map(({ verdict }) => verdict);
  const isOpen = (verdict: JudgedVerdict) => verdict === "doubt" || verdict === "pending";
  if (hard.includes("fail")) return "red";
  if (hard.some(isOpen) || others.includes("fail") || others.filter(isOpen).length >= 2) return "yellow";
  return "green";
}
