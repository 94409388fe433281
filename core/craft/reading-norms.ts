/** Tells a reviewer how to read this book, so that a romance or a mystery is not judged as a power fantasy. */
import { type ChapterProfileId, chapterProfileOf, detectDarkTone, detectNoCp } from "./genre/genre-matching.ts";
import type { Directives, PacingPlatform, Relationship } from "./premise-directives.ts";

/** How to read the chapter review's dimension for payoffs; for a literary book, two dimensions at once. */
const PROFILE_NORMS: Record<Exclude<ChapterProfileId, "power">, string> = {
  emotion: "- 「爽点与期待感」按情绪高点读：心动、护短、掉马、当众承认、和解。不要求打脸升级，关系往前走就是兑现。",
  suspense: "- 「爽点与期待感」按疑点有没有闭环、真相有没有推进读。不要求打脸升级，连着几章揭秘不算节奏毛病。",
  infinite: "- 「爽点与期待感」按规则闭没闭环、代价付没付、斗智翻不翻得到来处读。不要求打脸升级。",
  folk: "- 「爽点与期待感」按规矩弄没弄懂、人情落没落地、地方知识真不真读。恐怖来自破了规矩，别拿打脸升级的标准扣分。",
  ensemble: "- 「爽点与期待感」按势力或家族有没有往前一步读。视角可以轮换，主角没有单独升级不扣分。",
  history: "- 「爽点与期待感」按局势动没动、谋算立不立得住读。不要求打脸升级，打斗可有可无。",
  literary: "- 「爽点和章末钩子」按情境的张力、人物的困境读。允许自然收束、留白、慢节奏，没有爽点不扣分。",
  scifi: "- 「爽点与期待感」按未知有没有推进一格、技术或信息有没有改写局面读。不要求打脸升级。",
  realistic:
    "- 「爽点与期待感」按困境动没动一格、关系里的位置变没变读。不要求打脸升级，职场、校园的小节拍不算节奏毛病。",
};

const NO_CP_NORM = "- 「爽点与期待感」按主角的主动权或处境变没变一格读。没有恋爱进展、心动、护短，都不扣分。";

/** Where such remarks belong. One under a dimension that the review does not have would not be read. */
const LITERARY_FILING = "意见记在「爽点与期待感」或「章末悬念」下。";
const OUTLINE_FILING = "意见记在「爽点密度」下。";

const PLATFORM_NORMS: Record<PacingPlatform, string> = {
  fanqie: "- 开篇按番茄标准看：前 300 字有没有具体动作或异常；章末钩子下一章有没有接住。",
  qidian: "- 开篇按起点标准看：第一章有没有独特性；长线钩子到卷末有没有兑现。",
};

const DARK_NORM = "- 暗黑 tone 不按明亮爽文扣分：看代价是否真实、胜利是否廉价。";

/** The two thresholds are quoted from the role of the outline review, which the norms follow. */
const OUTLINE_THRESHOLD_NORM =
  "- 上文「每 3 章一个兑现点」「单卷某类不超过 40%」的阈值不适用于本书；按本节口径与本书形状评。";

type ReviewMode = "chapter" | "outline";

/** Lines for the request, beginning with an empty one; none for a book that the usual yardsticks fit. */
export function bookReadingNorms(genre?: string, mode: ReviewMode = "chapter", directives: Directives = {}): string[] {
  const norms = [
    ...profileNorms(chapterProfileOf(genre), mode, directives.relationship ?? detectNoCp(genre)),
    ...(directives.pacing ? [PLATFORM_NORMS[directives.pacing]] : []),
    ...((directives.tone ?? detectDarkTone(genre)) === "dark" ? [DARK_NORM] : []),
  ];
  if (norms.length === 0) return [];
  return mode === "outline"
    ? ["", "## 本书口径（与上文阈值冲突时以本节为准）", ...norms, OUTLINE_THRESHOLD_NORM]
    : ["", "## 本书口径（评分时按此读，不要按爽文标准扣分）", ...norms];
}

function profileNorms(profile: ChapterProfileId, mode: ReviewMode, relationship?: Relationship): string[] {
  if (profile === "power") return [];
  const norm = profile === "emotion" && relationship === "no-cp" ? NO_CP_NORM : PROFILE_NORMS[profile];
  if (mode === "outline") return [norm + OUTLINE_FILING];
  return [profile === "literary" ? norm + LITERARY_FILING : norm];
}
