import { beforeEach, expect, test } from "vitest";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { registerDocDraftSender } from "../../ai/host-registry.ts";
import { generatePremise } from "./generate-premise.ts";

const BRIEF = "好的：\n```\n## 一句话简介\n外卖员看见寿命\n```";
const report = (title: string) => `# 拆书灵感：《${title}》\n\n- 借它的开局\n`;

let drafts: string[];
beforeEach(() => {
  drafts = [];
  registerDocDraftSender((_, text) => void drafts.push(text));
});

test("the draft goes to the editor with the author's directives, and nothing is written", async () => {
  const premise = "# 创作要求\n\n## 题材\n\n都市\n\n## 写作口径\n\n平台：番茄\n";
  const names = ["甲", "乙", "丙", "丁"].map((title) => `拆书·《${title}》.md`);
  const files = Object.fromEntries(names.map((name) => [`materials/${name}`, report(name.slice(4, 5))]));
  const book = await openBookAtWork({
    files: { "premise.md": premise, ...files },
    replies: [BRIEF],
    answers: ["外卖员捡到手机", names, "原创作品"],
  });
  await generatePremise(book.context);
  const user: string = book.requests[0]?.body.messages[1].content;
  expect(user).toContain("题材：都市\n作者灵感：外卖员捡到手机\n");
  expect(user.match(/^### .*/gm)).toHaveLength(3);
  expect(drafts).toEqual(["# 创作要求\n\n## 一句话简介\n外卖员看见寿命\n\n## 写作口径\n\n平台：番茄\n"]);
  expect(book.read("premise.md")).toBe(premise);
});

test("what the author has in the form, saved or not, is told, and his directives stay", async () => {
  const files = { "fandom.md": "# 原作档案\n\n## 原著名称\n\n- 原著：龙族\n" };
  const book = await openBookAtWork({ files, replies: [BRIEF], answers: ["外卖员捡到手机", "原创作品"] });
  await book.store.writeFile(".assets/templates/dushi.md", "# 题材模板：都市\n## 创作要求\n### 核心冲突\n母亲住院。");
  const form = [
    "## 一句话简介\n外卖员",
    "## 题材\n都市悬疑",
    "## 核心冲突\n母亲住院。",
    "## 主角\n沈砚，\n修表匠",
    "## 写作口径\n平台：番茄",
  ];
  await generatePremise(book.context, { instruction: form.join("\n") });
  const user: string = book.requests[0]?.body.messages[1].content;
  expect(user).toContain("题材：都市悬疑\n作者灵感：外卖员捡到手机\n\n## 作者已经写好的栏目");
  expect(user.match(/^- .*/gm)).toEqual(["- 主角：沈砚， 修表匠"]);
  // A source work's title that an earlier attempt has left makes no fan fiction.
  expect(JSON.stringify(book.requests[0]?.body.messages)).not.toContain("龙族");
  expect(drafts[0]).toMatch(/## 写作口径\n\n平台：番茄\n$/);
});

test.each([
  [
    "asks something",
    "抱歉，信息太少了。能不能先告诉我主角是谁？",
    /^生成的创作要求不可用（没有读出任何小节），原始输出已存为 /,
  ],
  ["finds nothing to change", "您的创作要求已经很完整，无需修改。", /^「AI 帮写 · 创作要求」：AI 认为现有内容无需修改/],
])("a reply that %s is no draft", async (_, reply, told) => {
  const book = await openBookAtWork({ replies: [reply], answers: ["", "原创作品"] });
  await generatePremise(book.context);
  expect(drafts).toEqual([]);
  expect(book.told()).toEqual([expect.stringMatching(told)]);
  expect(book.leftovers().map(book.read)).toEqual(reply.startsWith("抱歉") ? [reply] : []);
});

test("fan fiction names its source first, and goes on without an archive only on the author's word", async () => {
  const answers = ["", "同人作品", "龙族", "取消"];
  const book = await openBookAtWork({ answers });
  await generatePremise(book.context);
  expect(book.read("fandom.md")).toContain("- 名称：龙族\n");
  expect(book.requests).toEqual([]);

  // The title alone is no archive yet, and may have been the wrong one.
  book.author.expect("", "同人作品", ({ value }) => `${value}前传`, "继续生成创作要求");
  book.provider.answer([BRIEF]);
  await generatePremise(book.context);
  expect(book.requests[0]?.body.messages[0].content).toContain("- 名称：龙族前传\n");

  await updateProjectDoc(book.project, "fandom", (text) => text.replace(/^## 原作红线$/m, "$&\n- 路明非不死。"));
  book.author.expect("", "同人作品");
  book.provider.answer([BRIEF]);
  await generatePremise(book.context);
  expect(book.told()).toContain("已检测到原作档案，直接用作生成上下文。");
});
