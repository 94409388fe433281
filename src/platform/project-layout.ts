/** Where everything lies: the folders of the store root and the files of one book. */

// Store root
export const ASSET_ROOT = ".assets";
/** Built-in genre templates, below `ASSET_ROOT`. */
export const ASSET_TEMPLATES_DIR = "templates";
export const GLOBAL_MATERIALS_DIR = "global-materials";
export const GLOBAL_MATERIALS_TRASH_DIR = "global-materials/trash";
/** The topic desk's session, kept while no book is open. */
export const TOPIC_SESSION_PATH = ".novel/topic-session.json";
/** Finished exports on the phone. */
export const EXPORT_FOLDER = "导出";
/** Which installation owns the phone's documents folder. */
export const OWNER_TOKEN_FILE = ".owner-token";
/** Written and deleted at once to see whether the phone lets the program write. */
export const WRITE_PROBE_FILE = ".probe-write";

// Book root
export const PROJECT_META_FILE = "novel.json";
export const PREMISE_FILE = "premise.md";
export const FANDOM_FILE = "fandom.md";
export const WORLD_FILE = "world.md";
export const CHARACTERS_FILE = "characters.md";
export const SYNOPSIS_FILE = "synopsis.md";
export const OUTLINE_FILE = "outline.md";
export const STYLE_FILE = "style.md";
export const FORESHADOWING_FILE = "foreshadowing.md";
export const ENTITIES_FILE = "entities.md";
export const TIMELINE_FILE = "timeline.md";
export const STATE_FILE = "state.md";
export const PROFANITY_FILE = "profanity.md";
export const CLICHE_FILE = "cliche.md";
export const REVIEW_FILE = "review.md";
export const CONTRACT_REVIEW_FILE = "contract-review.md";
export const OUTLINE_REVIEW_FILE = "outline-review.md";
export const SYNOPSIS_REVIEW_FILE = "synopsis-review.md";
export const CANON_DEVIATION_FILE = "canon-deviation.md";
export const OUTLINE_DRIFT_FILE = "outline-drift.md";
export const EXPECTATIONS_FILE = "expectations.md";
export const RECAP_FILE = "recap.md";
export const VOLUME_SUMMARIES_FILE = "volume-summaries.md";
export const INBOX_FILE = "inbox.md";
export const PRESETS_FILE = "presets.md";

export const CHAPTERS_DIR = "chapters";
/** Below `CHAPTERS_DIR`: chapter files put aside. */
export const TRASH_DIR = "trash";
export const MATERIALS_DIR = "materials";
export const TEMPLATES_DIR = "materials/templates";
export const HOTSPOTS_FILE = "materials/hotspots.md";
/** In `MATERIALS_DIR`: what topic development worked out for the book. */
export const DEV_PACK_FILE = "选题开发.md";
/** In the materials: which of its promises the first volume has kept. */
export const PAYOFF_REPORT_FILE = "兑现核对.md";
/** In the materials: what was found out about the source work of fan fiction. */
export const RESEARCH_BRIEF_FILE = "原作检索底稿.md";
/** Setting changes that chapters brought along, until the author merges them into the ledgers. */
export const CANON_PATCH_FILE = "materials/设定补丁-暂存.md";

export const BENCHMARKS_DIR = "materials/benchmarks";
export const TEARDOWN_REPORT_FILE = "teardown-report.md";
export const TEARDOWN_PREVIEW_FILE = "快速预览.md";
export const CHAPTER_NOTES_FILE = "逐章速记.md";
export const SAMPLE_PICKS_FILE = "选章.json";
export const BENCHMARK_REPORT_FILES = [TEARDOWN_REPORT_FILE, TEARDOWN_PREVIEW_FILE, CHAPTER_NOTES_FILE] as const;

/** The book's machine state. */
export const META_DIR = ".novel";
export const CHAPTER_HISTORY_DIR = ".novel/chapter-history";
export const REPORT_ARCHIVE_DIR = ".novel/report-archive";
export const OUTLINE_SYNC_DIR = ".novel/outline-sync";
export const FANDOM_SOURCE_FILE = ".novel/fandom-source.json";
/** The ranking-scan desk's session of this book. */
export const RANKSCAN_SESSION_FILE = ".novel/rankscan-session.json";
/** What the book's AI calls took. */
export const USAGE_FILE = ".novel/usage.json";
/** How many words each day brought. */
export const STATS_FILE = ".novel/stats.json";
export const SCAN_CACHE_FILE = ".novel/scan-cache.json";
export const PHRASE_WHITELIST_FILE = ".novel/phrase-whitelist.md";

/** Mirrors of AI output that the author has not decided on: "pending-<label>.raw.md" at the book root. */
export const PENDING_ARCHIVE_PREFIX = "pending-";
export const PENDING_ARCHIVE_SUFFIX = ".raw.md";

/** Stands in an empty style document; whoever reads the style sample ignores it. */
export const STYLE_SAMPLE_PLACEHOLDER = "（在此粘贴文风样例）";

export const DOC_FILES = {
  premise: PREMISE_FILE,
  fandom: FANDOM_FILE,
  world: WORLD_FILE,
  characters: CHARACTERS_FILE,
  synopsis: SYNOPSIS_FILE,
  outline: OUTLINE_FILE,
  style: STYLE_FILE,
  foreshadowing: FORESHADOWING_FILE,
  entities: ENTITIES_FILE,
  timeline: TIMELINE_FILE,
  state: STATE_FILE,
  profanity: PROFANITY_FILE,
  cliche: CLICHE_FILE,
  review: REVIEW_FILE,
  contractReview: CONTRACT_REVIEW_FILE,
  outlineReview: OUTLINE_REVIEW_FILE,
  synopsisReview: SYNOPSIS_REVIEW_FILE,
  canonDeviation: CANON_DEVIATION_FILE,
  outlineDrift: OUTLINE_DRIFT_FILE,
  expectations: EXPECTATIONS_FILE,
} as const;

export type DocKind = keyof typeof DOC_FILES;

export function isDocKind(value: unknown): value is DocKind {
  return typeof value === "string" && Object.hasOwn(DOC_FILES, value);
}
