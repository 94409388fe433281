/** The volume that an operation is about, as the outline file has it now, with what the volumes around it hold. */
import { listChapters } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { baseName } from "../../../src/platform/store-paths.ts";
import type { VolumePhase } from "../../craft/prompts/outline-prompt-sections.ts";
import { type ContextChapter, chapterOneLine, type VolumeContext } from "../../craft/prompts/outline-volume-context.ts";
import { isChapterId } from "../../project/outline/chapter-id.ts";
import {
  type ChapterListEntry,
  chapterIdsInOrder,
  chapterIndexList,
  type OutlineBlocks,
  readChapter,
  volumeBlockTitle,
} from "../../project/outline/outline-blocks.ts";
import { readHeading } from "../../project/outline/outline-headings.ts";
import type { OutlineChapter, VolumeNote } from "../../project/outline/outline-model.ts";
import { settleChapterIds } from "../../project/outline/structure-ops.ts";
import { parseVolumeNote } from "../../project/outline/volume-note.ts";
import { settleIdsByFiles } from "../../project/restructure/chapter-file-match.ts";
import { readOutlineBlocks } from "../../project/restructure/outline-commit.ts";
import type { PlannedChapter } from "./planned-chapter.ts";

export interface VolumeArgs {
  /** From 0, among all volumes of the file. */
  volumeIndex?: number | undefined;
  /** As the author saw it when he chose the operation. */
  volumeTitle?: string | undefined;
}

export interface LocatedVolume {
  volumeIndex: number;
  volumeTitle: string;
  note: VolumeNote;
  chapters: OutlineChapter[];
  /** The volume's first chapter, counted through the book; where an empty volume would begin. */
  start: number;
  /** All volumes, this one included. */
  volumes: VolumeContext[];
  phasePlan: VolumePhase[];
  /** The book's chapters: who writes later looks whether these are still they. */
  expected: ChapterListEntry[];
}

/** The volume of chapters that stand before any volume heading. */
const UNTITLED_VOLUME = "正文";

/** Every chapter has an id, unless the outline is too flat to have chapters. */
export async function readSettledOutline(project: Project): Promise<OutlineBlocks> {
  const blocks = await readOutlineBlocks(project);
  if (blocks.degraded) return blocks;
  if (chapterIdsInOrder(blocks).every(isChapterId)) {
    settleChapterIds(blocks);
  } else {
    const files = await listChapters(project, { strict: true });
    settleIdsByFiles(
      blocks,
      files.map(({ path, id }) => ({ fileName: baseName(path), markerId: id })),
    );
  }
  return blocks;
}

/** Nothing when there is no such volume, which the author has been told, or when he chose none. */
export async function locateOutlineVolume(
  ctx: ProjectContext,
  project: Project,
  args: VolumeArgs,
): Promise<LocatedVolume | undefined> {
  const { notify } = ctx.adapter;
  const blocks = await readSettledOutline(project);
  if (blocks.degraded) {
    notify.warn("大纲缺少三级章节结构（只有卷级 ## 标题），请先让 AI 重新生成大纲后再操作单卷。");
    return undefined;
  }
  const volumeIndex = await pickOutlineVolume(ctx, blocks, args.volumeIndex);
  if (volumeIndex === undefined) return undefined;
  const volumeTitle = volumeBlockTitle(blocks.volumes[volumeIndex]);
  const seenTitle = args.volumeTitle?.trim();
  // One that he has picked just now is not the one he was looking at.
  if (seenTitle && seenTitle !== volumeTitle && volumeIndex === args.volumeIndex) {
    notify.warn("大纲在打开弹窗期间被修改，卷已错位；请刷新工作台后重试。");
    return undefined;
  }
  return describeVolume(blocks, volumeIndex, volumeTitle);
}

async function pickOutlineVolume(
  ctx: ProjectContext,
  { volumes }: OutlineBlocks,
  wanted = -1,
): Promise<number | undefined> {
  if (volumes[wanted]?.heading) return wanted;
  const titled = volumes.flatMap((volume, index) => (volume.heading ? [{ volume, index }] : []));
  if (!titled.length) {
    ctx.adapter.notify.warn("大纲里还没有带标题的卷，请先生成大纲。");
    return undefined;
  }
  const labels = titled.map(
    ({ volume, index }) =>
      `第${index + 1}卷 ${volumeBlockTitle(volume) || "（未命名）"}（${volume.chapters.length} 章）`,
  );
  const choice = await ctx.adapter.interaction.pick(labels, "选择要重做章节列表的卷（其余卷与所有章块不动）");
  return titled[labels.indexOf(choice ?? "")]?.index;
}

function describeVolume(blocks: OutlineBlocks, volumeIndex: number, volumeTitle: string): LocatedVolume {
  let count = 0;
  const volumes = blocks.volumes.map(({ intro, heading, chapters }, at) => {
    const start = count + 1;
    count += chapters.length;
    const title = readHeading(heading)?.text ?? UNTITLED_VOLUME;
    return { volumeNo: at + 1, title, note: parseVolumeNote(intro), blocks: chapters, start };
  });
  const located = volumes[volumeIndex] as (typeof volumes)[number];
  return {
    volumeIndex,
    volumeTitle,
    note: located.note,
    chapters: located.blocks.map((block, at) => readChapter(block, located.start + at)),
    start: located.start,
    volumes: volumes.map(({ volumeNo, title, note, blocks: chapters, start }) => ({
      volumeNo,
      title,
      brief: note.brief,
      chapters: chapters.map((block, at) =>
        contextChapter(start + at, block.title, () => readChapter(block, start + at)),
      ),
    })),
    phasePlan: volumePhasePlan(volumes),
    expected: chapterIndexList(blocks),
  };
}

/** The part that each volume has in the rhythm of the book. */
export function volumePhasePlan(volumes: readonly { title: string; note?: VolumeNote }[]): VolumePhase[] {
  return volumes.map(({ title, note }, at) => ({ volumeNo: at + 1, title, phase: note?.phase ?? "" }));
}

/**
 * A chapter as later volumes' requests tell it: by its aim while it has no summary. Few of a long book's chapters are told,
 * so their texts are looked at only then.
 */
export function contextChapter(index: number, title: string, read: () => PlannedChapter): ContextChapter {
  let line: string | undefined;
  return {
    index,
    title,
    get oneLine() {
      if (line === undefined) {
        const { summary, purpose } = read();
        line = chapterOneLine(summary, purpose && `目的：${purpose}`);
      }
      return line;
    },
  };
}
