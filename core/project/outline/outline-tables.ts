/** Volumes, chapters and beats that a model gives as the rows of a table, in the form that was asked for. */
import { type TableCell, withoutTables, withTabledFields } from "../../text/reply-tables.ts";

const BEAT_PARTS: readonly string[] = ["目标", "冲突", "结果", "反应", "两难", "决定", "伏笔"];
/** A cell may say itself what it is. */
const BEAT_PART_RE = new RegExp(`^(?:爽点|低谷|约?\\s?\\d+\\s?字|(?:${BEAT_PARTS.join("|")})[：:].+)$`, "s");
const NUMBER_RE = /^第?\s?[0-9一二三四五六七八九十百]+\s?[章卷]?$/;

/** Around the beats there may be the story itself, and in it the panel of a game. */
export function withTabledBeats(text: string): string {
  return withoutTables(text, beatLine, (head) => {
    const isPlan = head.includes("目标") && head.includes("冲突");
    return isPlan && !head.some((label) => /章|梗概|单元/.test(label));
  });
}

/** Where chapters have their headings, any other table below one of them is part of its plan. */
export function withTabledOutline(text: string): string {
  const plain = withTabledFields(withTabledBeats(text));
  return /^\s{0,3}#{3,4}\s/m.test(text) ? plain : withoutTables(plain, outlineEntry);
}

function beatLine([beat, ...cells]: readonly TableCell[]): string[] {
  const parts = cells.flatMap(({ label, value }) => {
    if (BEAT_PARTS.includes(label)) return `${label}：${value}`;
    if (label.includes("字")) return `约${value.replace(/\D/g, "")}字`;
    return BEAT_PART_RE.test(value) ? value : `${label}：${value}`;
  });
  return beat ? [`- 节拍：${[beat.value.replace(/^节拍\s?[：:]\s?/, ""), ...parts].join("｜")}`] : [];
}

/** The number of a volume is part of its title; that of a chapter is not. */
function outlineEntry(row: readonly TableCell[]): string[] {
  const isVolume = row.some(({ label }) => /^卷|建议章数/.test(label));
  const numbers = row.filter(({ value }, at) => at < 2 && NUMBER_RE.test(value));
  const [title, ...cells] = row.filter((cell) => !numbers.includes(cell));
  if (!title) return [];
  const number = isVolume && numbers[0] ? `${numbers[0].value} ` : "";
  const told = cells.map(({ label, value }) =>
    /梗概|走向|内容|简介|剧情|概要/.test(label) ? value : `- ${label}：${value}`,
  );
  return [`${isVolume ? "##" : "###"} ${number}${title.value}`, ...told];
}
