/*
 * Runs the deviation check of a fan-fiction book from end to end against a scripted model and a
 * scripted author. Each test lays its own files over a sample book, queues the replies of the
 * model and the answers of the author, and then looks at three things: the files left in the
 * store, the notices shown and the requests sent. Together they cover an accepted report, replies
 * in an unusual or wrong form, and the cases in which the check stops before it asks the model.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { DEVIATION_REPLY } from "../../../testing/reply-samples/review-samples.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { BOOK, bookFiles, ROOT } from "../../../testing/written-book.ts";
import { checkDeviation } from "./check-deviation.ts";

let provider: ScriptedProvider;
// A new provider for each test, so that its queue of replies and its list of requests begin empty.
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

/**
 * The least that the check needs to start: the name of the original work and two key events to
 * compare with.
 */
const ARCHIVE = "## 原著名称\n- 名称：《龙族》\n\n## 原作关键事件\n- 学院祭：舞台起火\n- 自由一日：学院乱斗\n";

/**
 * Files given by a test come after the archive and may replace it. Replies are queued before the
 * check runs, since it asks for them while running.
 */
async function check(files: Record<string, string>, replies: readonly string[], ...answers: ScriptedAnswer[]) {
  provider.answer(replies);
  const device = await createTestContext({
    files: bookFiles({ "fandom.md": ARCHIVE, ...files }),
    projectRoot: ROOT,
    answers,
    settings: { baseUrl: provider.baseUrl },
    secrets: { "novel.apiKey.deepseek": "sk-test" },
    fetch: fetch,
  });
  await checkDeviation(device.context, () => false);
  // Returns the contents of the files whose path matches, not the paths, so an empty list means
  // that no such file was written.
  const stored = (part: RegExp) =>
    Object.entries(device.store.snapshot()).flatMap(([path, text]) => (part.test(path) ? [text] : []));
  return { ...device, stored, texts: device.notices.map(({ text }) => text) };
}

test("an accepted report replaces the last one, which goes into the archive", async () => {
  const bold = DEVIATION_REPLY.replace("- 判定：疑似缺失", "- **判定**：**疑似缺失**");
  // Bold labels and a surrounding code fence are habits of models; the stored report must have
  // neither.
  const fenced = `\`\`\`markdown\n${bold}\n\`\`\``;
  const { stored, texts, author } = await check({ "canon-deviation.md": "旧报告" }, [fenced], "accept");
  // With the s flag the dots run across lines, so the pattern skips whatever stands between the
  // conclusion and the first verdict.
  expect(stored(/雨夜\/canon-deviation\.md$/)[0]).toMatch(
    /^# 主线偏差体检\n\n## 体检结论\n\n- 结论：.*\n- 判定：疑似缺失\n/s,
  );
  expect(stored(/report-archive\/canon-deviation-/)).toEqual(["旧报告"]);
  expect(stored(/pending-/)).toEqual([]);
  expect(author.questions.map(({ text }) => text)).toEqual(["主线偏差体检"]);
  expect(texts).toEqual([
    "故事主线的「关键转折与伏笔」为空，本次仅按事件台账比对。",
    "主线偏差体检完成，已写入 canon-deviation.md，检查中心可查看。旧报告已归档到 .novel/report-archive/。",
  ]);
  // The second message of the first request, which carries the material for the comparison.
  const [, { content }] = provider.requests[0]?.body.messages ?? [];
  expect(content).toContain("请对《龙族》同人作品做主线偏差体检");
  expect(content).toContain("## 第3章 翻墙\n翻墙而出。\n\n## 已写到的位置\n全书已写到第3章");
});

test("chapters without a summary are told by what happened in them, else by their aim", async () => {
  // Both chapters lose their summary and get the same aim. Chapter 2 is then told by that aim, but
  // chapter 3 by 出城。, which shows that a record of what happened goes before the aim.
  const aim = "细度：目的\n- 目的：当堂验锁";
  const outline = BOOK["outline.md"].replace("城门落锁。", aim).replace("翻墙而出。", aim);
  await check({ "outline.md": outline }, [DEVIATION_REPLY], "reject");
  const [, { content }] = provider.requests[0]?.body.messages ?? [];
  expect(content).toContain("## 第2章 追兵\n目的：当堂验锁\n\n## 第3章 翻墙\n出城。\n");
});

test("a reply in the wrong form is kept aside, and the report stays", async () => {
  // Without the g flag one line of evidence goes, the first, and a single gap is enough to refuse
  // the report.
  const reply = `\`\`\`\n${DEVIATION_REPLY.replace(/- 依据：.*\n/, "")}\n\`\`\``;
  const { stored, texts } = await check({ "canon-deviation.md": "旧报告" }, [reply]);
  expect(stored(/雨夜\/canon-deviation\.md$/)).toEqual(["旧报告"]);
  // Kept exactly as it came, with its fence, so that the author can still use what the model
  // wrote.
  expect(stored(/雨夜\/deviation-.*\.raw\.md$/)).toEqual([reply]);
  expect(texts.at(-1)).toMatch(
    /^体检报告不符合约定格式（「学院祭」缺少依据），未写入报告；原样保存到 雨夜\/deviation-.+。$/,
  );
});

test("without key events there is nothing to compare, and nothing is paid for", async () => {
  // The heading is there, but its one entry has a label and no content, which counts as no event
  // at all. The author is offered two ways to fill it in, and no request goes out.
  const { author } = await check({ "fandom.md": "## 原作关键事件\n- 事件：\n" }, [], "打开原作档案");
  expect(author.questions[0]?.choices).toEqual(["立即补全事件台账", "打开原作档案"]);
  expect(provider.requests).toEqual([]);
});

test("a book without chapters is told so", async () => {
  // Gives each chapter of the sample book an empty text and leaves its other files as they are.
  const empty = Object.fromEntries(
    Object.keys(BOOK).flatMap((path) => (path.startsWith("chapters/") ? [[path, ""]] : [])),
  );
  expect((await check(empty, [])).texts.at(-1)).toBe("还没有任何已写正文的章节，无法做主线偏差体检。");
});

test("an event that is as it should be keeps its name when its verdict stands below it", async () => {
  // The verdict stands in a nested list instead of behind the name. In the stored report name,
  // verdict and remark are joined into one line and the bold marks are gone.
  const normal = "- **主线转折·断香木匣**\n  - 判定：按原作发生\n  - 备注：第3章已揭开";
  const { stored } = await check({}, [`## 待处理\n（无）\n\n## 已确认正常\n${normal}`], "accept");
  expect(stored(/雨夜\/canon-deviation\.md$/)[0]).toContain("- 主线转折·断香木匣：按原作发生；备注：第3章已揭开\n");
});

test("events in a list are events, but a finding without its event keeps the whole report out", async () => {
  const fields = "- 判定：疑似缺失\n- 依据：第7章已是三天后";
  const reply = (pending: string) => `## 体检结论\n- 结论：两处\n\n## 待处理\n${pending}\n\n## 已确认正常\n（无）`;
  // Indents each line by two spaces, which makes the fields children of the list item above them.
  const below = fields.replace(/^/gm, "  ");
  // One event is numbered and the other a bold bullet; both must end up as headings of the third
  // level.
  const events = reply(`1. 学院祭\n${below}\n- **三峡之战**\n${below}`);
  const accepted = await check({}, [events], "accept");
  expect(accepted.stored(/雨夜\/canon-deviation\.md$/)[0]?.match(/^### .*$/gm)).toEqual(["### 学院祭", "### 三峡之战"]);

  // The same fields without an event above them. Nothing says what they refer to, so the report is
  // refused as a whole and the old one stays.
  const refused = await check({ "canon-deviation.md": "旧报告" }, [reply(fields)]);
  expect(refused.stored(/雨夜\/canon-deviation\.md$/)).toEqual(["旧报告"]);
  expect(refused.texts.at(-1)).toMatch(/^体检报告不符合约定格式（「第 1 条」缺少事件名（### 小节标题））/);
});
