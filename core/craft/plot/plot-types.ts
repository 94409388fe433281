/**
 * The eight kinds of plot that a long book takes turns with, each with the question that drives it and the words by which
 * a text is told to belong to it.
 */
import { fnv1a32 } from "../../text/text-hash.ts";

/** Their order settles every tie. */
export const PLOT_TYPES = ["对抗", "揭秘", "关系", "资源", "探索", "成长", "日常", "规则"] as const;
export type PlotType = (typeof PLOT_TYPES)[number];

/** How much more, or less, of a type the readers want; a type that isn't there weighs 0. */
export type PlotWeights = Partial<Record<PlotType, number>>;

interface PlotTypeTraits {
  question: string;
  keywords: readonly string[];
}

export const PLOT_TYPE_TRAITS: Readonly<Record<PlotType, PlotTypeTraits>> = {
  对抗: {
    question: "谁赢",
    keywords: [
      ...["战斗", "出手", "厮杀", "围攻", "追杀", "擂台", "决斗", "反击"],
      ...["击败", "重伤", "死战", "埋伏", "突袭", "攻城", "对峙"],
    ],
  },
  揭秘: {
    question: "真相是什么",
    keywords: [
      ...["真相", "线索", "调查", "秘密", "身世", "审讯", "证据"],
      ...["疑点", "谜团", "幕后", "隐情", "揭穿", "伪装"],
    ],
  },
  关系: {
    question: "我们是什么关系",
    keywords: [
      ...["结盟", "背叛", "告白", "决裂", "信任", "反目", "师徒"],
      ...["亲情", "误会", "和解", "婚约", "救下", "护住", "争执"],
    ],
  },
  资源: {
    question: "怎么拿到、怎么守住",
    keywords: [
      ...["拍卖", "宝物", "灵石", "交易", "资源", "银两", "粮食"],
      ...["矿脉", "财宝", "分配", "夺走", "买下", "库房"],
    ],
  },
  探索: {
    question: "世界还有什么",
    keywords: ["遗迹", "秘境", "地图", "未知", "深处", "探索", "新城", "禁地", "洞穴", "海岛", "入口", "通道"],
  },
  成长: {
    question: "我能不能突破",
    keywords: [
      ...["突破", "修炼", "领悟", "晋升", "瓶颈", "功法", "境界"],
      ...["觉醒", "拜师", "苦练", "失败", "重试"],
    ],
  },
  日常: {
    question: "他们平时怎么活",
    keywords: ["宴会", "节日", "相聚", "闲聊", "照顾", "吃饭", "住处", "街市", "做客", "礼物", "日常", "休息"],
  },
  规则: {
    question: "规则怎么被利用、怎么被打破",
    keywords: ["规则", "律法", "契约", "禁忌", "规矩", "审判", "制度", "禁令", "惩罚", "条例", "誓约"],
  },
};

/** Where a book of that genre begins among the types: always at the same one, so that asking again is no lottery. */
export function plotTypeOffset(genre: string): number {
  return fnv1a32(genre.trim() || "通用") % PLOT_TYPES.length;
}
