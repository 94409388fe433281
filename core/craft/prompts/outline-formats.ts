/**
 * The forms in which a model plans chapters. The outline readers know the labels, marks and separators printed here; what
 * stands in angle brackets is told to the model, never written by it.
 */

import { HOOK_TYPES } from "../../project/outline/chapter-header.ts";

/** Stands beside every form. A label in bold is no label to its reader. */
export const FORM_RULE = "尖括号连同里面的说明，都换成实际内容；别加粗";

/** Such a mark in a clue's name would split it into several entries of the ledger, and a leading verb would be cut off. */
export const CLUE_NAME_RULE = "不加引号，里面别带顿号、逗号、斜杠、竖线，别用「埋」「收」开头";

const FORESHADOW_NAME_RULE = `- 伏笔名全书不重名；收的时候照抄埋下时的名字，一字不差。名字${CLUE_NAME_RULE}。`;

export const BEAT_FORMAT_REQUIREMENT = [
  `节拍一拍一行，格式如下（${FORM_RULE}）：`,
  "  - 节拍：<场景一句话> ｜ 目标：<本拍小目标> ｜ 冲突：<阻碍或对抗> ｜ 结果：<结果或钩子> ｜ 约<N>字",
  "- 一章各拍的字数加起来，接近一章的篇幅。",
  "- 本章兑现落在哪一拍，行末就加「｜ 爽点」，一章最多一拍：前一拍把期待抬起来，这一拍反转，给得比期待多一层。",
  "- 主角最受挫、跌到最低的那一拍，行末加「｜ 低谷」：一章最多一拍，用不着章章有，多半排在爽点前面蓄力。",
  "- 埋了或收了伏笔的那一拍，行末加「｜ 伏笔：埋<伏笔名>」或「｜ 伏笔：收<伏笔名>」；一拍不止一个，写在同一项里，用「、」隔开：「｜ 伏笔：埋<伏笔名>、收<伏笔名>」。",
  FORESHADOW_NAME_RULE,
  "- 想把因果扣得更紧，可以在结果后面加「｜ 反应：<谁对此的反应>」「｜ 两难：<他因此为难什么>」「｜ 决定：<最后决定做什么>」；加了就写新内容，别重复结果。",
].join("\n");

const SYNOPSIS_LINE = "一行梗概（60~120 字）";

const FORESHADOW_LINE = [
  `- 本章要埋或收伏笔，就再加一行，没有的章不加。只埋、只收的写那一半，同类的几个名字用「、」隔开（${FORM_RULE}）：`,
  "  - 伏笔：埋<伏笔名> ｜ 收<伏笔名>",
  FORESHADOW_NAME_RULE,
].join("\n");

const [SAMPLE_HOOK, ...OTHER_HOOKS] = HOOK_TYPES;

const HOOK_LINE = [
  "- 章末钩子照这个样子写；自然收束的章，就写还没了结的那件事：",
  `  - 钩子：${SAMPLE_HOOK}｜锁孔里的钥匙转到一半，停了`,
  `- 钩子的类型「${SAMPLE_HOOK}」只能换成${OTHER_HOOKS.join("、")}，后面的一句话换成本章的。`,
].join("\n");

/** Peaks and lows are left until the chapter is written: they grow out of the text before it. */
export const OUTLINE_VOLUME_ROLLING_FORMAT = [
  `标题下写${SYNOPSIS_LINE}，不写节拍；爽点、低谷等到动笔前，再按已写的剧情设计。`,
  FORESHADOW_LINE,
].join("\n");

export const OUTLINE_VOLUME_DETAIL_FORMAT = [
  `标题下写${SYNOPSIS_LINE}、一行章末钩子，不写节拍。`,
  HOOK_LINE,
  FORESHADOW_LINE,
].join("\n");

export const OUTLINE_VOLUME_BEATS_FORMAT = `标题下先写${SYNOPSIS_LINE}，再写 1~6 个场景节拍。${BEAT_FORMAT_REQUIREMENT}`;

export const OUTLINE_VOLUME_READY_FORMAT = [
  `标题下写${SYNOPSIS_LINE}、一行章末钩子，再写 1~6 个场景节拍。`,
  HOOK_LINE,
  `- ${BEAT_FORMAT_REQUIREMENT}`,
].join("\n");
