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
  以经: "可所难足得用予加给何借|济验营理典费书商文脉络纪销常历久义世略史筵纶纬贸",
  做为: "样么此所叫当少|了何什主期止妙宜",
  已后: "早而得|悔退撤来继仰怕知背颈脚腿方院脑发移劲患半附",
  无耐: "|心性力用药久磨火寒旱酸",
  按装: "|备置甲修饰束扮作载填药入弹箱货订配卸潢运",
  必竟: "不未何想势务|全",
  兰球: "荷楼波芬尔格克西米斯玉木小阿花|",
  辩认: "争申答控分狡诡抗|",
  辩别: "争申答控分狡诡抗|",
  迷团: "球昏低歌影书沉痴戏车军|战购结扇团",
  侯车: "诸王公夏|驾马队上里前停旁厢窗帘轮辇",
  临摩: "面来降光濒亲|擦托天洛",
  松驰: "|援马骋名",
  气慨: "|然叹应允",
  通谍: "精私普|报战员子",
  幅射: "一两几巨|雕日",
  渡假: "过偷引摆|装扮冒意如",
  陷井: "深缺塌|底口盖壁",
  沉缅: "|怀甸",
  简炼: "|丹器制化金铁钢",
  消弥: "取|漫补留撒散勒",
  针炙: "|烤热",
  编篡: "|改位权夺",
  急燥: "|热",
  防碍: "|于手事脚眼",
  骄健: "天|步壮",
  祟高: "邪鬼作|",
  轻篾: "年|匠",
  入场卷: "|起入走",
  膺品: "荣|",
  重迭: "|代起迭",
  描摩: "|托天",
};

/** Right as they stand, though neither neighbour alone tells it. */
const RIGHT_PHRASES = ["以经天纬地", "不做为好"];

/** So often right that only the author can tell. */
const UNCERTAIN: ReadonlySet<string> = new Set(["既使", "因该", "牵就"]);

/** 按|装潢: the second character may begin another word. Behind 必竟 mostly stands 是, and 竟是 is a word, too. */
function mayStandAcross(text: string, word: string, start: number): boolean {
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
