/** What the books that an author studies cost him in time, before and after a model is asked. */
import { chapterProfileOf } from "../../core/craft/genre/genre-matching.ts";
import { rebuildParadigmLibrary } from "../../core/market/paradigm/paradigm-files.ts";
import { commandTeardownBook } from "../../core/market/teardown/teardown-command.ts";
import { longBookFiles } from "../../testing/long-book.ts";
import { MemoryFileStore } from "../../testing/memory-file-store.ts";
import { bookFiles, noTextRead, openDevice, ROOT, storeFiles } from "../book.ts";
import type { Row } from "../row.ts";

const REPORTS = 200;
const IDEAS = 20;

const library: Row = {
  id: "library-rebuild",
  title: `pattern library from ${REPORTS} reports with ${IDEAS} ideas each, reading them apart`,
  bound: 300,
  prepare() {
    const idea = (report: number, at: number) => {
      // The start wraps at 9000, so some ideas are alike: number 16 of report 152 gives 5624 +
      // 3376 = 9000, which is 0 again, as for idea 0 of report 0. The 40 characters are 7 apart,
      // and the last lies 273 after the start, below the 300 where they would wrap.
      const start = 0x4e00 + ((report * 37 + at * 211) % 9000);
      return `- ${String.fromCodePoint(...Array.from({ length: 40 }, (_, i) => start + ((i * 7) % 300)))}`;
    };
    const files = Array.from({ length: REPORTS }, (_, report) => {
      const ideas = Array.from({ length: IDEAS }, (_, at) => idea(report, at));
      const [borrowed, avoided] = [ideas.slice(0, IDEAS / 2), ideas.slice(IDEAS / 2)].map((half) => half.join("\n"));
      const text = `# 拆书灵感：《第${report}本》\n\n## 可借鉴灵感清单\n${borrowed}\n\n## 不建议模仿\n${avoided}\n`;
      return [`global-materials/拆书·《第${report}本》.md`, text];
    });
    let fs = new MemoryFileStore();
    return {
      // Fills a new store, so nothing that one rebuild left behind is there for the next. Until
      // the first reset the store is empty, so run has to come after it.
      reset() {
        fs = new MemoryFileStore(Object.fromEntries(files));
      },
      run: () => rebuildParadigmLibrary(fs, "2026-05-01"),
    };
  },
};

const benchmarkChoice: Row = {
  id: "teardown-choice",
  title: "three benchmark books as long as the author's own, up to the first question",
  bound: 300,
  growth: "linear",
  async prepare(chapters) {
    const { context, fs, calls } = openDevice();
    // The author's own book stays at ten chapters. What grows with the row are the three
    // benchmarks.
    await storeFiles(fs, bookFiles(ROOT, { chapters: 10 }));
    const texts = [...longBookFiles({ chapters })].filter(({ path }) => path.startsWith("chapters/"));
    for (const name of ["甲", "乙", "丙"]) {
      const files = texts.map(({ path, text }) => ({ path: `${ROOT}/materials/benchmarks/${name}/${path}`, text }));
      await storeFiles(fs, files);
    }
    context.projectRoot = ROOT;
    // The first question gets no answer, as if the author had closed it, so nothing is chosen.
    context.adapter.interaction.pick = async () => undefined;
    calls.length = 0;
    return {
      run: () => commandTeardownBook(context, () => false),
      findings: () => [noTextRead(calls, /benchmarks\/.*\/chapters\//, "chapter")],
    };
  },
};

const genres: Row = {
  id: "genre-matching",
  title: "the genres of 10,000 entries of the pattern library",
  bound: 100,
  prepare() {
    const named = ["玄幻", "都市重生", "无限流", "年代种田", "古言宅斗", "悬疑刑侦", "谁也没听说过的题材"];
    // The number makes the 10,000 names differ, so no result can be looked up from an earlier
    // entry. Entry 8 takes 8 % 7 = 1 and becomes 都市重生·8.
    const entries = Array.from({ length: 10_000 }, (_, at) => `${named[at % named.length]}·${at}`);
    return { run: () => entries.map(chapterProfileOf) };
  },
};

export const MARKET_ROWS = [library, benchmarkChoice, genres];
