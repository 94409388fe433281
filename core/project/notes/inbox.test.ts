import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import { appendInboxLine, parseInbox, removeInboxItem, setInboxItemDone } from "./inbox.ts";
import { appendInboxItem, deleteInboxItem, pickInboxIdeas, tickInboxItems } from "./inbox-file.ts";

beforeEach(() => void vi.useFakeTimers({ now: new Date(2031, 2, 4, 9), toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

const INBOX = ["# 灵感速记", "", "- [ ] 2031-03-04 让反派救主角", "- [X] 无日期", "随手一句", "- [x] ", "- [ ]  "].join(
  "\r\n",
);

test("items are the lines with a box and a text, whatever else stands in the file", () => {
  expect(parseInbox(INBOX)).toEqual([
    { line: 2, done: false, date: "2031-03-04", text: "让反派救主角" },
    { line: 3, done: true, date: "", text: "无日期" },
  ]);
});

test("ticking changes the box and nothing else", () => {
  expect(setInboxItemDone(INBOX, 2, true)).toBe(INBOX.replaceAll("\r\n", "\n").replace("[ ] 2031", "[x] 2031"));
  expect(setInboxItemDone(INBOX, 2, false)).toBe(INBOX);
  expect(setInboxItemDone("- [X] 甲", 0, true)).toBe("- [x] 甲");
  expect([0, 4, 5, 99].map((line) => setInboxItemDone(INBOX, line, true))).toEqual(Array(4).fill(undefined));
  expect(removeInboxItem("甲\n- [ ] 乙\n丙", 1)).toBe("甲\n丙");
  expect(removeInboxItem("甲", 0)).toBeUndefined();
});

test.each([
  ["", "# 灵感速记\n\n- [ ] 2031-03-04 一 二\n"],
  ["随手记", "随手记\n- [ ] 2031-03-04 一 二\n"],
  ["- [ ] 甲\r\n", "- [ ] 甲\n- [ ] 2031-03-04 一 二\n"],
])("an idea goes after %j", (text, result) => expect(appendInboxLine(text, "2031-03-04", " 一\r\n\n二 ")).toBe(result));

async function withInbox(text: string, ...answers: (string | string[] | undefined)[]) {
  const device = await createTestContext({ files: text ? { "书/inbox.md": text } : {}, answers });
  return { ...device, book: { fs: device.store, root: "书" }, inbox: () => device.store.text("书/inbox.md") };
}

test("an idea is filed with today's date, and one that is too long keeps its beginning", async () => {
  const { book, inbox } = await withInbox("");
  await appendInboxItem(book, " 让反派在卷末救主角一次 ");
  expect(inbox()).toBe("# 灵感速记\n\n- [ ] 2031-03-04 让反派在卷末救主角一次\n");
  await appendInboxItem(book, "长".repeat(800));
  expect(parseInbox(inbox() ?? "")[1]?.text).toBe("长".repeat(500));
});

test("an idea that can't be filed costs none that the inbox has", async () => {
  const { book, inbox, store } = await withInbox("- [ ] 甲");
  store.beforeCall = ({ operation }) => {
    if (operation === "readFile") throw new Error("磁盘忙");
  };
  await expect(appendInboxItem(book, "乙")).rejects.toThrow("磁盘忙");
  expect(inbox()).toBe("- [ ] 甲");
});

test("chosen ideas are ticked where they stand now, and go into the chapter", async () => {
  const long = "长".repeat(61);
  const { context, book, author, inbox, store } = await withInbox(`- [ ] 2031-03-01 甲\n- [ ] 甲乙\n- [ ] ${long}\n`);
  author.expect(async ({ choices = [] }) => {
    // While the question stands open, the studio files another idea on top of one that moves down.
    await store.writeFile("书/inbox.md", `- [ ] 2031-03-01 甲\n- [ ] 新的\n- [ ] 甲乙\n- [ ] ${long}\n`);
    return choices.slice(0, 2);
  });
  expect(await pickInboxIdeas(context, book)).toBe("· 甲\n· 甲乙");
  expect(author.questions[0]?.choices).toEqual(["甲（2031-03-01）", "甲乙", `${"长".repeat(60)}…`]);
  expect(inbox()).toBe(`- [x] 2031-03-01 甲\n- [ ] 新的\n- [ ] 甲乙\n- [ ] ${long}\n`);
});

test("two equal ideas are ticked together; skipping the question changes nothing", async () => {
  const { context, book, inbox } = await withInbox("- [ ] 甲\n- [ ] 甲", undefined, ["甲"]);
  expect(await pickInboxIdeas(context, book)).toBeUndefined();
  expect(await pickInboxIdeas(context, book)).toBe("· 甲\n· 甲");
  expect(inbox()).toBe("- [x] 甲\n- [x] 甲");
  expect(await pickInboxIdeas(context, book)).toBeUndefined();
});

test("removing two ideas in a row by what the view showed never removes a third", async () => {
  const { book, inbox } = await withInbox("- [ ] 甲\n- [ ] 乙\n- [ ] 丙");
  expect(await deleteInboxItem(book, { line: 0, text: "甲" })).toBe(true);
  expect(await deleteInboxItem(book, { line: 1, text: "乙" })).toBe(false);
  expect(await tickInboxItems(book, [{ line: 2, text: "丙" }], true)).toBe(false);
  expect(inbox()).toBe("- [ ] 乙\n- [ ] 丙");
});
