/** Replies that carry what chapters established back into the story documents. */

import { canonPatchInstructions } from "../../core/craft/prompts/canon-patch.ts";
import { buildCanonSyncPrompt } from "../../core/craft/prompts/canon-sync.ts";
import { mergeForeshadowPatch, mergeTimelinePatch } from "../../core/project/canon/ledger-patches.ts";
import { mergeCanonSections, parseCanonSectionPatches } from "../../core/project/canon/section-patches.ts";
import { parseCanonPatch, splitCanonPatch } from "../../core/project/canon/staged-patches.ts";
import { splitCanonSyncReply } from "../../core/project/canon/sync-reply.ts";
import { generatedProse } from "../../core/text/generated-prose.ts";
import { personaDocs } from "../persona-docs.ts";
import type { ReplySample } from "./reply-sample.ts";

const CHARACTERS = "## 林舟\n\n守祠人的儿子\n";
const LEDGER = "## 伏笔：缺角灵牌\n- 状态：埋设\n- 埋设章：1\n";
const TIMELINE = "## 进城\n- 章：1\n";

function canonSyncPrompt(): string {
  const { system, user } = buildCanonSyncPrompt({
    persona: personaDocs(),
    characters: CHARACTERS,
    world: "",
    foreshadowing: LEDGER,
    timeline: TIMELINE,
    chaptersText: "## 第2章 祠堂\n\n族谱少了一页。",
  });
  return `${system}\n${user}`;
}

export const CANON_SAMPLES: readonly ReplySample[] = [
  {
    name: "buildCanonSyncPrompt",
    prompt: canonSyncPrompt(),
    fixedWords: [
      "\n===人物设定===\n",
      "\n===世界观设定===\n",
      "\n===伏笔台账===\n",
      "\n===时间线===\n",
      "「## 新增：姓名」「## 更新：姓名」「## 移除：姓名」",
      "「- 回收：标题」",
      "「## 新增悬念：标题」",
      "「## 新增：事件标题」",
    ],
    reply: `===人物设定===
## 更新：林舟
守祠人的儿子，族谱上没有他

===世界观设定===
无

===伏笔台账===
- 铺垫：缺角灵牌

## 新增悬念：谁撕了族谱
- 状态：埋设
- 埋设章：2

===时间线===
## 更新：进城
- 时间：故事日 1

## 新增：翻族谱
- 章：2
- 事件：林舟发现少了一页`,
    read: (reply) => {
      const parts = splitCanonSyncReply(reply);
      const part = (document: "characters" | "world" | "foreshadowing" | "timeline") => parts?.get(document) ?? "";
      return {
        characters: mergeCanonSections(CHARACTERS, parseCanonSectionPatches(part("characters"))),
        world: parseCanonSectionPatches(part("world")),
        foreshadowing: mergeForeshadowPatch(LEDGER, part("foreshadowing"), 2),
        timeline: mergeTimelinePatch(TIMELINE, part("timeline")),
      };
    },
    record: {
      characters: "## 林舟\n\n守祠人的儿子，族谱上没有他\n",
      world: [],
      foreshadowing:
        "## 伏笔：缺角灵牌\n- 状态：铺垫\n- 埋设章：1\n- 最近提及：2\n\n## 悬念：谁撕了族谱\n- 状态：埋设\n- 埋设章：2\n",
      timeline: "## 进城\n- 章：1\n- 时间：故事日 1\n\n## 翻族谱\n- 章：2\n- 事件：林舟发现少了一页\n",
    },
  },
  {
    name: "canonPatchInstructions",
    prompt: canonPatchInstructions({ afterLedger: false }),
    fixedWords: [
      "「【——正文结束，以下为设定补丁——】」",
      "### 人物状态\n- 姓名：",
      "### 新实体\n- 实体名：类型，别名：",
      "### 时间线\n- 故事内时间：",
      "### 伏笔\n- 标题：埋设",
    ],
    reply: `她翻过城墙，没有回头。

【——正文结束，以下为设定补丁——】

### 人物状态
- 苏瑶：位置 雁门关；状态 左臂负伤

### 新实体
- 寒铁令：物品，别名：铁令、令牌

### 时间线
无

### 伏笔
- 玉佩：埋设，刻着前朝年号`,
    read: (reply) => {
      const { prose, patch = "" } = splitCanonPatch(reply);
      return { prose: generatedProse(prose), ...parseCanonPatch(patch).sections };
    },
    record: {
      prose: "她翻过城墙，没有回头。",
      people: ["苏瑶：位置 雁门关；状态 左臂负伤"],
      entities: ["寒铁令：物品，别名：铁令、令牌"],
      timeline: [],
      foreshadow: ["玉佩：埋设，刻着前朝年号"],
    },
  },
];
