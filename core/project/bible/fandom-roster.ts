/** The characters of the source work, as the archive of a fan-fiction book lists them. */

import { fieldLine } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
import { parseFandomArchive } from "./fandom-archive.ts";
import { personNameForms, sameCharacterName } from "./person-names.ts";

/** Labels of the lines below a main character's name line. */
export const ROSTER_SUBFIELD_LABELS: ReadonlySet<string> = new Set([
  "身份",
  "性格",
  "说话",
  "说话方式",
  "口癖",
  "称呼",
  "关系",
  "关系定位",
  "绝不",
  "绝不能",
  "禁令",
]);

/** Labels of lines that nobody has filled in. */
const ROSTER_NAME_PLACEHOLDERS: ReadonlySet<string> = new Set(["姓名", "名字", "人物"]);

/** Opens a model's declaration that it knows little of the source work. */
export const KNOWLEDGE_NOTICE = "【注意】";

export interface RosterBlock {
  /** "" for lines that belong to nobody. */
  name: string;
  block: string;
}

/** The label when the line says something about the character above it, else null. The bullet may be missing. */
export function subFieldLabel(line: string): string | null {
  const colon = line.search(/[：:]/);
  const label = line.slice(0, Math.max(0, colon)).trim().replace(/^[-*]/, "").trimStart();
  return ROSTER_SUBFIELD_LABELS.has(label) ? label : null;
}

export function splitRosterBlocks(roster: string): RosterBlock[] {
  const blocks: { name: string; lines: string[] }[] = [];
  for (const line of splitLines(roster)) {
    const written = line.trim();
    if (!written) continue;
    const label = fieldLine(written)?.label;
    const name = label && !ROSTER_SUBFIELD_LABELS.has(label) ? label : "";
    if (name || written.startsWith(KNOWLEDGE_NOTICE) || blocks.length === 0) blocks.push({ name, lines: [] });
    blocks.at(-1)?.lines.push(line.trimEnd());
  }
  return blocks.map(({ name, lines }) => ({ name, block: lines.join("\n") }));
}

export function listRosterNames(roster: string): string[] {
  const names = splitLines(roster).flatMap((line) => {
    const field = fieldLine(line);
    if (!field?.label || !field.value) return [];
    return ROSTER_NAME_PLACEHOLDERS.has(field.label) || ROSTER_SUBFIELD_LABELS.has(field.label) ? [] : field.label;
  });
  return [...new Set(names)];
}

export function fandomRosterNames(archive: string): string[] {
  return listRosterNames(parseFandomArchive(archive).roster);
}

/** What keeps a drafted archive out of the book, the worst first: without its people it binds nothing. */
export function validateFandomArchive(archive: string): string[] {
  if (!headingSpans(archive).some(({ heading }) => heading === "原作人物名单")) return ["缺少「原作人物名单」小节"];
  if (fandomRosterNames(archive).length > 0) return [];
  return ["原作人物名单没有有效条目（应为 `- 姓名：简介` 列表，至少一条）"];
}

/**
 * What a text may call the person. A name too long for a label opens the text behind it, with his other names:
 * 艾莉丝·冯·罗森海姆（艾莉丝），公爵之女
 */
export function rosterNameForms({ name, block }: RosterBlock): string[] {
  const text = fieldLine(splitLines(block)[0]?.trim() ?? "")?.value ?? "";
  const rest = text.startsWith(name) ? text.slice(name.length) : "";
  const [more = ""] = /^(?:[·•‧・･][^，。；（(]{0,40})?(?:[（(][^（()）]{0,40}[）)])?(?=，)/.exec(rest) ?? [];
  return [...new Set([...personNameForms(name), ...(more ? personNameForms(name + more) : [])])];
}

/** The main characters: those of whom the roster tells more than one line. */
export function detailedRosterNames(archive: string): string[] {
  const detailed = splitRosterBlocks(parseFandomArchive(archive).roster).filter(
    ({ name, block }) => name && splitLines(block).slice(1).some(subFieldLabel),
  );
  return [...new Set(detailed.map(({ name }) => name))];
}

/** What the archive says of one character, by his exact name first; null when it doesn't know him. */
export function fandomRosterBlock(archive: string, name: string): string | null {
  if (!name) return null;
  const blocks = splitRosterBlocks(parseFandomArchive(archive).roster).filter((block) => block.name);
  const found =
    blocks.find((block) => block.name === name) ?? blocks.find((block) => sameCharacterName(block.name, name));
  return found?.block ?? null;
}

/** One block for each person: the first. Blocks without a name all stay. */
export function dedupeRosterBlocks(lines: readonly string[]): string[] {
  const kept: RosterBlock[] = [];
  for (const block of splitRosterBlocks(lines.join("\n"))) {
    const known = kept.some((other) => other.name && block.name && sameCharacterName(other.name, block.name));
    if (!known) kept.push(block);
  }
  return kept.map(({ block }) => block);
}
