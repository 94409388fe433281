/** A model that changes one chapter of a volume likes to say of the others that they stay as they are: they do. */
import { volumeKey } from "../../project/outline/outline-merge.ts";
import type { Outline, OutlineChapter, OutlineVolume } from "../../project/outline/outline-model.ts";
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import { splitLines } from "../../text/lines.ts";

const REMARK_MAX_LENGTH = 60;
const COUNT = "[0-9一二两三四五六七八九十]";
const REST = `(?:注[：:]\\s?)?(?:其余|其他|其它|剩余|剩下|余下|后续|前面|中间|后面|以[上下])(?:的|各|所有|几|${COUNT})*(?:章节?|内容|部分|梗概|的)*`;
const KEPT =
  "(?:均|都|全部|一律|仍|也)*(?:保持|维持|沿用|[与同按照])?(?:原(?:文|稿|样|大纲|内容|梗概)(?:一致|相同|不变)?|不变|不动|照旧|从?略|省略|[未没无][作做有需]?(?:任何)?(?:改|修改|改动|变动|变化|调整))";
const REMARK_END = "(?:[，,].{0,10}(?:略|重复|列出|输出|赘述))?$";
/** 其余章节保持不变, 其他章同原文 */
const REST_RE = new RegExp(`^${REST}[，,：:]?${KEPT}${REMARK_END}`);
/** 略, 同原文, 第4~5章略: in a heading these are a chapter's title. */
const CHAPTER_RE = new RegExp(
  `^(?:第?${COUNT}{1,4}(?:章?[~～—、至到-]第?${COUNT}{1,4})?章(?:内容|梗概)?[，,：:]?\\s?)?${KEPT}${REMARK_END}`,
);

/** 第6章已删除 */
const REMOVED_RE = new RegExp(
  `第\\s?(${NUMERAL_PATTERN})\\s?章(?:《[^《》]*》)?已?(?:经|按要求)?(?:删除|删去|删掉|移除|去掉)(?=[，,；;、。）)]|$)`,
  "gm",
);

interface Omissions {
  /** The reply without the lines that stand for chapters. */
  text: string;
  omits: boolean;
  /** Numbers of the chapters that such a line says are gone. */
  removed: number[];
}

/** 卷走向：（不变） What a volume's note leaves out stays as it is. */
const KEPT_NOTE_RE = new RegExp(`^\\s*(?:卷走向|节奏相位|原作进度|卷灵感)\\s?[：:]\\s?[（(]?${KEPT}[）)]?。?$`);

export function readOmissions(reply: string): Omissions {
  const lines = splitLines(reply).filter((line) => !KEPT_NOTE_RE.test(line));
  const written = lines.filter((line) => !isOmission(line));
  const remarks = lines.filter(isOmission).join("\n");
  const removed = [...remarks.matchAll(REMOVED_RE)].map(([, number = ""]) => parseChineseNumber(number) ?? 0);
  return { text: written.join("\n"), omits: written.length < lines.length, removed };
}

function isOmission(line: string): boolean {
  if (line.length > REMARK_MAX_LENGTH) return false;
  const text = line.replace(/^[\s#>*（(【[….·-]+/, "").replace(/[*）)】\]….。]+\s?$/, "");
  if (REST_RE.test(text) || (!line.startsWith("#") && CHAPTER_RE.test(text))) return true;
  // 第6章已删除，其余章节保持不变
  const isAside = /^[\s>*]*[（(【[]/.test(line);
  return text.split(/[，,；;。]/).some((part) => REST_RE.test(part) && (isAside || part.includes("章")));
}

/**
 * Puts the omitted chapters back into the volumes of such a reply. Takes out the volumes of which nobody can tell what is
 * to change, and gives back their titles.
 */
export function restoreOmittedChapters(patch: Outline, current: Outline, removed: readonly number[]): string[] {
  const unclear: OutlineVolume[] = [];
  for (const volume of patch.volumes) {
    const old = current.volumes.find(({ title }) => volumeKey(title) === volumeKey(volume.title));
    if (!old || volume.chapters.length === 0) continue;
    const namesakes = ({ title }: OutlineChapter, chapters: readonly OutlineChapter[]) =>
      chapters.filter((chapter) => chapter.title === title);
    // Of a bare heading the model left out the plan.
    const revised = volume.chapters.map((chapter) => {
      const [before, another] = namesakes(chapter, old.chapters);
      return !chapter.summary.trim() && before && !another ? before : chapter;
    });
    const isPart = revised.length * 2 < old.chapters.length;
    if (!isPart) volume.chapters = revised;
    else if (revised.every((chapter) => namesakes(chapter, old.chapters).length === 1)) {
      const left = old.chapters.filter(({ index }) => !removed.includes(index));
      volume.chapters = left.map((chapter) => namesakes(chapter, revised).at(-1) ?? chapter);
    } else unclear.push(volume);
  }
  patch.volumes = patch.volumes.filter((volume) => !unclear.includes(volume));
  return unclear.map(({ title }) => title);
}
