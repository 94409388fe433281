/** Replies that give the author something to choose from. */

import { buildBrainstormPrompt } from "../../core/planning/brainstorm/brainstorm-prompt.ts";
import { parseBrainstormItems } from "../../core/planning/brainstorm/brainstorm-reply.ts";
import { buildCoverPromptPrompt, parseCoverPromptCandidates } from "../../core/planning/cover-prompts.ts";
import type { ReplySample } from "./reply-sample.ts";

/**
 * Pairs two numbered lists, one of plot ideas and one of cover prompts, with the choices that the
 * parsers cut from them. Both prompts are built here from small or empty inputs. The count of 8
 * passed in must agree with 共 8 条 among the fixed words, while the reply itself may be shorter.
 */
export const IDEA_SAMPLES: readonly ReplySample[] = [
  {
    name: "buildBrainstormPrompt",
    prompt: buildBrainstormPrompt({
      typeLabel: "情节走向",
      instruction: "",
      scopeLabel: "第一卷",
      context: "",
      count: 8,
      withProsCons: true,
    }).user,
    fixedWords: ["编号列表（1. 2. 3. ……共 8 条）", "「利：」「弊：」"],
    reply:
      "1. 林舟烧了族谱。\n  利：没有退路\n  弊：二伯的线要提前收\n2. 三叔替他顶罪。\n  利：关系回不去\n  弊：要补一场戏",
    // The flag has to agree with the one the prompt was built with. The indented 利 and 弊 lines
    // then become pros and cons of the numbered item above them.
    read: (reply) => parseBrainstormItems(reply, { withProsCons: true }),
    record: [
      { text: "林舟烧了族谱。", pros: "没有退路", cons: "二伯的线要提前收" },
      { text: "三叔替他顶罪。", pros: "关系回不去", cons: "要补一场戏" },
    ],
  },
  {
    name: "buildCoverPromptPrompt",
    prompt: buildCoverPromptPrompt({ bookTitle: "雨夜", context: "", characters: "" }).user,
    fixedWords: ["「竖版构图，3:4」", "编号列表（1. 2. 3. ……共 4 条）"],
    reply: "1. 竖版构图，3:4，少年提灯站在祠堂门口，冷青色调，国漫，高清\n2. 竖版构图，3:4，烧到一半的族谱，厚涂，高清",
    read: parseCoverPromptCandidates,
    record: ["竖版构图，3:4，少年提灯站在祠堂门口，冷青色调，国漫，高清", "竖版构图，3:4，烧到一半的族谱，厚涂，高清"],
  },
];
