/**
 * Which of the story line's volumes the blocks of a reply are about. Some models make headings or bold lines of the labels, or write
 * them in their own way, and the author may want a volume to have another name.
 */
import { splitLines } from "../../text/lines.ts";
import { tellTheSame } from "../../text/old-versions.ts";
import { type BoldLabelBlock, blockKey, findBoldLabelBlocks, readBlockLabel } from "./volume-blocks.ts";

interface RelabelledReply {
  /** With the labels that the volumes have now. */
  text: string;
  /** What those are to be called from now on that get another name. */
  newLabels: ReadonlyMap<string, string>;
}

export function withOwnLabels(current: string, reply: string, wish = ""): RelabelledReply {
  const own = findBoldLabelBlocks(current);
  if (own.length === 0) return { text: reply, newLabels: new Map() };
  const known = new Set(own.map(({ label }) => blockKey(label)));
  const text = splitLines(reply)
    .map((line) => asLabel(line, known))
    .join("\n");
  const given = findBoldLabelBlocks(text);
  const labels = new Map<string, string>();
  for (const [block, same] of volumesMeant(own, given, wish)) labels.set(block.label, same.label);
  return { text: relabel(text, labels), newLabels: namesToCome(own, labels) };
}

export function withNewLabels(story: string, newLabels: ReadonlyMap<string, string>): string {
  return newLabels.size > 0 ? relabel(story, newLabels) : story;
}

function relabel(text: string, labels: ReadonlyMap<string, string>): string {
  return text.replace(/^\*\*【([^\n]{1,200})】\*\*/gm, (line, label: string) => {
    const next = labels.get(label.trim());
    return next === undefined ? line : `**【${next}】**`;
  });
}

/** "### 第2卷：无字碑" and "**【第2卷：无字碑】**（已修改）" as the label alone. */
function asLabel(line: string, known: ReadonlySet<string>): string {
  if (line.length > 80 || !/^\s*(?:#|\*\*|【)/.test(line)) return line;
  const label = line.replace(/[#*【】]/g, "").trim();
  const [text = ""] = label.split(/\s*[（(][^（()）]*[）)]$/);
  const found = [label, text].find((each) => known.has(blockKey(each)));
  const isVolume = /^第[^卷。，]{1,6}卷(?:[\s：:·][^。，,]*)?$/.test(text) && readBlockLabel(text).number !== undefined;
  return found || isVolume ? `**【${found ?? text}】**` : line;
}

/** By the whole label, or else by the name or the number, where only one volume has it. */
function volumesMeant(
  own: readonly BoldLabelBlock[],
  given: readonly BoldLabelBlock[],
  wish: string,
): Map<BoldLabelBlock, BoldLabelBlock> {
  const meant = new Map<BoldLabelBlock, BoldLabelBlock>();
  const match = (
    keyOf: (label: string) => string | number | undefined,
    isSame = (_one: string, _other: string) => true,
  ) => {
    const taken = new Set(meant.values());
    const open = given.filter((block) => !meant.has(block));
    const free = own.filter((block) => !taken.has(block));
    for (const block of open) {
      const key = keyOf(block.label);
      const hasKey = ({ label }: BoldLabelBlock) => keyOf(label) === key;
      const [same, ...others] = free.filter(hasKey);
      const isOnlyOne = others.length === 0 && open.filter(hasKey).length === 1;
      if (key && same && isOnlyOne && isSame(same.body, block.body)) meant.set(block, same);
    }
  };
  match(blockKey);
  match((label) => readBlockLabel(label).title);
  // 中间加一卷 brings one with a number that another one has.
  const isOneMore = /[加添增插多补].{0,4}卷/.test(wish);
  match(
    (label) => readBlockLabel(label).number,
    (old, next) => !isOneMore || tellTheSame(old, next),
  );
  return meant;
}

/** A number alone is no new name, nor may two volumes have one number in the end. */
function namesToCome(own: readonly BoldLabelBlock[], labels: ReadonlyMap<string, string>): Map<string, string> {
  const next = new Map<string, string>();
  for (const [label, old] of labels) {
    if (blockKey(label) !== blockKey(old) && readBlockLabel(label).title) next.set(old, inStyleOf(old, label));
  }
  const numbers = own.map(({ label }) => readBlockLabel(next.get(label) ?? label).number);
  const isClear = new Set(numbers).size === numbers.length;
  return isClear
    ? next
    : new Map([...next].filter(([old, label]) => readBlockLabel(old).number === readBlockLabel(label).number));
}

const VOLUME_RE = /^第[^卷]{1,8}卷[\s：:·]*/;

/** 第二卷 掌灯人 as 第2卷：掌灯人, where the author writes it so. */
function inStyleOf(old: string, label: string): string {
  const [number] = VOLUME_RE.exec(old) ?? [];
  const isSameNumber = readBlockLabel(old).number === readBlockLabel(label).number;
  return number && readBlockLabel(old).title && isSameNumber ? number + label.replace(VOLUME_RE, "") : label;
}
