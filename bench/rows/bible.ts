/** What it costs to keep the settings of a long book up with its chapters, before and after a model is asked. */
import { getSettings } from "../../core/ai/settings/settings-model.ts";
import { buildCanonBaselines } from "../../core/planning/canon/canon-baselines.ts";
import { CANON_CHAPTERS_MAX_TOKENS, fitChaptersToBudget } from "../../core/planning/canon/chapter-window.ts";
import { CANON_PATCH_DOC_ORDER, type MergedBlocks } from "../../core/planning/canon/patch-merge.ts";
import { estimateTokens } from "../../core/text/token-budget.ts";
import { listChapters } from "../../src/platform/book/chapter-store.ts";
import { longBookTexts, openLongBook } from "../book.ts";
import type { Row } from "../row.ts";

/**
 * Both rows do their setup in `prepare` and hand back only the work to be timed. The first opens
 * the stored book and builds the canon baselines from its raw documents, its synopsis and a window
 * of chapters, then counts the tokens of all that text. The second needs no store: it takes the
 * ledgers from the book in memory and merges made-up patches into them. The two share no state.
 */
const syncRequest: Row = {
  id: "canon-sync",
  title: "settings and ledgers for a canon sync",
  bound: 500,
  growth: "linear",
  sharesBook: true,
  async prepare(chapters) {
    const { context, project } = await openLongBook({ chapters });
    const settings = getSettings(context);
    // Fitted once, outside the timing. `findings` counts the same text again as part of the
    // request.
    const { chaptersText } = fitChaptersToBudget(await listChapters(project), CANON_CHAPTERS_MAX_TOKENS, "newestFirst");
    const { characters, world, foreshadowing, timeline } = project.rawDocs;
    const texts = { characters, world, foreshadowing, timeline };
    // Shared by `run` and `findings`. The extra build in `findings` comes after the last run, so
    // it doesn't enter the time.
    const build = () =>
      buildCanonBaselines(texts, { chaptersText, storyText: project.synopsis }, project.entities, settings);
    return {
      run: build,
      findings() {
        const sent = build();
        const parts = [sent.characters, sent.world, sent.foreshadowing, sent.timeline, chaptersText];
        // The limit covers the four documents and the chapter window together: 119,999 tokens
        // hold, 120,000 don't.
        const tokens = parts.reduce((sum, text) => sum + estimateTokens(text), 0);
        return [{ text: `${tokens} tokens`, holds: tokens < 120_000 }];
      },
    };
  },
};

const patchMerge: Row = {
  id: "patch-merge",
  title: "a hundred chapters' patches into the ledgers",
  bound: 100,
  prepare(chapters) {
    const book = longBookTexts(chapters);
    // Ten lines that differ only in their last number: kind 人 in block 3 gives 人3-0 to 人3-9, all
    // with the same text after the colon.
    const items = (kind: string, chapter: number, text: string) =>
      Array.from({ length: 10 }, (_, i) => `${kind}${chapter}-${i}：${text}`);
    // A hundred blocks of four sections with ten lines each make 4,000 lines to merge. Chapter
    // numbers end just below the book's length, 1900 to 1999 for 2,000 chapters, so a book of
    // under a hundred would get negative ones. The names inside count from 0 whatever the chapter.
    const blocks: MergedBlocks = Array.from({ length: 100 }, (_, i) => ({
      chapter: chapters - 100 + i,
      sections: {
        people: items("人", i, "位置 渡口"),
        entities: items("物", i, "物品"),
        timeline: items("日", i, `走到第${i}程`),
        foreshadow: items("线索", i, "埋设，还没人懂"),
      },
    }));
    const texts = CANON_PATCH_DOC_ORDER.map((document) => ({
      document,
      text: book.document(`${document.kind}.md`),
    }));
    // The merged texts are dropped, so each run starts from the same ledgers and not from the
    // result of the run before.
    return { run: () => texts.map(({ document, text }) => document.merge(text, blocks, [])) };
  },
};

/**
 * `rowsOf` in `bench/page.ts` flattens whatever a rows file exports. A row left out of this list
 * can't be found by its id, and any other export would be taken for a row.
 */
export const BIBLE_ROWS = [syncRequest, patchMerge];
