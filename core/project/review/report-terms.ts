/**
 * The fixed words of the reports in which a model judges a book or a plan. The prompts print them, the readers look for
 * them, and the reports that an author has kept are written in them.
 */

/** The field lines of a report part, in their order: the label as written → what it is read into. */
type ReportFields = Readonly<Record<string, string>>;

export const VERDICT_FIELDS = { 判定: "verdict", 总评: "summary" } as const satisfies ReportFields;

export const CONTRACT_VERDICTS: readonly string[] = ["建议提交", "打磨后再提交", "大概率拒签"];
export const VETO_HIT_LEVELS: readonly string[] = ["无", "疑似", "命中"];
export const CONTRACT_VETO_ITEMS = [
  "AI 痕迹与原创性",
  "结构失常",
  "空洞水文",
  "格式与文本硬伤",
  "题材与安全红线",
] as const;
export const CONTRACT_DIMENSIONS: readonly string[] = [
  "开篇钩子（前 500 字）",
  "首章结尾钩子",
  "题材切入点与新鲜感",
  "主线清晰度",
  "节奏与冲突密度",
  "主角人设与主动性",
  "金手指或情感线",
  "文笔与文本硬伤",
  "三观与立意",
  "商业潜力与长期发展",
];
export const CONTRACT_SECTIONS = {
  verdict: "编辑判定",
  veto: "否决项自查",
  dimension: "分维度评估",
  priority: "修改优先级",
} as const;
export const VETO_FIELDS = { 命中: "hit", 依据: "basis" } as const satisfies ReportFields;
export const CONTRACT_DIMENSION_FIELDS = {
  评分: "score",
  引文: "quote",
  问题: "problem",
  建议: "advice",
} as const satisfies ReportFields;

export const OUTLINE_REVIEW_VERDICTS: readonly string[] = ["结构可行", "建议修订", "推倒重来"];
export const OUTLINE_REVIEW_DIMENSIONS: readonly string[] = [
  "主线贯穿度",
  "卷间节奏与高潮分布",
  "卷一钩子强度",
  "伏笔与反转布局",
  "卷数与篇幅配比",
  "商业潜力与追读性",
  "爽点密度",
  "情节多样性与新鲜感",
];
export const OUTLINE_REVIEW_SECTIONS = {
  verdict: "编辑判定",
  dimension: "分维度评估",
  volume: "逐卷意见",
  priority: "修改优先级",
} as const;
export const VOLUME_NOTE_FIELDS = { 问题: "problem", 建议: "advice" } as const satisfies ReportFields;

export const SYNOPSIS_REVIEW_VERDICTS: readonly string[] = ["主线成立", "建议修订", "推倒重来"];
export const SYNOPSIS_REVIEW_DIMENSIONS: readonly string[] = [
  "一句话钩子",
  "冲突升级链",
  "主角目标与代价",
  "人物弧光落点",
  "反派与阻力强度",
  "结局兑现度",
  "转折与伏笔布局",
];
export const SYNOPSIS_REVIEW_SECTIONS = {
  verdict: "编辑判定",
  dimension: "分维度评估",
  priority: "修改优先级",
} as const;

/** Of both reviews that judge a plan. */
export const PLAN_DIMENSION_FIELDS = { 评分: "score", 问题: "problem", 建议: "advice" } as const satisfies ReportFields;

export const TEARDOWN_REVIEW_VERDICTS: readonly string[] = [
  "强对标（值得深拆）",
  "可借鉴（局部可取）",
  "弱对标（不建议模仿）",
];
export const TEARDOWN_REVIEW_DIMENSIONS: readonly string[] = [
  "节奏曲线",
  "爽点分布",
  "黄金三章结构",
  "人称与视角",
  "商业化钩子",
];
export const TEARDOWN_REVIEW_SECTIONS = {
  verdict: "总体结论",
  dimension: "分维度分析",
  notes: "逐章节奏速记",
  structures: "可借鉴结构",
  dontImitate: "不建议模仿",
  uncertain: "还不确定的地方",
} as const;
export const TEARDOWN_REVIEW_REQUIRED_SECTIONS: readonly string[] = [
  TEARDOWN_REVIEW_SECTIONS.verdict,
  TEARDOWN_REVIEW_SECTIONS.dimension,
  TEARDOWN_REVIEW_SECTIONS.notes,
  TEARDOWN_REVIEW_SECTIONS.structures,
];
export const TEARDOWN_DIMENSION_FIELDS = {
  评分: "score",
  分析: "analysis",
  引文: "quote",
  借鉴点: "borrow",
} as const satisfies ReportFields;
export const TEARDOWN_NOTE_FIELDS = { 剧情: "plot", 钩子: "hook", 基调: "tone" } as const satisfies ReportFields;

export const TEARDOWN_NOTE_TAGS: readonly string[] = ["铺垫", "冲突", "爽点", "情绪", "转折", "揭示", "收尾"];
/** For a plot point whose tag is none of these. */
export const TEARDOWN_NOTE_OTHER_TAG = "其他";
export const TEARDOWN_NOTE_POINTS_MIN = 2;
export const TEARDOWN_NOTE_POINTS_MAX = 30;
/** A chapter needs at least one plot point for this many characters. */
export const TEARDOWN_NOTE_WORDS_PER_POINT = 1200;

export const TEARDOWN_PREVIEW_VERDICTS: readonly string[] = ["值得拆完", "只学前三章", "不值得拆"];
export const TEARDOWN_PREVIEW_DIMENSIONS: readonly string[] = [
  "开篇钩子",
  "主角塑造",
  "爽点设计",
  "世界观铺设",
  "章尾悬念",
];
export const TEARDOWN_PREVIEW_SECTIONS = {
  dimension: "五维评分",
  borrowables: "早期可借鉴点",
  verdict: "值不值得拆完",
} as const;
export const PREVIEW_DIMENSION_FIELDS = { 评分: "score", 为什么: "why" } as const satisfies ReportFields;

/** What became of a key event of the source work. */
export const DEVIATION_VERDICTS = ["合理偏移", "按原作发生", "疑似缺失", "无理由矛盾"] as const;
/** Of these the author has to do something about. */
export const DEVIATION_PROBLEMS: readonly string[] = DEVIATION_VERDICTS.slice(2);
export const DEVIATION_SECTIONS = { conclusion: "体检结论", pending: "待处理", normal: "已确认正常" } as const;
export const DEVIATION_CONCLUSION_FIELDS = { 结论: "summary", 已核对: "scopeText" } as const satisfies ReportFields;
export const DEVIATION_ISSUE_FIELDS = {
  判定: "verdict",
  依据: "evidence",
  建议: "advice",
  涉及章节: "chaptersText",
} as const satisfies ReportFields;

/** How a planned chapter no longer fits what has been written. */
export const DRIFT_KINDS = ["失效", "冲突", "微调"] as const;
export type DriftKind = (typeof DRIFT_KINDS)[number];
/** The whole reply when every planned chapter still fits. */
export const NO_DRIFT_MARKER = "无漂移";
