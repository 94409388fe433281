/** What has really been written so far, for plans that go on from it: the outline alone says what was once meant to happen. */
import type { Project } from "../../../src/platform/book/project.ts";
import { type DeadCharacter, deadToWarnOf, deathTime } from "../../project/bible/entities.ts";
import { formatRecapLines, type RecapEntry } from "../../project/ledgers/recap.ts";
import { formatVolumeSummaryLines, type VolumeSummary } from "../../project/ledgers/volume-summaries.ts";
import { estimateTokens } from "../../text/token-budget.ts";

interface WrittenDigestInput {
  recap: readonly RecapEntry[];
  volumeSummaries: readonly VolumeSummary[];
  /** The chapters that have a text. */
  written: ReadonlySet<number>;
  upToChapter: number;
  /** Whom the plan must not bring back: their cards don't say it, and a short digest may have no room for how they died. */
  dead?: readonly DeadCharacter[];
}

const RECENT_CHAPTERS = 6;
/** However long the volumes' summaries are: from these the plan goes on. */
const KEPT_CHAPTERS = 2;
const MAX_TOKENS = 700;

/** While nothing is written up to that chapter, only who is dead by then: a series goes on with the dead of its first book. */
export function buildWrittenDigest(input: WrittenDigestInput): string {
  const { recap, volumeSummaries, written, upToChapter, dead = [] } = input;
  const chapters = [...written].filter((chapter) => chapter >= 1 && chapter <= upToChapter);
  if (!chapters.length) return deadSection(dead);
  const last = Math.max(...chapters);
  const goesOn = [...written].some((chapter) => chapter > last);
  const summaries = volumeSummaries
    .filter(({ toChapter }) => toChapter !== null && toChapter <= last)
    .sort((a, b) => a.volumeIndex - b.volumeIndex);
  const recent = recap
    .filter(({ index }) => written.has(index) && index <= last)
    .sort((a, b) => a.index - b.index)
    .slice(-RECENT_CHAPTERS);
  const render = () =>
    [
      `## 已写正文对照（截至第 ${last} 章；与上面的卷走向、大纲梗概冲突时，以这里实际写出来的为准）`,
      `- 进度：已写出 ${chapters.length} 章，最后一章是第 ${last} 章${goesOn ? "" : `；第 ${last} 章之后的章节都还没写`}`,
      ...deadLines(dead),
      ...(summaries.length ? ["", "### 卷摘要（粗粒度，已写完的卷）", formatVolumeSummaryLines(summaries)] : []),
      ...(recent.length ? ["", "### 最近几章提要（细粒度，近端脉络）", formatRecapLines(recent)] : []),
    ].join("\n");
  // The oldest go first: what a plan continues is the end of the book, not its beginning.
  let text = render();
  while (estimateTokens(text) > MAX_TOKENS && (recent.length > KEPT_CHAPTERS || summaries.length)) {
    (recent.length > KEPT_CHAPTERS ? recent : summaries).shift();
    text = render();
  }
  return text;
}

/** Who is dead behind that chapter; behind chapter 0, who was dead before the book began. */
export function deadAfter(
  { entities, synopsis, characters }: Pick<Project, "entities" | "synopsis" | "characters">,
  chapter: number,
): DeadCharacter[] {
  return deadToWarnOf(entities, chapter + 1, [synopsis, characters]);
}

/** For a request that tells nothing else of what is written; "" while nobody is dead. */
export function deadSection(dead: readonly DeadCharacter[]): string {
  return dead.length ? ["## 前情", ...deadLines(dead)].join("\n") : "";
}

export function deadLines(dead: readonly DeadCharacter[]): string[] {
  const names = dead.map(({ name, deathChapter }) => `${name}（${deathTime(deathChapter)}）`);
  return names.length ? [`- 已经死去、不能再以活人身份出场的人：${names.join("、")}`] : [];
}
