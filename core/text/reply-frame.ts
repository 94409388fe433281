/** What a model puts around the text that it was asked for: a fence, an offer to go on, notes on what it has changed. */
import { stripCodeFence, withoutFenceLines } from "./code-fence.ts";
import { findsNothingToChange, isRestLeftAsIs } from "./left-as-is.ts";
import { splitLines } from "./lines.ts";
import { listItem } from "./list-marks.ts";
import { isEndMark, isOwnRemark } from "./own-remarks.ts";
import { announcesText, beginsNotes, correctsText } from "./talk-of-text.ts";

/** The reply without its fence and the model's offers behind it, in the marks that it has. */
export function withoutRemarks(reply: string): string {
  return withoutOffer(unwrappedLines(reply), offersMore).join("\n").trim();
}

/**
 * The same for changes to a text, also without the notes on them, and in each of its sections. What tells that the rest of it stays
 * is still needed. What the `current` text has is the author's: unless that is known, his （完） is left in peace.
 */
export function withoutOwnWords(reply: string, current?: string): string {
  const lines = unwrappedLines(reply);
  const own = splitLines(current ?? "");
  const isRemark = (line: string) =>
    (isOwnRemark(line) && !isRestLeftAsIs(line)) || (current !== undefined && isEndMark(line));
  const told = withoutChangeNotes(withoutOffer(lines, offersMore, isRemark));
  const written = lines.slice(0, Math.max(told.length, lastOfOwn(own, lines)));
  const ownLines = new Set(own.map((line) => line.trim()));
  const isSaid = (line: string) => !ownLines.has(line.trim()) && isRemark(line);
  const isOpening = (line: string) => !ownLines.has(line.trim()) && OPENING_RE.test(line) && announcesText(line);
  const starts = written.flatMap((line, at) => (/^#{1,6}\s/.test(line) ? at : []));
  return [0, ...starts]
    .flatMap((start, at) => {
      const section = written.slice(start, starts[at]);
      const text = withoutOffer(section, () => false, isSaid);
      const first = nextWritten(text, 1);
      const body = isOpening(text[first] ?? "") && nextWritten(text, first + 1) < text.length ? first + 1 : 1;
      return [...text.slice(0, 1), ...text.slice(body), ...(text.length < section.length ? [""] : [])];
    })
    .join("\n")
    .trim();
}

/** （以下为修改后的完整小节） */
const OPENING_RE = /^[*\s]*(?:[（(【]|以下|下面)/;

/** 如需调整请告诉我。 */
const CLOSING_RE = /^(?:如|若|请|祝|有|欢迎|随时).{0,16}(?:告诉我|告知|提出|指出|顺利)[。！!]?$/;

/** For a whole reply that was to bring changes, and only says that there are none. Such a one is told, and needn't be kept. */
export function bringsNoChange(reply: string): boolean {
  const said = unwrappedLines(reply).flatMap((line) => {
    if (!line.startsWith("#")) return line.split(/(?<=[。！？!?])/);
    // "## 新增：无" says so itself, "## 更新：地理" above such a sentence doesn't.
    const title = line.replace(/^.*[：:]/, "");
    return findsNothingToChange(title) ? title : [];
  });
  const sentences = said.filter((sentence) => /[\p{L}\p{N}]/u.test(sentence) && !CLOSING_RE.test(sentence));
  return sentences.length > 0 && sentences.every(findsNothingToChange);
}

export const RULE_LINE_RE = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/;
const REMARK_MAX_LENGTH = 120;

function isListLine(line: string): boolean {
  return /^\s*[-*•|#【]/.test(line) || listItem(line) !== undefined;
}

const OFFERS = [
  "(?:请|随时|可以|欢迎).{0,8}告[诉知]我|请告[知诉]|随时(?:联系|找我|提出|沟通|指出|修改|调整)",
  "需要我(?:继续|帮|为[你您]|再|进一步|展开|补充|调整|修改)",
  "我(?:可以|会)(?:继续|再|直接|为[你您]|帮[你您]).{0,12}(?:展开|补充|完善|调整|修改|细化|生成|提供|续写)",
  // 你想用哪一条？我可以再写英文版。
  "^[你您](?:想|要|更?(?:喜欢|倾向|想要)).{0,12}哪.{0,12}？",
  "^(?:如果|要是|若)[你您].{1,40}告[诉知]我",
  "希望.{0,8}对[你您].{0,8}有(?:所)?帮助|希望[你您]会?喜欢|供[你您]参考",
  // 需要我按这些意见直接改写本章吗？ 你希望我先改哪一条？
  "(?:^|[。！？，])(?:是否|[你您还那])?(?:需?要|要不要|希望|想让)我(?!们).{1,40}[吗？]$",
  // 想要更狠一点的版本吗？
  "^(?:还|是否)?(?:想要|要不要|需要).{0,20}(?:版本?|方向|思路|几[条个]).{0,6}吗？$",
  // 以上修改是否符合您的预期？ 祝创作顺利！ But 祝您入住愉快 is a house rule, and 祝家 and 请神 may have their 要求, too.
  "^(?=.*(?:修改|调整|创作|写作|查阅|查收|审阅|过目|满意|预期|需求|要求|反馈|意见))(?:.*您|请(?:查|审|过目|确认|核对|根据|按)|祝[你创写])",
  // 如果你愿意，我可以直接出一版修订稿。
  "^(?:如果|要是|若)(?:[你您](?:愿意|需要|认可|同意|觉得合适)|需要)(?:的话)?，我",
];
const OFFER_RE = new RegExp(OFFERS.join("|"));

export const offersMore = (line: string) => OFFER_RE.test(line);

/** Nothing, or a line of dashes. */
export const isOut = (line = "") => !line.trim() || RULE_LINE_RE.test(line);

/** Without what the model tells at the end of its changes: a list, or a line. Elsewhere it is a game's, or a section's. */
export function withoutChangeNotes(lines: readonly string[]): readonly string[] {
  const start = lines.findLastIndex((line, at) => isOut(lines[at - 1]) && beginsNotes(line));
  const end = lines.slice(0, Math.max(0, start)).findLastIndex((line) => !isOut(line)) + 1;
  const below = lines.slice(start + 1).filter((line) => !isOut(line));
  // 你希望我先改哪一处？ Only below its notes is that surely the model.
  const notes = below.length > 1 && offersMore(below.at(-1) ?? "") ? below.slice(0, -1) : below;
  const isNote = (line: string) =>
    !line.startsWith("#") && (notes.length === 1 || isListLine(line) || correctsText(line));
  return end > 0 && notes.every(isNote) ? lines.slice(0, end) : lines;
}

/** Without the words at the end in which the model offers more, or speaks of its reply. */
export function withoutOffer(
  lines: readonly string[],
  isOffer: (line: string) => boolean,
  isOwn: (line: string) => boolean = isOwnRemark,
): string[] {
  const writtenAbove = (at: number) => {
    let above = at - 1;
    while (above >= 0 && isOut(lines[above])) above--;
    return above;
  };
  let end = lines.length;
  for (let last = writtenAbove(end); last > 0; last = end - 1) {
    const line = lines[last] ?? "";
    const isApart = isOut(lines[last - 1]) || isListLine(lines[last - 1] ?? "");
    const mayBeOffer = isApart && !isListLine(line) && !/[「“『：:]/.test(line);
    const isRemark = line.length <= REMARK_MAX_LENGTH && ((mayBeOffer && isOffer(line)) || isOwn(line));
    const next = writtenAbove(last);
    const above = lines[next] ?? "";
    // 他写道： somebody else says it. The last field of an entry may be empty.
    const isQuoted = /[：:]\s?$/.test(above) && !isListLine(above);
    if (!isRemark || isQuoted) break;
    end = next + 1;
  }
  return lines.slice(0, end);
}

/** Around a single block there may be a word to the author, which goes with the fence. Of a part there is one fence only. */
export function unwrappedLines(reply: string, mayBeRemark: (line: string) => boolean = () => true): string[] {
  const lines = splitLines(stripCodeFence(reply));
  const fences = lines.flatMap((line, at) => (line.trimStart().startsWith("```") ? at : []));
  const [first = 0, last = first] = fences;
  const isRemark = (around: readonly string[], block: readonly string[]) =>
    around.join("").length <= Math.min(REMARK_MAX_LENGTH, block.join("").length) &&
    !around.some((line) => isListLine(line) || (line.trim() !== "" && !mayBeRemark(line.trim())));
  const [before, within, after] = [lines.slice(0, first), lines.slice(first + 1, last), lines.slice(last + 1)];
  if (fences.length === 2 && isRemark([...before, ...after], within)) return within;
  if (fences.length === 1 && isRemark(before, after)) return after;
  if (fences.length === 1 && isRemark(after, before)) return before;
  return splitLines(withoutFenceLines(reply));
}

export function nextWritten(lines: readonly string[], from = 0): number {
  let at = from;
  while (at < lines.length && !lines[at]?.trim()) at++;
  return at;
}

/** How many lines there are up to the last that the author's text has, too. */
export function lastOfOwn(own: readonly string[], lines: readonly string[]): number {
  const written = new Set(own.filter((line) => !isOut(line)).map((line) => line.trim()));
  return lines.findLastIndex((line) => written.has(line.trim())) + 1;
}
