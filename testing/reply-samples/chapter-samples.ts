/** What a model writes ahead of a chapter's prose and behind it, in the same reply. */
import { splitInlineBeatsOutput, twoPartOutputInstructions } from "../../core/chapters/inline/inline-format.ts";
import { renderInlineLedgerInstruction } from "../../core/chapters/ledger/ledger-prompts.ts";
import {
  INLINE_LEDGER_SEPARATOR,
  parseLedgerSections,
  splitInlineLedger,
} from "../../core/chapters/ledger/ledger-reply.ts";
import { parseStateChanges } from "../../core/project/ledgers/character-state.ts";
import { parseForeshadowUpdates } from "../../core/project/ledgers/foreshadow-edits.ts";
import { parseRecapReply } from "../../core/project/ledgers/recap.ts";
import { generatedProse } from "../../core/text/generated-prose.ts";
import type { ReplySample } from "./reply-sample.ts";

/**
 * Pairs two replies in which a chapter's prose shares the text with planning or bookkeeping notes
 * with the records that the parsers must make of them. Each read function first splits the reply
 * at its separator line, then sends the prose through generatedProse and the notes to where they
 * are taken apart. PROSE goes into both replies and both records, so a separator or a note that
 * leaked into the prose would make result and record differ.
 */
const PROSE = "林舟翻过墙头，落进泥水里。\n\n身后的火把灭了。";

export const CHAPTER_SAMPLES: readonly ReplySample[] = [
  {
    name: "beats ahead of the prose",
    prompt: twoPartOutputInstructions(),
    fixedWords: ["- 节拍：", "｜目标：", "｜冲突：", "｜结果：", "「【——节拍结束，以下为正文——】」"],
    reply: `- 节拍：翻墙｜目标：出城｜冲突：守军巡夜｜结果：翻了出去｜约800字｜爽点\n\n【——节拍结束，以下为正文——】\n\n${PROSE}`,
    // The beat comes without spaces around its bars but is recorded with them, so reading also
    // normalises it: 翻墙｜目标：出城 becomes 翻墙 ｜ 目标：出城.
    read(reply) {
      const { beats, prose } = splitInlineBeatsOutput(reply);
      return { beats, prose: generatedProse(prose) };
    },
    record: {
      beats: ["- 节拍：翻墙 ｜ 目标：出城 ｜ 冲突：守军巡夜 ｜ 结果：翻了出去 ｜ 约800字 ｜ 爽点"],
      prose: PROSE,
    },
  },
  {
    name: "bookkeeping behind the prose",
    needsHeadingLevel: true,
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
      // A reply without a ledger gives undefined here; the default keeps parseLedgerSections
      // working on a string.
      const { prose, ledger = "" } = splitInlineLedger(reply);
      // A missing section likewise falls back to an empty string. The 知情边界 section is in the reply
      // but isn't read here.
      const { recap = "", state = "", foreshadow = "" } = parseLedgerSections(ledger);
      return {
        prose: generatedProse(prose),
        recap: parseRecapReply(recap),
        state: parseStateChanges(state).map(({ op, name }) => [op, name]),
        foreshadow: parseForeshadowUpdates(foreshadow).map(({ title }) => title),
      };
    },
    record: {
      prose: PROSE,
      recap: { summary: "林舟出了城。", weight: 3 },
      state: [["update", "林舟"]],
      foreshadow: ["玉佩"],
    },
  },
];
