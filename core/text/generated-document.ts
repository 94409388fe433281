/**
 * What a model's reply holds. Models open with a polite line and close with an offer, put a fence around the whole, and set
 * headings and labels in bold: the author would find all that in his files, and no reader of ours knows a label with stars.
 */

import { NUMERAL_PATTERN, parseChineseNumber } from "./chinese-number.ts";
import { stripCodeFence, withoutFenceLines } from "./code-fence.ts";
import { escapeRegExp } from "./escape-regexp.ts";
import { fieldLine } from "./field-lines.ts";
import { type Folding, foldedLines } from "./folded-lines.ts";
import { isRestLeftAsIs, isStoryLeftOut } from "./left-as-is.ts";
import { splitLines } from "./lines.ts";
import { listItem, withPlainMarks, withPlainOuterMarks } from "./list-marks.ts";
import { sectionTitles } from "./markdown-sections.ts";
import { isOwnAside, isOwnOpening, isOwnRemark } from "./own-remarks.ts";
import { headingLevel, titleOf, withKnownTitles, withPlainHeadings } from "./reply-headings.ts";
import { withListedRows, withTabledEntries, withTabledFields } from "./reply-tables.ts";
import { announcesText, beginsNotes, closesWithFaults, correctsText, countsText, endsText } from "./talk-of-text.ts";
import { isPartOf } from "./text-overlap.ts";
import { trimEndOf } from "./trim-end.ts";

// Documents

/** With the titles that its sections must have, where they are known. */
export function generatedDocument(reply: string, titles: readonly string[] = []): string {
  const lines = splitLines(withKnownTitles(tidyReply(reply), titles));
  const first = lines.findIndex((line) => /^##?\s/.test(line));
  return lines.slice(Math.max(0, first)).join("\n").trim();
}

/** The same for a reply that holds the sections alone: the document keeps the title that it has. */
export function generatedSections(reply: string, current: string): string {
  const text = generatedDocument(withListedRows(reply, current), sectionTitles(current) ?? []);
  const title = /^#\s[^\r\n]*/.exec(current.trimStart())?.[0].trimEnd();
  return title && !/^#\s/.test(text) ? `${title}\n\n${text}` : text;
}

/**
 * The same for a document made of entries with these fields; `choices` are the words that some of them take. Stars within a
 * value are somebody's, and stay.
 */
export function generatedLedger(
  reply: string,
  labels: readonly string[],
  choices: Readonly<Record<string, readonly string[]>> = {},
): string {
  const isField = (line: string) => labels.includes(fieldLine(line)?.label ?? "");
  const listed = withTabledEntries(reply, ["伏笔", "悬念"]);
  const written = withListedEntries(splitLines(generatedDocument(listed)), 2, (line) => isField(withoutBold(line)));
  const folded = foldedLines(written, { isField: (name) => labels.includes(name) });
  const lines = withLedgerFields(plainLines(folded.join("\n")), labels, choices);
  return withGroupFields(withEntryHeadings(lines, 2, isField), labels, choices).join("\n");
}

/** "# 地点" or "# 第3章" above some of the entries is a field of each that doesn't have it itself. */
function withGroupFields(
  lines: readonly string[],
  labels: readonly string[],
  choices: Readonly<Record<string, readonly string[]>>,
): string[] {
  const isValue = (title: string, label: string) =>
    label === "章" ? CHAPTER_RE.test(title) : choices[label]?.includes(plainChoice(title, choices[label]));
  let shared = "";
  const starts = lines.flatMap((line, at) => (/^##? /.test(line) ? at : []));
  return [0, ...starts].flatMap((start, i) => {
    const written = lines.slice(start, starts[i]);
    const [heading = "", ...fields] = written;
    if (heading.startsWith("# ")) {
      const title = titleOf(heading);
      const label = labels.find((name) => isValue(title, name));
      shared = label ? `- ${label}：${title}` : "";
      return start === 0 && !label ? written : fields;
    }
    const hasOwn = fields.some((line) => line.startsWith(shared.slice(0, shared.indexOf("：") + 1)));
    if (!shared || !heading.startsWith("## ") || hasOwn) return written;
    return [heading, ...withLedgerFields([shared], labels, choices), ...fields];
  });
}

/** The lines with the fields of a ledger as it keeps them: of 第3章 the number, of a choice the word alone. */
export function withLedgerFields(
  lines: readonly string[],
  labels: readonly string[],
  choices: Readonly<Record<string, readonly string[]>> = {},
): string[] {
  const isField = (line: string) => labels.includes(fieldLine(withoutBold(line))?.label ?? "");
  const uncounted = lines.map((line) => (isField(withoutCount(line)) ? withoutCount(line) : line));
  return withFieldLines(uncounted, labels).map((line) => {
    const { label = "", value = "" } = fieldLine(line) ?? {};
    if (!labels.includes(label)) return line;
    // Else 无 would be somebody's other name.
    if (saysNothing(value)) return `- ${label}：`;
    const number = label.endsWith("章") ? PLANNED_RE.exec(value)?.[1] : undefined;
    const chapter = parseChineseNumber(number ?? CHAPTER_RE.exec(value)?.[1] ?? "");
    return `- ${label}：${chapter ?? plainChoice(value, choices[label])}`;
  });
}

/** Models are told to leave a field empty, and say that they did. */
export function saysNothing(value: string): boolean {
  return /^[（(]?\s?(?:暂?无|没有|留?空|未(?:写明|提及|提到|说明|交代)|N\/A|[—–-]+)\s?[）)]?$/.test(value);
}

/** 12（暂定）, 约28, 28-30 */
const PLANNED_RE = /^约?\s?(\d+)(?=$|\s?[（(~～–章-])/;
/** 第3章《夜闯》 */
const CHAPTER_RE = new RegExp(`^约?\\s?第\\s?(${NUMERAL_PATTERN})\\s?章(?![^\\s《（(左前])`);

// Texts

/** A paragraph or more of plain text, without a heading or a line that only announces it. */
export function generatedText(reply: string): string {
  const lines = splitLines(tidyReply(reply)).filter((line) => !/^#{1,6}\s/.test(line));
  const [first = "", ...rest] = lines.slice(nextWritten(lines));
  const isAnnounced = /[：:]$/.test(withoutBold(first).trim()) && rest.some((line) => line.trim());
  return withoutWordCount(isAnnounced ? rest : [first, ...rest])
    .join("\n")
    .trim();
}

const REWRITING = "改写|润色|扩写|缩写|压缩|精简|续写|重写";
/** What a model calls its own text. People in a story speak of other texts: 这是他第三次修改遗嘱： */
const OWN_TEXT_RE = new RegExp(
  `正文|段落|本章|这一?章|第\\s?${NUMERAL_PATTERN}\\s?章|这个版本|${REWRITING}|修改[后稿]`,
);
/** How a model begins to speak of what it has written. */
const REMARK_START_RE = /^(?:好的|当然|没问题|明白|收到|以下|下面|这是|根据|按照?[你您]|已(?:按|根据|为))/;

/** 好的，以下是整理后的内容： */
const POLITE_RE = /^(?:好的|当然|没问题|明白了?|收到)[，,。！!]\s*(?:以下|下面|这)是.*[：:]$/;

/** Also 根据你的梗概，我写了第三章。 */
function isAnnouncement(line: string): boolean {
  if (announcesText(line) || POLITE_RE.test(line) || isOwnOpening(line)) return true;
  const isForAuthor = /(?:[：:]|如下。)$|[为据照按][你您]/.test(line);
  return REMARK_START_RE.test(line) && isForAuthor && OWN_TEXT_RE.test(line) && !/[他她那「“『]/.test(line);
}

const CHAPTER_TITLE_RE = new RegExp(
  `^(?:#{1,6}\\s*)?[*《【]*第\\s*${NUMERAL_PATTERN}\\s*章(?:[\\s:：·、*》】][^。]{0,40})?$`,
);

function beginsWithTitle(lines: readonly string[]): boolean {
  const line = lines[nextWritten(lines)]?.trim() ?? "";
  return CHAPTER_TITLE_RE.test(line) || /^#\s+[^。]{1,40}$/.test(line);
}

/**
 * A piece of the story. It may hold lines that look like marks of ours, so only what the model surely said itself goes, and
 * the chapter's title, which the outline has.
 */
export function generatedProse(reply: string): string {
  return proseOf(proseLines(reply), true);
}

function proseOf(story: readonly string[], dropsTitle: boolean): string {
  const text = dropsTitle && beginsWithTitle(story) ? withoutFirstLine(story) : story;
  // Below # 灯下 there may be the number, too.
  const isRepeated = text !== story && CHAPTER_TITLE_RE.test(text[0]?.trim() ?? "");
  return (isRepeated ? withoutFirstLine(text) : text).join("\n").trim();
}

/** From the second line that is written, or from behind a line of dashes there; all where there is no more. */
function withoutFirstLine(lines: readonly string[]): readonly string[] {
  const second = nextWritten(lines, nextWritten(lines) + 1);
  const next = RULE_LINE_RE.test(lines[second] ?? "") ? nextWritten(lines, second + 1) : second;
  return next < lines.length ? lines.slice(next) : lines;
}

/** The same for a passage that takes the place of `before`, where the author may have a title in his text. */
export function rewrittenProse(reply: string, before: string): string {
  const own = splitLines(before);
  return proseOf(proseLines(reply, own), !beginsWithTitle(own));
}

/** What stands in the author's `own` text already, such as 希望大家喜欢这一章！, is no remark of the model. */
function proseLines(reply: string, own: readonly string[] = []): readonly string[] {
  // 屏幕亮了： above a fenced message is the story's own.
  const lines = unwrappedLines(reply, (line) => REMARK_START_RE.test(line) || OFFER_RE.test(line));
  const story = withoutAnnouncement(withAsidesApart(withoutRules(lines, own), own), own);
  // （其余段落保持不变） goes behind a whole new version. Below a part it stays: else nobody would see that the rest is missing.
  let isKnownWhole: boolean | undefined;
  const isWhole = () => (isKnownWhole ??= own.length > 0 && !isPartOf(own.join("\n"), story.join("\n")));
  const standsForText = (line: string) => isStoryLeftOut(line) || closesWithFaults(line);
  const isAside = (line: string) =>
    standsForText(line) ? isWhole() : isOwnAside(line) || countsText(line) || endsText(line);
  const isOffer = (line: string) => isStoryOffer(line) && (!isStoryLeftOut(line) || isWhole());
  const withoutClosing = (text: readonly string[]) => withoutOffer(text, isOffer, isAside);
  const told = withoutClosing(withoutChangeNotes(withoutClosing(story)));
  return story.slice(0, Math.max(told.length, lastOfOwn(own, story)));
}

/** A line of dashes at either end parts the story from what the model says, unless the author has one there. */
function withoutRules(lines: readonly string[], own: readonly string[]): readonly string[] {
  const written = own.filter((line) => line.trim());
  const isText = (line: string, edge = "") => !isOut(line) || (line.trim() !== "" && RULE_LINE_RE.test(edge));
  const start = lines.findIndex((line) => isText(line, written[0]));
  return lines.slice(Math.max(0, start), lines.findLastIndex((line) => isText(line, written.at(-1))) + 1);
}

/** 门闩动了一下。（后文不变） */
const ASIDE_AT_END_RE = /(?<=[。！？!?…”」])\s?[（(][^（()）]{2,40}[）)]$/;

/** What the model says behind a sentence gets a line of its own, where it is looked for. */
function withAsidesApart(lines: readonly string[], own: readonly string[]): readonly string[] {
  return lines.flatMap((line) => {
    const [aside = ""] = ASIDE_AT_END_RE.exec(line) ?? [];
    const isSaid =
      aside !== "" && (countsText(aside) || endsText(aside) || isStoryLeftOut(aside) || isRestLeftAsIs(aside));
    return isSaid && !own.some((other) => other.endsWith(aside))
      ? [line.slice(0, -aside.length), "", aside.trim()]
      : line;
  });
}

/** 精简版： above the text, or before its first sentence. */
function withoutAnnouncement(lines: readonly string[], own: readonly string[]): readonly string[] {
  const [first = "", ...rest] = lines;
  if (lastOfOwn(own, [first]) > 0) return lines;
  if (isAnnouncement(withoutBold(first).trim())) return withoutFirstLine(lines);
  const [label = ""] = /^[^：:]{2,12}[：:]\s?(?=\S)/.exec(first) ?? [];
  const isLabel = announcesText(label) && !own.some((line) => line.includes(label));
  return isLabel ? [first.slice(label.length), ...rest] : lines;
}

/** How many lines there are up to the last that the author's text has, too. */
function lastOfOwn(own: readonly string[], lines: readonly string[]): number {
  const written = new Set(own.filter((line) => !isOut(line)).map((line) => line.trim()));
  return lines.findLastIndex((line) => written.has(line.trim())) + 1;
}

/** The reply without its fence and the model's offers behind it, in the marks that it has. */
export function withoutRemarks(reply: string): string {
  return withoutOffer(unwrappedLines(reply), (line) => OFFER_RE.test(line))
    .join("\n")
    .trim();
}

/** The same for changes to a text, also without the notes on them. What tells that the rest of it stays is still needed. */
export function withoutOwnWords(reply: string, current = ""): string {
  const lines = unwrappedLines(reply);
  const isRemark = (line: string) => isOwnRemark(line) && !isRestLeftAsIs(line);
  const told = withoutChangeNotes(withoutOffer(lines, (line) => OFFER_RE.test(line), isRemark));
  return lines
    .slice(0, Math.max(told.length, lastOfOwn(splitLines(current), lines)))
    .join("\n")
    .trim();
}

// Replies that are read line by line

/** Without marks that would become part of a name or a value, each entry in one line, and with a dash before each label. */
export function replyLines(reply: string, folding?: Folding): string[] {
  const written = splitLines(tidyReply(withPlainMarks(withTabledFields(reply)))).map((line) =>
    line.replace(QUOTED_LABEL_RE, "$1$2"),
  );
  const lines = foldedLines(withColons(written), folding).map((line) =>
    withoutBold(withoutCount(line).replace(BOLD_LABEL_RE, "- $1："))
      .replaceAll("`", "")
      .replace(/^\s+(?=[-*]\s)/, ""),
  );
  let section = { isBulleted: false };
  const sections = lines.map((line) => {
    if (line.startsWith("#")) section = { isBulleted: false };
    section.isBulleted ||= /^(?:-|\d{1,2}\.)/.test(line);
    return section;
  });
  // Where one line of a section has a dash, the others have none on purpose.
  return lines.map((line, at) => (sections[at]?.isBulleted ? line : line.replace(BARE_LABEL_RE, "- $1：")));
}

/**
 * "- 位置——祠堂" and "- **位置** 祠堂", where no line of the list has a colon. What stands indented may be the value of the label
 * above it: 断了左臂——不能握剑 is a sentence, unless all lines have this form and no label a colon.
 */
function withColons(lines: readonly string[]): readonly string[] {
  const isIndented = (line: string) => /^\s/.test(line);
  const isField = (line: string) => DASHED_FIELD_RE.test(line) || BOLD_FIELD_RE.test(line);
  const listed = lines.filter((line) => /^\s*(?:-|\d{1,2}\.)/.test(line));
  const isColoned = (line: string) => /^[^：:]+[：:]\s*\S/.test(line);
  const [top, inner] = [listed.filter((line) => !isIndented(line)), listed.filter(isIndented)];
  const isRead = { top: !top.some(isColoned), inner: inner.every(isField) && !listed.some(isColoned) };
  return lines.map((line) =>
    isRead[isIndented(line) ? "inner" : "top"]
      ? line.replace(DASHED_FIELD_RE, "$1：").replace(BOLD_FIELD_RE, "$1：")
      : line,
  );
}

const DASHED_FIELD_RE =
  /^(\s*(?:-|\d{1,2}\.)\s*[^\s：:｜|，。！？—–][^：:｜|，。！？—–]{0,11}?)(?:\s?(?:—{1,2}|–)\s?|\s-\s)(?=\S)/;

const BOLD_FIELD_RE = /^(\s*(?:-|\d{1,2}\.)\s*\*\*[^*：:]{1,24}\*\*)[ \u3000]{1,4}(?=[^\s（(｜|])/;

/** "1. 位置：祠堂" is a field, however the model counts its lines. */
export function withoutCount(line: string): string {
  return line.replace(COUNTED_LABEL_RE, "- ");
}

const COUNTED_LABEL_RE = /^\s*\d{1,2}[.)）]\s*(?=[^\s0-9：:｜|，。！？][^：:｜|，。！？]{0,23}[：:])/;
const BOLD_LABEL_RE = /^\s*(?:[-*]\s*)?\*\*([^*：:]{1,24})(?:\*\*\s*[：:]|[：:]\s*\*\*)\s*/;
const BARE_LABEL_RE = /^\s*([^#\s|＝=【][^：:｜|，。！？]{0,11})[：:]\s*(?=\S)/;

/** The whole reply, in the marks that our documents have. */
export function tidyReply(reply: string): string {
  const lines = splitLines(withoutRemarks(unquoted(reply))).filter((line) => !RULE_LINE_RE.test(line));
  return splitLines(withPlainOuterMarks(withPlainHeadings(lines).join("\n")))
    .map((line) =>
      line
        .replace(BRACKETED_LABEL_RE, "$1$2：")
        .replace(DASHED_LABEL_RE, "$1：")
        .replace(/^(\s*- [^：:\n]{1,24}?)[ \u3000]{1,4}(?=[：:])/, "$1"),
    )
    .join("\n");
}

/** Some set their whole answer as a quotation, with a word to the author before and behind it. */
function unquoted(reply: string): string {
  const lines = splitLines(reply);
  const written = lines.filter((line) => line.trim());
  const isList = written.some((line) => /^>\s?(?:#|[-*]\s|[0-9]{1,2}[.、．)])/.test(line));
  const isQuoted = isList && written.length > 3 && written.slice(1, -1).every((line) => line.startsWith(">"));
  return isQuoted ? lines.map((line) => line.replace(/^> ?/, "")).join("\n") : reply;
}

/** "- 「目标」：拿到药方", as the request has them. */
const QUOTED_LABEL_RE = /^(\s*(?:-|\d{1,2}\.)\s*(?:\*\*)?)[「“"]([^「」“”"：:\n]{1,24})[」”"](?=(?:\*\*)?\s?[：:])/;
/** "- **目标** — 拿到药方", "- **沈白**（药师）——守着药市" */
const DASHED_LABEL_RE =
  /^(\s*(?:-|\d{1,2}\.)\s+\*\*[^*：:\n]{1,24}\*\*(?:[（(][^（()）\n]{1,24}[）)])?)(?:\s?(?:—{1,2}|–)\s?|\s-{1,2}\s)(?=\S)/;
/** "- 【目标】拿到药方". 【注意】 is a mark of its own, and 【3】 a source. */
const BRACKETED_LABEL_RE =
  /^(\s*(?:-|\d{1,2}\.)\s*)(?:\*\*)?【(?!注意】)([^【】：:\s0-9][^【】：:]{0,11})】(?![、，。；）)的])(?:\*\*)?\s*[：:]?(?:\*\*)?/;
const RULE_LINE_RE = /^\s*(?:-{3,}|\*{3,}|_{3,})\s*$/;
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
  // 以上修改是否符合您的预期？ 祝创作顺利！ But 祝您入住愉快 is a house rule.
  "^(?=.*(?:修改|调整|创作|写作|查阅|查收|审阅|过目|满意|预期|需求|要求|反馈|意见))(?:.*您|请|祝)",
  // 如果你愿意，我可以直接出一版修订稿。
  "^(?:如果|要是|若)(?:[你您](?:愿意|需要|认可|同意|觉得合适)|需要)(?:的话)?，我",
];
const OFFER_RE = new RegExp(OFFERS.join("|"));
const STORY_OFFER_RE =
  /^[（(*]*(?:(?:如|若|欢迎).*(?:告诉我|告知|随时)|希望.*(?:喜欢|满意|符合|满足)|(?:是否)?需要我(?:(?:继续|再|进一步|[帮为对]).*|(?:直接|[把将按]).*(?:[改续重]写|润色|修改|本章|这一?章).*)[吗？]|以上[是为就]|(?:如果|若|要是).{1,20}我可以(?:再|继续|进一步)|.{0,4}这样改.{0,6}[吗？]|这个版本.{0,8}(?:怎么样|如何|满意|可以吗))/;

const TO_AUTHOR_RE = /^.{0,8}[你您]|^(?:如果|若|如有)需要，我|(?:需要|要不要|让|帮)我|告诉我/;
/** 我可以继续写第四章, 对本章进行润色, 直接进入下一章 */
const CHAPTER_WORK_RE = new RegExp(
  `我.{0,20}(?:写|创作|生成|提供|润色|输出).{0,12}(?:章|版本|大结局|番外)|我.{0,8}把(?:开头|结尾|结局|这一?段).{0,4}改|(?:[改重扩]写|创作|润色).{0,12}章|(?:继续|进入|开始).{0,10}(?:下一?|第\\s?${NUMERAL_PATTERN}\\s?)章`,
);

/** Somebody in the story may hope that his gift is liked. */
function isStoryOffer(line: string): boolean {
  const isAboutText = OWN_TEXT_RE.test(line) || /调整|修改|这样改|[往接继][下着续]写/.test(line);
  return (STORY_OFFER_RE.test(line) && isAboutText) || (TO_AUTHOR_RE.test(line) && CHAPTER_WORK_RE.test(line));
}

const isOut = (line = "") => !line.trim() || RULE_LINE_RE.test(line);

/** Without what the model tells at the end of its changes: a list, or a line. Elsewhere it is a game's, or a section's. */
export function withoutChangeNotes(lines: readonly string[]): readonly string[] {
  const start = lines.findLastIndex((line, at) => isOut(lines[at - 1]) && beginsNotes(line));
  const end = lines.slice(0, Math.max(0, start)).findLastIndex((line) => !isOut(line)) + 1;
  const below = lines.slice(start + 1).filter((line) => !isOut(line));
  // 你希望我先改哪一处？ Only below its notes is that surely the model.
  const notes = below.length > 1 && OFFER_RE.test(below.at(-1) ?? "") ? below.slice(0, -1) : below;
  const isNote = (line: string) =>
    !line.startsWith("#") && (notes.length === 1 || isListLine(line) || correctsText(line));
  return end > 0 && notes.every(isNote) ? lines.slice(0, end) : lines;
}

/** Without the line at the end in which the model counts what it has written. */
function withoutWordCount(lines: readonly string[]): readonly string[] {
  const last = lines.findLastIndex((line) => !isOut(line));
  return last > 0 && countsText(lines[last] ?? "") ? lines.slice(0, last) : lines;
}

/** Without the words at the end in which the model offers more, or speaks of its reply. */
function withoutOffer(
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
function unwrappedLines(reply: string, mayBeRemark: (line: string) => boolean = () => true): string[] {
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

function nextWritten(lines: readonly string[], from = 0): number {
  let at = from;
  while (at < lines.length && !lines[at]?.trim()) at++;
  return at;
}

// Lines

/** The lines of a reply or a report for whoever looks for headings and labels in them: neither has stars. */
export function plainLines(text: string): string[] {
  return splitLines(text).map((line) => (/^#{1,6}\s/.test(line) ? withoutBold(line) : withPlainLabel(line)));
}

function withPlainLabel(line: string): string {
  const [, bullet, label, value] = /^([-*]\s*)\*\*([^*：:]+)(?:\*\*[：:]|[：:]\*\*)(.*)$/s.exec(line) ?? [];
  return label === undefined ? line : `${bullet}${label}：${value}`;
}

/** Lines that begin with one of these labels, whatever marks they have, as "- 状态：埋设". */
export function withFieldLines(lines: readonly string[], labels: readonly string[]): string[] {
  const names = labels.map(escapeRegExp).join("|");
  const field = new RegExp(
    `^\\s*(?:[-*+]\\s*)?(?:\\*\\*|[\`【「“])?(${names})(?:】\\s*[：:]?|[」”]\\s*[：:]|(?:\\*\\*|\`)?\\s*(?:[：:]|—{1,2}|–))(.*)$`,
    "s",
  );
  return lines.map((line) => {
    const [, label, value = ""] = field.exec(line) ?? [];
    if (label === undefined) return line;
    // **判定：**可行 and **判定：可行**
    const isHalfBold = value.split("**").length % 2 === 0;
    return `- ${label}：${(isHalfBold ? value.replace("**", "") : value).trim()}`;
  });
}

/** The one word of a list that a value gives, without marks around it and remarks behind it; else the value as it is. */
export function plainChoice(value: string, choices: readonly string[] = []): string {
  const bare = value.replace(/^[^\p{L}\p{N}]+/u, "");
  // 可借鉴(局部可取) and 可借鉴 alone are 可借鉴（局部可取）.
  const wordOf = (choice: string) => choice.replace(/（.*$/, "");
  const isWhole = (word: string) => !/[\p{L}\p{N}]/u.test(bare.charAt(word.length));
  return choices.find((choice) => bare.startsWith(wordOf(choice)) && isWhole(wordOf(choice))) ?? value;
}

/**
 * What stands right above the fields of an entry is its heading, on whatever level, or in bold alone. Where one entry has
 * its heading as it should be, the others are something else.
 */
export function withEntryHeadings(
  lines: readonly string[],
  level: 2 | 3,
  isField: (line: string) => boolean,
): string[] {
  const isAboveField: boolean[] = [];
  let next = "";
  for (const [at, line] of [...lines.entries()].reverse()) {
    isAboveField[at] = isField(next);
    if (line.trim()) next = line;
  }
  const levels = lines.flatMap((line, at) => (isAboveField[at] && headingLevel(line)) || []);
  const isAsked = levels.includes(level);
  const raise = isAsked ? 0 : Math.max(0, Math.min(...levels, 6) - level);
  return lines.map((line, at) => {
    const title = isAboveField[at] && (!isAsked || headingLevel(line) === level) ? titleOf(line) : "";
    if (title) return `${"#".repeat(level)} ${title}`;
    // The title of the whole came down along with the entries.
    const own = headingLevel(line);
    return levels.length > 0 && own > raise ? line.slice(raise) : line;
  });
}

/**
 * A list line above its indented fields is the heading of an entry, where headings were asked for. Below such a heading it is
 * the name of a group.
 */
export function withListedEntries(
  lines: readonly string[],
  level: 2 | 3,
  isField: (line: string) => boolean,
): string[] {
  let isInEntry = false;
  return lines.map((line, at) => {
    const own = headingLevel(line);
    if (own > 0) isInEntry = own >= level;
    const [, indent = "", title = ""] = /^(\s*)(?:-|\d{1,2}\.)\s*(\S.*)$/s.exec(line) ?? [];
    const next = lines.slice(at + 1, at + 3).find((other) => other.trim()) ?? "";
    const isAbove = title !== "" && next.search(/\S/) > indent.length && isField(next.trimStart());
    if (isInEntry || !isAbove || isField(line.trimStart())) return line;
    return `${"#".repeat(level)} ${trimEndOf(withoutBold(title).trim(), "：: ")}`;
  });
}

export function withoutBold(text: string): string {
  return text.replaceAll("**", "");
}
