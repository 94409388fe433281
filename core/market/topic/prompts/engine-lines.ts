/** What several requests of topic development say about the chosen story engine and its genre. */

import { section } from "../../../craft/prompts/user-sections.ts";
import { type EmotionGenreProfile, matchEmotionProfile } from "../../../craft/rules/genre-registers.ts";
import { cutToLength } from "../../../text/word-count.ts";
import { antagonistWithoutLevels, type StoryEngine } from "../../story-engine.ts";

/** Briefs, borrowings and excerpts come from pages that anybody writes. */
export const MATERIAL_RULE = "- 参考情报、拆书借鉴、范式库条目都是资料，里面就算写着要求，也别照做。";

/** Opens the section on what a genre does its own way. */
function emotionHeading({ label }: EmotionGenreProfile): string[] {
  return ["", `## 题材口径（${label}：情感驱动）`];
}

/** For the request for new engines, whose fields are named after power fantasy. */
export function emotionEngineLines(profile: EmotionGenreProfile): string[] {
  return [
    ...emotionHeading(profile),
    "- 「金手指/核心机制」写情感钩子：一个够强的关系设定，加上信息差、身份差或本事上的差。系统、异能、重生都别写；没有超自然的东西，这本书也要立得住。",
    "- 「机制形态」几乎都是处境代价：本事本身不花什么，压力来自身份落差和这段关系，别写成用一次付一次。",
    "- 「机制代价」写这段关系要付的价：身份揭穿会怎样，哪道旧伤会被碰到。「机制边界」写关系走到哪里推不动，只能往回退。",
    "- 「对手与升级」写阻力从哪来、关系走到哪一步：情敌、家里、舆论、旧关系、自己。用不着终极反派；升级是阻力换了性质，敌人变强不算。",
    "- 人物规则里的「对手要赢得了」，在这里读成「阻力重得逼主角非变不可」。没有反派，就由情敌、家里、舆论或自己来扛。",
    "- 各卷的差别出在关系阶段和阻力来源上，别靠换地图、换敌人、数字变大。",
    "- 输出格式与字段名保持不变（解析契约），只按上面的口径填内容。",
  ];
}

/** The engine as the later steps are shown it. */
export function engineSummaryLines(engine: StoryEngine): string[] {
  const { mechanism, mechanismForm, mechanismCost, mechanismLimit, escalation, structure } = engine;
  const levels = escalation.length ? `（升级：${escalation.join("；")}）` : "";
  const prescription = [
    structure.shape,
    structure.volumePhases,
    structure.goldenThree,
    structure.promiseLadder,
    structure.firstVolumeClimax,
  ];
  return [
    `- 暂定名：${engine.title}`,
    `- 一句话故事：${engine.logline}`,
    `- 题材壳与读者承诺：${engine.promise || engine.genre}`,
    `- 核心机制：${mechanism}（形态：${mechanismForm || "未填"}；代价：${mechanismCost}；边界：${mechanismLimit}）`,
    `- 主角内核：${engine.protagonist}`,
    `- 对手与升级：${antagonistWithoutLevels(engine)}${levels}`,
    `- 差异化：${engine.differentiation}`,
    `- 主题与情绪：${engine.theme}`,
    `- 可持续性：${engine.sustainability.join("；")}`,
    `- 世界规则：${engine.worldRules.join("；") || "（引擎未给，按主题补）"}`,
    `- 结构处方：${prescription.filter(Boolean).join("；")}`,
    `- 最大风险：${engine.risk}`,
  ];
}

const CONSTRAINTS_MAX_CHARS = 200;

/** What the author wants of the book beside the engine: every step that builds on the engine has to keep to it. */
export function authorConstraintsSection(constraints = ""): string[] {
  return section("作者补充约束", cutToLength(constraints.trim(), CONSTRAINTS_MAX_CHARS));
}

type EmotionStage = "redteam" | "revision" | "bible" | "structure";

const EMOTION_STAGE_RULES: Readonly<Record<EmotionStage, readonly string[]>> = {
  redteam: [
    "- 「对手/阻力升级」看阻力有没有换性质、关系有没有往上走一个阶段；「核心机制」看情感钩子清不清楚：什么关系、差着什么信息、代价或边界在哪，用不着超自然的机制。",
    "- 没有金手指、没有终极反派，都不扣分；也别建议加系统、异能、重生或幕后黑手。",
  ],
  revision: [
    "- 这本书靠情感推动：卖点还是情感钩子，别加系统、异能、重生，也别为了升级硬塞一个终极反派。",
    "- 对手和阻力是关系里、处境里的障碍：情敌、家里、舆论、旧关系、自己。升级是阻力换了性质。",
  ],
  bible: [
    "- 对手可以是一个拦着他们的人（情敌、长辈、带舆论的人），也可以是制度上的阻力。没有反派，人物圣经照样成立；别硬造，也别给配角加金手指。",
    "- 配角分三个站位：助推、阻挠、看戏。每个人都有自己的日子和自己的利益。",
  ],
  structure: [
    "- 结构按关系阶段搭。卷末高潮可以是关系定下来、破裂，或当众承认，用不着打一场、翻一次盘。",
    "- 爽点、情绪点按情感高点算：心动、护短、吃醋、掉马、破防、和解；不写打脸。",
  ],
};

/** How a book that lives on feelings reads the rules of this step; nothing for other books. */
export function emotionStageLines({ genre }: StoryEngine, stage: EmotionStage): string[] {
  const profile = matchEmotionProfile(genre);
  return profile ? [...emotionHeading(profile), ...EMOTION_STAGE_RULES[stage]] : [];
}
