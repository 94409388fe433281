/** The role that writes the world document: its rules follow from the sections the document will have. */

import { DEFAULT_WORLD_SECTIONS } from "../../project/bible/new-book-documents.ts";
import { isRealisticSetting } from "../genre/genre-matching.ts";

/**
 * Part of both coreConflict and corePressure. A role gets exactly one of the two, so the sentence
 * appears once.
 */
const ENGINE_RULE =
  "它是全书冲突的发动机：跟创作要求里的核心冲突咬在一起，各小节都从它长出来，读者一句话就说得清这个世界。";

/**
 * Each rule is a single line of the prompt and must hold no line break, because the tests split
 * the role at newlines and compare whole lines. The keys of realisticSections must equal the
 * section titles exactly.
 */
export const WORLD_ROLE_LINES = {
  header: ["你是小说世界观设定作者。", "输出要求："],
  coreConflict: `- 整个世界围着一个核心矛盾搭：时代的不公或危机，比如阶层锁死、资源见底、天道压人，要直接压到主角头上。${ENGINE_RULE}`,
  corePressure: `- 世界里要有一股压在普通人身上的力：时代、阶层、家庭或机构，怎么逼着人做选择。${ENGINE_RULE}`,
  binding:
    "- 每条设定都要拴住剧情：要么生出冲突，要么限制主角；空话删掉。优先留一条顶两条用的设定，只交代信息的并进别的里去。",
  power:
    "- 力量体系先定顶：写死上限，后面不再冒出更高的境界。每一级要付什么代价，资源从哪来、怎么抢，都写明；主角拿到资源的路，就是剧情。",
  faction:
    "- 主要势力一般三家，单一场景的书可以更少。利益互相冲突，各有一个核心利益、一个致命弱点，主角能让它们互相牵制。",
  custom: "- 讲规则、讲关系的小节也要跟主角作对：这条规则、这层关系怎么压他，用它、破它各付什么代价。光当背景的不写。",
  realistic: [
    "- 时代、城市、行业、制度、常识都照现实来：别虚构国家、城市、门派、势力和规则体系，别写超自然的东西（创作要求里写明的除外）。机构可以用泛称，制度、流程、岗位要经得起内行看。",
    "- 家庭、单位、行业别写成游戏里的阵营，别给它们配核心利益和致命弱点；写它们平时怎么运转，怎么给主角压力，怎么捆住他。",
    "- 每条设定都落在叫得出名字的事实上：单位、职级、排班、房价、婚育、面子、闲话。别写议论时代的作文腔，别堆抽象名词。",
  ],
  realisticSections: new Map([
    [
      "时代背景",
      "- 时代背景：写清哪几年、几线城市，主角实际怎么过日子：住哪、怎么通勤、挣多少。至少两个细节，换个年代、换座城市就不成立。",
    ],
    ["行业与职业", "- 行业与职业：写这一行真实的流程、职级和潜规则，具体到能直接拿来写场景。"],
    ["社会与风俗", "- 社会与风俗：婚恋观、家庭和亲戚、职场风气、面子和闲话，各配一件压到主角头上的具体事。"],
    [
      "日常场景",
      "- 日常场景：给 3~4 个能反复用的具体地方，比如家里、单位、通勤路上、常去的店；每处带一个真实的、让人喘不过气的细节。",
    ],
  ]),
  footer: "- 只输出设定本身，不要解释",
} as const;

/** Every "## " section of the document becomes a card of its own, which a chapter gets only when it needs it. */
const NESTING_RULE = "- 小节里面再分层，用 `### ` 或列表，别再另起 `## `。";

/** Without `sections` the document gets the default ones. */
export function buildWorldRole(sections: readonly string[] = [], genre?: string): string {
  // An empty list falls back to the defaults just as a missing one does.
  const titles = sections.length > 0 ? sections : DEFAULT_WORLD_SECTIONS;
  const hasPower = titles.includes("力量体系");
  const hasFactions = titles.includes("主要势力");
  // The realistic rules forbid factions and rule systems, so a section for power or factions shuts
  // them out, whatever the genre. With 时代背景 and 主要势力, a 都市职场 book gets the faction rule and none
  // of the realistic ones.
  const realistic = !hasPower && !hasFactions && isRealisticSetting(genre);
  const hasOwnSections = titles.some((title) => !DEFAULT_WORLD_SECTIONS.includes(title));

  const lines: string[] = [
    ...WORLD_ROLE_LINES.header,
    `- 用 Markdown 输出，按 ${titles.map((title) => `\`## ${title}\``).join("、")} 组织`,
    NESTING_RULE,
    hasPower ? WORLD_ROLE_LINES.coreConflict : WORLD_ROLE_LINES.corePressure,
    WORLD_ROLE_LINES.binding,
  ];
  if (realistic) {
    lines.push(...WORLD_ROLE_LINES.realistic);
    // The rules come in the order of the titles, not of the map. A title without an entry adds
    // nothing; even "constructor" finds none, where a plain object would hand back an inherited
    // function.
    lines.push(...titles.flatMap((title) => WORLD_ROLE_LINES.realisticSections.get(title) ?? []));
  }
  if (hasPower) lines.push(WORLD_ROLE_LINES.power);
  if (hasFactions) lines.push(WORLD_ROLE_LINES.faction);
  // The realistic rules take the place of this one: with the same everyday sections, 都市职场 gets
  // those and 玄幻 gets this.
  if (!realistic && hasOwnSections) lines.push(WORLD_ROLE_LINES.custom);
  lines.push(WORLD_ROLE_LINES.footer);
  return lines.join("\n");
}
