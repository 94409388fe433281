import { expect, test } from "vitest";
import {
  diagnoseLedgerFormat,
  INLINE_LEDGER_SEPARATOR,
  parseLedgerSections,
  splitInlineLedger,
} from "./ledger-reply.ts";

const SEPARATOR = INLINE_LEDGER_SEPARATOR.text;

test.each<[string, string, string, string | undefined]>([
  ["the separator is there", `他走了。\n${SEPARATOR}\n【前情提要】\n走了。`, "他走了。\n", "【前情提要】\n走了。"],
  [
    "no separator, but a ledger",
    "他走了。\n【前情提要】\n走了。\n重要性：2",
    "他走了。\n",
    "【前情提要】\n走了。\n重要性：2",
  ],
  [
    "no separator, and the marker in bold",
    "他走了。\n**【前情提要】**\n走了。\n重要性：2",
    "他走了。\n",
    "**【前情提要】**\n走了。\n重要性：2",
  ],
  [
    "a recap for the reader at the top",
    "【前情提要】\n上回说到。\n他走了。",
    "【前情提要】\n上回说到。\n他走了。",
    undefined,
  ],
  [
    "both, and the game's own panel between them",
    "【前情提要】\n上回说到。\n【人物状态】\n血量：三\n他走了。\n【前情提要】\n走了。\n【知情边界】\n无",
    "【前情提要】\n上回说到。\n【人物状态】\n血量：三\n他走了。\n",
    "【前情提要】\n走了。\n【知情边界】\n无",
  ],
  [
    "a recap for the reader and a panel, and no ledger",
    "【前情提要】\n上回说到。\n【人物状态】\n血量：三\n他走了。",
    "【前情提要】\n上回说到。\n【人物状态】\n血量：三\n他走了。",
    undefined,
  ],
  [
    "a rule and the heading of the request instead; the one between two scenes is the author's",
    "他走了。\n\n---\n\n雨停了。\n\n---\n## 章后记账\n\n【前情提要】\n走了。\n重要性：2",
    "他走了。\n\n---\n\n雨停了。\n",
    "【前情提要】\n走了。\n重要性：2",
  ],
  [
    "half of the separator, and headings for the sections",
    "他走了。\n\n【——正文结束——】\n\n### 前情提要\n走了。\n**重要性：2**\n\n### 人物状态\n无",
    "他走了。\n",
    "### 前情提要\n走了。\n**重要性：2**\n\n### 人物状态\n无",
  ],
  ["nothing behind the separator", `他走了。\n${SEPARATOR}\n`, "他走了。\n", undefined],
])("where the prose ends: %s", (_, reply, prose, ledger) => {
  expect(splitInlineLedger(reply)).toEqual({ prose, ...(ledger && { ledger }) });
});

test.each(["***", "**章后记账**", "【章后记账】", "以下为章后记账："])(
  "%s above the ledger is none of the prose",
  (line) => {
    const reply = `他走了。\n\n${line}\n\n【前情提要】\n走了。\n重要性：2`;
    expect(splitInlineLedger(reply).prose.trimEnd()).toBe("他走了。");
  },
);

test("sections are told apart however the marker is dressed, and of two the first counts", () => {
  const reply =
    "好的：\n1. **【前情提要】**\n出城。\n-【人物状态】：无\n## 知情边界：\n- 已知：林舟｜墙\n【前情提要】\n又来";
  expect(parseLedgerSections(reply)).toEqual({
    recap: "出城。",
    state: "无",
    knowledge: "- 已知：林舟｜墙",
    last: "recap",
  });
});

test.each([
  ["## 更新：林舟", "no-entry-lines"],
  ["### 更新：林舟", "heading-level"],
  ["- 林舟：受了伤，在城外", "collapsed-bullets"],
  ["- 说明：本章没有变化", undefined],
  ["无", undefined],
])("why nothing was read from %s", (reply, fault) => expect(diagnoseLedgerFormat(reply)).toBe(fault));
