/**
 * How far the chapters of a list are worked out, from their aim alone to scene beats: who the model is for each, what it is
 * told of the form, and sample chapters to copy it from.
 */
import { FIDELITY_LABELS, HOOK_FORMAT_RULE } from "../../project/outline/chapter-header.ts";
import type { Fidelity } from "../../project/outline/outline-model.ts";
import type { WritingOptions } from "../rules/compose-rules.ts";
import {
  outlineVolumePurposeRole,
  outlineVolumeReviseRole,
  outlineVolumeReviseRollingRole,
  outlineVolumeRole,
  outlineVolumeRollingRole,
} from "./outline-roles.ts";

/** Scene beats at once, or only when the chapter is about to be written. */
export type ChapterFormat = "rolling" | "beats";

/**
 * One way to write a chapter list. The role functions give the text for the system side, while
 * chapterFormLines turns rules and samples into lines of the request; the two must ask for the
 * same form.
 */
export interface ChapterListForm {
  /** For a new list. */
  role(genre: string, options: WritingOptions): string;
  /** For a changed one. */
  reviseRole(genre: string, options: WritingOptions): string;
  rules: readonly string[];
  /**
   * One chapter to an entry, its lines joined by single line breaks. They must survive the list
   * parser unchanged.
   */
  samples: readonly string[];
}

/**
 * Used by the three fidelity forms, whose sample hooks show such a type before the bar, as in
 * 悬念未解｜.
 */
const HOOK_RULE = `钩子行要带类型：${HOOK_FORMAT_RULE}。`;
const BEATS_RULE =
  "每章写 5—6 个节拍：每拍 400 字左右就要落一件事（目标→冲突→结果），结果必须让处境真的改变。不要把一个事件拆成几拍凑数，也不要只给三拍就把一章撑满。";

/** One story in every form, so that only the form differs. */
const FIRST = {
  title: "### 末班船",
  purpose: "- 目的：让顾棠发现叔父瞒着她的第一件事，从等人变成找人",
  summary:
    "顾棠在渡口等叔父回来，末班船只送来他的箱子，里面是一封写给她、却没写完的信；船工认得箱子上那把锁，问了几遍，都不肯说来历。",
  hook: "- 钩子：悬念未解｜信断在半句上，后半句要写一个人的名字",
};
const SECOND = {
  title: "### 换锁的人",
  purpose: "- 目的：把顾棠逼到只能二选一，她和船工从互相防着变成互相欠着",
  summary:
    "顾棠顺着那把锁找到锁匠铺，铺子当天刚换了主人；新主人开价，拿钥匙换她手里的信。船工赶来拦下这笔买卖，自己也丢了船上的差事。",
  hook: "- 钩子：决定将做｜钥匙和信都摆在桌上，她只能带走一样",
};

const DETAIL_LINE = `细度：${FIDELITY_LABELS.detail}`;
const PURPOSE_LINE = `细度：${FIDELITY_LABELS.purpose}`;
const READY_LINE = `细度：${FIDELITY_LABELS.ready}`;
/**
 * The first sample plants 半封信 and the second resolves it, so the pair shows a clue's whole course.
 * The title has to be the same in both lines.
 */
const PLANT_LINE = "- 伏笔：埋半封信";
const RESOLVE_LINE = "- 伏笔：收半封信 ｜ 埋铜钥匙";

/**
 * Five beats of about 450 characters, within the 5 to 6 that BEATS_RULE asks for. The low point,
 * the payoff and the foreshadowing are optional parts at the end of a line. The first beat plants
 * 铜钥匙; the third only resolves something, so it adds no planted clue.
 */
const BEAT_LINES = [
  "- 节拍：末班船靠岸，叔父不在船上 ｜ 目标：问出叔父在哪 ｜ 冲突：船工只认箱子不认人 ｜ 结果：她签字领走了箱子 ｜ 约450字 ｜ 伏笔：埋铜钥匙",
  "- 节拍：在候船室撬箱子 ｜ 目标：找到联系他的办法 ｜ 冲突：值班员要关灯清场 ｜ 结果：锁开了，里面只有一封信 ｜ 约450字",
  "- 节拍：信写到一半断了 ｜ 目标：看懂叔父想说什么 ｜ 冲突：断掉的正是要紧的名字 ｜ 结果：她发现叔父早知道自己回不来 ｜ 约450字 ｜ 低谷 ｜ 伏笔：收旧船票",
  "- 节拍：回头堵住收工的船工 ｜ 目标：问出锁的来历 ｜ 冲突：船工怕丢了差事 ｜ 结果：船工说，今晚还有人来问过这只箱子 ｜ 约450字",
  "- 节拍：那个人就站在检票口 ｜ 目标：带着信脱身 ｜ 冲突：出口只剩一个 ｜ 结果：她当众把空箱子交给他，信已经寄走 ｜ 约450字 ｜ 爽点",
];

function chapter(...lines: string[]): string {
  return lines.join("\n");
}

/**
 * For outlines without a fidelity: its samples carry neither a fidelity line nor a hook.
 */
const rolling: ChapterListForm = {
  role: (genre, options) => outlineVolumeRollingRole(genre, options),
  reviseRole: (genre, options) => outlineVolumeReviseRollingRole(genre, options),
  rules: [],
  samples: [chapter(FIRST.title, FIRST.summary, PLANT_LINE), chapter(SECOND.title, SECOND.summary, RESOLVE_LINE)],
};

const beats: ChapterListForm = {
  role: (genre, options) => outlineVolumeRole(genre, options),
  reviseRole: (genre, options) => outlineVolumeReviseRole(genre, options),
  rules: [BEATS_RULE],
  samples: [chapter(FIRST.title, FIRST.summary, ...BEAT_LINES)],
};

/**
 * The record type demands a form for each Fidelity. Samples here have the fidelity on a line of
 * its own right under the title. The detail and ready forms call the same role builders as rolling
 * and beats, but pass true as a third argument.
 */
const FIDELITY_FORMS: Readonly<Record<Fidelity, ChapterListForm>> = {
  purpose: {
    // Genre and options play no part at this level, and a new list and a changed one share the
    // role.
    role: () => outlineVolumePurposeRole(),
    reviseRole: () => outlineVolumePurposeRole(),
    rules: [
      "本卷章纲只排到「目的」档：每章只写目的和章末钩子。梗概、节拍、伏笔都不写，等快写到那一章时再定。",
      "注意：`细度：目的` 必须单独一行，不要把目的内容接在档位后面。",
      HOOK_RULE,
    ],
    samples: [FIRST, SECOND].map(({ title, purpose, hook }) => chapter(title, PURPOSE_LINE, purpose, hook)),
  },
  detail: {
    role: (genre, options) => outlineVolumeRollingRole(genre, options, true),
    reviseRole: (genre, options) => outlineVolumeReviseRollingRole(genre, options, true),
    rules: [
      "本卷章纲排到「细纲」档：每章第一行单独写 `细度：细纲`，再写一句总梗概、一行章末钩子与伏笔安排，场景节拍留到写正文前再定。",
      HOOK_RULE,
    ],
    samples: [
      chapter(FIRST.title, DETAIL_LINE, FIRST.summary, FIRST.hook, PLANT_LINE),
      chapter(SECOND.title, DETAIL_LINE, SECOND.summary, SECOND.hook, RESOLVE_LINE),
    ],
  },
  ready: {
    role: (genre, options) => outlineVolumeRole(genre, options, true),
    reviseRole: (genre, options) => outlineVolumeReviseRole(genre, options, true),
    rules: ["本卷章纲排到「成稿」档：每章写梗概、一行章末钩子与场景节拍。", HOOK_RULE, BEATS_RULE],
    samples: [chapter(FIRST.title, READY_LINE, FIRST.summary, FIRST.hook, ...BEAT_LINES)],
  },
};

/**
 * A fidelity decides alone; the format counts only where there is none. So "ready" with "rolling"
 * still gives samples with beats, while undefined with "rolling" gives the plain summaries.
 */
export function chapterListForm(fidelity: Fidelity | undefined, format: ChapterFormat): ChapterListForm {
  if (fidelity) return FIDELITY_FORMS[fidelity];
  return format === "rolling" ? rolling : beats;
}

/** What the request says of the form. */
export function chapterFormLines({ rules, samples }: ChapterListForm): string[] {
  return [...rules, "请输出本卷章节列表。每章示例：", samples.join("\n\n")];
}
