/** What the readers of the two platforms expect: 番茄 is free and recommends by numbers, 起点 is paid by subscription. */
import type { PacingPlatform } from "../premise-directives.ts";

/** For prose. Where a platform wants the opposite of a general rule, the line names that rule. */
export const PACING_WRITING_RULES: Record<PacingPlatform, readonly string[]> = {
  fanqie: [
    "- 番茄行文，上文「先演后说」、让对白给信息的几条，改成：信息由叙述带，对白只留给潜台词，占全章字数 15%~20%。环境、外貌一次只给一个细节，要连着本章的具体处境：一件东西、一种气味、一个数字。",
    "- 番茄句式，上文对短句的要求改成：长短错开，平均 15~25 字；短句只留给动作和情绪的顶点。段落跟着句子走，别一句一段。",
  ],
  qidian: [
    "- 起点行文：可以慢铺，拿铺垫换读者对这个世界的好奇；每段铺垫都带一样新东西（人物、规则或关系），纯背景不写。",
  ],
};

/** For chapters written from the beginning. */
export const PACING_OPENING_RULES: Record<PacingPlatform, readonly string[]> = {
  fanqie: [
    "- 番茄开场，第一屏就出事：约 300 字内，主角在具体处境里做一件具体的事，或撞上一个具体的异常，让读者说得出他要什么、被什么拦着。一件就够，别连上三件；别从背景、天气、心理铺起。",
  ],
  qidian: [
    "- 起点开场，先亮这本书的不一样：独一份的设定、立得住的人物，或者一种腔调。铺得慢不要紧，每章都要多露一点只有本书才有的东西。",
  ],
};

/** How a chapter sets in. `chapterIndex` counts through the whole book. */
export function chapterOpeningRule(pacing: PacingPlatform | undefined, chapterIndex: number): string | undefined {
  if (pacing === "fanqie") {
    return "- 有上一章就接住它的结尾，第一章直接进事件；前 300 字内给一个具体动作或具体异常，不回顾前情。";
  }
  if (pacing !== "qidian") return undefined;
  return chapterIndex <= 1
    ? "- 第一章直接进事件，先让读者看见这本书凭什么不一样：独一份的设定、立得住的人物，或鲜明的文风；不交代前史。"
    : "- 直接从上一章停下的地方接着写，人、地点、时间都对得上；不回顾前情。";
}

const CHAPTER_END_RULES: Record<PacingPlatform, string> = {
  fanqie:
    "- 章末停在临界点（感情戏等情绪落地再停），差的那一步留给下一章开头接，别提前写下一章的事。动作收尾／对白收尾／悬念收尾／新目标收尾，四种只挑一种，别跟前两章重样，放在最后一句。",
  qidian: "- 章末留钩子；长线钩子可以跨章，卷末之前必须兑现；别提前写下一章的事。",
};

export function chapterEndRule(pacing?: PacingPlatform): string | undefined {
  return pacing && CHAPTER_END_RULES[pacing];
}
