/** Each kind of book has its own word for what 爽点 means in web fiction, and its own name for the selling point. */
import { type ChapterProfileId, chapterProfileOf, emotionGenreOf } from "./genre-matching.ts";

interface GenreTerms {
  /** One payoff. */
  unit: string;
  /** The moment where it lands. */
  peak: string;
  /** Heading of the premise's selling point. The premise document reads every one of them as the same field. */
  sellingPoint: string;
  /** What the two marks in beat lines mean in such a book; a power book takes them as every reader does. */
  definition?: string;
}

const DEFAULT_SELLING_POINT_HEADING = "卖点（金手指）";

const GENRE_TERMS: Record<ChapterProfileId, GenreTerms> = {
  power: { unit: "爽点", peak: "爽点", sellingPoint: DEFAULT_SELLING_POINT_HEADING },
  emotion: {
    unit: "情绪兑现",
    peak: "情绪高点",
    sellingPoint: "卖点（情感钩子）",
    definition:
      "本书的「爽点」是情绪高点（心动、护短、挑明、当众承认、和解；无 CP 的书按被看见、被选择、重获选择权算），「低谷」是关系低点（被推开、误会加深、当众难堪）；别为了凑数硬加打脸、升级。",
  },
  suspense: {
    unit: "信息兑现",
    peak: "兑现点",
    sellingPoint: "卖点（核心悬念）",
    definition: "本书的「爽点」是疑点闭环或真相推进一步，「低谷」是线索断掉、被人怀疑、判断被推翻；别硬加打脸、升级。",
  },
  infinite: {
    unit: "规则兑现",
    peak: "规则兑现",
    sellingPoint: "卖点（核心规则）",
    definition: "本书的「爽点」是规则用对一次、拿到一次结算，「低谷」是看错规则、代价落到主角头上；别硬加打脸。",
  },
  folk: {
    unit: "规矩兑现",
    peak: "规矩落点",
    sellingPoint: "卖点（民俗 / 规矩）",
    definition: "本书的「爽点」是弄懂一条规矩或办平一件事，「低谷」是破了规矩、欠下人情、事情失控；别硬加打脸。",
  },
  ensemble: {
    unit: "势力变动",
    peak: "势力推进",
    sellingPoint: "卖点（群像 / 势力）",
    definition:
      "本书的「爽点」是势力往前一步（结盟、交棒、多一块地盘），「低谷」是背叛、断供、长辈离场；不要求主角一个人出风头。",
  },
  history: {
    unit: "局势兑现",
    peak: "局势兑现",
    sellingPoint: "卖点（核心看点）",
    definition: "本书的「爽点」是局势动一格（任命、谈判、情报送到），「低谷」是谋划落空、站错队；别硬加单挑。",
  },
  literary: {
    unit: "情境推进",
    peak: "情境高点",
    sellingPoint: "卖点（核心张力）",
    definition: "本书没有爽点配额；要标「爽点」，就标在情绪或处境最满的那一拍（沉默、失言、告别、原谅）。",
  },
  scifi: {
    unit: "未知推进",
    peak: "未知推进",
    sellingPoint: "卖点（核心设定）",
    definition:
      "本书的「爽点」是未知推进一格（新事实、新权限、露出来的代价），「低谷」是判断被推翻、信息反过来害了主角；别硬加打脸、单挑。",
  },
  realistic: {
    unit: "处境兑现",
    peak: "处境兑现",
    sellingPoint: "卖点（核心看点）",
    definition:
      "本书的「爽点」是处境动一格（被看见、扳回一局、拿回主动），「低谷」是被误解、错过机会、关系变坏；别硬加打脸。",
  },
};

const ERA_SELLING_POINT = "卖点（核心卖点）";

export function payoffUnitName(genre?: string): string {
  return GENRE_TERMS[chapterProfileOf(genre)].unit;
}

export function payoffPeakName(genre?: string): string {
  return GENRE_TERMS[chapterProfileOf(genre)].peak;
}

export function payoffDefinition(genre?: string): string | undefined {
  return GENRE_TERMS[chapterProfileOf(genre)].definition;
}

export function sellingPointHeading(genre?: string): string {
  if (emotionGenreOf(genre) === "era") return ERA_SELLING_POINT;
  return GENRE_TERMS[chapterProfileOf(genre)].sellingPoint;
}
