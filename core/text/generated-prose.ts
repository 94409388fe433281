/** What a reply holds that was to be plain text: a paragraph on the book, or a piece of the story itself. */
import { NUMERAL_PATTERN } from "./chinese-number.ts";
import { tidyReply, withoutBold } from "./generated-document.ts";
import { isRestLeftAsIs, isStoryLeftOut } from "./left-as-is.ts";
import { splitLines } from "./lines.ts";
import { isOwnAside, isOwnOpening } from "./own-remarks.ts";
import {
  isOut,
  lastOfOwn,
  nextWritten,
  offersMore,
  RULE_LINE_RE,
  unwrappedLines,
  withoutChangeNotes,
  withoutOffer,
} from "./reply-frame.ts";
import { announcesText, closesWithFaults, countsText, endsText } from "./talk-of-text.ts";
import { isPartOf } from "./text-overlap.ts";

/** A paragraph or more of plain text, without a heading or a line that only announces it. */
export function generatedText(reply: string): string {
  const lines = splitLines(tidyReply(reply)).filter((line) => !/^#{1,6}\s/.test(line));
  const [first = "", ...rest] = lines.slice(nextWritten(lines));
  const isAnnounced = /[：:]$/.test(withoutBold(first).trim()) && rest.some((line) => line.trim());
  return withoutWordCount(withoutChangeNotes(isAnnounced ? rest : [first, ...rest]))
    .join("\n")
    .trim();
}

const REWRITING = "改写|润色|扩写|缩写|压缩|精简|续写|重写";
/** What a model calls its own text. People in a story speak of other texts: 这是他第三次修改遗嘱： */
const OWN_TEXT_RE = new RegExp(
  `正文|段落|本章|这一?章|第\\s?${NUMERAL_PATTERN}\\s?章|这个版本|原句|后文|${REWRITING}|修改[后稿]`,
);
/** How a model begins to speak of what it has written. */
const REMARK_START_RE = /^(?:好的|当然|没问题|明白|收到|以下|下面|这是|这一?段|根据|按照?[你您]|已(?:按|根据|为))/;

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
  const lines = unwrappedLines(reply, (line) => REMARK_START_RE.test(line) || offersMore(line));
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

/** A label before a text ends with what it calls that: 精简版, 续写, 修改后的内容. 修正完成：误差为零。 is the story's. */
const TEXT_LABEL_RE = /^[^：:]{0,11}(?:后|稿|版本?|文|章|段落?|部分|写|润色|结果|如下|内容)[：:]\s?(?=\S)/;

/** 精简版： above the text, or before its first sentence. */
function withoutAnnouncement(lines: readonly string[], own: readonly string[]): readonly string[] {
  const [first = "", ...rest] = lines;
  if (lastOfOwn(own, [first]) > 0) return lines;
  if (isAnnouncement(withoutBold(first).trim())) return withoutFirstLine(lines);
  const [label = ""] = TEXT_LABEL_RE.exec(first) ?? [];
  const isLabel = announcesText(label) && !/检查|核对/.test(label) && !own.some((line) => line.includes(label));
  return isLabel ? [first.slice(label.length), ...rest] : lines;
}

const STORY_OFFER_RE =
  /^[（(*]*(?:(?:如|若|欢迎).*(?:告诉我|告知|随时)|希望.*(?:喜欢|满意|符合|满足)|(?:是否)?需要我(?:(?:继续|再|进一步|[帮为对]).*|(?:直接|[把将按]).*(?:[改续重]写|润色|修改|本章|这一?章).*)[吗？]|以上[是为就]|(?:如果|若|要是).{1,20}我可以(?:再|继续|进一步)|(?:[你您](?:看|觉得))?这样改.{0,6}[吗？]|这个版本(?:[你您].{0,4})?(?:怎么样|如何|满意|可以吗))/;

const TO_AUTHOR_RE = /^.{0,8}[你您]|^(?:如果|若|如有)需要，我|(?:需要|要不要|让|帮)我|告诉我/;
/** 我可以继续写第四章, 对本章进行润色, 直接进入下一章 */
const CHAPTER_WORK_RE = new RegExp(
  `我.{0,20}(?:写|创作|生成|提供|润色|输出).{0,12}(?:章|版本|大结局|番外)|我.{0,8}把(?:开头|结尾|结局|这一?段).{0,4}改|(?:[改重扩]写|创作|润色).{0,12}章|(?:继续|进入|开始).{0,10}(?:下一?|第\\s?${NUMERAL_PATTERN}\\s?)章`,
);

/** Somebody in the story may hope that his gift is liked. */
function isStoryOffer(line: string): boolean {
  const isAboutText = OWN_TEXT_RE.test(line) || /调整|修改|这样改|[换改写]一版|[往接继][下着续]写/.test(line);
  return (STORY_OFFER_RE.test(line) && isAboutText) || (TO_AUTHOR_RE.test(line) && CHAPTER_WORK_RE.test(line));
}

/** Without the line at the end in which the model counts what it has written. */
function withoutWordCount(lines: readonly string[]): readonly string[] {
  const last = lines.findLastIndex((line) => !isOut(line));
  return last > 0 && countsText(lines[last] ?? "") ? lines.slice(0, last) : lines;
}
