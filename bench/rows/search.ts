/** Looking for a word in a long book, and taking in one that was written elsewhere. */

import MiniSearch from "minisearch";
import { assembleSources } from "../../src/pages/assistant/sources/assemble-sources.ts";
import { searchQuestionKeywords } from "../../src/pages/assistant/sources/chapter-sources.ts";
import { namesInTexts } from "../../src/pages/assistant/sources/known-names.ts";
import { wordsToSeek } from "../../src/pages/assistant/sources/question-keywords.ts";
import { getBookSearchIndex, searchBook } from "../../src/pages/search/book-index.ts";
import { foldText, matchBook, type SearchIndexEntry } from "../../src/pages/search/match-sources.ts";
import { writeChapterFile } from "../../src/platform/book/chapter-store.ts";
import { makeBook } from "../../src/platform/book/new-book-folder.ts";
import { notifyProjectChanged } from "../../src/platform/change-notification.ts";
import { buildChapterImportPlan } from "../../src/shell/bookshelf/chapter-import/import-plan.ts";
import { importChaptersAsProject } from "../../src/shell/bookshelf/chapter-import/write-book.ts";
import { longBookTexts, openDevice, openLongBook, ROOT } from "../book.ts";
import { longestSlice, SLICE_MS } from "../measure.ts";
import type { Rival, Row } from "../row.ts";

const TERMS = ["玉佩", "渡口"];

function entryOf(text: string, at: number): SearchIndexEntry {
  const [key, title] = [`${at}`, `第${at}章`];
  return {
    ...foldText(text),
    foldedTitle: title,
    source: { key, title, text, label: title, group: "chapter", meta: { kind: "chapter", index: at, id: "" } },
  };
}

/** The package knows words by the blanks between them; Chinese is usually given to it two characters at a time. */
function pairsOf(text: string): string[] {
  const runs = text.match(/[\p{L}\p{N}]+/gu) ?? [];
  // 玉佩在渡口。 gives one run of five characters and from it four pairs: 玉佩, 佩在, 在渡, 渡口. A run of one
  // character has no pair and is kept as it is, which the 1 provides for. The words in TERMS have
  // two characters, so each is exactly one pair.
  return runs.flatMap((run) => Array.from({ length: Math.max(1, run.length - 1) }, (_, at) => run.slice(at, at + 2)));
}

/** The package tells which chapters have the words; the lines that an author wants to see are found the same way for both. */
function indexRivals(texts: readonly string[]): Rival[] {
  const name = "minisearch";
  const documents = texts.map((text, id) => ({ id, text }));
  // The rivals below share these variables and need their order: the first fills them, and the
  // other two ask or change what it made.
  let entries: SearchIndexEntry[] = [];
  let index = new MiniSearch<{ id: number; text: string }>({ fields: ["text"], tokenize: pairsOf });
  let edits = 0;
  // Starts from the original first chapter each time, so the changes don't pile up; the counter
  // makes each a new text.
  const changed = () => `第${++edits}稿：玉佩在渡口。\n${texts[0]}`;
  const ask = () => matchBook(entries, TERMS);
  const askPackage = () => {
    // AND leaves the chapters that have both words. The ids are positions in texts and so in
    // entries, which leads from a find back to the entry whose lines matchBook looks through.
    const found = index.search(TERMS.join(" "), { combineWith: "AND" });
    return matchBook(
      found.flatMap(({ id }) => entries[id] ?? []),
      TERMS,
    );
  };
  return [
    {
      name,
      what: "making the index",
      ours() {
        entries = texts.map(entryOf);
      },
      theirs() {
        // A new index each time, as addAll refuses an id that the index already has.
        index = new MiniSearch({ fields: ["text"], tokenize: pairsOf });
        index.addAll(documents);
      },
    },
    { name, what: "one query", ours: ask, theirs: askPackage },
    {
      name,
      what: "the same after one chapter changed",
      ours() {
        entries[0] = entryOf(changed(), 0);
        return ask();
      },
      theirs() {
        // Takes out the document with this id and adds the new one, so the index has to hold
        // chapter 0 already.
        index.replace({ id: 0, text: changed() });
        return askPackage();
      },
    },
  ];
}

const search: Row = {
  id: "search",
  title: "search the book after one chapter was saved",
  bound: 60,
  growth: "linear",
  async prepare(chapters) {
    const { context, project } = await openLongBook({ chapters });
    let saved = 0;
    // The first search has the whole book to take in. Done here, it leaves run with what one saved
    // chapter costs.
    await searchBook(context, ROOT, "玉佩");
    return {
      run: () => searchBook(context, ROOT, TERMS.join(" ")),
      rivals: indexRivals(longBookTexts(chapters).chapters),
      async reset() {
        saved += 1;
        // The text holds both words of the query, so the search has to find it. The file is
        // written before the notice goes out; the other way round, a listener could still read the
        // old text.
        await writeChapterFile(project, 1, "开端", `第${saved}稿：玉佩在渡口。`);
        notifyProjectChanged();
      },
      async findings() {
        const { result } = await searchBook(context, ROOT, TERMS.join(" "));
        // Looks for the number of the latest draft. A search that still had draft 3 after draft 4
        // was saved would find the same words, but fail here.
        const found = result.sources.some(({ hits }) =>
          hits.some(({ lineText }) => lineText.startsWith(`第${saved}稿`)),
        );
        return [{ text: `${result.totalHits} places, the new text among them`, holds: found }];
      },
    };
  },
};

const ANSWER = "在渡口的船夫手里，他把钥匙压在桌角，谁都看得见。";

const findAnswer: Row = {
  id: "find-answer",
  title: "find the lines that answer a follow-up question",
  bound: 300,
  growth: "linear",
  sharesBook: true,
  async prepare(chapters) {
    const { context, project } = await openLongBook({ chapters });
    const index = await getBookSearchIndex(context, ROOT);
    const words = wordsToSeek("谁从他那儿买走的？", ["那把铜钥匙后来在谁手里？", ANSWER], namesInTexts(project));
    const slices: number[] = [];
    let found = 0;
    const find = async () => {
      found = (await searchQuestionKeywords(index, ["铜钥匙"], words)).chapters.length;
    };
    return {
      run: async () => slices.push(await longestSlice(find)),
      findings() {
        // The quietest run counts: of 30, 12 and 14 ms it is 12, so a pause from elsewhere in one
        // run doesn't fail the row. Without a run the minimum is Infinity, which is over the
        // limit.
        const slice = Math.min(...slices);
        return [
          { text: `${found} chapters found`, holds: found > 0 },
          { text: `longest slice ${slice.toFixed(0)} ms`, holds: slice < SLICE_MS },
        ];
      },
    };
  },
};

const gatherSources: Row = {
  id: "gather-sources",
  title: "gather what the documents say for a question",
  bound: 60,
  growth: "linear",
  sharesBook: true,
  async prepare(chapters) {
    const { project } = await openLongBook({ chapters });
    const slices: number[] = [];
    let sources = 0;
    const gather = async () => {
      sources = (await assembleSources(project, { keywords: ["铜钥匙"] })).length;
    };
    return {
      run: async () => slices.push(await longestSlice(gather)),
      findings() {
        const slice = Math.min(...slices);
        return [
          { text: `${sources} sources`, holds: sources > 5 },
          { text: `longest slice ${slice.toFixed(0)} ms`, holds: slice < SLICE_MS },
        ];
      },
    };
  },
};

const importText: Row = {
  id: "import-text",
  title: "a new book of chapters written elsewhere",
  bound: 2000,
  growth: "linear",
  prepare(chapters) {
    const { context, fs } = openDevice();
    // Each chapter gets a heading line with its number, counted from 1, so that the one long text
    // can be divided again.
    const text = longBookTexts(chapters)
      .chapters.map((chapter, at) => `第${at + 1}章 夜路\n${chapter}`)
      .join("\n");
    const files = [{ name: "旧稿.txt", text }];
    return {
      // The plan is built inside the callback, so dividing the text is part of the time along with
      // writing the book.
      run: () =>
        makeBook(context.adapter, ROOT, (root) =>
          importChaptersAsProject(fs, root, ROOT, buildChapterImportPlan(files)),
        ),
      async findings() {
        // Counted in the folder itself: a heading that was missed would give fewer files than
        // chapters, and a line wrongly taken for one would give more.
        const written = (await fs.readDir(`${ROOT}/chapters`)).length;
        return [{ text: `${written} chapters written`, holds: written === chapters }];
      },
    };
  },
};

export const SEARCH_ROWS = [search, findAnswer, gatherSources, importText];
