/** Which part of the book a brainstorm is about: chosen by the author, or by where he started it. */
import { chapterInfoFromPath } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { readProjectFile } from "../../../src/platform/book/text-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { resolveOutlineChapter } from "../../chapters/chapter-reference.ts";
import { toldChapters } from "../../project/ledgers/recap.ts";
import { stripChapterIdMarker } from "../../project/outline/chapter-id.ts";
import { planLine } from "../../project/outline/outline-excerpt.ts";
import { chapterName, type OutlineVolume } from "../../project/outline/outline-model.ts";
import { splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { headByTokens, tailByTokens } from "../../text/token-budget.ts";
import { type BrainstormScope, bookOutlineTitles } from "./brainstorm-context.ts";
import { BRAINSTORM_CONTEXT_LIMITS } from "./brainstorm-modes.ts";

/** A passage of a text file of the book, by its offsets in the whole text. */
interface BrainstormSelection {
  file: string;
  start: number;
  end: number;
  text: string;
}

export interface BrainstormStart {
  /** From 0. */
  volumeIndex?: number | undefined;
  selection?: BrainstormSelection | undefined;
}

export interface BrainstormTarget {
  material: BrainstormScope;
  /** In the request. */
  scopeLabel: string;
  /** In the panel's title. */
  shortLabel: string;
  /** The volume whose note can take an idea up. */
  volume?: { index: number; title: string };
}

export async function resolveBrainstormTarget(
  ctx: ProjectContext,
  project: Project,
  { volumeIndex, selection }: BrainstormStart,
): Promise<BrainstormTarget | undefined> {
  if (volumeIndex !== undefined) {
    if (project.outline.volumes[volumeIndex]) return volumeTarget(project, volumeIndex);
    ctx.adapter.notify.warn("卷已错位（大纲可能被改过），请重新选择范围。");
  }
  if (selection) return selectionTarget(ctx, project, selection);
  const scopes = [
    "全书（创作要求 + 故事主线 + 全书卷章）",
    "本卷…（卷走向/卷灵感 + 本卷章节）",
    "本章…（本章梗概 + 已写正文）",
  ] as const;
  const answer = await ctx.adapter.interaction.pick(scopes, "头脑风暴：选发散范围（2/2）——对哪一段材料做发散？");
  if (answer === scopes[0]) return bookTarget(project);
  if (answer === scopes[1]) return pickVolume(ctx, project);
  return answer && pickChapter(ctx, project);
}

function bookTarget({ meta, outline }: Project): BrainstormTarget {
  const label = `全书《${meta.title}》`;
  return {
    material: { scope: "book", bookOutline: bookOutlineTitles(outline) },
    scopeLabel: label,
    shortLabel: label,
  };
}

async function pickVolume(ctx: ProjectContext, project: Project): Promise<BrainstormTarget | undefined> {
  const { volumes } = project.outline;
  if (volumes.length === 0) {
    ctx.adapter.notify.warn("大纲里还没有卷。");
    return undefined;
  }
  if (volumes.length === 1) return volumeTarget(project, 0);
  const labels = volumes.map((volume, index) => `${volumeName(volume, index)}（${volume.chapters.length} 章）`);
  const title = "头脑风暴：选卷——对哪一卷做发散？（情节走向 × 卷 = 走向分叉，附利/弊对比）";
  const answer = await ctx.adapter.interaction.pick(labels, title);
  return answer === undefined ? undefined : volumeTarget(project, labels.indexOf(answer));
}

function volumeName({ title }: OutlineVolume, index: number): string {
  return title || `第${index + 1}卷`;
}

function volumeTarget({ meta, outline }: Project, index: number): BrainstormTarget | undefined {
  const volume = outline.volumes[index];
  if (!volume) return undefined;
  const name = volumeName(volume, index);
  const { brief = "", inspiration = "" } = volume.note ?? {};
  const chapters = volume.chapters.map((chapter) => ({ title: chapterName(chapter), summary: planLine(chapter) }));
  return {
    material: { scope: "volume", volume: { title: name, brief, inspiration, chapters } },
    scopeLabel: `《${meta.title}》${name}`,
    shortLabel: name,
    volume: { index, title: volume.title },
  };
}

async function pickChapter(ctx: ProjectContext, project: Project): Promise<BrainstormTarget | undefined> {
  const chapters = project.outline.volumes.flatMap((volume) => volume.chapters.map((chapter) => ({ chapter, volume })));
  if (chapters.length === 0) {
    ctx.adapter.notify.warn("大纲里还没有章节。");
    return undefined;
  }
  const labels = chapters.map(
    ({ chapter, volume }) => chapterName(chapter) + (volume.title ? `（${volume.title}）` : ""),
  );
  const answer = await ctx.adapter.interaction.pick(labels, "头脑风暴：选章节——对哪一章做发散？");
  const chosen = answer === undefined ? undefined : chapters[labels.lastIndexOf(answer)];
  if (!chosen) return undefined;

  const { chapter, volume } = chosen;
  const { index, title, summary, id } = chapter;
  const isSummarized = splitChapterSummary(summary).prose.trim() !== "";
  const { file } = await resolveOutlineChapter(project, id ? { id } : { index });
  const name = chapterName(chapter);
  return {
    material: {
      scope: "chapter",
      chapter: {
        index,
        title,
        // Scenes may be planned for a chapter that has nothing but its aim above them.
        summary: isSummarized ? summary : `${planLine(chapter)}\n${summary}`,
        text: file?.content ?? "",
        prevRecap: toldChapters(project).find((entry) => entry.index === index - 1)?.summary ?? "",
      },
      volume: { title: volume.title, brief: volume.note?.brief ?? "", chapters: [] },
    },
    scopeLabel: `《${project.meta.title}》${name}`,
    shortLabel: name,
  };
}

async function selectionTarget(
  ctx: ProjectContext,
  project: Project,
  { file, start, end, text: selected }: BrainstormSelection,
): Promise<BrainstormTarget | undefined> {
  const text = await readProjectFile(project, file);
  if (text.slice(start, end) !== selected) {
    ctx.adapter.notify.warn("选区定位已失效（文件在你选择后被改动过），请重新选择。");
    return undefined;
  }
  const chapter = chapterInfoFromPath(project, joinPath(project.root, file), text);
  const chapterLabel = chapter && chapterName(chapter);
  const plain = (part: string) => (chapter ? stripChapterIdMarker(part) : part);
  const { selectionSurrounding } = BRAINSTORM_CONTEXT_LIMITS;
  return {
    material: {
      scope: "selection",
      selection: {
        text: plain(selected),
        before: tailByTokens(plain(text.slice(0, start)), selectionSurrounding).trim(),
        after: headByTokens(text.slice(end), selectionSurrounding).trim(),
        ...(chapterLabel && { chapterLabel }),
      },
    },
    scopeLabel: `《${project.meta.title}》选区${chapterLabel ? `（${chapterLabel}）` : ""}`,
    shortLabel: `选区${chapterLabel ? ` · ${chapterLabel}` : ""}`,
  };
}
