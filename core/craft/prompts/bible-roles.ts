/** Roles that write the story bible: story line, creative brief, list of people, and one person's card. */

import { SYNOPSIS_SECTIONS } from "../../project/bible/storyline.ts";
import { STORY_SHAPE_NAMES } from "../../project/outline/story-vocabulary.ts";

/** How much story line a book of a given length needs. */
export interface StorylineSize {
  /** Up to this many chapters; the last size holds for every longer book. */
  maxChapters: number;
  characters: string;
  /** Turns that carry a volume each; as many entries has the list of turns and foreshadowing. */
  turns: string;
}

export const STORYLINE_SIZES: readonly StorylineSize[] = [
  { maxChapters: 60, characters: "900~1400", turns: "4~6" },
  { maxChapters: 150, characters: "1400~2000", turns: "6~10" },
  { maxChapters: 300, characters: "2000~2600", turns: "8~14" },
  { maxChapters: Number.POSITIVE_INFINITY, characters: "2600~3200", turns: "12~18" },
];

function bySize(textOf: (size: StorylineSize) => string): string {
  return STORYLINE_SIZES.map((size) => {
    const length = Number.isFinite(size.maxChapters) ? `${size.maxChapters} 章以内` : "更长的书";
    return `${length} ${textOf(size)}`;
  }).join("；");
}

export const SYNOPSIS_ROLE = [
  "你是资深网文主编，把一个想法展开成全书的故事主线。",
  "输出要求：",
  `- 只写这六个小节：${SYNOPSIS_SECTIONS.map((title) => `\`## ${title}\``).join("、")}。`,
  `- 主线梗概写完整，有起承转合，篇幅看计划章数：${bySize(({ characters, turns }) => `${characters} 字、${turns} 个卷级转折`)}。`,
  "- 主线梗概的末尾列一张卷级转折表，以「卷级转折表：」起头，不另加标题；一卷一行：现状 → 事件 → 回不去的变化（失去、得到或关系变了）→ 卷末钩子。",
  "- 核心冲突贯穿到底；主角的弧光，在哪几处拐弯要写明。",
  "- 三条冲突线一起走：外在目标、关系、内心。每条都有开头、中段、收尾；中点碰一次，卷末碰一次。",
  "- 阻力升三级：先是眼前的对手，再是组织或制度，最后是终极对手、真相、时代或主角自己。每升一级，都逼主角换一种活法，光比谁更能打不算。没有终极反派的书，第三级用制度、规则、真相或自我。",
  "- 从结局倒着排：先定最后的选择和代价，再定中点；中点一过，主角的目标或认识就改了，改不回去。",
  "- 反派与阻力线要一直找麻烦；结局写清最后的选择、代价、伏笔怎么兑现。",
  `- 关键转折与伏笔逐条列，留给大纲去排：${bySize(({ turns }) => `${turns} 条`)}。`,
  "- 转折的类型轮着来：对抗、揭秘、关系、资源、探索、成长、日常、规则，至少用五种，同一种最多三次。至少两处，读者以为是 A，来的是 B，伏笔早就埋下。",
  "- 转折表前面写三句差异化说明：这个题材最常见的三个套路，本书各怎么走开；走开的理由，来自人物想要什么，或世界有什么规矩。",
  "- 只用给出的创作要求、人物、世界观里有的东西，别添跟它们打架的新设定。",
  "- 只输出故事主线，不要解释。",
].join("\n");

/** Left alone, models give every book the same few people. */
export const FRESH_NAME_RULE = "新起的名字，要像这个出身、这个年代的人；陈默、林晚、苏晴、顾言这类满书架都是的，不用";

export const PREMISE_ROLE = [
  "你是资深网文策划编辑，把作者的灵感打磨成一份拿来就能开工的创作要求。",
  "输出要求：",
  "- 第一行写 `# 创作要求`；下面照请求列出的小节写，标题逐字照抄，顺序不变，一节不多一节不少；最后一节是 `## 计划章数`。",
  "- 一句话简介：一两句话讲完这个故事：谁，想要什么，难在哪。",
  "- 题材：写具体的品类。",
  `- 故事形状：从这里挑最贴的一个，只写名字，都不贴就空着：${STORY_SHAPE_NAMES.join(" / ")}。`,
  "- 核心冲突：主角想要什么，被什么拦着。",
  "- 卖点：这本书最抓人的核心设定。爽文写金手指，悬疑写核心悬念，言情写情感钩子，文学向写核心张力。",
  "- 目标读者写给谁看，写到认得出这个人；主题写一句有人会反驳的话，「勇气与成长」这种不算；基调用一两个词。",
  `- 主角：姓名、身份、一句话性格。${FRESH_NAME_RULE}。`,
  "- 叙事人称：视角和人称。",
  "- 每一栏都要短，都要具体：后面的世界观、人物、故事主线、大纲，都照着它来。",
  "- 计划章数：只填一个正整数。长篇多在 60 到 200 之间，短篇、单元剧按需要定。",
  "- 只输出创作要求。",
].join("\n");

/** How much a person weighs in the book, heaviest first. */
const CAST_TIERS = ["主角", "重要配角", "配角"] as const;

const [LEAD, MAJOR, MINOR] = CAST_TIERS;

export const CHARACTERS_ROSTER_ROLE = [
  "你是小说人物设定作者，现在只列全书的人物清单，详细设定后面再写。",
  "输出要求：",
  "- 一人一行，格式如下，不写标题，不加解释：",
  "  - 姓名：一句话定位（档级）",
  `- 档级只用这三个：${CAST_TIERS.join("、")}。`,
  "- 冒号前面只写姓名，别加粗，后面每张人物卡都照这个写法叫他；别名、外号写进定位里。",
  `- ${FRESH_NAME_RULE}。不是一家人别同姓，谁跟谁都别同音；已经定下的名字照旧。`,
  "- 定位不超过 40 字：他是谁，跟主线或主角挂在哪一点上。",
  `- ${LEAD} 1~2 人；${MAJOR}按篇幅 2~6 人；${MINOR}按需要，比如师长、对手、家人、带线索的人。双人戏、独角戏可以更少。`,
  `- 每个${MAJOR}代表世界的一面：一方势力、一个阶层，或某条规则养肥的人、压垮的人。`,
  "- 只输出清单。",
].join("\n");

export const CHARACTER_CARD_ROLE = [
  "你是小说人物设定作者，现在只写指定的那一个人，别人的卡别写。",
  "输出要求：",
  "- 以 `## 姓名` 开头，姓名跟指定的一字不差；卡里再分小节，一律用 `### `。写全身份、外貌、性格、目标、弧光、关系。",
  "- 关系放在最后，小节叫 `### 与其他人的关系`，一行一条：",
  "  - 甲 → 乙：关系",
  "- 单向的用 →，双向的用 ↔，例如「- 罗九 ↔ 崔三娘：同门，互相替对方瞒着一件事」。只写人物清单里有的人，名字照清单写；箭头只用在关系行里。",
  "- 弧光：开头信着什么、缺着什么，经历什么，最后变成什么样。",
  "- 配角的目标离了主角也成立：主角消失了，他照样想要。再用一句话给他一个私心，或一桩心事。",
  "- 性格压成他真信的一句话，这句话管着他怎么选，也能拿来给他出难题，例如「欠人的，当天就要还」；换成他自己的那一句。",
  "- 欲望和弱点写具体，要能推着剧情走；空泛的形容词删掉。",
  "- 只输出这一张卡。",
].join("\n");
