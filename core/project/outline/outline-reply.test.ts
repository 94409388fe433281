import { expect, test } from "vitest";
import { outlineReplyLines } from "./outline-reply.ts";

test.each([
  ["a numbered list", "1. **渡口**\n   - 梗概：船没来。\n   - 钩子：信息反转｜船是空的\n2. 出城\n   - 梗概：他走了。"],
  [
    "headings",
    "### 渡口 <!-- cid:aaaaaaaa -->\n- 梗概：船没来。\n- 钩子：信息反转｜船是空的\n### 出城\n梗概：他走了。",
  ],
])("a volume's chapters in %s are chapters", (_, reply) => {
  expect(outlineReplyLines(reply)).toEqual([
    "### 渡口",
    "船没来。",
    "- 钩子：信息反转｜船是空的",
    "### 出城",
    "他走了。",
  ]);
});
