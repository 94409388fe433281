/**
 * A model was to give a section's whole new text, and speaks of what is there instead: "- 性格：不变", （其余内容保持不变）. What it speaks
 * of comes back, in its place: below its sub-heading, in its volume, at its label.
 */
import { fieldLine } from "../../text/field-lines.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { isLeftAsIs, isRestLeftAsIs, withoutLeftNote } from "../../text/left-as-is.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem, withoutMark } from "../../text/list-marks.ts";
import { headingLevel } from "../../text/reply-headings.ts";
import { haveWordsInCommon, missingShare } from "../../text/text-overlap.ts";
import { findBoldLabelBlocks } from "../bible/volume-blocks.ts";

/** A line with those that belong to it: what stands below a label or a point of a list. */
type Item = string[];

interface Part {
  /** "" for what stands above the first sub-heading. */
  heading: string;
  items: Item[];
}

/** The section's new text. `next` itself where it refers to nothing. */
export function withKeptRest(old: string, next: string, heading: string): string {
  if (!old.trim()) return next;
  const kept = splitLines(old.trimEnd());
  const own = new Set(kept);
  const before = partsOf(kept);
  const speaksOfRest = restTest(heading, before);
  const isRemark = (line: string) => !own.has(line) && speaksOfRest(line);
  const after = partsOf(
    splitLines(next).flatMap((line) => withAdditionApart(line, isRemark)),
    isRemark,
  );
  // （同原文） alone below a sub-heading stands for that part.
  const standIns = new Set(after.flatMap((part) => (part.heading ? onlyItem(part) : [])));
  const isRest = (item: Item) => isRemark(item[0] ?? "") && !standIns.has(item);
  const isLeft = (item: Item) => {
    const [line = ""] = item;
    if (own.has(line) || isRest(item)) return false;
    const { label, value = line } = labelled(line) ?? {};
    // "- 性格：冷（不变）"
    const isNoted = label !== undefined && withoutLeftNote(value) !== value;
    return isLeftAsIs(value) || (isNoted && before.some((part) => part.items.some((old) => labelOf(old) === label)));
  };
  const isNew = (item: Item) => hasText(item) && !own.has(item[0] ?? "");
  const items = after.flatMap((part) => part.items);
  const refersToRest = items.some(isRest);
  if (!refersToRest && !items.some(isLeft)) return next;

  const withoutNote = (item: Item) => {
    const [line = "", ...below] = item;
    return own.has(line) ? item : [withoutLeftNote(line), ...below];
  };
  const whole = after.map((part) => {
    const same = findPart(before, part);
    const written = part.items.flatMap((item) => (isLeft(item) ? oldItems(same, item) : [withoutNote(item)]));
    return { ...part, items: written.filter((item) => !isRest(item)) };
  });
  // Behind a new version of the section, however short, the rest of the document is meant.
  const last = items.findLast(hasText) ?? [];
  const isAboutPart = ([line = ""]: Item) =>
    /本[卷节段]|[该此]部分/.test(line) || before.some((part) => part.heading && line.includes(titleOfPart(part)));
  // （其余小节保持不变） below nothing but old lines: some of them were to go.
  const isCutDown = /小节/.test(last[0] ?? "") && !whole.some((part) => part.items.some(isNew));
  if (isRest(last) && !isAboutPart(last) && (isCutDown || isWholeVersion(kept, textOf(whole)))) return textOf(whole);
  const merged = before.map((part) => {
    const at = after.findIndex((other) => isSame(other, part));
    const [now, written] = [after[at], whole[at]];
    if (!now || !written?.items.some(hasText)) return part;
    const text = now.items.filter((item) => !isLeft(item) && !isRest(item)).map(withoutNote);
    const end = now.items.findLast(hasText);
    // A part that is given stands for the whole of it, unless a remark is about this part: （本卷其余内容不变）, （中间情节不变）.
    const speaksOfPart = now.items.some((item) => isRest(item) && (item !== end || isAboutPart(item)));
    const isWhole = part.heading ? !speaksOfPart : !refersToRest && text.some(isProse);
    return { ...part, items: isWhole ? inPlaceOf(part.items, written.items) : withNewItems(part.items, text) };
  });
  return textOf([...merged, ...whole.filter((part) => !findPart(before, part))]);
}

function onlyItem({ items }: Part): Item[] {
  const text = items.filter(hasText);
  return text.length === 1 ? text : [];
}

function partsOf(lines: readonly string[], isApart: (line: string) => boolean = () => false): Part[] {
  let part: Part = { heading: "", items: [] };
  const parts = [part];
  for (const line of lines) {
    const last = part.items.at(-1);
    if (headingLevel(line) > 2 || findBoldLabelBlocks(line).length > 0) {
      part = { heading: line, items: [] };
      parts.push(part);
    } else if (last?.[0] && line.trim() && !isApart(line) && !isApart(last[0]) && belongsTo(line, last[0]))
      last.push(line);
    else part.items.push([line]);
  }
  return parts;
}

/** （1） counts what stands below "1.". */
function belongsTo(line: string, point: string): boolean {
  return (
    isPoint(point) && (!isPoint(line) || (/^\d+\s?[.、．]/.test(point) && /^(?:[（(]?\d+\s?[)）]|[①-⑳])/.test(line)))
  );
}

function isPoint(line: string): boolean {
  return /^\S/.test(line) && (listItem(line) !== undefined || labelled(line) !== undefined);
}

/** "1. 身份：剑客" and "**身份**：剑客" have a label, too. */
function labelled(line: string): { label: string; value: string } | undefined {
  return fieldLine(`- ${withoutMark(withoutBold(line))}`) ?? undefined;
}

const hasText = ([line = ""]: Item) => line.trim() !== "";
const isProse = (item: Item) => hasText(item) && !isPoint(item[0] ?? "");
const titleOfPart = ({ heading }: Part) => heading.replace(/[#*【】]/g, "").trim();
const keyOf = ({ heading }: Part) => heading.replace(/[\s#*]/g, "").replaceAll("：", ":");
const isSame = (one: Part, other: Part) => keyOf(one) === keyOf(other);
const findPart = (parts: readonly Part[], part: Part) => parts.find((other) => isSame(other, part));
const labelOf = ([line = ""]: Item) => labelled(line)?.label;

function textOf(parts: readonly Part[]): string {
  return parts
    .flatMap(({ heading, items }) => [...(heading ? [heading] : []), ...items.flat()])
    .join("\n")
    .trimEnd();
}

/** What a label that stays stood above: nothing, where it isn't there. */
function oldItems(part: Part | undefined, item: Item): Item[] {
  const label = labelOf(item);
  return part?.items.filter((other) => (label ? labelOf(other) === label : true)) ?? [];
}

/** With the blank lines around the old ones. */
function inPlaceOf(old: readonly Item[], next: readonly Item[]): Item[] {
  const [first, last] = [old.findIndex(hasText), old.findLastIndex(hasText)];
  const text = next.slice(next.findIndex(hasText), next.findLastIndex(hasText) + 1);
  return first < 0 ? [...text, [""]] : [...old.slice(0, first), ...text, ...old.slice(last + 1)];
}

/** The old text with the new one, of which each label takes its place. */
function withNewItems(old: readonly Item[], next: readonly Item[]): Item[] {
  const items = [...old];
  const placesOf = (among: readonly Item[], label?: string) =>
    among.flatMap((item, at) => (label && labelOf(item) === label ? at : []));
  const added = next.filter((item) => {
    const label = labelOf(item);
    // Of several relations none is surely the one that has changed.
    const same = placesOf(next, label).length === 1 ? placesOf(items, label) : [];
    const [at = -1] = same.length === 1 ? same : [];
    if (at >= 0) items[at] = inStyleOf(items[at], item);
    return at < 0 && !(hasText(item) && items.some(([line]) => line === item[0]));
  });
  const end = items.findLastIndex(hasText) + 1;
  const text = added.slice(Math.max(0, added.findIndex(hasText)), added.findLastIndex(hasText) + 1);
  return [...items.slice(0, end), ...text, ...items.slice(end)];
}

/** The author's mark and label, whatever the model has made of them. */
function inStyleOf([old = ""]: Item = [], item: Item): Item {
  const [opening = ""] = /^[^：:*]*[：:]\s*/.exec(old) ?? [];
  const { value } = labelled(item[0] ?? "") ?? {};
  return opening && value ? [opening + value, ...item.slice(1)] : item;
}

/** 原有内容保留，新增： Its own name, and those of its parts, may stand for 内容: 原有规则保留，（外貌、过往部分不变）. */
function restTest(heading: string, parts: readonly Part[]): (line: string) => boolean {
  const labels = parts.flatMap((part) => [titleOfPart(part), ...part.items.map(labelOf)]);
  const names = [...heading.split(/[与和及、/\s]/), ...labels].filter((name = "") => name.length > 1) as string[];
  return (line) => {
    const { label = "", value = "" } = labelled(line) ?? {};
    // "- 其他：不变"
    if (value) return isLeftAsIs(value) && isRestLeftAsIs(`${label}不变`);
    return isRestLeftAsIs(line) || isRestLeftAsIs(names.reduce((text, name) => text.replace(name, "其余内容"), line));
  };
}

/** "原有内容保留，补充：会下雪。" */
function withAdditionApart(line: string, isRest: (line: string) => boolean): string[] {
  const [, remark = "", added = ""] = /^([^：:]{4,30}[：:])\s*(\S.*)$/s.exec(line) ?? [];
  return remark && /[补新追增添]/.test(remark) && isRest(remark) ? [remark, added] : [line];
}

function isWholeVersion(old: readonly string[], next: string): boolean {
  const isOneLine = old.filter((line) => line.trim()).length < 2;
  return isOneLine ? haveWordsInCommon(old.join("\n"), next) : missingShare(old.join("\n"), next) < 0.5;
}
