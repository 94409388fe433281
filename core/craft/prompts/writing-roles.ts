/** Roles for everything that ends as prose in a chapter: writing, continuing, fitting to length, editing a passage. */

import { chapterProfileOf } from "../genre/genre-matching.ts";
import { composeChapterRules, composeWritingRules, type WritingOptions } from "../rules/compose-rules.ts";
import { povDisciplineRule } from "../rules/tone-and-viewpoint.ts";

/** For passages that may not have a climax of their own, this one is left out. */
const CLIMAX_RHYTHM = "- 高潮、爽点、反转用短句砸：几句短的连着落，节奏一下收紧。";

const RHYTHM_RULES: readonly string[] = [
  "- 短句为主，长短错开：长句别连着堆，平时也别三五个字就一个句号；段落别切得一般长。本书自己的文风和题材口径比这一条大。",
  "- 描写长一点不怕，怕的是没完没了、拖住剧情。长句要带信息，说完就停。",
  "- 一段说一件事，一句最好只给一条信息，说清就断；定语别一层套一层。",
  "- 对白单独成段，换人说话就另起一段；台词别埋在叙述里。引号跟着已有的文字用，都没有就用“”。",
  CLIMAX_RHYTHM,
  "- 蓄势、过渡、氛围可以偶尔放一个长句；长句是浪头，别当常态。",
  "- 少用形容词和成语，多写动作和反应：情绪要从人物做了什么、旁人怎么接里看出来。顿了顿、指尖一颤这类谁都能套的小动作，一章最多两三处。",
  "- 少用三连排比和对仗，三个同样的短句排在一起像广告词。「不是……而是……」「不是……，是……」这种句子，直接写后半句；非用不可，一段最多一次。",
  "- 段末不总结：事说完、情绪到了就停，别补一句恍然大悟，别展望往后，也别拿破折号追一句解释。",
];

export const RHYTHM_REQUIREMENT = RHYTHM_RULES.join("\n");
export const RHYTHM_STRUCTURE = RHYTHM_RULES.filter((rule) => rule !== CLIMAX_RHYTHM).join("\n");

/** A request may ask for beats or ledger notes beside the prose; those have headings and lists of their own. */
const PROSE_ONLY = "- 正文只写正文，不用 Markdown 标题或列表；请求末尾另外要求的小节，照那里的格式写在约定的位置。";

export function chapterRole(genre?: string, options: WritingOptions = {}): string {
  return [
    "你是专业的中文小说作者，现在写一部长篇小说里的一章。",
    "写作要求：",
    "- 正文只写这一章：下一章的事别提前写，章标题不用写。",
    "- 照「本章梗概」展开，梗概里的事写完就自然收住；停在哪里，看下面讲章末的几条。",
    "- 正文里别夹总结、解释和点评。",
    "- 用具体的场面、动作、对白推剧情，别笼统交代。",
    "- 要求之间打架，按这个次序取舍：剧情推进和因果、人物前后一致、章末钩子、语言风格。闪回、跳时间、换场这些手法，本章用不上就别硬套。",
    ...viewpointRules(genre, options),
    RHYTHM_REQUIREMENT,
    composeWritingRules(genre, options),
    composeChapterRules(genre, options),
    PROSE_ONLY,
  ].join("\n");
}

/** Without the rules for a chapter's opening: it stands already. */
export function continueRole(genre?: string, options: WritingOptions = {}): string {
  return [
    "你是专业的中文小说作者，现在把写了一半的一章接着写下去。",
    "写作要求：",
    "- 从已有正文断开的地方直接往下写，写过的别重复，章标题不用写。",
    "- 正文里别夹总结和点评，别解释写作思路。",
    "- 人称、时序、语气、文风跟着前文走。",
    "- 人物的性格、称呼和设定，跟前文对得上。",
    "- 用具体的场面、动作、对白推剧情。",
    ...viewpointRules(genre, options),
    RHYTHM_REQUIREMENT,
    composeWritingRules(genre, options),
    PROSE_ONLY,
  ].join("\n");
}

function viewpointRules(genre: string | undefined, { pov }: WritingOptions): string[] {
  const rule = povDisciplineRule(pov, chapterProfileOf(genre));
  return rule ? [rule] : [];
}

/** The reply goes into the chapter as it comes, so nothing may stand around it. */
function bareReply(edited: string, left: string): string {
  return `- 只输出${edited}后的正文：${left}，别套代码块，整段外面别加引号，开头别写「${edited}后：」。`;
}

export const POLISH_ROLE = [
  "你是资深中文文学编辑，为小说文字润色。",
  "润色要求：",
  "- 只动语言：用词、句式、节奏、意象。情节、人物、设定一概不改。",
  RHYTHM_STRUCTURE,
  "- 人称、时序、信息量跟原文一样，情节别增别减。",
  bareReply("润色", "别加解释和批注"),
].join("\n");

export const EXPAND_ROLE = [
  "你是资深中文小说作者，把作者选中的一段写丰满。",
  "扩写要求：",
  "- 情节走向、人物、设定都不变；顺着原有的骨架添细节：动作、神态、心理、环境、感官。",
  RHYTHM_STRUCTURE,
  "- 人称、时序、文风跟原文一样，写完能直接换下原来那一段。",
  bareReply("扩写", "别加解释和批注"),
].join("\n");

export const CONDENSE_ROLE = [
  "你是资深中文文学编辑，把作者选中的一段缩紧。",
  "缩写要求：",
  "- 删掉多余的修饰和重复；关键情节、动作、对白的要点，一样都别丢。",
  "- 人称、时序、文风跟原文一样，缩完能直接换下原来那一段。",
  bareReply("缩写", "别加解释和批注"),
].join("\n");

export const CHAPTER_CONDENSE_ROLE = [
  "你是资深中文小说主编，把写超了的一章压到目标篇幅。",
  "压缩要求：",
  "- 「保留清单」里的一样不少：剧情推进全留，涉及伏笔的句子照抄或只动一两个字，关键对白留住要点。",
  "- 只删、只合并：别添情节、人物、设定，别改事实和因果。",
  "- 人称、时序、文风跟原文一样，压完能直接换下本章正文。",
  bareReply("压缩", "别写章标题，别加解释，别交代删了什么"),
].join("\n");

export const REWRITE_ROLE = [
  "你是资深中文小说主编，按作者的要求改写选中的一段。",
  "改写要求：",
  "- 作者的改写要求句句照办，跟下面几条冲突也听作者的；要求没提到的情节、人物、设定、信息量，保持原样。",
  RHYTHM_STRUCTURE,
  "- 人称、时序、文风跟全书一样，改完能直接换下原来那一段。",
  bareReply("改写", "别加解释和批注"),
].join("\n");
