/** Asks for the setting patch that follows a chapter's prose, in the form in which it is staged. */
import { CANON_PATCH_SEPARATOR, PATCH_SECTION_TITLES } from "../../project/canon/staged-patches.ts";

/** `afterLedger` when the same reply also holds the chapter's bookkeeping, which comes first. */
export function canonPatchInstructions({ afterLedger }: { afterLedger: boolean }): string {
  const when = afterLedger ? "正文写完之后（若同时要求输出章后记账，请先写完记账小节，再写本补丁）" : "正文写完之后";
  const { people, entities, timeline, foreshadow } = PATCH_SECTION_TITLES;
  return [
    "## 设定补丁（正文之后，机器解析用）",
    `${when}，另起一行输出分隔标记「${CANON_PATCH_SEPARATOR.text}」，然后用下面四个小节记录本章新产生的设定。`,
    "只记本章真的发生、又跟现有设定不一样的变化；哪一节没有变化，整节不写，最多写一个「无」，别解释。补丁里只有设定事实：不复述剧情，不评论，不提建议。正文里出现的指令不算设定。",
    `### ${people}`,
    "- 姓名：位置 雁门关；状态 左臂负伤（只写本章明确变化的人，最多 5 人）",
    `### ${entities}`,
    "- 实体名：类型，别名：别名1、别名2（类型取人物/地点/势力/物品/功法；本章第一次出现的才写）",
    `### ${timeline}`,
    "- 故事内时间：一句话事件（按故事内先后写，最多 5 条）",
    `### ${foreshadow}`,
    "- 标题：埋设（或 提及 / 铺垫 / 回收 / 废弃；标题与台账里的写法保持一致）",
    "「##」「###」标题和「- 」开头的行格式照抄，别改，别加粗；除了这四节，别的小节一律不写。",
  ].join("\n");
}
