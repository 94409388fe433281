import { expect, test } from "vitest";
import { withLayoutOf } from "./paragraph-indent.ts";

const INDENTED =
  "（上）\n　　甲走了。\n　　乙来了。\n\n　　丙笑了。\n　　丁哭了。\n　　戊睡了。\n　　己醒了。\n　　庚坐下。";
const SPACED = "甲走了。\n\n乙来了。\n\n丙笑了。\n\n丁哭了。";

test.each([
  [
    "indented and close, and the one blank line parts its scenes",
    INDENTED,
    "（上）\n\n甲走了。\n\n乙到了。\n\n丙笑了。\n\n丁哭了。\n\n***\n\n戊睡了。",
    "（上）\n　　甲走了。\n　　乙到了。\n\n　　丙笑了。\n　　丁哭了。\n***\n　　戊睡了。",
  ],
  [
    "a scene begins in other words",
    INDENTED,
    "乙来了。\n\n丙不笑。\n\n丁哭了。",
    "　　乙来了。\n\n　　丙不笑。\n　　丁哭了。",
  ],
  ["spaced and bare", SPACED, "　　甲走了。\n　　乙到了。", "甲走了。\n\n乙到了。"],
  [
    "spaced, but for a verse",
    `${SPACED}\n\n明月光，\n地上霜。\n\n戊睡了。\n\n己醒了。`,
    "丁哭着。\n明月光，\n地上霜。\n戊睡了。",
    "丁哭着。\n\n明月光，\n地上霜。\n\n戊睡了。",
  ],
  [
    "indented with narrow blanks, and a signature further to the right",
    INDENTED.replaceAll("　　", "    "),
    "见字如面。\n　　　　林舟\n他合上信。\n天亮了。\n雨停了。",
    "    见字如面。\n    　　　　林舟\n    他合上信。\n    天亮了。\n    雨停了。",
  ],
  ["the same", INDENTED, INDENTED, INDENTED],
  ["bare, but for a letter", SPACED, "甲走了。\n\n　　见字如面。", "甲走了。\n\n　　见字如面。"],
  ["too short to tell", "　　甲走了。\n　　乙来了。", "甲走了。\n\n乙到了。", "甲走了。\n\n乙到了。"],
])("a rewritten text is set as the author's is: %s", (_, own, rewritten, set) => {
  expect(withLayoutOf(own, rewritten)).toBe(set);
});
