import { expect, test } from "vitest";
import { findChapter } from "../../../src/platform/book/chapter-store.ts";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { buildRewritePrompt } from "./rewrite-prompt.ts";
import { runRewriteSelection } from "./rewrite-selection.ts";

const FILE = "chapters/001-开端.md";
const MARKER = "<!-- cid:aaaaaaaa -->\n";
const TEXT = `${MARKER}他走了。\n\n雨停了。\n`;
const selected = (text: string, fileText = TEXT, file = FILE) => {
  const start = fileText.indexOf(text);
  return { file, text, start, end: start + text.length };
};
const polish = { mode: "polish", label: "润色选中段落" } as const;

test("a rewritten paragraph stays apart from its neighbour, and can be rewritten again at once", async () => {
  const book = await openBookAtWork({
    files: { [FILE]: TEXT },
    replies: ["他转身走了。", "他没有走。"],
    answers: ["润色"],
  });
  const options = { compactMenu: true };
  await runRewriteSelection(book.context, book.openCandidates, selected("他走了。\n\n"), undefined, options);
  const once = `${MARKER}他转身走了。\n\n雨停了。\n`;
  expect(book.read(FILE)).toBe(once);
  expect((await findChapter(book.project, { index: 1 }))?.content).toBe("他转身走了。\n\n雨停了。\n");
  expect(book.told()).toEqual(["润色选中段落完成。"]);
  await runRewriteSelection(book.context, book.openCandidates, selected("他转身走了。", once), polish);
  expect(book.read(FILE)).toBe(`${MARKER}他没有走。\n\n雨停了。\n`);
  const versions = Object.keys(book.store.snapshot()).filter((path) => path.includes("chapter-history"));
  expect(versions).toHaveLength(2);
});

const CROSSING = "他走了。雨停了，他没有回头，一直走到渡口。船还没来。";
test.each([
  [
    "the rest of the sentence",
    CROSSING,
    "他走了。雨停了，",
    "他转身走了。雨停了，他没有回头，一直走到渡口。",
    "他转身走了。雨停了，他没有回头，一直走到渡口。船还没来。",
  ],
  ["its beginning", CROSSING, "他没有回头，", "雨停了，他头也不回，", CROSSING.replace("没有回头", "头也不回")],
  ["no more than its end", "他笑了。她也笑了。", "他笑", "他笑了。", "他笑了。她也笑了。"],
  ["the next paragraph", "他走了。\n\n　　雨停了。", "他走了。", "他走远了。\n雨停了。", "他走远了。\n\n　　雨停了。"],
  [
    "the paragraphs around it",
    "他来了。\n\n天黑了。他走了。\n\n雨停了。",
    "他走了。",
    "## 待改写片段\n\n他来了。\n\n天黑了。他走远了。\n\n雨停了。",
    "他来了。\n\n天黑了。他走远了。\n\n雨停了。",
  ],
  ["nothing, but the reply is an empty fence", "他走了。雨停了。", "他走了。", "```\n```", "他走了。雨停了。"],
  ["nothing, but the passage is like its neighbour", "咚。咚。咚。", "咚。", "咚——咚。", "咚——咚。咚。咚。"],
  ["the marks of speech", "他说：“我走了。”雨停了。", "我走了。", "“我得走了。”", "他说：“我得走了。”雨停了。"],
  ["no mark that the passage ends in", "“他走了。”", "他走了。", "他走远了！", "“他走远了！”"],
  ["a mark of its own", "他走了，雨停了。", "他走了", "他走远了。", "他走远了，雨停了。"],
  ["all of the next sentence, and nothing else", "他走了。雨停了。", "他走了。", "雨停了。", "雨停了。雨停了。"],
])(
  "what a rewritten passage repeats of its neighbours stands there once: %s",
  async (_, text, passage, reply, after) => {
    const book = await openBookAtWork({ files: { [FILE]: MARKER + text }, replies: [reply] });
    await runRewriteSelection(book.context, book.openCandidates, selected(passage, MARKER + text), polish);
    expect(book.read(FILE)).toBe(MARKER + after);
    // So it was shown, too.
    expect(text.replace(passage, book.compared[0] ?? passage)).toBe(after);
  },
);

test.each([
  [
    "the chapter around it",
    "　　甲来了。\n　　乙走了。\n　　丙笑了。\n　　丁哭了。\n",
    "乙走了。\n　　丙笑了。",
    "乙走远了。\n\n丙笑着。",
    "乙走远了。\n　　丙笑着。",
  ],
  [
    "it was, if it is a verse",
    "甲来了。\n\n乙走了。\n\n明月光，\n地上霜。\n\n丙笑了。\n\n丁哭了。\n\n天亮了。\n\n雨停了。\n",
    "明月光，\n地上霜。",
    "窗前月，\n瓦上霜。",
    "窗前月，\n瓦上霜。",
  ],
])("a rewritten passage is set as %s", async (_, text, passage, reply, after) => {
  const book = await openBookAtWork({ files: { [FILE]: MARKER + text }, replies: [reply] });
  await runRewriteSelection(book.context, book.openCandidates, selected(passage, MARKER + text), polish);
  expect(book.read(FILE)).toBe(MARKER + text.replace(passage, after));
});

test("the line that carries the chapter's id is neither sent nor lost", async () => {
  const book = await openBookAtWork({ files: { [FILE]: TEXT }, replies: ["他来了。"] });
  await runRewriteSelection(book.context, book.openCandidates, selected(`${MARKER}他走了。`), polish);
  expect(JSON.stringify(book.requests[0]?.body.messages)).not.toContain("cid:");
  expect(book.read(FILE)).toBe(`${MARKER}他来了。\n\n雨停了。\n`);
});

test("a passage that changed while the author chose is left alone, and the paid text kept", async () => {
  const book = await openBookAtWork({
    files: { [FILE]: TEXT },
    replies: () => {
      void book.store.writeFile(`雨夜/${FILE}`, TEXT.replace("他走", "她走"));
      return "他来了。";
    },
  });
  await runRewriteSelection(book.context, book.openCandidates, selected("他走了。"), polish);
  expect(book.read(FILE)).toContain("她走了。");
  expect(book.told()).toEqual(["选中区域在你确认期间被改动过。为避免误改，本次改写没有写入。"]);
  expect(book.leftovers()).toEqual(["pending-润色选中段落.raw.md"]);
});

test.each([
  ["nothing marked", { file: FILE, text: " \n", start: 0, end: 2 }, "请先选中要改写的文字。"],
  [
    "an old place",
    { ...selected("他走了。"), start: 3, end: 7 },
    "选区定位已失效（文件在你选择后被改动过），请重新选择。",
  ],
])("nothing is rewritten: %s", async (_, selection, told) => {
  const book = await openBookAtWork({ files: { [FILE]: TEXT } });
  await runRewriteSelection(book.context, book.openCandidates, selection, polish);
  expect([book.told(), book.requests]).toEqual([[told], []]);
});

test("a passage of which the model gives a part asks before it takes the whole one's place", async () => {
  const fileText = `${MARKER}雨下了一夜。\n\n他站在墙下。\n\n没有人来开门。\n`;
  const book = await openBookAtWork({
    files: { [FILE]: fileText },
    replies: ["雨停了。\n\n（后面两段保持不变）"],
    answers: ["返回修改（先不存）"],
  });
  const passage = selected("雨下了一夜。\n\n他站在墙下。\n\n没有人来开门。", fileText);
  await runRewriteSelection(book.context, book.openCandidates, passage, polish);
  expect(book.read(FILE)).toBe(fileText);
  expect(book.leftovers()).toHaveLength(1);
});

test.each([
  ["朗读给我听", "他把信念了三遍。\n\n林舟：\n\n雨停了就来。\n\n沈清", undefined],
  ["检查错别字", "经检查，这段文字没有错别字。", "经检查，这段文字没有错别字。"],
  ["检查错别字", "“下了一页”应为“下了一夜”，其余无误。", "“下了一页”应为“下了一夜”"],
])("a marked passage takes another shape, but no answer takes its place: %s, %s", async (instruction, reply, shown) => {
  const fileText = `${MARKER}天黑了。\n\n雨下了一夜，他站在墙下等人。\n\n没有人来开门。\n`;
  const book = await openBookAtWork({
    files: { [FILE]: fileText },
    replies: [reply],
    answers: shown ? ["返回修改（先不存）"] : [],
  });
  const passage = "雨下了一夜，他站在墙下等人。";
  const action = { mode: "instruction", instruction, label: "改写选中段落" } as const;
  await runRewriteSelection(book.context, book.openCandidates, selected(passage, fileText), action);
  expect(book.read(FILE)).toBe(shown ? fileText : fileText.replace(passage, reply));
  expect(book.author.questions.map(({ text }) => text.includes(shown ?? reply))).toEqual(shown ? [true] : []);
});

test("an instruction can be kept, and is offered the next time, also for a document", async () => {
  const world = "# 世界观设定\n\n## 时代背景\n乱世。\n";
  const book = await openBookAtWork({
    files: { "presets.md": "## 更口语化\n像说书\n", "world.md": world },
    replies: ["盛世。", "末世。"],
    answers: [
      "自定义指令…（输入任意改写要求，可保存为项目预设）",
      "反过来写",
      "保存为预设（写入 presets.md）",
      "反转",
      "反转（反过来写）［presets.md］",
    ],
  });
  await runRewriteSelection(book.context, book.openCandidates, selected("乱世。", world, "world.md"));
  expect(book.project.world).toContain("盛世。");
  const now = book.read("world.md") ?? "";
  await runRewriteSelection(book.context, book.openCandidates, selected("盛世。", now, "world.md"));
  expect(book.author.questions.at(-1)?.choices).toContain("更口语化（像说书）");
  expect(book.requests[1]?.body.messages[1].content).toContain("：反过来写");
  expect(book.told()).toEqual(["已保存预设「反转」。", "改写选中段落完成。", "改写选中段落：反转完成。"]);
});

test("one sentence doesn't carry the whole cast of a long book", async () => {
  const people = Array.from({ length: 200 }, (_, i) => `## 路人${i}号\n${"他有一身来历。".repeat(20)}\n`).join("\n");
  const book = await openBookAtWork({
    files: { [FILE]: TEXT, "characters.md": `# 人物设定\n\n## 林舟\n守夜人。\n\n${people}` },
    replies: ["他来了。"],
    settings: { contextTokenBudget: 15_000 },
  });
  const expand = { mode: "expand", label: "扩写选中段落" } as const;
  await runRewriteSelection(book.context, book.openCandidates, selected("他走了。"), expand);
  const request = JSON.stringify(book.requests[0]?.body.messages);
  expect(request).toContain("守夜人。");
  expect(request.length).toBeLessThan(15_000);
});

test("a request with neighbours sets the passage apart from them", () => {
  const persona = personaDocs({ genre: "玄幻" }, { characters: "林舟", style: "短句。" });
  const input = { ...persona, selectedText: "他走了。", surrounding: { before: "天黑。", after: "" } };
  const { system, user } = buildRewritePrompt({ ...input, mode: "condense" });
  expect(system).not.toMatch(/林舟|短句。/);
  expect(user).toBe(`请缩写下面「待改写片段」，删繁就简但保留全部关键信息。

## 前文（仅供衔接参考，不要改写）

天黑。

## 待改写片段

他走了。

只输出「待改写片段」的改写结果本身：不要复述或改写前文与后文，不要输出任何说明；结果要与前文结尾、后文开头自然衔接。`);
  expect(() => buildRewritePrompt({ ...input, mode: "instruction", instruction: " " })).toThrow(
    "自定义改写指令不能为空。",
  );
  const alone = { ...input, surrounding: undefined, mode: "instruction", instruction: "反过来" } as const;
  expect(buildRewritePrompt(alone).user).toBe("请按以下要求改写小说片段：反过来\n片段原文：\n他走了。");
});
