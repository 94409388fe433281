/*
 * Runs the summary rewrite on a fixture book, with scripted model replies and scripted author
 * answers, and compares the outline, the notices and the requests sent. The answers are used up in
 * the order in which the command asks: the chapter when no argument names one, then the wish, then
 * the verdict on each version. Tests that change the outline or make the store fail during
 * generation do so from inside the reply function.
 */
import { expect, test, vi } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { BOOK } from "../../../testing/written-book.ts";
import { rewriteChapterSynopsis } from "./rewrite-summary.ts";

/**
 * A string pattern replaces the first match, and leaves the outline unchanged if the fixture no
 * longer has that sentence. The added lines cover what must be kept (hook, foreshadowing) and what
 * must go (beat).
 */
const outline = BOOK["outline.md"].replace(
  "翻墙而出。\n",
  "细度：目的\n- 钩子：悬念未解｜玉佩呢\n\n翻墙而出。\n- 节拍：翻墙\n- 伏笔：埋玉佩\n",
);

test("a new summary keeps the chapter's foreshadowing, and what the author added meanwhile", async () => {
  const book = await openBookAtWork({
    files: { "outline.md": outline },
    // The outline changes while the request is under way, so 收铜钥 survives only if the outline is
    // read again after the reply.
    replies: () => {
      const added = outline.replace("- 伏笔：埋玉佩", "- 伏笔：埋玉佩\n- 伏笔：收铜钥");
      void book.store.writeFile("雨夜/outline.md", added);
      return "好的，新的梗概：\n\n**第3章梗概**：他翻墙时丢了玉佩。\n- 节拍：丢玉佩";
    },
    answers: ["", "accept"],
  });
  await rewriteChapterSynopsis(book.context, { chapterIndex: 3 });
  // The split leaves what follows the chapter's id marker. The old beat and the reply's own beat
  // are both gone, and the fidelity has risen from 目的 to 细纲.
  expect(book.read("outline.md")?.split("cid:cccccccc -->")[1]).toBe(
    "\n\n细度：细纲\n- 钩子：悬念未解｜玉佩呢\n\n他翻墙时丢了玉佩。\n- 伏笔：埋玉佩\n- 伏笔：收铜钥\n\n",
  );
  expect(book.told()).toEqual(["第3章梗概已重写。"]);
  expect(book.read("materials/情节引擎实验.md")).toContain("3");
  const request = book.requests[0]?.body.messages[1].content;
  expect(request).toContain("埋：玉佩");
  expect(request).toMatch(/^## 本章正文（已经写成：.*）\n正文三$/m);
  expect(request).not.toContain("作者重写要求");
});

test("a chapter that has nothing but its aim gets a summary of that, between the aims of its neighbours", async () => {
  const aims = [
    "### 第3章 验锁 <!-- cid:cccccccc -->\n\n细度：目的\n- 目的：裴照川当堂验锁\n- 钩子：悬念未解｜锁是谁换的\n",
    "### 第4章 封门 <!-- cid:dddddddd -->\n\n细度：目的\n- 目的：钱延年约沈砚见面\n",
    "### 第5章 渡口 <!-- cid:eeeeeeee -->\n",
  ].join("\n");
  const book = await openBookAtWork({
    files: {
      "outline.md": BOOK["outline.md"].split("### 第3章")[0] + aims,
      "chapters/003-翻墙.md": undefined,
      "foreshadowing.md": "## 伏笔：当堂验锁\n- 状态：埋设\n- 埋设章：1\n",
      "entities.md": "## 韩七\n- 类型：人物\n- 状态：死亡\n- 死亡章：2\n",
    },
    replies: ["他验了锁。"],
    answers: ["", "reject"],
  });
  await rewriteChapterSynopsis(book.context, { chapterIndex: 3 });
  const request = book.requests[0]?.body.messages[1].content;
  expect(request).toContain(
    "## 当前梗概（第3章 验锁，待重写）\n- 目的：裴照川当堂验锁\n- 钩子：悬念未解｜锁是谁换的\n",
  );
  expect(request).toContain("- 第4章 封门：目的：钱延年约沈砚见面\n- 第5章 渡口：\n");
  // The foreshadowing's name is found inside the aim 裴照川当堂验锁; the chapter has no 伏笔 line.
  expect(request).toContain("- 本章大纲点名了伏笔「当堂验锁」");
  expect(request).toMatch(/## 已退场人物.*\n- 韩七（第2章死亡）\n[^#]*\n## 前情提要/);
});

// One answer is enough for both cases, as neither gets as far as the diff.
test.each([
  ["no prose", "- 节拍：翻墙", [""], "第3章梗概重写没有得到有效内容，大纲未改动。"],
  ["a refusal", { status: 400 }, [""], expect.stringMatching(/^第3章梗概重写失败：/)],
])("the outline stays as it is: %s", async (_, reply, answers, told) => {
  const book = await openBookAtWork({ replies: [reply], answers });
  await rewriteChapterSynopsis(book.context, { chapterId: "cccccccc" });
  expect(book.read("outline.md")).toBe(BOOK["outline.md"]);
  expect(book.told()).toEqual([told]);
});

test("an outline that can't be read just now is not taken for one without the chapter", async () => {
  const book = await openBookAtWork({
    replies: () => {
      // Set only once the model is replying, because the checks before it read the same file and
      // have to succeed.
      book.store.beforeCall = ({ operation, path }) => {
        if (operation === "readFile" && path.endsWith("outline.md")) throw new Error("磁盘忙");
      };
      return "新的梗概。";
    },
    answers: [""],
  });
  await rewriteChapterSynopsis(book.context, { chapterIndex: 3 });
  expect(book.told()).toEqual([expect.stringMatching(/^梗概写入大纲失败：.*磁盘忙/)]);
});

test("an accepted summary for which a full device has no room is the author's to copy", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const book = await openBookAtWork({ replies: ["他翻墙时丢了玉佩。"], answers: ["", "accept", "复制全文"] });
  book.store.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("存储空间已满");
  };
  await rewriteChapterSynopsis(book.context, { chapterIndex: 3 });
  expect(book.author.copied).toEqual([expect.stringContaining("他翻墙时丢了玉佩。")]);
});

test("another version is written with the same request", async () => {
  const book = await openBookAtWork({
    replies: ["甲。", "乙。"],
    answers: ["第3章 翻墙（翻墙而出。）", "紧一点", "regenerate", "reject"],
  });
  await rewriteChapterSynopsis(book.context);
  const [first, second] = book.requests.map(({ body }) => body.messages);
  // Regenerating sends the wish and the context unchanged; neither the rejected text nor a second
  // question comes in.
  expect(first).toEqual(second);
  expect(first[1].content).toContain("## 作者重写要求（最高优先级，其余上下文服务于它）\n紧一点");
  expect(book.read("outline.md")).toBe(BOOK["outline.md"]);
});

test("a chapter that is gone is not looked for by its number", async () => {
  const book = await openBookAtWork();
  // Index 3 does exist, so falling back to it would rewrite a chapter that the caller didn't mean.
  await rewriteChapterSynopsis(book.context, { chapterId: "zzzzzzzz", chapterIndex: 3 });
  expect(book.told()).toEqual(["找不到该章节（可能已被删除或合并），请刷新工作台后重试。"]);
});
