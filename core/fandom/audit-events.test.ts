import { expect, test } from "vitest";
import { openBookAtWork, type WorkOptions } from "../../testing/book-at-work.ts";
import { fandomTemplate } from "../project/bible/new-book-documents.ts";
import { auditFandomEvents } from "./audit-events.ts";

const TEMPLATE = fandomTemplate().replace("- 名称：", "- 名称：龙族");
const ARCHIVE = TEMPLATE.replace("- 姓名：", "- 诺诺：红发").replace("- 事件：", "- 自由一日：学院乱斗");
const audit = (fixes: string, removals = "无") =>
  `## 总体判断\n可靠\n\n## 遗漏人物\n无\n\n## 错误修正\n${fixes}\n\n## 误收条目\n${removals}`;
const AUDIT = audit("- 事件｜自由一日：学生会与狮心会的乱斗\n- 事件｜三峡屠龙：诺顿陨落", "- 名单｜诺诺");

async function runAudit(options: WorkOptions, archive = ARCHIVE) {
  const book = await openBookAtWork({
    ...options,
    files: { "fandom.md": archive },
    settings: { fandomWebSearch: true, ...options.settings },
  });
  book.provider.search = () => [{ title: "龙族剧情", url: "https://a.cn", summary: "自由一日，学生会与狮心会乱斗。" }];
  await auditFandomEvents(book.context);
  return book;
}

test("events are corrected and added by what the program finds, and nobody is removed from the roster", async () => {
  const book = await runAudit({ replies: [AUDIT], answers: ["accept"] });
  expect(book.read("fandom.md")).toBe(ARCHIVE.replace("学院乱斗", "学生会与狮心会的乱斗\n- 三峡屠龙：诺顿陨落"));
  expect(book.told()).toEqual(["事件台账已更新（补 1、修正 1、删误收 0）。主线偏差体检与写作注入都会以它为准。"]);
  expect(book.requests[0]?.body.messages[1].content).toContain("自由一日，学生会与狮心会乱斗。");
  expect(book.provider.searches).toHaveLength(6);
});

test("the first events take the place of the empty form, though the archive has nobody in it yet", async () => {
  const book = await runAudit({ replies: [audit("- 事件｜自由一日：乱斗")], answers: ["accept"] }, TEMPLATE);
  expect(book.read("fandom.md")).toBe(TEMPLATE.replace("- 事件：", "- 自由一日：乱斗"));
});

test.each([
  ["nothing to change", audit("无"), "事件台账无需更新（模型没有报出任何有效修改）。"],
  ["no report", "好的，我来看看。", /^补全原作事件输出不合规.*原始输出已存为.*原作档案未更新。$/],
])("a reply with %s leaves the archive alone", async (_, reply, message) => {
  const book = await runAudit({ replies: [reply] }, TEMPLATE);
  expect(book.told()).toEqual([expect.stringMatching(message)]);
  expect(book.read("fandom.md")).toBe(TEMPLATE);
});

test("without a search there is nothing to audit by", async () => {
  const off = await runAudit({ settings: { fandomWebSearch: false } });
  expect(off.told()).toEqual([expect.stringMatching(/^补全原作事件需要联网检索：.*（当前：DeepSeek）。$/)]);
  const refused = await openBookAtWork({
    files: { "fandom.md": ARCHIVE },
    replies: [{ status: 400 }, { status: 400 }, AUDIT],
    settings: { provider: "qwen", fandomWebSearch: true },
  });
  refused.secrets.set("novel.apiKey.qwen", "sk-1234567890");
  await auditFandomEvents(refused.context);
  expect(refused.told()).toEqual(["联网检索没有返回可用资料（当前模型没有联网检索），事件台账未更新。"]);
  expect(refused.read("fandom.md")).toBe(ARCHIVE);
});
