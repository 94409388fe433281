import { expect, test, vi } from "vitest";
import { CHAPTERS, openWritingDesk, type WritingDesk } from "../../../testing/writing-desk.ts";
import { ROOT } from "../../../testing/written-book.ts";
import { continueChapter } from "../continue-chapter.ts";
import { generateChapter } from "../write-chapter.ts";

const LEDGER = "【前情提要】\n他翻了墙。\n【人物状态】\n## 新增：林舟\n- 位置：城外\n【知情边界】\n无";
const PROSE = "他翻过了墙。";
const FOUR = [...CHAPTERS, { title: "过河", id: "dddddddd", summary: "水涨了。" }];
const settings = { beatsRollingGenerate: false };

const isAboutNotes = (user: string) => user.includes("请依次输出【前情提要】");

/** The program is started again on what it left. */
function startAgain({ store }: WritingDesk, options: Parameters<typeof openWritingDesk>[0]): Promise<WritingDesk> {
  const left = Object.entries(store.snapshot()).map(([path, text]) => [path.slice(ROOT.length + 1), text]);
  return openWritingDesk({ settings, chapters: FOUR, files: Object.fromEntries(left), ...options });
}

const write = ({ context, batch }: WritingDesk, index: number) =>
  generateChapter(context, batch, { chapterIndex: index, skipInboxPrompt: true });

test("wherever the program ends behind an accepted chapter, its notes are there for the next one, at no cost", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  for (let survived = 0, isDead = true; isDead; survived++) {
    isDead = false;
    const desk = await openWritingDesk({
      settings,
      chapters: FOUR,
      replies: () => `${PROSE}\n【——正文结束，以下为章后记账——】\n${LEDGER}`,
    });
    let calls = 0;
    desk.author.expect(() => {
      desk.store.beforeCall = () => {
        isDead ||= ++calls > survived;
        if (isDead) throw new Error("（程序已退出）");
      };
      return "accept";
    }, undefined);
    await write(desk, 3).catch(() => {});
    desk.store.beforeCall = undefined;
    const isSaved = desk.read("chapters/003-翻墙.md") !== undefined;

    const next = await startAgain(desk, { answers: ["reject"], replies: () => "水涨了。" });
    await write(next, 4);
    const told = next.read("recap.md")?.includes("他翻了墙。") ?? false;
    expect([told, next.read("state.md")?.includes("城外") ?? false], `${survived} calls`).toEqual([isSaved, isSaved]);
    expect(next.requests).toHaveLength(1);
    if (isSaved) expect(next.sent()[0]?.user).toContain("- 林舟：位置 城外");
  }
});

test("the notes of a chapter that was written on are asked for once more after a failure, and then no more", async () => {
  const replies = (user: string) => (isAboutNotes(user) ? { status: 402 } : PROSE);
  const desk = await openWritingDesk({ settings, chapters: FOUR, answers: ["accept"], replies });
  await continueChapter(desk.context, { chapterId: "bbbbbbbb" });
  expect(desk.read("recap.md")).toBeUndefined();

  const next = await startAgain(desk, {
    answers: ["reject", "reject"],
    replies: (user) => (isAboutNotes(user) ? LEDGER : PROSE),
  });
  await write(next, 3);
  expect(next.read("recap.md")).toContain("## 第2章 追兵 ★★\n\n他翻了墙。");
  await write(next, 3);
  expect(next.sent().filter(({ user }) => isAboutNotes(user))).toHaveLength(1);
});

test("while notes can't be had, each new chapter asks for those of one other chapter, in turn", async () => {
  const chapters = [1, 2].map((index) => ({ id: CHAPTERS[index - 1]?.id, index, before: 0 }));
  const desk = await openWritingDesk({
    settings,
    chapters: FOUR,
    files: { ".novel/notes-due.json": JSON.stringify({ v: 1, chapters }) },
    answers: ["reject", "reject"],
    replies: (user) => (isAboutNotes(user) ? { status: 402 } : PROSE),
  });
  await write(desk, 3);
  await write(desk, 3);
  const asked = desk.sent().flatMap(({ user }) => (isAboutNotes(user) ? /《(.+)》正文/.exec(user)?.[1] : []));
  expect(asked).toEqual(["开端", "追兵"]);
});
