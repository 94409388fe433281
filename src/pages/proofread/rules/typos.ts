/** Words that are often written wrong. Chinese has no gaps between words, so each may also stand across two right ones. */
import { beginsWord } from "../../../../core/text/ordinary-words.ts";
import { wordSearch } from "../../../../core/text/word-search.ts";
import type { ProofFinding } from "./finding.ts";

/** Wrong→right. */
const PAIRS = `
按装→安装 必竟→毕竟 辩别→辨别 辩认→辨认 沉缅→沉湎 重迭→重叠 粗旷→粗犷 渡假→度假 防碍→妨碍 幅射→辐射 告磬→告罄 侯车→候车
急燥→急躁 既使→即使 简炼→简练 骄健→矫健 竣岭→峻岭 兰球→篮球 临摩→临摹 流览→浏览 迷团→谜团 描摩→描摹 磨菇→蘑菇 气慨→气概
牵就→迁就 轻篾→轻蔑 入场卷→入场券 闪铄→闪烁 松驰→松弛 祟高→崇高 通谍→通牒 突如奇来→突如其来 推祟→推崇 无耐→无奈 陷井→陷阱
消弥→消弭 严竣→严峻 以经→已经 已后→以后 因该→应该 膺品→赝品 针贬→针砭 针炙→针灸 震憾→震撼 中流抵柱→中流砥柱
自抱自弃→自暴自弃 走头无路→走投无路 编篡→编纂 病入膏盲→病入膏肓 不径而走→不胫而走 草管人命→草菅人命 穿流不息→川流不息
出奇不意→出其不意 鬼鬼崇崇→鬼鬼祟祟 金榜提名→金榜题名 默守成规→墨守成规 沤心沥血→呕心沥血 迫不急待→迫不及待 趋之若骛→趋之若鹜
如火如茶→如火如荼 声名雀起→声名鹊起 谈笑风声→谈笑风生 英雄倍出→英雄辈出 再接再励→再接再厉 责无旁代→责无旁贷 萎糜不振→萎靡不振
相形见拙→相形见绌 一愁莫展→一筹莫展 一如继往→一如既往 随声附合→随声附和 做为→作为
`;

const TYPO_PAIRS: ReadonlyMap<string, string> = new Map(
  PAIRS.trim()
    .split(/\s+/)
    .map((pair) => pair.split("→") as [string, string]),
);

/**
 * Neighbours with which the two characters belong to other words: 可以|经过, 毫无|耐心. Before the bar those in front,
 * behind it those that follow.
 */
const RIGHT_BESIDE: Readonly<Record<string, string>> = {
  以经: "可所难足得予加给何借是聊|验营理济典费书商文脉络纪销常历久义世略史筵纶纬贸籍术幢幡咒忏阁堂匣卷方邦穴痛期血由制",
  做为: "样么此所叫当少看算认称|了何什主期止妙宜难祸虎非",
  已后: "早而得|悔退撤来继仰怕知背颈脚腿方院脑发移劲患半附跃跳缩倾翻顾路门翼宫卫军队援排续天行世备盾晌力台期母招手",
  无耐: "|心性力用药久磨火寒旱酸热湿压高低燃腐蚀击脏碱穿战乏饥",
  按装: "巡|备置甲修饰束扮作载填药入弹箱货订配卸潢运睡懂病聋傻疯死神醉样殓船裹裱",
  必竟: "未不何想势务谅亦终|全于",
  兰球: "荷楼波芬尔格克西米斯玉木小阿花|",
  辩认: "争申答控分狡诡抗巧雄激强善廷论|为罪错输定账理",
  辩别: "争申答控分狡诡抗巧雄激强善廷论|",
  迷团: "球鬼昏低歌影书沉痴戏车军棋舞|战购结扇团员长圆聚体队",
  侯车: "诸王公夏|驾马队上里前停旁厢窗帘轮辇骑裂夫中内外后仗辕架盖",
  临摩: "面来降光濒亲驾莅照登|擦托天洛尼云崖诘诃",
  松驰: "轻青赤苍劲雪|援马骋名往行向入出过道",
  气慨: "|然叹应允当世",
  通谍: "精私普串互暗|报战员子者影探网",
  幅射: "一两几巨二三四五六七八九十这那每某整半|雕日虎鹿猎柳戟箭雁",
  渡假: "过偷引摆飞横普强|装扮冒意如山借丹婴",
  陷井: "深缺塌坍凹沉沦攻连身|底口盖壁陉水沿栏",
  沉缅: "|怀甸北因铃想",
  简炼: "玉竹木书骨石古灵|丹器制化金铁钢药气体魂神宝剑尸法血",
  消弥: "取|漫补留撒散勒天",
  针炙: "金银毒|烤热",
  编篡: "主总合|改位权夺弑",
  急燥: "|热火湿痒渴意",
  防碍: "以提海边城布|于手事脚眼难口",
  骄健: "天|步壮",
  竣岭: "告完|南北东",
  祟高: "邪鬼作妖|",
  轻篾: "年|匠条片刀席笼",
  入场卷: "|起入走着来去动土",
  膺品: "荣服|德行学",
  重迭: "惨严沉|代起迭次出有",
  流览: "风名|胜",
  描摩: "素白扫|托天擦尼崖诃",
  针贬: "|为斥低官值谪入损",
  告磬: "|声音",
  震憾: "地|事",
  闪铄: "|金石",
  磨菇: "折琢打研|凉粉",
  金榜提名: "白|奖",
  一如继往: "|开圣",
  谈笑风声: "|雨鹤",
};

/** Right as they stand, though neither neighbour alone tells it. */
const RIGHT_PHRASES = [
  ..."以经天纬地 以经解经 以经注经 以经证史 以经断狱 以经决狱 以经断案 以经取士 以经手人 以经办人".split(" "),
  ..."不做为好 必竟其功 必竟其志 必竟其业 必竟其全 必竟此功 必竟此业 必竟先师之志 必竟先帝之志 已后会无期".split(" "),
];

const CLAUSE_START = "(?<=^|[，。！？；：、…—“‘「『（\\s])";
const CLAUSE_END = "(?=$|[，。！？；：、…—”’」』）\\s])";
const WITHIN_CLAUSE = "[^，。！？；：、…—”’」』）\\s]";

/** Behind 已经. */
const USUAL_VERBS =
  "出逼突决答布超达抵跨踏闯冲杀败胜输赢破碎裂塌倒站坐躺起进恢消发安放关打拿拔追赶逃跑飞落升降涨凉红湿干满空乱疯累饿渴深亮暗黑习换派留失尽闭等耗结筑凝修确同拒查找猜熟昏醉毁灭病伤";

/** 你去做|为师便放心了, 只做|为国为民的事, 我做|为你好的事: somebody does it for another's sake. */
const FOR_SOMEBODY = `(?!${WITHIN_CLAUSE}{1,8}的(?:事|决定|选择)|师[^父傅尊兄姐弟妹门长叔伯]|父[^亲母辈]|娘[^亲家]|兄[^弟长]|人[不所处作]|[国民][为请杀]|[官善恶][者的之]|奴为|上策|好(?![友人朋兄])|佳|数不)`;

/**
 * Two right words meet so often in these that each place has to prove the slip. 以经 may stand before any verb (以经教子),
 * 做为 before whatever is done for somebody's sake, 侯车 behind the title of every marquis.
 */
const SLIP_ONLY_IN: Readonly<Record<string, RegExp>> = {
  以经: placePattern(
    "以经[是没不被在到很能可够完走去死停睡醒冷迟忘听看想感把将让]",
    // 以|经查实的罪证
    `以经[${USUAL_VERBS}](?!${WITHIN_CLAUSE}{0,12}的)`,
    "以经(?:有(?!司)|无(?!数)|来(?!往)|离(?!火)|太[晚迟多久]|快[要到]|知[道晓]|变[成得]|成[为了]|炼成|准备|开始|明白)",
    "以经(?:学[会成到过完]|年[过近老满]|[一两三四五六七八九十几百]+[岁点更])",
    `以经${WITHIN_CLAUSE}{1,10}了${CLAUSE_END}`,
  ),
  做为: placePattern(
    `(?:${CLAUSE_START}|(?<=[把将被]${WITHIN_CLAUSE}{1,8}))做为${FOR_SOMEBODY}`,
    `(?<=[我你他她们])做为${FOR_SOMEBODY}`,
    // 敢做|为一方百姓请命的官
    `做为(?:一(?![方家国己])|${CLAUSE_END})`,
  ),
  已后: placePattern(
    `${CLAUSE_START}已后`,
    "(?<=[此今天年月日时刻辰周岁往自那这大])已后",
    `已后(?:[再就我你他她要才便还谁的]|会(?!有期)|不[许再会能要准]|${CLAUSE_END})`,
  ),
  按装: placePattern(`按装(?:[了一过机门窗灯锁]|上(?![车船])|[好完](?!的)|${CLAUSE_END})`),
  侯车: placePattern("侯车(?:[室厅亭棚区]|站(?!在)|大厅)", `(?<=在)侯车${CLAUSE_END}`),
  兰球: placePattern(`${CLAUSE_START}兰球`, "(?<=[打玩投抢传运抱拍练看会个只颗的])兰球"),
  陷井: placePattern(`${CLAUSE_START}陷井`, "(?<=[入进到个处道的设布挖踩了下成是为这此种有关心中])陷井"),
  辩认: placePattern("辩认"),
  简炼: placePattern("(?<=[言语字笔词话句辞章洁])简炼", "简炼[的地而明有]"),
  祟高: placePattern("(?<=[最更无])祟高", "祟高[的地理敬荣威]"),
  渡假: placePattern("(?<=[去来里边岛外国])渡假", `渡假(?:[村区屋的时]|${CLAUSE_END})`),
};

function placePattern(...places: readonly string[]): RegExp {
  return new RegExp(places.join("|"), "my");
}

/** So often right that only the author can tell. */
const UNCERTAIN: ReadonlySet<string> = new Set(["既使", "因该", "牵就"]);

/** 临|摩挲: the second character may begin another word. Behind 必竟 mostly stands 是, and 竟是 is a word, too. */
function mayStandAcross(text: string, word: string, start: number): boolean {
  const slip = SLIP_ONLY_IN[word];
  if (slip) {
    slip.lastIndex = start;
    return !slip.test(text);
  }
  return word.length === 2 && word !== "必竟" && beginsWord(text, start + 1);
}

const findWords = wordSearch(TYPO_PAIRS.keys());

export function findTypos(text: string): ProofFinding[] {
  return findWords(text).flatMap(({ word, start }): ProofFinding[] => {
    const end = start + word.length;
    const [before = "", behind = ""] = RIGHT_BESIDE[word]?.split("|") ?? [];
    const isBeside = (characters: string, at: number) =>
      at >= 0 && at < text.length && characters.includes(text.charAt(at));
    const isWithin = (phrase: string) => phrase.includes(word) && text.startsWith(phrase, start - phrase.indexOf(word));
    if (isBeside(before, start - 1) || isBeside(behind, end) || RIGHT_PHRASES.some(isWithin)) return [];
    const replacement = TYPO_PAIRS.get(word) ?? word;
    const finding = { rule: "typo", severity: "warning", start, end } as const;
    const doubt = UNCERTAIN.has(word) ? "多半" : mayStandAcross(text, word, start) ? "可能" : "";
    return doubt
      ? [{ ...finding, message: `「${word}」${doubt}是「${replacement}」之误，请人工确认` }]
      : [{ ...finding, message: `常见错别字：「${word}」应为「${replacement}」`, replacement }];
  });
}
