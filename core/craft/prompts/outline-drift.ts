/** The chapters still to come, held against what has been written since they were planned. */

import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { DRIFT_KINDS, NO_DRIFT_MARKER } from "../../project/review/report-terms.ts";
import type { Prompt } from "../prompt.ts";
import { FORM_RULE } from "./outline-formats.ts";
import { buildSystem, type CanonSection } from "./system-prompt.ts";

interface OutlineDriftInput {
  persona: PersonaDocs;
  recapFrom: number;
  checkedThrough: number;
  recapText: string;
  volumeNoteText: string;
  upcomingText: string;
  totalPending: number;
}

const [OBSOLETE, CONTRADICTED, WORDING] = DRIFT_KINDS;

export const OUTLINE_DRIFT_ROLE = [
  "你是一部长篇连载的责任编辑，拿已经写成的剧情去对后面章节的梗概，看哪几章照原来的梗概写不下去了。只报问题，别动手改写。",
  "",
  "逐章对照，只看这三种：",
  `- ${OBSOLETE}：梗概里的事已经发生过，人物的处境已经变了，或者伏笔提前收了。`,
  `- ${CONTRADICTED}：梗概跟写成的剧情对着来。`,
  `- ${WORDING}：事情还成立，只是说法、称呼、地点要跟着改。`,
  "",
  "对照纪律：",
  "- 对不上是少数，别凑数。文笔、节奏、爽点都不归你管。",
  "- 说明写清两头：正文里发生了什么，梗概的哪一句因此对不上。",
  "- 建议只改后面的梗概，写成一处照着就能改的改法，别去动写成的正文。",
  "",
  `输出格式：一处一行，一行里用「｜」隔成四段（${FORM_RULE}）：`,
  `第<章号>章｜<${DRIFT_KINDS.join(" / ")}>｜<说明>｜<建议>`,
  "- 说明里别再用「｜」。没问题的章不写；别写标题、总结、解释、代码块。",
  `- 后面的章都对得上，就只输出三个字：${NO_DRIFT_MARKER}。`,
].join("\n");

/** What happens next is told by outline and recap; these two would only make the request longer. */
const UNREAD_SECTIONS: ReadonlySet<CanonSection> = new Set(["world", "fandom"]);

export function buildOutlineDriftPrompt(input: OutlineDriftInput): Prompt {
  const { persona, recapFrom, checkedThrough, totalPending } = input;
  const note = input.volumeNoteText.trim();
  const user = [
    ...(note ? ["## 本卷走向与作者手记（当前写作进度所在卷）", note, ""] : []),
    `## 已写剧情（第 ${recapFrom}~${checkedThrough} 章前情提要，剧情事实以此为准）`,
    input.recapText.trim(),
    "",
    `## 后续章节梗概（未写，共 ${totalPending} 章待写，以下逐章对照）`,
    input.upcomingText.trim(),
    "",
    `请逐章对照：后续梗概里的安排是否与已写剧情对得上。只列有问题的章（格式：第N章｜${DRIFT_KINDS.join("/")}｜说明｜建议）；全部对得上时只输出三个字：${NO_DRIFT_MARKER}。`,
  ];
  return { system: buildSystem(OUTLINE_DRIFT_ROLE, { ...persona, style: "" }, UNREAD_SECTIONS), user: user.join("\n") };
}
