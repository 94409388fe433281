/** The settings as the author meets them: in groups, under their labels. A setting without a group isn't shown. */
import type { SettingKey } from "./settings-model.ts";

export interface SettingsGroup {
  readonly id: string;
  readonly title: string;
  readonly hint?: string;
  readonly items: readonly { readonly key: SettingKey; readonly label: string }[];
}

export const SETTINGS_GROUPS: readonly SettingsGroup[] = [
  {
    id: "model",
    title: "接口与模型",
    hint: "三档分工留空时统一回退到全局模型",
    items: [
      { key: "provider", label: "供应商" },
      { key: "baseUrl", label: "API 基址" },
      { key: "model", label: "全局模型" },
      { key: "modelCreative", label: "创意写作模型（成章/续写）" },
      { key: "modelPlanning", label: "规划设定模型（大纲/世界观/回流）" },
      { key: "modelCheap", label: "轻量任务模型（润色/提要）" },
      { key: "fandomWebSearch", label: "联网检索（原作档案/扫榜拆书，智谱/百炼/DeepSeek）" },
    ],
  },
  {
    id: "sources",
    title: "资料源",
    hint: "官方连不上时的镜像地址；留空就只用官方，填错也不影响原有行为",
    items: [
      { key: "bangumiMirror", label: "Bangumi 镜像地址" },
      { key: "moegirlMirror", label: "萌娘百科镜像 api.php" },
      { key: "wikipediaMirror", label: "维基百科镜像 api.php" },
    ],
  },
  {
    id: "generation",
    title: "生成与字数",
    items: [
      { key: "targetWordsPerChapter", label: "每章目标字数" },
      { key: "bookTargetWords", label: "全书目标字数" },
      { key: "dailyTargetWords", label: "每日目标字数" },
      { key: "wordCountTolerance", label: "字数容差（%）" },
      { key: "interactiveOverLength", label: "交互超长处置" },
      { key: "interactiveShortLength", label: "交互偏短处置" },
      { key: "batchOverLength", label: "批量超长处置" },
      { key: "batchLintAutoFix", label: "批量 lint 硬伤自动修复" },
      { key: "retryFeedbackSlim", label: "重 roll 反馈瘦身" },
      { key: "contextTokenBudget", label: "上下文 token 预算" },
      { key: "recentChapterCount", label: "前文保底整章数" },
      { key: "maxOutputTokens", label: "单次输出上限（max_tokens）" },
      { key: "autoContinueOnTruncate", label: "截断自动续写" },
      { key: "autoContinueMaxRounds", label: "自动续写最大轮数" },
    ],
  },
  {
    id: "temperature",
    title: "温度与候选",
    items: [
      { key: "temperatureCreative", label: "创意写作温度" },
      { key: "temperaturePolish", label: "润色温度" },
      { key: "temperaturePlanning", label: "大纲与设定温度" },
      { key: "candidateCount", label: "选区改写候选数" },
      { key: "candidateTemperatureSpread", label: "候选温度步长" },
    ],
  },
  {
    id: "review",
    title: "批量与评审",
    hint: "默认关掉部分花钱与打扰的开关，需要时再开",
    items: [
      { key: "autoAcceptBatch", label: "批量自动接受（不弹对比）" },
      { key: "reviewAutoAfterChapter", label: "单章生成后自动体检" },
      { key: "reviewAutoEveryChapters", label: "每 N 章自动体检一次" },
      { key: "reviewTier", label: "全面体检模型档（轻量/规划）" },
      { key: "firstChapterGate", label: "第 1 章评审门（硬拦/只提示）" },
      { key: "outlineEditorReview", label: "大纲卷规划编辑评审" },
      { key: "plotDiversityEngine", label: "情节引擎（八类配方/市场参考）" },
      { key: "plotSequencePlanning", label: "卷内 4 幕 8 单元（长篇/质量模式）" },
      { key: "beatsRollingGenerate", label: "节拍滚动生成（写正文前定爽点）" },
      { key: "outlineFidelity", label: "章纲精度分档（第一卷细纲、其余卷只排目的）" },
      { key: "outlineFrontierWindow", label: "前沿窗口（已写之后保留几章细纲）" },
      { key: "expectationInjection", label: "期待线注入提示词（默认关，观察期）" },
      { key: "beatsInline", label: "节拍并入正文请求（省一次规划调用）" },
      { key: "ledgerInline", label: "章后记账并入正文请求（省一次记账调用）" },
      { key: "canonInlinePatch", label: "设定补丁并入正文（每章约 +300 token）" },
      { key: "driftDetectEnabled", label: "正文↔大纲漂移检测" },
      { key: "driftDetectEvery", label: "漂移检测间隔（章）" },
      { key: "outlineRecheckEnabled", label: "展开后自动全纲复检" },
      { key: "reviewDeepContext", label: "体检深审读档（注入最近 1~2 章原文）" },
    ],
  },
  {
    id: "canon-trigger",
    title: "设定按需注入",
    hint: "默认开启；不确定时先用同一本书做一次对照实验",
    items: [
      { key: "canonTriggerInjection", label: "启用按需注入" },
      { key: "canonTriggerAlwaysInclude", label: "常驻人物名" },
      { key: "canonTriggerMaxTokens", label: "注入卡 token 上限" },
      { key: "canonTriggerWorldAlwaysInclude", label: "常驻世界观小节名" },
      { key: "canonTriggerWorldMaxTokens", label: "注入世界观 token 上限" },
    ],
  },
  {
    id: "usage",
    title: "用量与预算",
    hint: "花费为内置估算价；每个项目各自统计本月花费",
    items: [{ key: "usageMonthlyBudget", label: "月度花费预算（元）" }],
  },
  {
    id: "wordlists",
    title: "全局词表",
    hint: "Markdown 词表的路径，与项目内词表合并；留空不启用",
    items: [
      { key: "profanityGlobalFile", label: "平台敏感词表路径" },
      { key: "clicheGlobalFile", label: "套话/AI 腔词表路径" },
    ],
  },
  {
    id: "lint",
    title: "行文 lint",
    hint: "纯本地、零 token；阈值类 0 表示关闭",
    items: [
      { key: "lintPairing", label: "成对引号/括号检查" },
      { key: "lintRepetition", label: "重复字/标点检查" },
      { key: "lintLongSentenceChars", label: "单句超长（字）" },
      { key: "lintLongRunChars", label: "连续长句·长句下限（字）" },
      { key: "lintLongRunCount", label: "连续长句·句数" },
      { key: "lintMonotoneRunCount", label: "句长单调·句数" },
      { key: "lintMonotoneSpreadChars", label: "句长单调·极差（字）" },
      { key: "lintLongParagraphChars", label: "段落超长（字）" },
      { key: "lintAdverbPerKilo", label: "「地」副词/千字" },
      { key: "lintExclaimPerKilo", label: "感叹号/千字" },
      { key: "lintEllipsisPerKilo", label: "省略号/千字" },
      { key: "lintDialogueMaxPercent", label: "对白占比上限（%）" },
      { key: "lintDialogueMinPercent", label: "对白占比下限（%）" },
      { key: "lintWordCountOverPercent", label: "章节字数超出提示（%）" },
    ],
  },
  {
    id: "pacingLint",
    title: "情绪曲线 lint",
    hint: "对细纲节拍做硬结构判定（连续爽点无回落 / 全卷无低谷 / 低谷距反弹过远），纯本地、零 token；阈值类 0 表示关闭",
    items: [
      { key: "lintClimaxRunCount", label: "连续爽点无回落（章数）" },
      { key: "lintNoLowland", label: "全卷无低谷提示" },
      { key: "lintLowlandGapChapters", label: "低谷距反弹过远（章数）" },
    ],
  },
];

const LABELS = new Map(SETTINGS_GROUPS.flatMap(({ items }) => items.map(({ key, label }) => [key, label] as const)));

export function settingLabel(key: SettingKey): string {
  return LABELS.get(key) ?? key;
}
