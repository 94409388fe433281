/*
 * Runs commandTeardownBook from the choice of a book to the files it leaves, with a scripted
 * provider in the place of the model. Two queues drive a run: the provider's replies, taken in the
 * order of its requests, and the author's answers, taken in the order of the questions. The tests
 * then look at the store, the notices, the questions and the requests. The provider is shared
 * through a variable that is set anew before each test, so nothing may use it while the tests are
 * still being declared.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { TEARDOWN_PREVIEW_REPLY, TEARDOWN_REPLY } from "../../../testing/reply-samples/report-samples.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { isTaskLockHeld, withTaskLock } from "../../ai/task-lock.ts";
import { commandTeardownBook } from "./teardown-command.ts";

/**
 * Paths in the store begin with the project folder 长夜, while notices name a file from inside the
 * project.
 */
const BOOK = "长夜/materials/benchmarks/夜航";
const PREVIEW = `${BOOK}/快速预览.md`;
const REPORT = `${BOOK}/teardown-report.md`;
/**
 * Three chapters in two volumes. 第2卷/002.md comes third in the book in spite of its number, and
 * its 5000 characters are what sets the lower limit of 4 plot points for its notes.
 */
const FILES = {
  "长夜/novel.json": '{"title":"长夜"}',
  [`${BOOK}/chapters/第1卷/001-修灯人.md`]: "灯芯里有人名。",
  [`${BOOK}/chapters/第1卷/010.md`]: "# 第10章 验货\n当着对手修好。",
  [`${BOOK}/chapters/第2卷/002.md`]: `# 重逢\n${"字".repeat(5000)}`,
};
/**
 * With a preview in place the menu offers to go on from it, so a run needs a single reply, the
 * report.
 */
const WITH_PREVIEW = { ...FILES, [PREVIEW]: TEARDOWN_PREVIEW_REPLY };

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
// The lock is checked after each test, so a way out of the command that keeps it held fails here
// even when the test's own expectations are met.
afterEach(async () => {
  await provider.dispose();
  expect(isTaskLockHeld()).toBe(false);
});

/** Answers a question with the choice that begins so. */
const choose =
  (beginning: string): ScriptedAnswer =>
  ({ choices = [] }) =>
    choices.find((choice) => choice.startsWith(beginning));
/**
 * The answers to the three questions before the work starts: which book, which mode, and whether
 * the plan is right. Only beginnings are given because the labels go on with counts and sizes.
 */
const RESUME = [choose("夜航"), choose("继续拆完"), choose("开始拆书")];

/**
 * The settings of a test are spread after the base address, so they can add to it or replace it.
 */
function openDevice(files: Record<string, string>, answers: readonly ScriptedAnswer[], settings = {}) {
  return createTestContext({
    files,
    projectRoot: "长夜",
    settings: { baseUrl: provider.baseUrl, ...settings },
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    fetch,
    answers,
  });
}

/**
 * The second argument of the command says that no batch is running. The notices are gathered once
 * the command has ended, so a run that throws needs openDevice instead.
 */
async function tearDown(files: Record<string, string>, ...answers: ScriptedAnswer[]) {
  const device = await openDevice(files, answers);
  await commandTeardownBook(device.context, () => false);
  return { ...device, said: device.notices.map(({ text }) => text) };
}

test("from the first look at the opening to a report, its notes and a template", async () => {
  provider.answer([TEARDOWN_PREVIEW_REPLY, TEARDOWN_REPLY]);
  // The pack has to name 《夜航》 and hold a reason that still waits for its check, or the question
  // about marking it never comes.
  const pack = "参考《夜航》\n- 能爆的原因（假设，待拆文验证）：双重身份反差\n";
  // 开始拆书 is chosen twice: first as the mode, then as the consent to the plan, whose label begins
  // the same way. The last answer is the template's name; its slash and its dot don't reach the
  // file name.
  const { author, store, said } = await tearDown(
    { ...FILES, "长夜/materials/选题开发.md": pack },
    choose("夜航"),
    choose("开始拆书"),
    choose("开始拆书"),
    choose("继续拆完"),
    "accept",
    "回填到选题",
    "沉淀为模板",
    "我的/模板.",
  );
  expect(author.questions[0]?.choices?.[0]).toBe("夜航（3 章 · 未拆）");
  // Chapter 3 is also the last one and opens a volume, but samplePickReason asks for the opening
  // first, so all three places get that reason.
  expect(author.questions[2]?.text).toBe(
    "《夜航》自动选章方案：第1章（黄金三章）、第2章（黄金三章）、第3章（黄金三章）；另附全书章节标题列表",
  );
  expect(author.questions[3]?.text).toContain("《夜航》快速预览：值得拆完：后面还有两次换地图（开篇钩子 4/5、");
  expect(provider.requests[1]?.body.messages[1].content).toContain("- 第3章 重逢");
  expect(store.text(REPORT)).toMatch(/^# 拆书报告：《夜航》\n\n## 快速预览\n/);
  expect(store.text(`${BOOK}/逐章速记.md`)).toContain("- 1. 〔铺垫〕主角接下没人敢修的灯\n");
  // The preview stage saved this plan as "preview"; the full report has to write it again.
  expect(JSON.parse(store.text(`${BOOK}/选章.json`) ?? "")).toMatchObject({ stage: "full", totalChapters: 3 });
  expect(store.text("长夜/materials/选题开发.md")).toContain(
    "- 能爆的原因（已拆文验证：《夜航》拆书报告·判定「可借鉴（局部可取）」，最高维度「节奏曲线」7/10）：双重身份反差",
  );
  expect(store.text("长夜/materials/templates/我的模板.md")).toMatch(/\n1\. 当场验货（第1章到第3章）：当着对手修好\n$/);
  expect(said.at(-1)).toBe("已沉淀开局模板：materials/templates/我的模板.md");
  // Copies of paid text are kept only until the text has reached its own file.
  expect(Object.keys(store.snapshot()).filter((path) => path.endsWith(".raw.md"))).toEqual([]);
});

test("what the model says around its replies gets into no file", async () => {
  // The second reply also brings a title heading of its own, which must not end up beside the one
  // that the report gets.
  provider.answer([
    `好的，前三章我读完了：\n\n${TEARDOWN_PREVIEW_REPLY}\n\n要我接着拆后面的章节吗？`,
    `以下是拆书报告：\n\n# 拆书报告：《夜航》\n\n${TEARDOWN_REPLY}\n\n需要我把这个结构套到你的书上吗？`,
  ]);
  const start = [choose("夜航"), choose("开始拆书"), choose("开始拆书"), choose("继续拆完")];
  const { store } = await tearDown(FILES, ...start, "accept", "跳过");
  const written = `${store.text(PREVIEW)}\n${store.text(REPORT)}`;
  expect(written).not.toMatch(/我读完了|以下是|需?要我/);
  // One title for each of the two files.
  expect(written.match(/^# /gm)).toHaveLength(2);
});

/**
 * Numbered plot points from 1; notes(3) gives three lines, one short of the limit for chapter 3.
 */
const notes = (points: number) =>
  Array.from({ length: points }, (_, i) => `- ${i + 1}. 〔冲突〕第${i + 1}件事`).join("\n");

test.each([
  [
    "thin notes on a long chapter",
    TEARDOWN_REPLY.replace("## 可借鉴结构", `### 第3章 重逢\n${notes(3)}\n\n## 可借鉴结构`),
    "拆书结果不符合约定格式（速记「第3章 重逢」情节点只有 3 条，少于下限 4 条（该章约 5000 字）），未写入报告；原样保存到 ",
  ],
  ["no sections", "这本书很好看。", "拆书结果不符合约定格式（缺少「## 总体结论」小节），未写入报告；原样保存到 "],
])("a report with %s is put aside", async (_, reply, message) => {
  provider.answer([reply]);
  const { store, said } = await tearDown(WITH_PREVIEW, ...RESUME);
  expect(said.at(-1)).toContain(message);
  expect(store.text(REPORT)).toBeUndefined();
  // Exactly one file is expected, holding the reply unchanged, so that the author can still use
  // what was paid for.
  const raw = Object.keys(store.snapshot()).filter((path) => path.startsWith("长夜/teardown-review"));
  expect(raw.map((path) => store.text(path))).toEqual([reply]);
});

// Two points are fewer than the 4 that the whole chapter asks for. With a budget of 1000 tokens
// only part of it is sent, and the report gets as far as the comparison.
test("a chapter that was cut needs notes only for what was sent", async () => {
  provider.answer([TEARDOWN_REPLY.replace("## 可借鉴结构", `### 第3章 重逢\n${notes(2)}\n\n## 可借鉴结构`)]);
  const { context, author, notices } = await openDevice(WITH_PREVIEW, [...RESUME, "reject"], {
    contextTokenBudget: 1000,
  });
  await commandTeardownBook(context, () => false);
  expect(notices.map(({ text }) => text).join()).toContain("选中章正文仍超出上下文预算，本次只评估了前 ");
  expect(author.questions.at(-1)?.kind).toBe("diff");
});

test("a preview without sections is put aside and named", async () => {
  provider.answer(["值得一拆。"]);
  const { said, store } = await tearDown(FILES, choose("夜航"), choose("开始拆书"), choose("开始拆书"));
  expect(said.at(-1)).toContain("快速预览不符合约定格式（没有小节），未写入；原样保存到 ");
  expect(store.text(PREVIEW)).toBeUndefined();
});

// The second request fails with 401. The comparison then comes back with the first version, which
// is the one that gets written.
test("when no new version comes, the last one can still be accepted", async () => {
  provider.answer([TEARDOWN_REPLY, { status: 401, body: "no" }]);
  const { author, store, said } = await tearDown(WITH_PREVIEW, ...RESUME, "regenerate", "accept", "跳过");
  expect(said.join()).toContain("生成失败：");
  const [first, second] = author.questions.filter(({ kind }) => kind === "diff").map(({ diff }) => diff?.modified);
  expect(second).toBe(first);
  expect(store.text(REPORT)).toBe(first);
});

test("what he writes into the old report meanwhile, he sees before it goes", async () => {
  provider.answer([TEARDOWN_REPLY]);
  // An answer may be a function: it runs while the comparison is open, which lets the file change
  // between the question and the acceptance. That acceptance doesn't count, and a second
  // comparison shows the new text as its baseline.
  const write = async () => {
    await device.store.writeFile(REPORT, "他的批注");
    return "accept";
  };
  const device = await openDevice(WITH_PREVIEW, [...RESUME, write, "accept", "跳过"]);
  await commandTeardownBook(device.context, () => false);
  const comparisons = device.author.questions.filter(({ kind }) => kind === "diff");
  expect(comparisons.map(({ diff }) => diff?.baseline)).toEqual(["", "他的批注"]);
  expect(device.store.text(REPORT)).toMatch(/^# 拆书报告/);
});

test("an accepted report that can't be written is still there for the author, who doesn't pay for it again", async () => {
  provider.answer([TEARDOWN_REPLY]);
  const device = await openDevice(WITH_PREVIEW, [...RESUME, "accept"]);
  // Only the write of the report fails, so the copy beside it can still be made.
  device.store.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path === REPORT) throw new Error("空间不足");
  };
  const copy = "长夜/pending-AI 拆书分析.raw.md";
  await expect(commandTeardownBook(device.context, () => false)).rejects.toThrow("空间不足");
  expect(device.store.text(copy)).toContain("## 总体结论");

  delete device.store.beforeCall;
  // No further reply is queued. The count of requests stays at 1, which shows that the second run
  // took its report from the copy; the copy is gone once the report is written.
  device.author.expect(...RESUME, "accept", "跳过");
  await commandTeardownBook(device.context, () => false);
  expect([provider.requests.length, device.store.text(copy)]).toEqual([1, undefined]);
  expect(device.store.text(REPORT)).toContain("## 总体结论");

  // Another book's report is none of this one.
  await device.store.writeFile(copy, "# 拆书报告：《青灯》\n\n## 总体结论\n- 总评：比《夜航》好。");
  // The copy mentions 《夜航》 in its text but carries another title, so it must not be taken up, and
  // a second request is due.
  provider.answer([TEARDOWN_REPLY]);
  device.author.expect(choose("夜航"), choose("重新拆解"), choose("开始拆书"), "reject");
  await commandTeardownBook(device.context, () => false);
  expect(provider.requests).toHaveLength(2);
});

// The first path makes the volume's folder and all below it fail, the second a single chapter.
test.each([`${BOOK}/chapters/第2卷`, `${BOOK}/chapters/第2卷/002.md`])(
  "a book is not taken apart without a part of it that can't be read just now: %s",
  async (part) => {
    const device = await openDevice(WITH_PREVIEW, RESUME);
    device.store.beforeCall = ({ path }) => {
      if (path.includes(part)) throw new Error("设备正忙");
    };
    await expect(commandTeardownBook(device.context, () => false)).rejects.toThrow("对标书的章节读不出来，请重试。");
    expect(provider.requests).toEqual([]);
  },
);

test("a preview that has nowhere to go is copied", async () => {
  provider.answer([TEARDOWN_PREVIEW_REPLY]);
  const device = await openDevice(FILES, [choose("夜航"), choose("开始拆书"), choose("开始拆书"), "复制全文"]);
  // Every write fails, the spare copy's too, which leaves the clipboard as the last place for the
  // text.
  device.store.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("空间不足");
  };
  await expect(commandTeardownBook(device.context, () => false)).rejects.toThrow("全文已复制");
  expect(device.author.copied[0]).toContain("## 五维评分");
});

// Each case is a function because the provider doesn't exist yet when the table is built.
test.each([
  ["another task at work", () => withTaskLock("成章", () => tearDown(WITH_PREVIEW, ...RESUME)), "另一个任务正在进行中"],
  [
    "no chapters",
    () => tearDown({ ...FILES, "长夜/materials/benchmarks/空/a.txt": "" }, choose("空")),
    "目录下没有章节",
  ],
  ["an import", () => tearDown(FILES, choose("导入新对标书")), "materials/benchmarks/书名/chapters/"],
])("with %s nothing is asked of the model", async (_, run, message) => {
  const { said } = await run();
  expect(said.at(-1)).toContain(message);
  expect(provider.requests).toHaveLength(0);
});

test("a book that was opened meanwhile pays for nothing and gets nothing", async () => {
  const device = await openDevice(WITH_PREVIEW, [
    choose("夜航"),
    choose("继续拆完"),
    ({ choices }) => {
      // The switch happens while the plan is being confirmed. The loaded project still has the old
      // root, so the comparison made under the lock ends the run without a word.
      device.context.projectRoot = "雨夜";
      return choices?.[0];
    },
  ]);
  await commandTeardownBook(device.context, () => false);
  expect([provider.requests, device.notices]).toEqual([[], []]);
});
