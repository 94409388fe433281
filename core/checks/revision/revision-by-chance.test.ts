import { expect, test } from "vitest";
import { openBookAtWork } from "../../../testing/book-at-work.ts";
import { type Random, randomFrom } from "../../../testing/random.ts";
import { BOOK, type BookChanges, textsByChapter } from "../../../testing/written-book.ts";
import { reviseOutlineVolume } from "../../planning/outline/revise-volume.ts";
import { parseOutline } from "../../project/outline/outline-document.ts";
import { type OutlineChapter, outlineChapters } from "../../project/outline/outline-model.ts";
import { reviseProjectDoc } from "./revise-document.ts";

const PREMISE = "# 创作要求\n\n## 一句话简介\n\n逃出城的人\n\n## 题材\n\n玄幻\n";
const NAMES = [[""], ["夜"], ["夜", "灯"], ["夜", "灯", ""], [..."甲乙丙丁戊己庚辛"]];

/** Eight chapters in two volumes, the first five written, whose titles and plans tell little or nothing. */
function bookByChance(random: Random): BookChanges {
  const names = NAMES[random(NAMES.length)] ?? [];
  const isPlanned = random(2) === 0;
  const chapters = Array.from({ length: 8 }, (_, at) => ({
    heading: `第${at + 1}章 ${names[names.length === 8 ? at : random(names.length)]}`.trim(),
    id: `${at}`.repeat(8),
    plan: isPlanned && random(3) > 0 ? `第${at}件事。` : "待补",
  }));
  const blocks = chapters.map(({ heading, id, plan }) => `### ${heading} <!-- cid:${id} -->\n\n${plan}\n`);
  const outline = ["# 雨夜\n", "## 第一卷 起\n", ...blocks.toSpliced(5 + random(3), 0, "## 第二卷 落\n")].join("\n");
  const texts = chapters
    .slice(0, 5)
    .map(({ heading, id }, at) => [`chapters/00${at + 1}-${heading}.md`, `<!-- cid:${id} -->\n正文${at}\n`]);
  const unused = Object.keys(BOOK).map((path) => [path, undefined]);
  const documents = { "novel.json": BOOK["novel.json"], "premise.md": PREMISE, "outline.md": outline };
  return { ...Object.fromEntries([...unused, ...texts]), ...documents };
}

/** One of the present chapters has its id and its number; a new one has neither. */
type Listed = Partial<OutlineChapter>;

interface Revision {
  instruction: string;
  listed: readonly Listed[];
}

/** What the author may want of a volume, and what a model makes of it: the whole list, or only what has changed. */
function revisionByChance(chapters: readonly Listed[], round: number, random: Random): Revision {
  const at = random(chapters.length);
  const changed = { ...chapters[at], summary: `改成${round}。` };
  const added = { title: random(2) ? "" : `新${round}`, summary: `新事${round}。` };
  const reworded = chapters.map((chapter, place) => ({ ...chapter, summary: `另说${round}，${place}。` }));
  const revisions = [
    { instruction: `第${changed.index}章改一改`, listed: chapters.with(at, changed) },
    { instruction: `第${changed.index}章改一改`, listed: [changed] },
    { instruction: `第${changed.index}章后面加一章`, listed: [added] },
    { instruction: "加一章", listed: chapters.toSpliced(at, 0, added) },
    { instruction: "加一章，都写得紧一些", listed: reworded.toSpliced(at, 0, added) },
    { instruction: "都写得紧一些", listed: reworded },
    { instruction: "换个次序", listed: [...chapters.toSpliced(at, 1), ...chapters.slice(at, at + 1)] },
    { instruction: "太拖了，少一章", listed: chapters.toSpliced(at, 1) },
    { instruction: "后面重写", listed: [added, { title: `又新${round}`, summary: `又一件${round}。` }] },
  ];
  return revisions[random(revisions.length)] ?? expect.fail();
}

function replyFor({ listed }: Revision, chapters: readonly OutlineChapter[], random: Random): string {
  const isPart = listed.length < chapters.length - 1;
  // A whole list counts its chapters itself; what stands alone has its number, or the next one.
  const first = chapters[0]?.index ?? 1;
  const numberOf = (chapter: Listed, at: number) =>
    isPart ? (chapter.index ?? first + chapters.length + at) : first + at;
  const list = listed.map((chapter, at) => {
    const name = chapter.title?.replace(/^第\d+章$/, "") || `第${numberOf(chapter, at)}章`;
    return `### ${name}\n${chapter.summary}`;
  });
  return [...list, isPart && random(2) ? "（其余章节保持不变）" : ""].join("\n");
}

test("through ten revisions by chance each text stays with its chapter, and no written one leaves the outline", async () => {
  const random = randomFrom(1);
  for (let count = 0; count < 12; count++) {
    const book = await openBookAtWork({ files: bookByChance(random) });
    const present = () => parseOutline(book.read("outline.md") ?? "");
    for (let round = 0; round < 10; round++) {
      const before = present();
      const texts = Object.entries(textsByChapter(book.store)).filter(([, text]) => text);
      const { title = "", chapters = [] } = before.volumes[0] ?? {};
      const revision = revisionByChance(chapters, round, random);
      const reply = replyFor(revision, chapters, random);
      const isOneVolume = random(2) === 0;
      book.provider.answer(({ body }) => {
        const isDirection = body.messages[1].content.includes("卷走向（现状）");
        return isDirection ? "不变" : isOneVolume ? reply : `## ${title}\n${reply}`;
      });
      book.author.expect(
        ...Array(4).fill(({ choices = [] }) => choices.find((choice: string) => choice === "accept") ?? choices[0]),
      );
      if (isOneVolume) await reviseOutlineVolume(book.context, { volumeIndex: 0, instruction: revision.instruction });
      else await reviseProjectDoc(book.context, book.openCandidates, "outline", revision.instruction);

      const story = JSON.stringify([before, revision.instruction, reply, book.read("outline.md")], null, 1);
      expect(textsByChapter(book.store), story).toMatchObject(Object.fromEntries(texts));
      // Where nobody could tell which chapter is meant, none has changed.
      const isRefused = book.told().at(-1)?.includes("看不出 AI 改的是哪一章");
      const meant = [...outlineChapters(before), ...(isRefused ? [] : revision.listed)];
      const plansOf = (outline: readonly Listed[]) => {
        const plans = new Map(outline.map(({ id, summary }) => [id, summary]));
        return texts.map(([id]) => plans.get(id));
      };
      expect(plansOf(outlineChapters(present())), story).toEqual(plansOf(meant));
    }
  }
});
