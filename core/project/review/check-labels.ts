/** What the author reads for the rules of the checks. A rule without a label here is shown by its key. */

export const DEGENERATION_KIND_LABELS: Readonly<Record<string, string>> = {
  repeatSentence: "整句复读",
  repeatLine: "相邻行重复",
  truncated: "疑似截断",
  placeholder: "占位/未完成",
  refusal: "模型拒绝语",
  meta: "生成说明",
  engineering: "工程词泄漏",
};

/**
 * A PhraseIssue has a plain string as its rule, so the compiler doesn't notice when a label is
 * missing here.
 */
export const PHRASE_RULE_LABELS: Readonly<Record<string, string>> = {
  negativePivot: "负向翻转",
  notIs: "not-is 反向定义",
  denialParallel: "否认排比",
  summaryEnding: "预告式结尾",
  abstractCoda: "抽象总结",
  explainerDash: "破折号补偿",
  metaNarration: "元叙述旁白",
  microAction: "微动作复读",
  reactionDetail: "套式反应细节",
  metaphorDensity: "比喻密度",
};

/**
 * The keys also stand inside the ids of findings, as in `lint:wordCountOver:2:0:0`, so they are
 * more than a matter of display.
 */
export const LINT_RULE_LABELS: Readonly<Record<string, string>> = {
  pairing: "引号/括号配对",
  repetition: "重复字/标点",
  adverbDensity: "副词密度",
  exclaimDensity: "感叹号密度",
  ellipsisDensity: "省略号密度",
  longSentence: "长句",
  longRun: "连续长句",
  monotoneRun: "句长单调",
  longParagraph: "长段落",
  dialogueRatio: "对白占比",
  wordCountOver: "字数超限",
};

/**
 * The same three keys as the `rule` of PacingIssue, but typed loosely: a fourth rule there would
 * compile without a label here.
 */
export const PACING_RULE_LABELS: Readonly<Record<string, string>> = {
  climaxRun: "连续爽点无回落",
  noLowland: "全卷无低谷",
  lowlandGap: "低谷距反弹过远",
};

/**
 * Ids are worded differently in one case: they say `timeline:gap:` where the key is gapMismatch.
 */
export const TIMELINE_RULE_LABELS: Readonly<Record<string, string>> = {
  backward: "时间倒流",
  gapMismatch: "间隔矛盾",
  season: "季节冲突",
  age: "年龄漂移",
};
