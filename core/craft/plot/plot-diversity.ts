/**
 * Where a plan repeats itself: kinds of plot that crowd a volume, runs of chapters of one kind, hooks that all work alike.
 * Told by the words of the plan itself, without a model.
 */
import { type HookType, NEXT_HOOK_SUGGESTIONS, parseHook } from "../../project/outline/chapter-header.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { PLOT_TYPE_TRAITS, PLOT_TYPES, type PlotType } from "./plot-types.ts";

/** An `Outline` will do. */
export interface DiversityInput {
  readonly volumes: readonly {
    readonly title: string;
    readonly chapters: readonly Pick<OutlineChapter, "index" | "title" | "summary" | "purpose" | "hook">[];
  }[];
}

type DiversityChapter = DiversityInput["volumes"][number]["chapters"][number];

/**
 * Not one of `PLOT_TYPES`, so it never counts towards coverage and is never suggested as a
 * replacement.
 */
const OTHER = "其他";
type ChapterType = PlotType | typeof OTHER;
type TypeCounts = Record<ChapterType, number>;

/**
 * Both renderers print `where`, `message` and `suggestion` in one line, so each has to read on
 * from the one before. The severity picks the sign in the report and decides whether
 * `topDiversityWarnings` takes the finding at all.
 */
interface DiversityIssue {
  severity: "warn" | "info";
  where: string;
  message: string;
  suggestion: string;
}

interface VolumeDiversity {
  title: string;
  chapters: number;
  mainType: ChapterType;
  counts: TypeCounts;
  maxConsecutive: number;
}

interface DiversityReport {
  issues: DiversityIssue[];
  stats: {
    totalChapters: number;
    /**
     * Includes 其他, so the counts add up to `totalChapters`.
     */
    counts: TypeCounts;
    /** How many of the eight types occur. */
    coverage: number;
    /** The longest run of equal chapters within one volume. */
    maxConsecutive: number;
    volumes: VolumeDiversity[];
    /**
     * `typed` counts the chapters whose hook has a known type; `dominant` is absent when there are
     * none.
     */
    hooks: { typed: number; maxConsecutive: number; dominant?: HookType };
  };
}

/**
 * Both ends are included. They are whatever the caller passed as `index`: positions within a
 * volume for plot types, chapter numbers for hooks.
 */
interface Run<Type> {
  type: Type;
  first: number;
  last: number;
  length: number;
}

/** Shorter volumes are too few chapters to be judged by themselves. */
const MIN_VOLUME_CHAPTERS = 8;
/**
 * Both volumes of a pair must have this many chapters.
 */
const MIN_NEIGHBOUR_CHAPTERS = 6;
const MIN_BOOK_CHAPTERS = 12;
const MIN_COVERAGE = 6;
const MIN_TYPED_HOOKS = 8;
/**
 * Has to be exceeded, not just reached: 4 of 10 passes, 4 of 8 is told. Plot types and hooks share
 * it.
 */
const CONCENTRATED_SHARE = 0.4;
const MIN_RUN = 3;
const RUNS_TOLD_PER_VOLUME = 2;
const MIN_HOOK_RUN = 2;
const REPORTED_ISSUES = 8;
const TOP_WARNINGS = 4;

/**
 * Findings are gathered in a fixed order: volume by volume, then twin volumes, coverage of the
 * book and hooks at last. The order matters, because both renderers cut the list off at its end.
 */
export function analyzePlotDiversity({ volumes }: DiversityInput): DiversityReport {
  const issues: DiversityIssue[] = [];
  const counts = emptyCounts();
  const volumeStats = volumes.map((volume) => {
    const types = volume.chapters.map(chapterType);
    const stats = volumeDiversity(volume.title, types);
    for (const type of types) counts[type] += 1;
    if (types.length >= MIN_VOLUME_CHAPTERS) issues.push(...volumeIssues(volume.chapters, types, stats));
    return stats;
  });

  // Stops at the first match, so a book whose volumes are all alike gets one such finding. The
  // first volume has no predecessor and can't match; volumes without a known type are not
  // compared.
  const twin = volumeStats.find((volume, at) => {
    const previous = volumeStats[at - 1];
    return (
      previous &&
      Math.min(previous.chapters, volume.chapters) >= MIN_NEIGHBOUR_CHAPTERS &&
      volume.mainType !== OTHER &&
      volume.mainType === previous.mainType
    );
  });
  if (twin) {
    issues.push({
      severity: "warn",
      where: twin.title,
      message: `与上一卷的主类型相同（都是「${twin.mainType}」），有换皮风险。`,
      suggestion: "换舞台、换对手层级或换赌注，至少改两项；只把敌人变强不算差异。",
    });
  }

  const chapters = volumes.flatMap((volume) => volume.chapters);
  const coverage = PLOT_TYPES.filter((type) => counts[type] > 0).length;
  if (chapters.length >= MIN_BOOK_CHAPTERS && coverage < MIN_COVERAGE) {
    issues.push({
      severity: "info",
      where: "全书",
      message: `只覆盖 ${coverage}/8 类情节（${PLOT_TYPES.join("/")}）。`,
      suggestion: "下一卷优先补未出现的类型，避免全书只有打斗与升级。",
    });
  }

  // Runs over the whole book, so a run of hooks may cross from one volume into the next, while
  // runs of plot types end with their volume.
  const hooks = hookDiversity(chapters);
  issues.push(...hooks.issues);
  return {
    issues,
    stats: {
      totalChapters: chapters.length,
      counts,
      coverage,
      maxConsecutive: Math.max(0, ...volumeStats.map(({ maxConsecutive }) => maxConsecutive)),
      volumes: volumeStats,
      hooks: hooks.stats,
    },
  };
}

/** By their first character: a chapter's text is walked through once, not once for each of a hundred words. */
const KEYWORDS = new Map<number, { word: string; type: PlotType }[]>();
// Filled once when the module loads. Words that share a first character stand in one list, and the
// search tries each of them at that place.
for (const type of PLOT_TYPES) {
  for (const word of PLOT_TYPE_TRAITS[type].keywords) {
    const first = word.charCodeAt(0);
    KEYWORDS.set(first, [...(KEYWORDS.get(first) ?? []), { word, type }]);
  }
}

/** A chapter that is planned by its aim alone is judged by that. */
function chapterType({ title, summary, purpose = "" }: DiversityChapter): ChapterType {
  // Without blanks and line breaks a word that was split by them is still found.
  const text = `${title}\n${summary || purpose}`.replace(/\s+/g, "");
  const scores = emptyCounts();
  for (let at = 0; at < text.length; at++) {
    for (const { word, type } of KEYWORDS.get(text.charCodeAt(at)) ?? []) {
      // Every occurrence adds the length of the word, so "战斗" twice gives 4 and outweighs a single
      // "调查" with 2.
      if (text.startsWith(word, at)) scores[type] += word.length;
    }
  }
  // Only a higher score displaces the best so far: a tie stays with the type that comes first in
  // `PLOT_TYPES`, and a text that scores 0 throughout stays 其他.
  return PLOT_TYPES.reduce<ChapterType>((best, type) => (scores[type] > scores[best] ? type : best), OTHER);
}

function emptyCounts(): TypeCounts {
  // Every key has to start at 0, or the additions elsewhere would give NaN.
  return Object.fromEntries([...PLOT_TYPES, OTHER].map((type) => [type, 0])) as TypeCounts;
}

function volumeDiversity(title: string, types: readonly ChapterType[]): VolumeDiversity {
  const counts = emptyCounts();
  for (const type of types) counts[type] += 1;
  // 其他 is no candidate here: one fight among nine chapters of no type makes 对抗 the main type. The
  // sort is stable, so ties keep the order of `PLOT_TYPES`; an empty volume falls back to 其他.
  const [mainType = OTHER] = PLOT_TYPES.filter((type) => counts[type] > 0).sort((a, b) => counts[b] - counts[a]);
  // Positions instead of chapter numbers, so a gap in the numbering doesn't break a run. Stretches
  // of 其他 count towards this maximum too, though `volumeIssues` doesn't tell them.
  const runs = runsOf(types.map((type, at) => ({ type, index: at })));
  return { title, chapters: types.length, mainType, counts, maxConsecutive: longest(runs) };
}

function volumeIssues(
  chapters: readonly DiversityChapter[],
  types: readonly ChapterType[],
  { title, mainType, counts }: VolumeDiversity,
): DiversityIssue[] {
  const issues: DiversityIssue[] = [];
  // The two rarest types besides the given one, types that don't occur included. Ties keep the
  // order of `PLOT_TYPES`.
  const scarcest = (type: ChapterType) =>
    PLOT_TYPES.filter((other) => other !== type)
      .sort((a, b) => counts[a] - counts[b])
      .slice(0, 2)
      .join(" / ");
  const numberAt = (at: number) => chapters[at]?.index ?? 0;

  const count = counts[mainType];
  // The share is taken of all chapters, those of no type included.
  if (mainType !== OTHER && count / types.length > CONCENTRATED_SHARE) {
    issues.push({
      severity: "warn",
      where: `${title}（第${numberAt(0)}~${numberAt(types.length - 1)}章）`,
      message: `本卷「${mainType}」型占 ${percent(count, types.length)}（${count}/${types.length}），情节类型偏集中。`,
      suggestion: `建议把其中 2~4 章换成「${scarcest(mainType)}」，并保证连续 3 章不同型。`,
    });
  }
  const runs = runsOf(types.map((type, at) => ({ type, index: at }))).filter(
    ({ type, length }) => type !== OTHER && length >= MIN_RUN,
  );
  // The first two runs in reading order, not the two longest.
  for (const { type, first, last, length } of runs.slice(0, RUNS_TOLD_PER_VOLUME)) {
    // From positions back to chapter numbers. The suggestion names the middle of the run, since a
    // change there breaks it in two: for 2 to 5 that is 3.5, rounded to 4.
    const [from, to] = [numberAt(first), numberAt(last)];
    issues.push({
      severity: "warn",
      where: `第${from}~${to}章`,
      message: `连续 ${length} 章为「${type}」型。`,
      suggestion: `把第${Math.round((from + to) / 2)}章改为「${scarcest(type)}」型，或在中间插入一次局面变化（新信息/新角色/新地图/新规则/关系翻转）。`,
    });
  }
  return issues;
}

function hookDiversity(chapters: readonly DiversityChapter[]) {
  const issues: DiversityIssue[] = [];
  const hooks = chapters.map(({ index, hook = "" }) => ({ type: parseHook(hook).type, index }));
  // An empty array vanishes in `flatMap`, so chapters without a known type drop out.
  const types = hooks.flatMap(({ type }) => type ?? []);
  // Chapters without a type form runs of their own, which go here so that they don't raise
  // `maxConsecutive`.
  const runs = runsOf(hooks).filter(({ type }) => type !== undefined);
  for (const { type, first, last, length } of runs) {
    if (!type || length < MIN_HOOK_RUN) continue;
    issues.push({
      severity: "warn",
      where: `第${first}~${last}章`,
      message: `连续 ${length} 章章末钩子都是「${type}」。`,
      suggestion: `换一种收法：${NEXT_HOOK_SUGGESTIONS[type]}；同一类型连着用三次，读者就摸到套路了。`,
    });
  }
  const dominant = dominantOf(types);
  const count = types.filter((type) => type === dominant).length;
  // With 8 typed hooks, 4 alike make 50 % and are told; 3 make 37.5 % and are not.
  if (dominant && types.length >= MIN_TYPED_HOOKS && count / types.length > CONCENTRATED_SHARE) {
    issues.push({
      severity: "info",
      where: "全书",
      message: `章末钩子里「${dominant}」占 ${percent(count, types.length)}（${count}/${types.length}）。`,
      suggestion: `换用 ${NEXT_HOOK_SUGGESTIONS[dominant]}，让章末的「未完成」有不同形状。`,
    });
  }
  return { issues, stats: { typed: types.length, maxConsecutive: longest(runs), ...(dominant && { dominant }) } };
}

/** Among equals the type met first. */
export function dominantOf<Type extends string>(types: readonly Type[]): Type | undefined {
  const counts = new Map<Type, number>();
  for (const type of types) counts.set(type, (counts.get(type) ?? 0) + 1);
  // A map keeps the order of insertion and the sort is stable, which puts the type met first ahead
  // among equals.
  const [first] = [...counts].sort(([, a], [, b]) => b - a);
  return first?.[0];
}

/** Stretches of equal types whose numbers follow each other. */
function runsOf<Type>(items: readonly { type: Type; index: number }[]): Run<Type>[] {
  const runs: Run<Type>[] = [];
  for (const { type, index } of items) {
    const run = runs.at(-1);
    // The number must be exactly one higher: 4 followed by 6 begins a new run, even with the same
    // type. The open run is the last one in the list and is extended in place.
    if (run && run.type === type && run.last + 1 === index) {
      run.last = index;
      run.length += 1;
    } else {
      runs.push({ type, first: index, last: index, length: 1 });
    }
  }
  return runs;
}

function longest(runs: readonly Run<unknown>[]): number {
  return runs.reduce((most, { length }) => Math.max(most, length), 0);
}

/**
 * Callers pass a `whole` of at least eight, so there is no division by zero.
 */
function percent(part: number, whole: number): string {
  return `${Math.round((part * 100) / whole)}%`;
}

/** The section that follows a review of the outline. */
export function renderPlotDiversity({ issues, stats }: DiversityReport): string {
  const { totalChapters, coverage, maxConsecutive, volumes, hooks } = stats;
  const lines = [
    "## 情节多样性体检（本地规则，0 token，只提示）",
    `- 总览：共 ${totalChapters} 章，覆盖 ${coverage}/8 类情节，最长连续同型 ${maxConsecutive} 章。`,
  ];
  // Volumes without chapters would only show 其他 and are left out of this line.
  const filled = volumes.filter(({ chapters }) => chapters > 0);
  if (filled.length)
    lines.push(`- 各卷主类型：${filled.map((volume) => `${volume.title}=${volume.mainType}`).join("；")}。`);
  if (hooks.typed) {
    const dominant = hooks.dominant ? `，最常见「${hooks.dominant}」` : "";
    lines.push(`- 章末钩子：${hooks.typed} 章标了类型，最长连续同型 ${hooks.maxConsecutive} 章${dominant}。`);
  }
  if (!issues.length) lines.push("- 未发现明显问题：类型覆盖与连续同型都在建议范围内。");
  for (const { severity, where, message, suggestion } of issues.slice(0, REPORTED_ISSUES)) {
    lines.push(`- ${severity === "warn" ? "⚠" : "ℹ"} ${where}：${message}建议：${suggestion}`);
  }
  const left = issues.length - REPORTED_ISSUES;
  if (left > 0) lines.push(`- 其余 ${left} 条略（优先处理上面的具体章号）。`);
  return lines.join("\n");
}

/**
 * The short form: warnings alone, in the order in which they were found, with no heading and no
 * count of what was cut. It gives an empty list when there are none.
 */
export function topDiversityWarnings({ issues }: DiversityReport): string[] {
  return issues
    .filter(({ severity }) => severity === "warn")
    .slice(0, TOP_WARNINGS)
    .map(({ where, message, suggestion }) => `- ${where}：${message}${suggestion}`);
}
