/** The corrections in which a review of the archive answers, and what they make of its sections. */
import { parseFandomArchive, replaceFandomSections } from "../../project/bible/fandom-archive.ts";
import { dedupeRosterBlocks, splitRosterBlocks, subFieldLabel } from "../../project/bible/fandom-roster.ts";
import { sameCharacterName, splitNameParts } from "../../project/bible/person-names.ts";
import { isNoChangeSection } from "../../project/canon/section-patches.ts";
import { fieldLine } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem, withoutMark } from "../../text/list-marks.ts";
import { entryNameOf, formatEntry, readEntry } from "./entry-line.ts";
import { plainSectionTitle, stripCitationMarks } from "./reply-cleaning.ts";

type AuditKind = "roster" | "settings" | "events";

export interface CanonAudit {
  /** 可靠, or 部分存疑 or 了解有限 with a reason. */
  verdict: string;
  /** Entries of people who are not in the roster, each with the lines about him. */
  missing: string[];
  /** `line` is the entry's text without its name. */
  fixes: { kind: AuditKind; name: string; line: string }[];
  removals: { kind: AuditKind; name: string }[];
  /** Lines of these lists that nothing can be made of. */
  unplaced?: string[];
}

export type AuditedSections = Record<AuditKind, string>;

/** Only the full-width bar parts them from the name. */
export const AUDIT_KINDS: ReadonlyMap<string, AuditKind> = new Map([
  ["名单", "roster"],
  ["设定", "settings"],
  ["事件", "events"],
]);

/** In a bracket at the end, they explain a correction and are no part of it. */
const CORRECTION_NOTE_WORDS = [
  "而非",
  "并非",
  "应为",
  "应是",
  "原作中",
  "原著",
  "应合并",
  "修正",
  "误收",
  "笔误",
  "有误",
  "写错",
  "记错",
  "重复",
];

const REASON_RE = /^(?:理由|原因|说明|依据|来源|出处)\s?[：:]/;

function stripCorrectionNotes(text: string): string {
  let rest = text.trimEnd();
  while (/[）)]$/.test(rest)) {
    const opening = Math.max(rest.lastIndexOf("（"), rest.lastIndexOf("("));
    const note = rest.slice(opening + 1, -1);
    // 说明 may tell more of the person.
    const isNote =
      (REASON_RE.test(note) && !note.startsWith("说明")) || CORRECTION_NOTE_WORDS.some((word) => note.includes(word));
    if (opening < 0 || /[）)]/.test(note) || !isNote) break;
    rest = rest.slice(0, opening).trimEnd();
  }
  return rest;
}

/** `kindOf` knows what an entry is whose line doesn't say so. */
export function parseCanonAudit(
  reply: string,
  kindOf: (name: string) => AuditKind | undefined = () => undefined,
): CanonAudit {
  const audit: CanonAudit = { verdict: "", missing: [], fixes: [], removals: [] };
  const unplaced: string[] = [];
  let section = "";
  /** The last line told of somebody who is missing. */
  let isAboutMissing = false;
  for (const written of splitLines(reply)) {
    const title = plainSectionTitle(written);
    if (title !== null) section = title;
    const line = stripCitationMarks(written.trim().replaceAll("**", ""));
    const isListed = listItem(line) !== undefined;
    const item = stripCorrectionNotes(withoutMark(line));
    if (title !== null || isNoChangeSection(item)) continue;
    if (section === "总体判断") audit.verdict ||= item;
    else if (section === "遗漏人物") {
      const entry = readEntry(item, { isPerson: true });
      if (subFieldLabel(item)) {
        const person = isAboutMissing && entry ? audit.missing.pop() : undefined;
        if (person) audit.missing.push(`${person}\n- ${item}`);
        continue;
      }
      const isMissing = entry !== undefined && !isNoChangeSection(entry.text);
      if (isMissing) audit.missing.push(formatEntry(entry));
      else if (isListed && !entry) unplaced.push(item);
      isAboutMissing = isMissing;
    } else if (section === "错误修正" || section === "误收条目") {
      const bar = item.indexOf("｜");
      const named = AUDIT_KINDS.get(item.slice(0, Math.max(0, bar)).trim());
      const corrected = named ? item.slice(bar + 1) : item.replace("｜", "：");
      const entry = readEntry(corrected, { isPerson: named === "roster" });
      // Behind the name of what is to go there may be a reason.
      const name = entry?.name ?? entryNameOf(corrected);
      const kind = named ?? (isListed && name ? kindOf(name) : undefined);
      if (kind && entry && section === "错误修正") audit.fixes.push({ kind, name: entry.name, line: entry.text });
      else if (section === "误收条目" && /(?:不是|不算|并非|没有)误收/.test(item)) continue;
      else if (kind && name && section === "误收条目") audit.removals.push({ kind, name });
      else if ((isListed || bar > 0) && !REASON_RE.test(item) && !/[：:]$/.test(item)) unplaced.push(item);
    }
  }
  return unplaced.length > 0 ? { ...audit, unplaced } : audit;
}

/** The section that has an entry of this name, where only one has. */
export function kindInSections(sections: AuditedSections, name: string): AuditKind | undefined {
  const kinds = [...AUDIT_KINDS.values()].filter((kind) => findEntryLines(splitLines(sections[kind]), name).length > 0);
  return kinds.length === 1 ? kinds[0] : undefined;
}

/** The label of an entry's line. */
export function entryLabel(line: string): string | undefined {
  return fieldLine(line.trim())?.label;
}

/** The lines of that name; without one, the only line whose name differs in its brackets alone. */
export function findEntryLines(lines: readonly string[], name: string): number[] {
  const matching = (isSame: (label: string) => boolean) =>
    lines.flatMap((line, at) => (isSame(entryLabel(line) ?? "") ? at : []));
  const exact = matching((label) => label === name);
  if (exact.length > 0) return exact;
  const { base } = splitNameParts(name);
  const alike = base ? matching((label) => splitNameParts(label).base === base) : [];
  return alike.length === 1 ? alike : [];
}

/** Names that were to go, and that none of the sections has. */
export function absentRemovals({ roster, ...others }: AuditedSections, { removals }: CanonAudit): string[] {
  const people = splitRosterBlocks(roster);
  const isThere = ({ kind, name }: CanonAudit["removals"][number]) =>
    kind === "roster"
      ? people.some((person) => person.name && sameCharacterName(person.name, name))
      : findEntryLines(splitLines(others[kind]), name).length > 0;
  return removals.filter((removal) => !isThere(removal)).map(({ name }) => name);
}

/** First what doesn't belong there goes, then entries are corrected, then people are added who are still missing. */
export function applyCanonAudit(sections: AuditedSections, audit: CanonAudit): AuditedSections {
  return {
    roster: auditRoster(sections.roster, audit),
    settings: auditEntries(sections.settings, "settings", audit),
    events: auditEntries(sections.events, "events", audit),
  };
}

/** The archive with what the corrections make of these sections. All others stay to the byte. */
export function auditArchive(archive: string, audit: CanonAudit, kinds: readonly ("settings" | "events")[]): string {
  const standing = parseFandomArchive(archive);
  const audited = kinds.map((kind) => [kind, auditEntries(standing[kind], kind, audit)] as const);
  return replaceFandomSections(archive, Object.fromEntries(audited.filter(([kind, text]) => text !== standing[kind])));
}

function auditEntries(section: string, kind: "settings" | "events", audit: CanonAudit): string {
  const before = splitLines(section).filter((line) => line.trim() !== "");
  let lines = [...before];
  for (const removal of audit.removals) {
    if (removal.kind !== kind) continue;
    const removed = findEntryLines(lines, removal.name);
    lines = lines.filter((_, at) => !removed.includes(at));
  }
  for (const { kind: fixed, name, line: text } of audit.fixes) {
    if (fixed !== kind) continue;
    const at = findEntryLines(lines, name)[0] ?? lines.length;
    lines[at] = formatEntry({ name: entryLabel(lines[at] ?? "") ?? name, text });
  }
  // Where nothing changes, the section keeps its blank lines.
  const next = lines.join("\n");
  return next === before.join("\n") ? section : next;
}

function auditRoster(roster: string, audit: CanonAudit): string {
  let people = splitRosterBlocks(roster);
  for (const { kind, name } of audit.removals) {
    if (kind !== "roster") continue;
    const isExact = people.some((person) => person.name === name);
    people = people.filter(
      (person) => !person.name || (isExact ? person.name !== name : !sameCharacterName(person.name, name)),
    );
  }
  for (const { kind, name, line: text } of audit.fixes) {
    if (kind !== "roster") continue;
    const person =
      people.find((other) => other.name === name) ??
      people.find((other) => other.name && sameCharacterName(other.name, name));
    if (!person) {
      people.push({ name, block: formatEntry({ name, text }) });
      continue;
    }
    const [, ...details] = person.block.split("\n");
    person.block = [formatEntry({ name: person.name, text }), ...details].join("\n");
  }
  for (const line of audit.missing) {
    const name = entryLabel(line) ?? "";
    if (!people.some((person) => person.name && sameCharacterName(person.name, name)))
      people.push({ name, block: line });
  }
  return dedupeRosterBlocks(people.map(({ block }) => block)).join("\n");
}
