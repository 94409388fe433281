/** What a genre asks of the whole book: romances in every system prompt, the others where a story's engine is designed. */
import {
  type EmotionGenreId,
  emotionGenreOf,
  type MechanismGenreId,
  mechanismGenreOf,
} from "../genre/genre-matching.ts";
import type { Relationship } from "../premise-directives.ts";

/** Rules are stored without a bullet; the sections add it. */
interface GenreRegister<Id extends string> {
  /**
   * Has to equal the key under which the register stands: the mapped types of the two tables below
   * tie them together, so a mismatch doesn't compile.
   */
  id: Id;
  /**
   * Ends up in the section's heading, so the model reads it too. The emotion heading adds 情感驱动 by
   * itself; the mechanism heading adds nothing, and there the label has to say what kind of
   * mechanism the genre uses.
   */
  label: string;
  /**
   * Keeps its order in the prompt. The bullet goes before the whole string, so a rule has to stay
   * on one line.
   */
  rules: readonly string[];
}

export type EmotionGenreProfile = GenreRegister<EmotionGenreId>;
type MechanismGenreProfile = GenreRegister<MechanismGenreId>;

/**
 * A genre id that is added to `EmotionGenreId` without an entry here doesn't compile, so an id
 * that was matched leads to a register.
 */
export const EMOTION_GENRE_PROFILES: { [Id in EmotionGenreId]: GenreRegister<Id> } = {
  "period-romance": {
    id: "period-romance",
    label: "古代言情",
    rules: [
      "主线是在礼法和内宅里站稳脚跟，加上两个人的情感拉扯，一头牵着另一头：只有宅斗没有关系，或只有情爱没有处境，都立不住。",
      "反派可以没有：阻力多半来自制度（礼法、嫡庶、指婚）和家族利益，对手可以是情敌、长辈，不必安一个终极反派。",
      "金手指可有可无：重生先知、现代知识是添头；没有，就靠信息差和识人往前走。",
      "「爽点」按情绪高点算：洗冤、当众反击、被看见、被选中、和解或决裂；每 2~3 章变一次关系或处境。",
      "各卷靠关系和处境一级级往上走：先内宅，再家族，再朝堂；别靠敌人变强。",
    ],
  },
  era: {
    id: "era",
    label: "年代文",
    rules: [
      "主线是把日子过好，连着感情和家里人；推着人走的是生计和年代的变化，鸡毛蒜皮里写利益，也写人情。",
      "反派可以没有：阻力来自当时的政策和规矩、穷、家里偏心、街坊闲话，别硬造坏人。",
      "金手指可有可无：空间、重生、先知都行；没有，踏踏实实过日子也能写。",
      "「爽点」按生活和情感的高点算：日子变好、洗冤、护住家人、被认可；每 2~3 章变一次处境或关系。",
      "各卷跟着年代和家里的阶段往前走：分家、应考、进城、做买卖；别靠换新敌人。",
    ],
  },
  romance: {
    id: "romance",
    label: "现代言情",
    rules: [
      "主线是感情线，按相遇、绑定、试探、破裂、和解或彻底分开往前走；事业、打脸只做副线。",
      "反派可以没有：阻力来自情敌、长辈、舆论、利益相关的人、旧关系，或当事人自己心里那道坎；别为了冲突造一个幕后黑手。",
      "金手指可以没有：卖点是情感钩子，一个够强的关系设定，加上信息差、身份差或能力差；系统、异能、重生别硬塞。",
      "「爽点」按情绪高点算：心动、护短、吃醋、掉马、当众承认、崩溃、和解；每 2~3 章至少变一次关系，每卷收在一次关系转折上。",
      "各卷换的是关系阶段和阻力来源，阻力一卷比一卷大；别靠换地图、换敌人、数字变大。",
    ],
  },
};

/** For topic development: where a story's special power comes from, what it costs, who resists, how volumes rise. */
export const MECHANISM_GENRE_PROFILES: { [Id in MechanismGenreId]: GenreRegister<Id> } = {
  xianxia: {
    id: "xianxia",
    label: "修仙 / 仙侠：机制多为设定型",
    rules: [
      "机制先考虑设定型：灵根、体质、本命法宝、长生、福地，都是身份和处境，别当消耗品用。可以无代价，也可以把代价放进处境；别一上来就写折寿反噬。",
      "要写代价，就落在道心和因果上：心魔、天劫、寿元账、因果债。「用一次头晕半天」这种限制不算代价。",
      "压力从外面来：寿元长短带来的离别、大能觊觎、宗门规矩、天道因果、飞升名额。",
      "对手和升级跟着境界、势力走：先是同辈天骄，再是长老、宗主，再是皇朝、上界。变的是谁够得着他，别只换个反派名字。",
      "各卷靠突破、地图上升、寿元与因果账推进；爽点落在越阶、手里多出来的寿元、道心突破、丹方法宝领先一步。",
    ],
  },
  xuanhuan: {
    id: "xuanhuan",
    label: "玄幻 / 奇幻：设定型与资源型各半",
    rules: [
      "机制走设定型（血脉、神体、武魂、天赋），或走资源型（功法、奇火、传承）。设定型可以无代价，靠世界规则和势力压力来托住。",
      "要写代价，就写力量反噬（血脉燃烧、神魂透支），配一条恢复曲线，别一章一个样。",
      "压力来自家族、宗门、位面秩序和同辈天骄；升级时，势力层级和天赋一起往上抬。",
      "各卷地图和境界双升；爽点是碾压同辈、越阶而战、夺宝、立威。",
    ],
  },
  suspense: {
    id: "suspense",
    label: "悬疑 / 灵异 / 规则怪谈：机制是信息型",
    rules: [
      "机制是信息型：看见、听见、回放、推演。代价就在「知道」里：被规则标记、被凶手察觉、精神磨损。",
      "限制写死：什么看得到，什么看不到，怎么触发。规则怪谈把条款定下来，让主角拿条款反制定规矩的人。",
      "对手是案子、规则或幕后的人；升级是谜更深、认知再反转一次，别靠反派变强。",
      "各卷靠真相一层层揭、规则一级级升来推进；爽点是推理闭环、借规则反杀、翻盘。",
    ],
  },
  history: {
    id: "history",
    label: "历史 / 军事 / 权谋：机制是信息差",
    rules: [
      "机制是信息差、先知或现代知识，一般没有超自然代价。先知只管到穿越那一刻，往后的事，主角跟别人一样不知道。",
      "代价在局势里：暴露、被猜忌、站错队的风险、错过时机。",
      "对手是政敌、敌国、制度、粮草和军心；升级是官职、权力、战争规模往上走。",
      "各卷靠局势和身份推进；爽点是谋略、翻盘、用人、改写历史，别靠单挑。",
    ],
  },
  infinite: {
    id: "infinite",
    label: "无限流 / 游戏 / 副本：机制是规则型",
    rules: [
      "机制要能写成规则条款：冷却、次数、兑换价。代价最好明码标价：积分、寿命、队友。",
      "限制就是规则条款和副本设定；主角可以钻空子，钻了要付账。",
      "对手是副本设计者、别的玩家，或规则本身；升级是副本更难、规则更复杂。",
      "各卷靠副本层级和队伍结构推进；爽点是破解规则、极限通关、反杀设计者。",
    ],
  },
  scifi: {
    id: "scifi",
    label: "科幻 / 赛博 / 星际：机制是技术型",
    rules: [
      "机制要有技术来源（硬件、能源、权限），受物理和协议限制。",
      "代价落在资源和伦理上：能源、带宽、让出去的人性、公司要担的责任。",
      "对手是公司、文明或物理定律；升级是技术代差和权限层级。",
      "各卷靠技术跃迁和文明尺度推进；爽点是代差碾压、破解、接管，别靠拳脚。",
    ],
  },
  realistic: {
    id: "realistic",
    label: "现实 / 职场·校园·竞技：机制是能力与处境",
    rules: [
      "机制是专业本事、信息差，或处境里的筹码：医术、教学、行业经验、懂规矩。可以完全没有金手指；系统、签到、重生别硬塞。",
      "要写代价，就落在职业和关系上：名声、编制、师徒情分、家里的指望、熬坏的身体；别写折寿。",
      "对手是制度、上司、同行、家长、舆论；升级是职级、资源、话语权，别靠反派变强。",
      "各卷按处境的阶段推进：入学、转正、升职、调动；爽点落在被看见、扳回一局、拿到该得的。",
    ],
  },
  urban: {
    id: "urban",
    label: "都市 / 异能 / 系统流：机制常为无代价设定型",
    rules: [
      "系统、签到、先知、重生，常见的就是无代价设定；纯爽文用不着代价，冲突从漏洞、阶层、暴露的风险里来。",
      "要写代价，就记现实的账：钱、健康、关系、被组织盯上；别写玄幻式的折寿。",
      "升级带出来的是组织、资本、定规则的人和社会地位，别靠战力数字。",
      "各卷靠资源、身份、信息差推进；爽点是打脸、护短、逆袭、闷声发财。",
    ],
  },
};

/**
 * Goes behind the other rules, since its 上面 points at the lines above it. It changes how they are
 * read and replaces none, so what they say of resistance, payoffs and volumes still holds without
 * a couple.
 */
const NO_CP_READING =
  "本书没有 CP：上面讲爱情、感情线的各条，一律改读成主角的位置、选择和其他关系的变化；事业也可以当主线。";

/**
 * Undefined when `emotionGenreOf` finds no id; `emotionProfileSection` takes that and gives "".
 */
export function matchEmotionProfile(genre?: string): EmotionGenreProfile | undefined {
  const id = emotionGenreOf(genre);
  return id && EMOTION_GENRE_PROFILES[id];
}

/**
 * Neither this nor `matchEmotionProfile` looks at the other's result, so a caller that wants a
 * single register has to choose between them.
 */
export function matchMechanismProfile(genre?: string): MechanismGenreProfile | undefined {
  const id = mechanismGenreOf(genre);
  return id && MECHANISM_GENRE_PROFILES[id];
}

/** "" without a profile. The section overrides the rules of the role it follows, so it must know of a book without a couple. */
export function emotionProfileSection(profile: EmotionGenreProfile | undefined, relationship?: Relationship): string {
  if (!profile) return "";
  // Copies the rules before adding to them: a push onto `profile.rules` would leave the line in
  // the shared table, for books with a couple as well. For era with "no-cp", five rules become
  // six, and the section has seven lines with its heading.
  const rules = relationship === "no-cp" ? [...profile.rules, NO_CP_READING] : profile.rules;
  // The precedence has to be spelled out in the prompt, since nothing here takes out the general
  // rules that this section contradicts.
  const heading = `## 题材口径（${profile.label}：情感驱动；与角色说明里的通用网文准则冲突时以本节为准）`;
  return [heading, ...rules.map((rule) => `- ${rule}`)].join("\n");
}

/** No lines without a profile. */
export function mechanismProfileSection(profile: MechanismGenreProfile | undefined): string[] {
  // The empty first string becomes a blank line before the heading once the lines are joined. For
  // xuanhuan with its four rules that makes six strings.
  return profile ? ["", `## 题材口径（${profile.label}）`, ...profile.rules.map((rule) => `- ${rule}`)] : [];
}
