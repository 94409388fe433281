/** What the settings screen tells the author about each setting: what it does, what it costs, what 0 or empty means. */
import { BANGUMI_API, MOEGIRL_API, WIKIPEDIA_API } from "./lookup-sources.ts";
import { DEFAULT_BANGUMI_MIRROR, type SettingKey } from "./settings-model.ts";

export const SETTINGS_HELP: Readonly<Partial<Record<SettingKey, string>>> = {
  provider:
    "AI 供应商（均为 OpenAI 兼容接口）。切换时会询问是否把 API 基址与全局模型回填为该家默认值；各家 API Key 分别记忆",
  baseUrl:
    "AI 请求发往的地址（baseUrl，OpenAI 兼容接口）。一般用供应商的官方地址；浏览器拦截跨域请求时，可以填自己部署的代理地址",
  model: "填供应商控制台里的模型名。下面三档没有单独指定模型时，都用它",
  modelCreative: "写正文、续写用的模型；留空用全局模型",
  modelPlanning: "排大纲、写世界观与人物、回流设定用的模型；留空用全局模型",
  modelCheap: "润色、AI 改稿、写提要等轻量任务用的模型；留空用全局模型",

  targetWordsPerChapter: "每章目标字数",
  bookTargetWords: "全书写到多少字完本。填了以后，概览会显示全书进度和预计完稿天数；0 表示不设目标",
  dailyTargetWords: "每天打算写多少字。填了以后，概览会显示今天写了多少、连续写了几天；0 表示不设目标",
  wordCountTolerance:
    "章节字数容差（百分比）：生成结果超出「目标字数×(1+容差)」红线时按「交互超长处置」处理——默认先自动精简一轮，仍超或失败再给 AI 精简/重新生成/保留原样三出口；提示词同时改用区间字数硬约束。0 表示关闭（提示词回到「约 X 字」，无拦截）。仅作用于交互式成章/续写；批量模式的超长处置见「批量超长处置」",
  interactiveOverLength:
    "交互式成章/续写超出「目标字数×(1+容差)」红线时的处置。「自动精简」会先自动多跑一轮精简请求，产生额外 token 花费；仍超时给「采用精简稿 / 重新生成 / 保留原样」，失败时回退「AI 精简」三出口",
  interactiveShortLength:
    "交互式成章/续写低于「目标字数×(1-容差)」下限时的处置。超长有自动精简，偏短此前只有一条提示——批量无人值守跑完，偏短章会静默留下",
  batchOverLength:
    "批量成章（无人值守、不弹窗）时章节超出「目标字数×(1+容差)」红线的处置策略。「自动精简」会对每个超限章额外发起一次精简请求，产生额外 token 花费",
  batchLintAutoFix:
    "批量成章时，先修掉行文 lint 查出的硬伤再存入正文（默认关闭）：多写一遍的标点和「的」、写错的省略号按固定规则改，不花钱；对白占比越界时用轻量模型改一轮，多一次请求",
  retryFeedbackSlim:
    "同一章从第二次重新生成起，只把意见点到的段落序号和关键句带回去，不再附上整章废稿，省 token（默认开启）",
  contextTokenBudget: "单次请求的上下文 token 预算（用于裁剪前文）",
  recentChapterCount:
    "生成/续写章节时前文整章的保底数（紧邻的最近 N 章必进上下文）。预算装得下时会自动多装（按预算动态装前文，2026-10-29 拍板），实际注入量由上下文预算裁决；装不下时从最远章开始丢。只喂上一章时更早章节的细节只能靠百字提要传递，长篇建议保持 3 章以上",
  maxOutputTokens:
    "单次请求的输出上限（max_tokens）。所有生成链路都会被收敛到这个值以内，超过端点上限会直接报错。默认 8192 对齐 DeepSeek 上限；换用输出上限更高的供应商/模型时再调高",
  autoContinueOnTruncate: "输出写到上限被截断时自动接着写完，每接一轮多一次请求（默认开启）",
  autoContinueMaxRounds: "截断自动续写的最大轮数（防止失控循环）；0 等价于关闭自动续写",

  temperatureCreative: "创意写作（续写、成章）的温度",
  temperaturePolish: "润色的温度",
  temperaturePlanning: "大纲与设定生成的温度",
  candidateCount: "改写选段、AI 改稿、重写人物卡、生成故事主线和卷规划时，一次给出几个版本供挑选；每个版本花一次请求",
  candidateTemperatureSpread:
    "第一个候选用这类任务本来的温度，往后每个再加这么多，最高到 1.5；步长越大，几个版本差别越大，填 0 按 0.15 算",

  autoAcceptBatch: "批量成章时自动接受结果，不弹 diff 确认",
  reviewAutoAfterChapter: "单独写完一章后自动做一次全面体检，每章多一次请求；批量成章时不触发（默认关闭）",
  reviewAutoEveryChapters:
    "每写 N 章自动对最新一章跑一次全面体检（1 次请求 / N 章；模型档随「全面体检模型档」，默认轻量）；0 表示关闭。与「单章生成后自动体检」同时开启时以单章必检为准，本项不叠加",
  reviewTier: "全面体检使用的模型档位：全面体检是六类体检里最难的任务，默认轻量档省钱；嫌意见空泛时切规划档",
  firstChapterGate:
    "质量模式的第 1 章评审门：第 1 章体检未过就往前写，会把开篇问题带进全书。硬拦只作用于「首次生成第 2 章及以后」，重写已有章节不受影响",
  outlineEditorReview: "生成大纲时，先请「资深编辑」审一遍卷规划，再展开各卷章纲，多一次请求（默认开启）",
  beatsRollingGenerate: "场景节拍等到写这一章之前才排，能接住前文的实际走向；关闭后随大纲展开一次排好（默认开启）",
  outlineFidelity: "生成全书大纲时，第一卷排到细纲，后面各卷只排每章的目的，写近了再补齐（默认开启）",
  outlineFrontierWindow:
    "前沿窗口（默认 10 章）：已写正文之后只保留这么多章的「细纲」，再往前应当是「目的」档。大纲页按它提示哪几章的细纲排得太远；章卡不够时，可一键「续排补齐」。调到 1~60；60 章以下的书建议 6",
  expectationInjection: "排各卷章纲和写正文时，把读者还在等的期待一并交给 AI，多占一些输入 token（默认关闭）",
  beatsInline: "没有节拍的章节由写正文的请求顺带排好节拍，省一次规划请求；「节拍滚动生成」开启时才有效（默认关闭）",
  ledgerInline: "写正文的请求顺带交回提要、人物状态和伏笔变动，省一次记账请求（默认开启）",
  canonInlinePatch: "写正文的请求顺带交回设定补丁，先放进素材箱，等你确认后再写入设定（默认关闭）",
  driftDetectEnabled: "每隔几章比对一次正文与大纲，写偏了就提醒；每次比对花一次请求（默认开启）",
  driftDetectEvery: "漂移检测的触发间隔（章）：距上次检测写满该章数时触发一次；卷末章写完必触发。调小更灵敏但更花钱",
  outlineRecheckEnabled: "大纲展开后把全书章纲再审一遍，意见写进 outline-review.md，多一次请求（默认开启）",
  reviewDeepContext: "全面体检时附上前面一两章的原文，衔接问题看得更准，也更费 token（默认关闭）",

  canonTriggerInjection:
    "只常驻少数人物卡与世界观小节，其余的等本章写到了才注入，把篇幅省给前文（默认开启）。你明确关闭过的，会一直保持关闭；从没动过这一项的，跟随新版本的默认值",
  canonTriggerAlwaysInclude: "每章都要带上的人物，名字之间用「、」或逗号隔开；留空时只带第一张人物卡",
  canonTriggerMaxTokens: "设定按需注入的人物卡 token 上限：防触发人物过多时反挤前情提要与前文",
  canonTriggerWorldAlwaysInclude: "每章都要带上的世界观小节，标题之间用「、」或逗号隔开；留空时全部等写到了再注入",
  canonTriggerWorldMaxTokens: "设定按需注入的世界观小节 token 上限：防触发小节过多时反挤前情提要与前文",

  fandomWebSearch:
    "整理原作档案、扫榜拆书时允许联网检索，检索费用由供应商另计。支持智谱、百炼和 DeepSeek，其他供应商开了也不会检索（默认关闭）",
  bangumiMirror: `Bangumi 官方接口（${BANGUMI_API}）连不上时改用的地址，默认是社区镜像 ${DEFAULT_BANGUMI_MIRROR}；留空只用官方`,
  moegirlMirror: `萌娘百科官方接口（${MOEGIRL_API}）连不上时填镜像地址，要填到 api.php；填了先问镜像，再问官方，留空只用官方`,
  wikipediaMirror: `维基百科官方接口（${WIKIPEDIA_API}）连不上时填镜像地址，要填到 api.php；填了先问镜像，再问官方，留空只用官方`,

  usageMonthlyBudget: "每本书每月打算花多少钱（元）。花到这个数会提醒一次，不会拦下任务；0 表示关闭",

  profanityGlobalFile:
    "所有书共用的敏感词表，分「必改」「提示」「白名单」三节，和书里的 profanity.md 一起生效。填书架根目录下的路径（开头的 / 可有可无），例如 global-materials/敏感词.md；留空不启用",
  clicheGlobalFile:
    "所有书共用的套话与 AI 腔词表，写法同上：写正文时避开，本地检查时标出。填书架根目录下的路径（开头的 / 可有可无），例如 global-materials/套话.md；留空不启用",

  lintPairing: "行文 lint：检查成对引号/括号（“”‘’「」『』（）《》〈〉【】）未闭合或孤闭",
  lintRepetition: "行文 lint：检查连着写了两遍的字、重复的标点，以及用「...」代替的省略号",
  lintLongSentenceChars: "行文 lint：单句超过该字数提示（非刻意的长描写可精简或断句）；0 表示关闭",
  lintLongRunChars: "行文 lint：连续长句判定中「长句」的字数下限；0 表示关闭连续长句提示",
  lintLongRunCount: "行文 lint：连续多少句都偏长时提示节奏沉闷",
  lintMonotoneRunCount: "行文 lint：连续多少句句长接近时提示缺少长短交替；0 表示关闭",
  lintMonotoneSpreadChars: "行文 lint：句长单调判定中「句长接近」的最大极差（字）；0 表示关闭",
  lintLongParagraphChars: "行文 lint：段落超过该字数提示拆分；0 表示关闭",
  lintAdverbPerKilo: "行文 lint：「……地」副词结构每千字上限；0 表示关闭",
  lintExclaimPerKilo: "行文 lint：感叹号每千字上限；0 表示关闭",
  lintEllipsisPerKilo: "行文 lint：省略号每千字上限；0 表示关闭",
  lintDialogueMaxPercent: "行文 lint：对白占比（引号内字数/全章字数）上限百分比；0 表示关闭",
  lintDialogueMinPercent: "行文 lint：对白占比下限百分比（防叙述连篇、对白稀少）；0 表示关闭",
  lintWordCountOverPercent: "行文 lint：章节字数超出「每章目标字数」该百分比时提示（低于目标不提示）；0 表示关闭",

  lintClimaxRunCount: "情绪曲线 lint（细纲节拍）：连续多少章爽点无低谷回落时提示（一直爽易审美疲劳）；0 表示关闭",
  lintNoLowland: "情绪曲线 lint（细纲节拍）：整卷无低谷节拍时提示（深渊期是共情弹药库，缺了结尾爆发力易不足）",
  lintLowlandGapChapters:
    "情绪曲线 lint（细纲节拍）：卷内最后一个低谷距其后反弹（爽点或卷末）超过该章数时提示；0 表示关闭",
};
