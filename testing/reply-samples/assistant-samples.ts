/** Replies that the assistant lays out on its page. */
import { BRANCH_SYSTEM_PROMPT, REVIEW_SYSTEM_PROMPT } from "../../src/pages/assistant/prompts.ts";
import { parseBranchReply, parseReviewReply } from "../../src/pages/assistant/replies.ts";
import type { ReplySample } from "./reply-sample.ts";

export const ASSISTANT_SAMPLES: readonly ReplySample[] = [
  {
    name: "BRANCH_SYSTEM_PROMPT",
    prompt: BRANCH_SYSTEM_PROMPT,
    fixedWords: ["## 分支一：", "- 走向：", "- 代价：", "- 收益：", "- 后续钩子：", "## 共同提醒"],
    reply: `好的，下面是三条走法。

## 分支一：弃城保人
- 走向：林舟夜里开北门，带百姓上船。
- 代价：粮仓留给追兵，下一卷要挨饿。
- 收益：城里人从此认他。
- 后续钩子：船上少了一个孩子。

## 分支二：守到天明
- 走向：林舟烧桥死守，等北境的援兵。
- 代价：沈清的腿保不住。
- 收益：玉佩的来历当众说破。
- 后续钩子：援兵打的是敌人的旗。

## 共同提醒
- 玉佩只有一半，哪条路都开不了王陵。`,
    read: parseBranchReply,
    record: {
      branches: [
        {
          title: "弃城保人",
          direction: "林舟夜里开北门，带百姓上船。",
          cost: "粮仓留给追兵，下一卷要挨饿。",
          gain: "城里人从此认他。",
          hook: "船上少了一个孩子。",
        },
        {
          title: "守到天明",
          direction: "林舟烧桥死守，等北境的援兵。",
          cost: "沈清的腿保不住。",
          gain: "玉佩的来历当众说破。",
          hook: "援兵打的是敌人的旗。",
        },
      ],
      notes: ["玉佩只有一半，哪条路都开不了王陵。"],
    },
  },
  {
    name: "REVIEW_SYSTEM_PROMPT",
    prompt: REVIEW_SYSTEM_PROMPT,
    fixedWords: ["## 编辑视角", "## 读者视角", "## 杠精视角", "## 最该改的三件事"],
    reply: `## 编辑视角
- 这章只铺垫，没有推进：**三场戏都在等人**。
## 读者视角
- 看到锁门那句想翻下一章。
## 杠精视角
- 「他听见雪落的声音」，前一段写的是下雨。
## 最该改的三件事
1. 先把雨雪改成一样，读者一眼就会出戏。
2. 删掉第二场等人的戏。`,
    read: parseReviewReply,
    record: {
      editor: ["这章只铺垫，没有推进：三场戏都在等人。"],
      reader: ["看到锁门那句想翻下一章。"],
      critic: ["「他听见雪落的声音」，前一段写的是下雨。"],
      fixes: ["先把雨雪改成一样，读者一眼就会出戏。", "删掉第二场等人的戏。"],
      summary: [],
    },
  },
];
