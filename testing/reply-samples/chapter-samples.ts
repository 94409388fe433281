/** What a model writes ahead of a chapter's prose and behind it, in the same reply. */
import { splitInlineBeatsOutput, twoPartOutputInstructions } from "../../core/chapters/inline/inline-format.ts";
import { renderInlineLedgerInstruction } from "../../core/chapters/ledger/ledger-prompts.ts";
import {
  INLINE_LEDGER_SEPARATOR,
  parseLedgerSections,
  splitInlineLedger,
} from "../../core/chapters/ledger/ledger-reply.ts";
import type { ReplySample } from "./reply-sample.ts";

const PROSE = "林舟翻过墙头，落进泥水里。\n\n身后的火把灭了。";

export const CHAPTER_SAMPLES: readonly ReplySample[] = [
  {
    name: "beats ahead of the prose",
    prompt: twoPartOutputInstructions(),
    fixedWords: ["- 节拍：", "｜目标：", "｜冲突：", "｜结果：", "「【——节拍结束，以下为正文——】」"],
    reply: `- 节拍：翻墙｜目标：出城｜冲突：守军巡夜｜结果：翻了出去｜约800字｜爽点\n\n【——节拍结束，以下为正文——】\n\n${PROSE}`,
    read: splitInlineBeatsOutput,
    record: {
      beats: ["- 节拍：翻墙 ｜ 目标：出城 ｜ 冲突：守军巡夜 ｜ 结果：翻了出去 ｜ 约800字 ｜ 爽点"],
      prose: PROSE,
    },
  },
  {
    name: "bookkeeping behind the prose",
    prompt: renderInlineLedgerInstruction({ previousState: "## 林舟\n- 位置：城里", scanIndex: "- 「玉佩」（伏笔）" }),
    fixedWords: [
      INLINE_LEDGER_SEPARATOR.text,
      "\n【前情提要】\n",
      "\n【人物状态】\n",
      "\n【知情边界】\n",
      "\n【伏笔台账】\n",
      "「## 更新：姓名」",
    ],
    reply: `${PROSE}\n\n${INLINE_LEDGER_SEPARATOR.text}\n【前情提要】\n林舟出了城。\n重要性：3\n【人物状态】\n## 更新：林舟\n- 位置：城外\n【知情边界】\n无\n【伏笔台账】\n- 提及：玉佩`,
    read: (reply) => {
      const { prose, ledger = "" } = splitInlineLedger(reply);
      return { prose: prose.trim(), ...parseLedgerSections(ledger) };
    },
    record: {
      prose: PROSE,
      recap: "林舟出了城。\n重要性：3",
      state: "## 更新：林舟\n- 位置：城外",
      knowledge: "无",
      foreshadow: "- 提及：玉佩",
      last: "foreshadow",
    },
  },
];
