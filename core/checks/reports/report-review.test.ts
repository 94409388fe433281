import { afterEach, expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import {
  CONTRACT_REPLY,
  OUTLINE_REVIEW_REPLY,
  SYNOPSIS_REVIEW_REPLY,
} from "../../../testing/reply-samples/report-samples.ts";
import { BOOK } from "../../../testing/written-book.ts";
import { type HostCommands, registerHostCommands } from "../../ai/host-registry.ts";
import { contractReview } from "./contract-review.ts";
import { copyBookReport } from "./copy-report.ts";
import { fixOpeningByContract } from "./opening-fix.ts";
import { outlineReview, reviseOutlineByReview } from "./outline-review.ts";
import { reviseSynopsisByReview, synopsisReview } from "./storyline-review.ts";

const idle = () => false;
const OPENING = "开篇前 3 章（推荐：模拟编辑第一印象，签约评估看的就是开篇）";

/** What other commands were started, and with what. */
let started: unknown[] = [];
const commands = new Proxy({} as HostCommands, {
  get: (_, name) => async (args?: unknown) => void started.push(args ? [name, args] : name),
});
afterEach(() => {
  started = [];
});

test("a report replaces the old one, which stays in the archive", async () => {
  const book = await openBookAtWork({
    files: { "contract-review.md": "# 旧报告\n" },
    replies: [`\`\`\`markdown\n${CONTRACT_REPLY}\n\`\`\``],
    answers: [OPENING, "accept"],
  });
  await contractReview(book.context, idle);
  expect(book.read("contract-review.md")).toBe(CONTRACT_REPLY);
  expect(book.told()).toEqual([
    "签约评估完成，已写入 contract-review.md，检查中心可查看。旧报告已归档到 .novel/report-archive/。",
  ]);
  const archived = Object.entries(book.store.snapshot()).find(([path]) => path.includes("report-archive/contract-"));
  expect(archived?.[1]).toBe("# 旧报告\n");
  const [{ body } = expect.fail()] = book.requests;
  expect(body.messages[1].content).toContain("第1~3章（共 3 章）");
  expect(body.messages[1].content).toContain("## 第2章 追兵\n\n正文二");
});

test("what the model says around a report doesn't get into it", async () => {
  const reply = `好的，以下是评估报告：\n\n${CONTRACT_REPLY.replaceAll("## 编辑判定", "## **编辑判定**")}`;
  const book = await openBookAtWork({ replies: [reply], answers: ["accept"] });
  await contractReview(book.context, idle, { contractScope: "opening" });
  expect(book.read("contract-review.md")).toBe(`# 签约评估报告\n\n${CONTRACT_REPLY}`);
});

test("imported chapters are judged by what happens in them", async () => {
  const outline = BOOK["outline.md"].replace("城门落锁。\n", "");
  const timeline = "## 落锁\n- 章：2\n- 事件：守军关了城门\n";
  const book = await openBookAtWork({
    files: { "outline.md": outline, "timeline.md": timeline, "recap.md": undefined },
    replies: [OUTLINE_REVIEW_REPLY],
    answers: ["accept"],
  });
  await outlineReview(book.context, idle);
  expect(book.requests[0]?.body.messages[1].content).toContain("### 第2章 追兵\n\n守军关了城门\n");
  expect(book.read("outline.md")).toBe(outline);
});

test.each([
  [
    "another verdict",
    CONTRACT_REPLY.replace("打磨后再提交", "还行"),
    "不符合约定格式（判定「还行」非法，只允许：建议提交 / 打磨后再提交 / 大概率拒签）",
  ],
  ["no report at all", "写得不错，继续加油。", "不符合约定格式（未输出任何约定小节）"],
  ["cut off", { text: CONTRACT_REPLY, finishReason: "length" }, "被输出上限截断"],
])("a refused reply is kept in a file: %s", async (_, reply, reason) => {
  const book = await openBookAtWork({ replies: [reply], settings: { autoContinueOnTruncate: false } });
  await contractReview(book.context, idle, { contractScope: "opening" });
  expect(book.read("contract-review.md")).toBeUndefined();
  const [kept = ""] = book.leftovers();
  expect(book.told()).toEqual([`签约评估结果${reason}，未写入报告；原样保存到 雨夜/${kept}。`]);
  expect(book.read(kept)).toContain("写得不错，继续加油。" === reply ? reply : "## 编辑判定");
});

test.each([
  ["the story line", "synopsis.md", synopsisReview],
  ["a chapter", "002-追兵.md", contractReview],
])("%s that can't be read just now is not said to be missing", async (_, file, review) => {
  const book = await openBookAtWork();
  book.store.beforeCall = ({ path }) => {
    if (path.includes(file)) throw new Error("设备正忙");
  };
  await expect(review(book.context, idle)).rejects.toThrow("设备正忙");
  expect([book.told(), book.requests]).toEqual([[], []]);
});

test("a refused reply that no file takes goes to the clipboard", async () => {
  const book = await openBookAtWork({ replies: ["写得不错，继续加油。"], answers: ["复制全文"] });
  book.store.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("设备空间不足");
  };
  await expect(contractReview(book.context, idle, { contractScope: "opening" })).rejects.toThrow("全文已复制");
  expect(book.author.copied).toEqual(["写得不错，继续加油。"]);
});

test("of a long book the editor is told only of the chapters that he was sent", async () => {
  const book = await openBookAtWork({
    files: { "chapters/001-开端.md": "雨还在下。".repeat(1000) },
    replies: [CONTRACT_REPLY],
    answers: ["全部已写章（3 章，超出上下文预算时只评前文）", "reject"],
    settings: { contextTokenBudget: 4000 },
  });
  await contractReview(book.context, idle);
  expect(book.requests[0]?.body.messages[1].content).toContain("第1~1章（共 1 章）");
  expect(book.told()).toEqual([
    expect.stringMatching(/^评估范围超出上下文预算，本次只评估了前 \d+\/\d+ 字。$/),
    "已放弃本次签约评估结果，报告保持不变。",
  ]);
});

test("each opening chapter is rewritten by the remarks that concern it", async () => {
  registerHostCommands(commands);
  const report = CONTRACT_REPLY.replace("命中：疑似", "命中：无").replace("雨还在下", "正文二");
  const book = await openBookAtWork({
    files: { "contract-review.md": report },
    // Whatever else is asked after a chapter has nothing to say.
    replies: ({ body }) => {
      const [, number] = /^- 第(\d)章 /m.exec(body.messages[1].content) ?? [];
      const isRevision = body.messages[1].content.includes("签约评估报告");
      return isRevision ? `新正文${"一二三"[Number(number) - 1]}` : "无";
    },
    answers: ["开始重写", "重新签约评估"],
    choices: [0, 0, undefined],
  });
  await fixOpeningByContract(book.context, book.openCandidates, idle);
  const revisions = book.requests
    .map(({ body }) => body.messages[1].content)
    .filter((text) => text.includes("签约评估"));
  expect(revisions[1]).toContain("- 主线清晰度（5/10）：读完两章不知道他要什么 改法：");
  expect(revisions[0]).toContain("（报告没有定位到第1章的具体问题；");
  expect([1, 2, 3].map((n) => book.read(`chapters/00${n}-${["开端", "追兵", "翻墙"][n - 1]}.md`))).toEqual([
    "<!-- cid:aaaaaaaa -->\n新正文一",
    "<!-- cid:bbbbbbbb -->\n新正文二",
    "<!-- cid:cccccccc -->\n正文三\n",
  ]);
  expect(book.author.questions.at(-1)?.text).toBe("已按签约评估重写 2/3 章。是否重新评估一次，看问题是否消除？");
  expect(started).toEqual([["contractReview", { contractScope: "opening" }]]);
});

test("without a usable report a new one is offered before anything is rewritten", async () => {
  registerHostCommands(commands);
  const book = await openBookAtWork({ files: { "contract-review.md": "# 报告\n" }, answers: ["立即评估"] });
  await fixOpeningByContract(book.context, book.openCandidates, idle);
  expect(started).toEqual([["contractReview", { contractScope: "opening" }]]);
  expect(book.requests).toEqual([]);
});

test("an outline report ends with what local rules found, if the author wants that", async () => {
  const replies = [OUTLINE_REVIEW_REPLY, OUTLINE_REVIEW_REPLY];
  const book = await openBookAtWork({ replies, answers: ["accept", "accept"] });
  await outlineReview(book.context, idle);
  const report = book.read("outline-review.md");
  expect(report?.startsWith(`# 大纲评审报告\n\n${OUTLINE_REVIEW_REPLY}\n\n## 情节多样性体检`)).toBe(true);
  await book.context.adapter.config.update({ plotDiversityEngine: false });
  await outlineReview(book.context, idle);
  expect(book.read("outline-review.md")).toBe(`# 大纲评审报告\n\n${OUTLINE_REVIEW_REPLY}`);
});

test.each([
  ["nothing to revise", "结构可行", [], ["大纲评审判定「结构可行」，无需修订。"], []],
  ["the story line first", "推倒重来", ["先评审故事主线"], [], ["synopsisReview"]],
])("an outline is not revised: %s", async (_, verdict, answers, told, others) => {
  registerHostCommands(commands);
  const files = { "outline-review.md": OUTLINE_REVIEW_REPLY.replace("建议修订", verdict) };
  const book = await openBookAtWork({ files, answers });
  const outline = book.read("outline.md");
  await reviseOutlineByReview(book.context, idle);
  expect([book.told(), started, book.requests, book.read("outline.md")]).toEqual([told, others, [], outline]);
});

const BLOCKS = "**【第1卷：起】**\n\n他进了城，城门在身后落锁。\n\n**【第2卷：落】**\n\n他翻墙出城，再没有回头。";

test("a story line is reviewed whole and revised where the editor wants it", async () => {
  const synopsis = (await openBookAtWork()).read("synopsis.md")?.replace("进城，被追，出城。", BLOCKS) ?? "";
  const book = await openBookAtWork({
    files: { "synopsis.md": synopsis },
    replies: [SYNOPSIS_REVIEW_REPLY.replace("主线成立", "建议修订"), "**【第2卷：落】**\n新的结局。"],
    answers: ["accept", "开始修订", "去掉", "accept"],
  });
  await synopsisReview(book.context, idle);
  await reviseSynopsisByReview(book.context, idle);
  expect(book.read("synopsis.md")).toBe(synopsis.replace("他翻墙出城，再没有回头。", "新的结局。"));
  expect(book.told().at(-1)).toMatch(/^故事主线已按评审意见修订。/);
  expect(book.leftovers()).toEqual([]);
});

test("a story line that lost a section is kept in a file", async () => {
  const book = await openBookAtWork({
    files: { "synopsis-review.md": SYNOPSIS_REVIEW_REPLY.replace("主线成立", "建议修订") },
    replies: ["## 移除：结局", "## 更新：结局\n他走了。"],
    answers: ["开始修订", "开始修订"],
  });
  const before = book.read("synopsis.md");
  await reviseSynopsisByReview(book.context, idle);
  await reviseSynopsisByReview(book.context, idle);
  expect(book.read("synopsis.md")).toBe(before);
  expect(book.told()).toEqual([
    `主线修订稿缺少约定小节，未写入；原样保存到 雨夜/${book.leftovers()[0]}，可修改后手动粘贴。`,
    "AI 没有返回可识别的改动，故事主线保持不变。可重新评审，或换更具体的修改要求再试。",
    `原始输出已存为 雨夜/${book.leftovers()[1]}。`,
  ]);
});

test.each([
  ["outlineReview", "已复制大纲评审报告（outline-review.md）全文（3 字）到剪贴板。", ["报告\n"]],
  ["contractReview", "还没有签约评估报告（contract-review.md），请先跑一次对应体检。", []],
  ["toString", "未指定要复制的报告。", []],
])("copying the report %s", async (reportKind, told, copied) => {
  const book = await openBookAtWork({ files: { "outline-review.md": "报告\n" } });
  await copyBookReport(book.context, { reportKind });
  expect([book.told(), book.author.copied]).toEqual([[told], copied]);
});
