/** The words that decide what kind of book a genre text names. Each is looked for anywhere in the text. */

export const EMOTION_GENRE_SYNONYMS = {
  "period-romance": ["古言", "古代言情", "宫斗", "宅斗", "宅门", "女尊", "权谋言情"],
  era: ["年代", "知青", "七零", "八零", "九零", "六零", "种田", "改革开放", "厂矿"],
  romance: [
    "言情",
    "现言",
    "纯爱",
    "耽美",
    "百合",
    "双女主",
    "甜宠",
    "婚恋",
    "豪门",
    "先婚后爱",
    "破镜重圆",
    "暗恋",
    "替身",
    "萌宝",
    "娱乐圈",
    "快穿",
    "婆媳",
    "都市情感",
    "爱情",
    "甜文",
    "虐恋",
    "双男主",
    "女性向",
  ],
} as const;

/** The one era word that novels of every kind use too, and the words beside which it says nothing about the era. */
export const FARMING_WORD = "种田";
export const FARMING_ELSEWHERE_MARKERS = [
  ...["修仙", "修真", "仙侠", "玄幻", "奇幻", "洪荒", "长生", "西幻", "领主"],
  ...["历史", "三国", "大明", "大唐", "争霸"],
  ...["星际", "科幻", "网游", "游戏", "都市"],
];

export const MECHANISM_GENRE_SYNONYMS = {
  xianxia: ["修仙", "仙侠", "修真", "洪荒", "飞升", "炼气", "筑基", "金丹", "元婴", "剑修", "仙门", "长生"],
  xuanhuan: ["玄幻", "奇幻", "异界", "斗气", "魔法", "神魔", "血脉", "武魂"],
  suspense: ["悬疑", "推理", "灵异", "惊悚", "规则怪谈", "恐怖", "探案", "刑侦", "盗墓", "克苏鲁"],
  history: ["历史", "军事", "权谋", "朝堂", "宫廷", "战争", "三国", "大明", "大唐"],
  infinite: ["无限流", "副本", "主神", "轮回", "求生", "末日", "网游", "游戏世界"],
  scifi: ["科幻", "星际", "赛博", "机甲", "废土", "太空", "未来世界"],
  realistic: ["职场", "校园", "竞技", "体育", "行业", "医疗", "律政"],
  urban: ["都市", "异能", "系统", "签到", "重生", "灵气复苏", "超能", "赘婿", "神医", "兵王"],
} as const;

/** Words that take a workplace or campus book out of real life, as far as its mechanism goes. */
export const REALISTIC_SKIP_MARKERS = [
  "系统",
  "异能",
  "修仙",
  "修真",
  "玄幻",
  "武侠",
  "奇幻",
  "游戏",
  "副本",
  "无限流",
];

export const INFINITE_MARKERS = ["无限流", "规则怪谈", "怪谈", "副本", "诸天", "主神", "网游", "游戏世界", "虚拟网游"];
export const FOLK_MARKERS = ["民俗", "志怪", "灵异", "盗墓", "赶尸", "捞尸", "风水", "问米", "乡野", "克苏鲁"];
export const ENSEMBLE_MARKERS = ["群像", "家族修仙", "家族流", "家族文", "宗门经营", "世家", "世代交替"];
/** A family book is an ensemble where the family cultivates. */
export const FAMILY_WORD = "家族";
export const CULTIVATION_MARKERS = ["修仙", "修真", "仙侠", "宗门"];
export const SCIFI_MARKERS = ["科幻", "星际", "赛博", "机甲", "废土", "太空", "未来世界", "反乌托邦"];
export const REALISTIC_MARKERS = ["职场", "校园", "竞技", "体育", "行业", "医疗", "律政"];
export const FANTASY_MARKERS = [...REALISTIC_SKIP_MARKERS, "仙侠"];
export const LITERARY_MARKERS = ["文学", "纯文", "严肃", "乡土", "散文", "意识流", "现实主义", "现实题材"];

export const NON_REALISTIC_SETTING_MARKERS = [
  ...SCIFI_MARKERS,
  "玄幻",
  "奇幻",
  "仙侠",
  "修真",
  "修仙",
  "武侠",
  "古言",
  "古代",
  "宫斗",
  "朝堂",
  "架空",
  "末世",
  "末日",
  "无限流",
  "怪谈",
  "异闻",
  "诡异",
  "鬼",
  "妖",
  "副本",
  "民俗",
  "志怪",
  "灵异",
  "克苏鲁",
  "异能",
  "系统",
  "高武",
  "蒸汽朋克",
  "诸天",
  "洪荒",
  "西幻",
  "灵气复苏",
  "超能",
  "魔法",
  "长生",
];
export const REALISTIC_SETTING_MARKERS = [
  "现代",
  "现言",
  "当代",
  "都市",
  "现实",
  "校园",
  "职场",
  "年代",
  "民国",
  "行业",
  "医疗",
  "律政",
  "竞技",
  "体育",
  "乡土",
  "市井",
  "生活流",
  "文学",
  "家庭",
  "婚恋",
];

export const DARK_GENRE_MARKERS = ["黑深残", "黑暗", "暗黑", "志怪", "灵异", "克苏鲁"];
