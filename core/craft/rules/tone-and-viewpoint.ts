/** Rules that follow from three of the author's choices: how dark the book is, whose eyes it sees with, and no romance. */
import type { ChapterProfileId } from "../genre/genre-matching.ts";
import type { PacingPlatform, Relationship, Tone } from "../premise-directives.ts";

const DARK_TONE_RULES: readonly string[] = [
  "- 世界的暗面不归主角管：环境、制度、人心里的坏，不会因为主角赢了一场就自己变好。",
  "- 赢要付账：赢下一样，就丢掉、欠下或暴露另一样。白来的爽不写。",
  "- 赢完还有新的损失：每次兑现都拖着后果和余波，胜利当不了终点。",
];
const FANQIE_DARK_RULE = "- 番茄上写暗黑，兑现照样要给，走先虐后爽：先让读者疼，再给喘一口气；没有代价的打脸不写。";

const ENSEMBLE_VIEWPOINT_RULE =
  "- 群像的视角纪律：按场景换视角，一场戏只跟一个人；换人要空一行或另起小节，同一段里别从一个脑袋跳进另一个。视角人物不知道的，叙述别替他解释。";
const LIMITED_VIEWPOINT_RULE =
  "- 视角纪律：只写视角人物看得见、听得到、想得到的。他不在场的戏不写；别人的心思，只能从脸色、动作、话里猜；他不知道的，叙述别替他解释，尺度跟「本章知情边界」一样。背着他发生的事，他后来怎么得知就怎么写。";
const OMNISCIENT_VIEWPOINT_RULE = "- 全知要克制：几个人的心里都可以进，但一场戏只跟一个人，一段里别连跳三个脑袋。";

const NO_CP_RULE = "- 本书可以没有爱情，不用配 CP；主角跟盟友、对手、家人、同伴的关系照样要变，别硬塞感情线。";

export function darkToneRules(tone?: Tone, pacing?: PacingPlatform): readonly string[] {
  if (tone !== "dark") return [];
  return pacing === "fanqie" ? [...DARK_TONE_RULES, FANQIE_DARK_RULE] : DARK_TONE_RULES;
}

/** `pov` is the premise's 叙事人称. A plain third person needs no rule of its own. */
export function povDisciplineRule(pov: string | undefined, profile: ChapterProfileId): string | undefined {
  if (!pov) return undefined;
  if (/限知|第一人称|内聚焦|跟随/.test(pov)) {
    return profile === "ensemble" ? ENSEMBLE_VIEWPOINT_RULE : LIMITED_VIEWPOINT_RULE;
  }
  return /全知|上帝视角/.test(pov) ? OMNISCIENT_VIEWPOINT_RULE : undefined;
}

/** A romance without a couple has a profile of its own and needs no further word. */
export function noCpRuleLines(profile: { id: ChapterProfileId }, relationship?: Relationship): readonly string[] {
  return relationship === "no-cp" && profile.id !== "emotion" ? [NO_CP_RULE] : [];
}
