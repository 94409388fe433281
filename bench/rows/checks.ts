/** What runs on the texts while the author works. */
import {
  characterDocument,
  selectTriggeredCharacterCards,
  selectTriggeredWorldCards,
} from "../../core/ai/context/setting-cards.ts";
import { normalizeSettings } from "../../core/ai/settings/settings-model.ts";
import { lintOptionsFromConfig } from "../../core/checks/prose/lint-options.ts";
import { ScanCache } from "../../core/checks/scan/scan-cache.ts";
import { parseTermList } from "../../core/checks/words/term-list.ts";
import { parseEntities } from "../../core/project/bible/entities.ts";
import { knowledgeCheckReport } from "../../core/project/knowledge/knowledge-report.ts";
import { parseKnowledgeLedger } from "../../core/project/knowledge/ledger.ts";
import { collectOutlineForeshadow, reconcileLedgerWithOutline } from "../../core/project/ledgers/foreshadow-edits.ts";
import { parseTimeline } from "../../core/project/ledgers/timeline.ts";
import { checkTimeline } from "../../core/project/ledgers/timeline-check.ts";
import { parseOutline } from "../../core/project/outline/outline-document.ts";
import { outlineChapters } from "../../core/project/outline/outline-model.ts";
import { defaultProjectMeta } from "../../src/platform/book/project-meta.ts";
import { longBookTexts } from "../book.ts";
import { longestSlice, SLICE_MS } from "../measure.ts";
import type { Row } from "../row.ts";

/**
 * Documents and chapters of the book in memory are parsed during `prepare`, and each row then
 * times checks on them. The leak check and the local scans come in pairs. The "first" rows hand
 * every run a fresh book or cache, so nothing can be reused; the "again" rows fill one beforehand,
 * and their `reset` changes a single chapter in place before each run. `leakInput` and
 * `chapterScans` build what the two rows of a pair have in common. The remaining rows time one
 * step each.
 */
function leakInput(chapters: number) {
  const book = longBookTexts(chapters);
  return {
    /** As if the book had just been opened: nothing is known of it yet. */
    openBook: () => ({ entities: parseEntities(book.document("entities.md")), meta: defaultProjectMeta("长河旧事") }),
    ledger: parseKnowledgeLedger(book.document(".novel/knowledge.json")),
    texts: book.chapters.map((content, at) => ({ index: at + 1, content })),
  };
}

const leaksFirst: Row = {
  id: "leaks-first",
  title: "knowledge leak check, first run",
  bound: 1000,
  growth: "linear",
  prepare(chapters) {
    const { openBook, ledger, texts } = leakInput(chapters);
    const slices: number[] = [];
    return {
      // `openBook` is called inside the run, so parsing the entities counts towards both the time
      // and the longest slice.
      run: async () => slices.push(await longestSlice(() => knowledgeCheckReport(openBook(), texts, ledger))),
      findings() {
        // Each entry is the worst slice of one run, and the best of them is judged, since other
        // programs can only lengthen a slice. Of 41, 29 and 33 ms it takes 29, which is below 32
        // and holds.
        const slice = Math.min(...slices);
        return [{ text: `longest slice ${slice.toFixed(0)} ms`, holds: slice < SLICE_MS }];
      },
    };
  },
};

const leaksAgain: Row = {
  id: "leaks-again",
  title: "knowledge leak check, one chapter changed",
  bound: 5,
  growth: "none",
  async prepare(chapters) {
    const { openBook, ledger, texts } = leakInput(chapters);
    const book = openBook();
    // The middle of the book: index 1000 of 2,000, which is chapter 1001. The number of chapters
    // has to be even, because half of an odd one is no index and the cast would hide the
    // undefined.
    const changed = texts[chapters / 2] as (typeof texts)[number];
    // Untimed first check on the same `book`, so that the runs find what it left behind and have
    // only the changed chapter to catch up with.
    await knowledgeCheckReport(book, texts, ledger);
    return {
      run: () => knowledgeCheckReport(book, texts, ledger),
      reset() {
        // Adds four characters to the object that `texts` holds, so the content is new at every
        // run. After the 200 runs that `measure` allows at most, the chapter is 800 characters
        // longer.
        changed.content += "雨停了。";
      },
    };
  },
};

/** All scans of the chapters, as the studio asks for them. */
function chapterScans(chapters: number) {
  const book = longBookTexts(chapters);
  // Chapters are numbered from 1, array positions from 0.
  const texts = book.chapters.map((content, at) => ({ index: at + 1, content }));
  const entities = parseEntities(book.document("entities.md"));
  // Stands in for a whole context: whatever key is asked for, `get` answers with the settings that
  // come of an empty object.
  const lint = lintOptionsFromConfig({ adapter: { config: { get: () => normalizeSettings({}) } } });
  const terms = parseTermList("## 提示\n玉佩\n## 必改\n断剑");
  // The caller brings the cache and thereby decides whether a scan starts from nothing or builds
  // on an earlier one.
  const scan = (cache: ScanCache) =>
    Promise.all([
      cache.lint(texts, lint, []),
      cache.profanity(texts, terms, []),
      cache.cliche(texts, terms, []),
      cache.degeneration(texts, []),
      cache.phrase(texts, [], []),
      cache.consistency(texts, entities, []),
      cache.appearances(texts, entities),
    ]);
  // `texts` goes out along with `scan` because `scanAgain` changes a chapter in the very array
  // that `scan` reads.
  return { texts, scan };
}

const scanFirst: Row = {
  id: "scan-first",
  title: "all local checks, first run",
  bound: 4000,
  growth: "linear",
  prepare(chapters) {
    const { scan } = chapterScans(chapters);
    const slices: number[] = [];
    return {
      // A new cache for every run; with a shared one, only the first run would do the full work.
      run: async () => slices.push(await longestSlice(() => scan(new ScanCache()))),
      findings() {
        const slice = Math.min(...slices);
        return [{ text: `longest slice ${slice.toFixed(0)} ms`, holds: slice < SLICE_MS }];
      },
    };
  },
};

const scanAgain: Row = {
  id: "scan-again",
  title: "all local checks, one chapter changed",
  bound: 30,
  async prepare(chapters) {
    const { texts, scan } = chapterScans(chapters);
    const cache = new ScanCache();
    // Fills the cache before the timing starts. Without this the first timed run would be a full
    // scan.
    await scan(cache);
    const changed = texts[chapters / 2] as (typeof texts)[number];
    return {
      run: () => scan(cache),
      reset() {
        changed.content += "雨停了。";
      },
    };
  },
};

const timeline: Row = {
  id: "timeline",
  title: "timeline check, 6,000 events, 300 people",
  bound: 20,
  growth: "linear",
  prepare(chapters) {
    const book = longBookTexts(chapters);
    const events = parseTimeline(book.document("timeline.md"));
    const entities = parseEntities(book.document("entities.md"));
    // A list of its own each time, or the answer would be remembered.
    return { run: () => checkTimeline([...events], { entities }) };
  },
};

const reconcile: Row = {
  id: "reconcile",
  title: "reconcile 500 resolve marks with 1,000 ledger entries",
  bound: 100,
  growth: "linear",
  prepare(chapters) {
    const book = longBookTexts(chapters);
    const ledger = book.document("foreshadowing.md");
    // Parsing the outline and collecting its marks stay outside the timing; only the comparison
    // with the ledger is measured.
    const clues = collectOutlineForeshadow(outlineChapters(parseOutline(book.document("outline.md"))));
    let found = 0;
    return {
      run() {
        found = reconcileLedgerWithOutline(ledger, clues).resolved.length;
      },
      // A quick time would mean little if nothing matched, so at least one entry has to be
      // resolved.
      findings: () => [{ text: `${clues.resolves.length} marks, ${found} entries resolved`, holds: found > 0 }],
    };
  },
};

const cards: Row = {
  id: "setting-cards",
  title: "setting cards for one request: 300 cards, 500 entities, 20 chapters",
  bound: 100,
  growth: "linear",
  prepare(chapters) {
    const book = longBookTexts(chapters);
    // The counts in the title are for 2,000 chapters and shrink with the book, so that growth can
    // be judged. At 200 chapters, 300 cards become 30, 500 entities 50 and 20 chapters 2.
    const share = (count: number) => Math.round((count * chapters) / 2000);
    const document = characterDocument(book.document("characters.md"));
    // Cuts the list in place. It must hold at least that many cards, since a greater length would
    // leave holes; `slice`, used for the entities and chapters, just returns what there is.
    document.cards.length = share(300);
    const entities = parseEntities(book.document("entities.md")).slice(0, share(500));
    const sources = {
      chapterTitle: "雨夜来客",
      chapterSummary: "守灯人进城。",
      volumeNoteText: "",
      contextSources: book.chapters.slice(0, share(20)),
    };
    return {
      run() {
        selectTriggeredCharacterCards(document, entities, sources, []);
        selectTriggeredWorldCards(document, entities, sources, []);
      },
    };
  },
};

export const CHECK_ROWS = [leaksFirst, leaksAgain, scanFirst, scanAgain, timeline, reconcile, cards];
