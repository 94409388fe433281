/** The book's documents as the workbench shows them. */
import type { CommandId, DocKind } from "../../studio/studio-protocol.ts";

export const DOC_LABELS: Readonly<Record<DocKind, string>> = {
  premise: "创作要求",
  fandom: "原作档案",
  world: "世界观设定",
  characters: "人物设定",
  synopsis: "故事主线",
  foreshadowing: "伏笔台账",
  entities: "实体词表",
  timeline: "故事内时间线",
  state: "人物当前状态",
  profanity: "平台敏感词表",
  cliche: "套话与 AI 腔词表",
  review: "体检报告",
  contractReview: "签约评估报告",
  outlineReview: "大纲评审报告",
  synopsisReview: "主线评审报告",
  canonDeviation: "主线偏差报告",
  outlineDrift: "漂移检测报告",
  outline: "大纲",
  style: "文风样例",
  expectations: "期待线台账",
};

/** In the order in which lists of them are built. */
export const DOC_KINDS = Object.keys(DOC_LABELS) as readonly DocKind[];

export function isDocKind(value: unknown): value is DocKind {
  return typeof value === "string" && Object.hasOwn(DOC_LABELS, value);
}

/** The documents of the section "设定". */
export const DOC_HUB = ["fandom", "world", "characters", "synopsis", "foreshadowing", "timeline", "state"] as const;

export const DOC_HUB_NOTES: { readonly [Kind in DocKind]?: string } = { fandom: "同人专用 · 原作人物与设定的锚" };

export function isHubDoc(view: string): view is (typeof DOC_HUB)[number] {
  return (DOC_HUB as readonly string[]).includes(view);
}

/** What drafts a document as a whole. */
export const GEN_COMMAND: { readonly [Kind in DocKind]?: CommandId } = {
  fandom: "novel.generateFandom",
  world: "novel.generateWorld",
  characters: "novel.generateCharacters",
  synopsis: "novel.generateSynopsis",
  outline: "novel.generateOutline",
};

/** Documents that are edited in the checks centre, in the order in which their editors come first. */
export const CHECKS_DOCS = [
  "entities",
  "profanity",
  "cliche",
  "review",
  "contractReview",
  "outlineReview",
  "synopsisReview",
  "canonDeviation",
  "outlineDrift",
  "expectations",
] as const satisfies readonly DocKind[];
