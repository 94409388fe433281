/** Fan fiction, held against the key events of its source work: every change is welcome that its author knows of. */

import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import {
  DEVIATION_CONCLUSION_FIELDS,
  DEVIATION_ISSUE_FIELDS,
  DEVIATION_PROBLEMS,
  DEVIATION_SECTIONS,
  DEVIATION_VERDICTS,
} from "../../project/review/report-terms.ts";
import type { Prompt } from "../prompt.ts";
import { materialSection } from "./material-section.ts";
import { fieldLines, fillingRules, oneOf } from "./report-format.ts";
import { buildSystem } from "./system-prompt.ts";

/**
 * Only the events list is sure to get a section, with （无） standing in for a blank one. The other
 * materials are possible places to find traces of an event.
 */
interface DeviationCheckInput {
  persona: PersonaDocs;
  /** Cards that the events name, where the persona has only what always stays. */
  settingCards?: string | undefined;
  sourceWork: string;
  eventsText: string;
  turningPoints?: string | undefined;
  outlineBriefs?: string | undefined;
  volumeSummariesText?: string | undefined;
  chapterSummariesText?: string | undefined;
  /** 0 when unknown. */
  lastWrittenChapter: number;
}

/**
 * A remark and not a verdict: a line about such an event still takes one of the four verdicts and
 * carries this in its note. Role and request share the constant, so both use the same words.
 */
const NOT_YET = "未到时点";
/**
 * Taken by position. Reordering the shared list would attach each definition in the role to the
 * wrong verdict without a type error.
 */
const [MOVED, AS_BEFORE, MISSING, CONTRADICTED] = DEVIATION_VERDICTS;

/**
 * Two lists of verdicts are in play: entries under the pending section may take only
 * `DEVIATION_PROBLEMS`, while lines under the normal section may take any of `DEVIATION_VERDICTS`.
 * Doubtful cases go to the normal section, so the pending one holds what the model is sure of.
 */
export const DEVIATION_CHECK_ROLE = [
  "你是资深同人编辑，给一部同人小说做「主线偏差体检」。只写报告，别动手改写。",
  "同人写的就是改变，体检不问正文像不像原作。要看的是：原作的每个关键事件，作者是不是心里有数地处理过。",
  "",
  "四种判定：",
  `- ${MOVED}：主角介入，事件变了样，前因后果在正文里看得见。`,
  `- ${AS_BEFORE}：离主角远，他够不着，照原作发生。`,
  `- ${MISSING}：按主线和大纲，这件事早该发生了，已写的章节里却没有痕迹，也没有交代。`,
  `- ${CONTRADICTED}：正文写出的结局跟原作相反，却找不到原因。`,
  "",
  "体检纪律：",
  "- 对着清单逐条核对。到章节梗概、卷摘要、卷走向里找痕迹：明写、暗示、旁人转述、留下的后果，都算。",
  `- 只判按主线和大纲此时该发生了的事件；还没写到的列进「${DEVIATION_SECTIONS.normal}」，备注「${NOT_YET}」。`,
  "- 给了主线关键转折的，照样逐条核对，事件名写成「主线转折·<转折>」。",
  "- 依据写明哪一章、哪一场；找不到就写「无」。",
  `- 建议最要紧。${MISSING}的，写怎么补上蝴蝶效应：主角改变了什么，影响怎么传到已写的章节，在第几章补哪一场。${CONTRADICTED}的，写怎么补一个说得通的原因，或者动哪一章。绝不建议把剧情改回原作。`,
  `- 拿不准，就归进「${DEVIATION_SECTIONS.normal}」，在备注里说明。`,
  "",
  "输出格式（严格遵守，不要输出约定之外的内容）：",
  "",
  "# 主线偏差体检",
  "",
  `## ${DEVIATION_SECTIONS.conclusion}`,
  fieldLines(DEVIATION_CONCLUSION_FIELDS, {
    结论: "<一句话总评>",
    已核对: "<核对了多少，一句话，比如：第1~40章，台账 12 条，主线转折 5 条>",
  }),
  "",
  `## ${DEVIATION_SECTIONS.pending}`,
  "### <事件名，照清单逐字抄>",
  fieldLines(DEVIATION_ISSUE_FIELDS, {
    判定: oneOf(DEVIATION_PROBLEMS),
    依据: "<哪一章哪一场，或「无」>",
    建议: "<补什么因果，补在哪里>",
    涉及章节: "<第3章、第7~9章，或「无」>",
  }),
  "",
  `## ${DEVIATION_SECTIONS.normal}`,
  `- <事件名>：<判定>（<一句话备注——${MOVED}写偏移因果一句话；${AS_BEFORE}写为何主角无从介入；${NOT_YET}写「${NOT_YET}」>）`,
  "",
  fillingRules(["判定"]),
  `- 判定只能取：${DEVIATION_VERDICTS.join(" / ")}。${DEVIATION_SECTIONS.normal}行的判定取其中之一，${DEVIATION_SECTIONS.pending}条目的判定只取 ${DEVIATION_PROBLEMS.join(" / ")}。`,
  `- 没有要处理的事件，「${DEVIATION_SECTIONS.pending}」下面就写一行：（无）`,
  "- 不要输出代码围栏、表格、正文复述或任何解释。",
].join("\n");

/**
 * The role holds the method and the report format; this adds the material and how far the book is
 * written. With `lastWrittenChapter` at 40, events up to chapter 40 are judged and later ones are
 * listed as 未到时点; at 0 that sentence gives way to an empty text.
 */
export function buildDeviationCheckPrompt(input: DeviationCheckInput): Prompt {
  const { persona, sourceWork, eventsText, lastWrittenChapter } = input;
  // The closing sentence names three of these headings as the only sources of evidence, so
  // renaming a section means changing that sentence too.
  const user = [
    `请对《${sourceWork}》同人作品做主线偏差体检：逐条核对下面的原作关键事件是否被已写正文有意识地处理，按约定格式输出体检报告。`,
    "",
    ...materialSection("相关设定", input.settingCards),
    ...materialSection("原作关键事件（对账清单）", eventsText.trim() || "（无）"),
    ...materialSection("主线关键转折与伏笔（同样逐条核对）", input.turningPoints),
    ...materialSection("大纲卷走向（痕迹来源之一）", input.outlineBriefs),
    ...materialSection("卷摘要（痕迹来源之一）", input.volumeSummariesText),
    ...materialSection("已写章节梗概（痕迹来源之一，章号以此为准）", input.chapterSummariesText),
    ...materialSection(
      "已写到的位置",
      lastWrittenChapter > 0
        ? `全书已写到第${lastWrittenChapter}章：时间线不超过此章的事件才做四态判定，之后的列入「${DEVIATION_SECTIONS.normal}」并备注「${NOT_YET}」。`
        : "",
    ),
    "请只针对上面给出的材料输出体检报告；依据必须来自「已写章节梗概」「卷摘要」或「大纲卷走向」，不得臆测材料里没有的情节。",
  ];
  // Unlike the contract review, no section is skipped here; only the style is blanked, in a copy.
  return { system: buildSystem(DEVIATION_CHECK_ROLE, { ...persona, style: "" }), user: user.join("\n") };
}
