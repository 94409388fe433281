/**
 * The request for a review of the whole outline. That of a long book is more than any model reads at a time: then the last
 * volumes come in full, the others chapter by chapter in a line each, and the first perhaps only by where they go.
 */
import { writtenChapterIndexes } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { collectPersonaDocs } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { warnIfPromptOverBudget } from "../../ai/context/budget-warnings.ts";
import { alwaysIncludedTitles, characterDocument, characterSkeleton } from "../../ai/context/setting-cards.ts";
import { promptRoom } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { estimatePromptTokens } from "../../ai/usage/cost-notice.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { buildOutlineReviewPrompt } from "../../craft/prompts/outline-review.ts";
import { chapterOneLine } from "../../craft/prompts/outline-volume-context.ts";
import { deadAfter, deadSection } from "../../planning/outline/written-digest.ts";
import { isForeshadowOpen } from "../../project/ledgers/foreshadow-ledger.ts";
import { describeLedgerEntries } from "../../project/ledgers/foreshadow-lines.ts";
import { toldChapters } from "../../project/ledgers/recap.ts";
import { serializeOutline } from "../../project/outline/outline-document.ts";
import { type Outline, type OutlineVolume, outlineChapters } from "../../project/outline/outline-model.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";

const CLUES_MAX_TOKENS = 8000;

/** `name` is what the author has asked for; he hears of it when the request can't hold everything. */
export async function outlineReviewRequest(
  ctx: ProjectContext,
  project: Project,
  planned: Outline,
  { name, plannedTotal }: { name: string; plannedTotal: number },
): Promise<Prompt> {
  const outline = withToldChapters(planned, project);
  const total = outlineChapters(outline).length;
  // Clues sleep while chapters are written, not while they are planned.
  const written = Math.max(0, ...(await writtenChapterIndexes(project)));
  const persona = collectPersonaDocs(project, { includeStyle: false });
  const about = {
    scopeLabel: `全书大纲（${outline.volumes.length} 卷，共 ${total} 章）`,
    plannedTotal: Math.max(plannedTotal, total),
    deadText: deadSection(deadAfter(project, written)),
  };
  const settings = getSettings(ctx);
  const room = promptRoom(settings, "planning", settings.maxOutputTokens);
  const outlineText = serializeOutline(outline);
  if (estimateTokens(outlineText) < room) {
    const foreshadowText = describeLedgerEntries(project.foreshadow, written);
    const whole = buildOutlineReviewPrompt({ ...about, persona, outlineText, foreshadowText });
    if (estimatePromptTokens(whole.system, whole.user) <= room) {
      warnIfPromptOverBudget(ctx, name, whole.system, whole.user);
      return whole;
    }
  }

  const people = characterDocument(project.characters);
  const characters = people.cards.length
    ? characterSkeleton(people, alwaysIncludedTitles(people, []))
    : project.characters;
  const newestClues = [...project.foreshadow].reverse().filter(isForeshadowOpen);
  const clues = takeWithinBudget(newestClues, CLUES_MAX_TOKENS, (clue) =>
    estimateTokens(describeLedgerEntries([clue], written)),
  );
  const short = {
    ...about,
    persona: { ...persona, characters },
    foreshadowText: describeLedgerEntries(clues.reverse(), written),
  };
  const frame = buildOutlineReviewPrompt({ ...short, outlineText: "" });
  const excerpt = outlineExcerpt(outline, room - estimatePromptTokens(frame.system, frame.user));
  const read = excerpt.wholeFrom ? `细看第 ${excerpt.wholeFrom} 章起的内容，前面的` : "各";
  ctx.adapter.notify.info(`大纲太长，AI 一次读不完：这次${name}${read}卷只看走向和章名。`);
  return buildOutlineReviewPrompt({ ...short, outlineText: excerpt.text });
}

/** Imported chapters were never planned. By their titles alone a model would take them for holes in the outline. */
function withToldChapters(outline: Outline, project: Project): Outline {
  const told = new Map(toldChapters(project).map(({ index, summary }) => [index, summary]));
  const volumes = outline.volumes.map((volume) => ({
    ...volume,
    chapters: volume.chapters.map((chapter) => {
      const isPlanned = chapter.summary.trim() !== "" || (chapter.purpose ?? "").trim() !== "";
      return isPlanned ? chapter : { ...chapter, summary: told.get(chapter.index) ?? "" };
    }),
  }));
  return { ...outline, volumes };
}

/** `wholeFrom` is the first chapter behind which nothing is shortened; absent when the last volume already is. */
function outlineExcerpt({ volumes }: Outline, budget: number): { text: string; wholeFrom: number | undefined } {
  const shortest = volumes.map((volume) => renderVolume(volume, "brief"));
  let left = budget - estimateTokens(shortest.join("\n\n"));
  const rendered = [...shortest];
  let shortened = -1;
  for (const [at, volume] of [...volumes.entries()].reverse()) {
    const brief = estimateTokens(shortest[at] ?? "");
    const detail = (["whole", "titles"] as const).find((candidate) => {
      const text = renderVolume(volume, candidate);
      const cost = estimateTokens(text) - brief;
      // Half of what is left is for the volumes before it.
      if (cost > (candidate === "whole" ? left / 2 : left)) return false;
      rendered[at] = text;
      left -= cost;
      return true;
    });
    if (detail !== "whole") shortened = Math.max(shortened, at);
  }
  const note = "（大纲太长，这里前面的卷写得简略；没列出来的内容都在，别当成缺漏。）";
  return { text: [note, ...rendered].join("\n\n"), wholeFrom: volumes[shortened + 1]?.chapters[0]?.index };
}

function renderVolume(volume: OutlineVolume, detail: "whole" | "titles" | "brief"): string {
  if (detail === "whole") return serializeOutline({ title: "", volumes: [volume] }).trim();
  const { chapters } = volume;
  const [first, last] = [chapters[0], chapters.at(-1)];
  const lines = chapters.map(({ index, title, summary, purpose }) => {
    const line = chapterOneLine(summary, purpose);
    return `- 第${index}章 ${title}${line && `：${line}`}`;
  });
  const range = first && last ? `（第${first.index}~${last.index}章，略）` : "";
  const head = serializeOutline({ title: "", volumes: [{ ...volume, chapters: [] }] }).trim();
  return [head, detail === "titles" ? lines.join("\n") : range].filter(Boolean).join("\n\n");
}
