/** Turns of phrase by which readers know a machine. Each pattern is short: exemptions and quotes are single lines. */

export interface PhraseRule {
  id: string;
  severity: "blocking" | "advisory";
  /** Mended on the spot, or judged by the author first. */
  review: "mechanical" | "semantic";
  message: string;
  pattern: RegExp;
  /** Looks only at how the chapter ends. */
  tailOnly?: true;
  /** Fewer hits, or fewer in a thousand characters, are good style. */
  minHits?: number;
  perKilo?: number;
  /** The hit itself says too little: the author is shown its sentence. */
  quotesSentence?: true;
}

/** Within one sentence. */
const run = (min: number, max: number) => `[^。！？!?\\r\\n]{${min},${max}}`;
const GAP = "[ \\t\\u3000]*";
/** 是不是 asks, and 要不是, 莫不是 and 岂不是 deny nothing. */
const IS_NOT = "(?<![是要莫岂])不是|并非|并不是";
/** What isn't so in 要是不来 or 就算没人 is only supposed. */
const SUPPOSED = "(?<!(?:要是|只要|若|如果|假如|就算|即使|哪怕)[^，。！？!?\\r\\n]{0,20})";
/**
 * Much that holds 不 or 没 denies nothing: 不过 and 不久, 不知为何, 毫不犹豫地, the question 去不去, the end of 忍不住. The words
 * of the last kind are told by what stands before them.
 */
const NOT = `(?<!不得)${SUPPOSED}不(?!${[
  "[过论管仅但只止禁料久少等断时妨如然]|光(?![彩明])|单(?![纯薄调])|由得|由自主|远处|一会|见了|得不|得已|出所料|用说",
  "知(?!道|情|晓|足)|知道(?:过了|为什么|怎么|从|多)",
  "[^，。！？]{1,4}地(?!点[^头了]|[方面上下])",
  "(?<=(.)不)\\1",
  "(?<=要不)是|(?<=[忍禁止对]不)住|(?<=说不)定|(?<=差不)多|(?<=来不)及|(?<=[受免少大]不)了|(?<=想不)到|(?<=[怪恨巴]不)得|(?<=好不)容易",
].join("|")})`;
const HAS_NOT = `(?<!有)${SUPPOSED}没(?!想到|料到|成想|过|多久|等|一会|.?几|了(?!解)|事(?!先)|关系)`;
/** 一点也不, 一句话也没, 再也不, 什么也没, 谁也不 and 连他也不 are one strong denial, not the second of two. */
const ALSO = "(?<![点再么谁]|[一半连][^，。！？]{1,3})[也又]";

const pattern = (source: string) => new RegExp(source, "g");

export const PHRASE_RULES: readonly PhraseRule[] = [
  {
    id: "negativePivot",
    severity: "blocking",
    review: "mechanical",
    message: "「不是……而是……」的负向铺垫+正向翻转是模型最典型的腔调；直接写后者，或改成人物动作/反应。",
    pattern: pattern(`(?:${IS_NOT}|绝非)${run(1, 24)}，?${GAP}而是`),
  },
  {
    id: "notIs",
    severity: "blocking",
    review: "mechanical",
    message:
      "「不是……，是……」用否定垫一句再下定义，显得像解说；删掉否定半句、只留下判断本身，但要保留原句的主语与施动者，别让后半句没了主语。",
    pattern: pattern(`(?:${IS_NOT})${run(1, 20)}，${GAP}是(?!否|不是)${run(1, 20)}`),
  },
  {
    id: "denialParallel",
    severity: "blocking",
    review: "mechanical",
    message: "「不……也不……」的否认排比是 AI 常用的堆叠；留一个最有力的否定，其余改成具体动作。",
    pattern: pattern(
      `(?:${NOT}|${HAS_NOT})${run(0, 12)}，?${GAP}${ALSO}(?:${SUPPOSED}不(?![过禁由仅]|得不|知(?!道))|${HAS_NOT})${run(1, 12)}`,
    ),
  },
  {
    id: "summaryEnding",
    severity: "blocking",
    review: "semantic",
    message: "章末用「这一切才刚刚开始 / 殊不知 / 命运的齿轮」收尾是模型套路；停在具体画面或一句台词上更有钩子。",
    pattern: pattern(
      `而?这一切，?[才都]?(?:刚刚|才)?开始|命运的齿轮|殊不知[，,]?|而他还?不知道的是|没有人知道[，,]?${GAP}这一切`,
    ),
    tailOnly: true,
  },
  {
    id: "abstractCoda",
    severity: "advisory",
    review: "semantic",
    message: "命运/棋局/漩涡/深渊一类的抽象收束，读起来像旁白总结；换成这一章具体发生过的东西。",
    pattern: pattern("(?:命运|棋局|漩涡|深渊|洪流)的?(?:齿轮|巨手|序幕|一角|低语)|[这那]场(?:博弈|棋局|漩涡|风暴)"),
  },
  {
    id: "explainerDash",
    severity: "advisory",
    review: "mechanical",
    message: "用破折号补一句解释（——因为/——那是/——仿佛），是把潜台词说破；删掉破折号后的解释，让画面自己说话。",
    pattern: pattern("——(?:因为|只是|那是|这是|仿佛|似乎|原来|毕竟)"),
  },
  {
    id: "metaNarration",
    severity: "advisory",
    review: "semantic",
    message: "「仿佛在无声地诉说/宣告」是替读者下结论的元叙述；删掉这句，或改成可观察的细节。",
    pattern: pattern("(?:仿佛|似乎|像是|宛若)在?(?:无声地|轻轻地)?(?:诉说|低语|宣告|嘲弄|窥视|叹息)"),
  },
  {
    id: "microAction",
    severity: "advisory",
    review: "mechanical",
    message: "「顿了下/笑了下/愣了下」这类微动作在本文出现过多；保留最能说明情绪的一两处，其余删掉。",
    // 坐了下来 is no gesture.
    pattern: pattern("[\\u4e00-\\u9fa5]{1,2}了一?下(?![来去])"),
    minHits: 5,
    perKilo: 6,
  },
  {
    id: "reactionDetail",
    severity: "advisory",
    review: "semantic",
    message: "指尖/喉结/胸口 + 微微一紧的套式反应出现过多；换成这个人物独有的反应，或直接写他做了什么。",
    pattern: pattern(
      `(?:指尖|喉结|胸口|掌心|睫毛|手指|心脏|呼吸)${run(0, 8)}(?:微微|轻轻|一紧|一颤|一顿|一滞|收紧|发紧|缩了缩)`,
    ),
    minHits: 4,
    perKilo: 1.5,
  },
  {
    id: "metaphorDensity",
    severity: "advisory",
    review: "semantic",
    message: "「像/仿佛/如同/宛如」用得偏密；比喻连发会稀释画面，删掉一半只留最准的那个。",
    pattern: pattern("(?<![画雕佛塑铜偶肖图录])像|仿佛|如同|宛如|好似"),
    perKilo: 12,
    quotesSentence: true,
  },
];
