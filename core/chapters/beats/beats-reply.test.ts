import { expect, test } from "vitest";
import { splitBeatsReply } from "./beats-reply.ts";

const BEAT = "- 节拍：翻墙 ｜ 目标：出城";
const PROSE = "他**终于**翻过了墙。";

test.each([
  ["as asked for", "- 节拍：翻墙｜目标：出城"],
  ["labels in bold", "- **节拍**：翻墙｜**目标**：出城"],
  ["a number in the place of the bullet", "**节拍 2：翻墙**｜目标：出城"],
  ["its parts on lines of their own", "- 节拍：翻墙\n  - 目标：出城"],
  ["a title in bold above its parts", "1. **节拍一：翻墙**\n   - 目标：出城"],
  ["below its label", "- 节拍：\n  - 翻墙｜目标：出城"],
  ["without its label", "1. **翻墙** ｜ 目标：出城"],
  ["another bullet", "• 节拍一：翻墙 | 目标：出城"],
])("a beat is found however it is dressed: %s", (_, line) =>
  expect(splitBeatsReply(`${line}\n${PROSE}`)).toEqual({ lines: [BEAT], prose: PROSE }),
);

test("what is said below a beat stays with it, and an indented story with itself", () => {
  const prose = "他翻过了墙。\n- 规则：\n  - 一：别回头";
  expect(splitBeatsReply(`- 节拍：翻墙｜目标：出城\n  - 雨正大\n　　${prose}`)).toEqual({
    lines: ["- 节拍：翻墙 ｜ 雨正大 ｜ 目标：出城"],
    prose,
  });
});

test("a sentence about rhythm is no beat", () => {
  const prose = "节拍：四分之四。他敲了三下。";
  expect(splitBeatsReply(prose)).toEqual({ lines: [], prose });
});
