/** Replies that change a part of a long document: sections, blocks of the story line, whole volumes. */

import { parseOutlinePatch } from "../../core/checks/revision/outline-patch.ts";
import { buildRevisionPrompt, type RevisionKind } from "../../core/checks/revision/revision-prompt.ts";
import { mergeSectionPatchDraft } from "../../core/checks/revision/section-revision.ts";
import { personaDocs } from "../persona-docs.ts";
import type { ReplySample } from "./reply-sample.ts";

/**
 * Two sections, so that one reply can update 地理, remove 主要势力 and add 历法, which is not here yet.
 */
const WORLD = "# 世界观设定\n\n## 地理\n\n一座城。\n\n## 主要势力\n\n守军。\n";
/**
 * The reply rewrites the second volume alone; the first volume and the ending must survive. 出城。
 * occurs just once, which lets the record be made with a plain `replace`.
 */
const STORYLINE =
  "# 故事主线\n\n## 主线梗概\n\n**【第1卷：起】**\n\n进城。\n\n**【第2卷：落】**\n\n出城。\n\n## 结局\n\n他走了。\n";
const OUTLINE = "# 雨夜\n\n## 第一卷 起\n\n### 第1章 开端\n\n进城。\n";

/**
 * Joins both halves of the prompt, so the fixed words may stand in either.
 */
function promptFor(kind: RevisionKind, currentText: string): string {
  const { system, user } = buildRevisionPrompt({ kind, persona: personaDocs(), currentText, instruction: "添一座城" });
  return `${system}\n${user}`;
}

export const REVISION_SAMPLES: readonly ReplySample[] = [
  {
    name: "revision of a document by its sections",
    prompt: promptFor("world", WORLD),
    fixedWords: ["「## 更新：小节名」", "「## 新增：小节名」", "「## 移除：小节名」"],
    reply: "## 更新：地理\n两座城，中间一条河。\n\n## 新增：历法\n一年十三个月。\n\n## 移除：主要势力",
    // The patch is merged into the same text that the prompt was built from, and `truncated:
    // false` presents the reply as complete.
    read: (text) => mergeSectionPatchDraft(WORLD, { text, truncated: false }, "world"),
    record: "# 世界观设定\n\n## 地理\n\n两座城，中间一条河。\n\n## 历法\n\n一年十三个月。\n",
  },
  {
    name: "revision of a story line by its volumes",
    prompt: promptFor("synopsis", STORYLINE),
    fixedWords: ["「## 更新：主线梗概」", "**【第N卷：卷名】**"],
    reply: "## 更新：主线梗概\n**【第2卷：落】**\n\n他翻墙出城，把玉佩留在了城里。",
    read: (text) => mergeSectionPatchDraft(STORYLINE, { text, truncated: false }, "synopsis"),
    record: STORYLINE.replace("出城。", "他翻墙出城，把玉佩留在了城里。"),
  },
  {
    name: "revision of an outline by its volumes",
    prompt: promptFor("outline", OUTLINE),
    fixedWords: ["## 卷标题", "### 章节标题"],
    reply: "## 第一卷 起\n\n### 开端\n林舟进城，丢了玉佩。\n\n### 夜宿\n他在破庙里遇见沈清。",
    // The headings in the reply carry no numbers, yet the record expects 1 and 2: 开端 is the
    // chapter that OUTLINE already has, 夜宿 is new. Without a patch this gives undefined, which
    // can't match the record.
    read: (text) => parseOutlinePatch(text, OUTLINE)?.volumes,
    record: [
      {
        title: "第一卷 起",
        chapters: [
          { index: 1, title: "开端", summary: "林舟进城，丢了玉佩。" },
          { index: 2, title: "夜宿", summary: "他在破庙里遇见沈清。" },
        ],
      },
    ],
  },
];
