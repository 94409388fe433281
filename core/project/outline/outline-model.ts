/** The book's plan as a record: volumes and their chapters in reading order. "outline.md" is its written form. */

/** How far a chapter is planned: only its aim, a summary, or a summary with scene beats. */
export type Fidelity = "purpose" | "detail" | "ready";

/** The note written between a volume heading and its first chapter. */
export interface VolumeNote {
  /** Lines that stand before the first label. */
  free: string[];
  /** 卷走向 */
  brief: string;
  /** 节奏相位 */
  phase?: string;
  /** 原作进度: how far the source work has got when the volume opens. */
  canonProgress?: string;
  /** 卷灵感 */
  inspiration: string;
}

export interface OutlineChapter {
  /** Position in the whole book from 1, counting on across volumes. Never read from the heading text. */
  index: number;
  title: string;
  summary: string;
  /** Follows the chapter through every renumbering, move and rename. */
  id?: string;
  fidelity?: Fidelity;
  purpose?: string;
  hook?: string;
}

export interface OutlineVolume {
  title: string;
  note?: VolumeNote;
  chapters: OutlineChapter[];
}

export interface Outline {
  title: string;
  volumes: OutlineVolume[];
}

export const PLACEHOLDER_CHAPTER_SUMMARY = "（在这里写这一章的情节梗概，或让 AI 生成大纲）";

/** Whoever writes the plan may leave that line, and go on behind it, below or above. */
export function withoutPlaceholder(summary: string): string {
  return summary.replace(PLACEHOLDER_CHAPTER_SUMMARY, "").trim();
}

/** In reading order; of the record as of the file's blocks. */
export function outlineChapters<Chapter>(outline: {
  readonly volumes: readonly { readonly chapters: readonly Chapter[] }[];
}): Chapter[] {
  return outline.volumes.flatMap((volume) => volume.chapters);
}

/** "第3章 夜宴", as menus, pages and prompts call it. */
export function chapterName({ index, title }: { index: number; title: string }): string {
  return `第${index}章 ${title}`.trimEnd();
}

export function volumeOfChapter(outline: Outline, index: number): OutlineVolume | undefined {
  return outline.volumes.find((volume) => volume.chapters.some((chapter) => chapter.index === index));
}

/** True while the book has no plan of its own yet: no chapter, or only the one that every new book starts with. */
export function isPlaceholderOutline(outline: Outline): boolean {
  const chapters = outlineChapters(outline);
  const [first] = chapters;
  return !first || (chapters.length === 1 && first.summary.trim() === PLACEHOLDER_CHAPTER_SUMMARY);
}
