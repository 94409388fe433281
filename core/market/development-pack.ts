/**
 * The development pack that a new book brings along from its topic: people, rules, structure and the first twelve
 * chapters. Planning reads parts of it, but only while it is still the pack of this story: an author who has changed his
 * protagonist must not find the old cast in every plan.
 */

import type { BookFolder, Project } from "../../src/platform/book/project.ts";
import { readTextOrEmpty } from "../../src/platform/file-store.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { DEV_PACK_FILE, MATERIALS_DIR } from "../../src/platform/project-layout.ts";
import { joinPath } from "../../src/platform/store-paths.ts";
import type { ChapterBeat } from "../craft/prompts/outline-prompt-sections.ts";
import { isPremiseFieldFilled, type Premise } from "../project/bible/premise.ts";
import { lineSpans, splitLines } from "../text/lines.ts";
import { parseBeatLines } from "./topic/beat-lines.ts";
import { PACK_HEADINGS, PACK_PERSON_LABELS, packSectionLines, TOPIC_REASON_LABEL } from "./topic/pack-format.ts";

/** Each section begins with its own heading; "" for one that the pack doesn't have. */
interface DevPackSections {
  bible: string;
  world: string;
  structure: string;
  first12Beats: ChapterBeat[];
}

/** Who the two documents are about. */
interface DevPackMismatch {
  premiseNames: string[];
  packNames: string[];
}

type DevPackLoad =
  { sections: DevPackSections; mismatch?: undefined } | { sections?: undefined; mismatch: DevPackMismatch } | undefined;

export function devPackPath(root: string): string {
  return joinPath(root, MATERIALS_DIR, DEV_PACK_FILE);
}

export function readDevPack({ fs, root }: BookFolder): Promise<string> {
  return readTextOrEmpty(fs, devPackPath(root));
}

/** The pack's sections for a prompt; where the pack tells another story the author hears of it, and nothing is used. */
export async function usableDevPack(ctx: ProjectContext, project: Project): Promise<DevPackSections | undefined> {
  const pack = await loadDevPackSections(project, project.premise);
  if (pack?.mismatch) ctx.adapter.notify.warn(devPackMismatchNotice(pack.mismatch));
  return pack?.sections;
}

async function loadDevPackSections(book: BookFolder, premise: Premise): Promise<DevPackLoad> {
  const text = await readDevPack(book);
  if (!text.trim()) return undefined;
  const sections = extractDevPackSections(text);
  const mismatch = findDevPackMismatch(sections.bible, premise);
  return mismatch ? { mismatch } : { sections };
}

export function extractDevPackSections(text: string): DevPackSections {
  const lines = splitLines(text);
  const structure = packSectionLines(lines, PACK_HEADINGS.structure);
  return {
    bible: packSectionLines(lines, PACK_HEADINGS.bible).join("\n").trim(),
    world: packSectionLines(lines, PACK_HEADINGS.world).join("\n").trim(),
    structure: structure.join("\n").trim(),
    first12Beats: parseBeatLines(packSectionLines(structure, PACK_HEADINGS.beats).slice(1).join("\n")),
  };
}

// Whose pack it is

const LIST_MARK_RE = /^\s*[-*·•]\s*/;
const NAME_END_RE = /[，,（(；;。、\s]/;
const NAME_SEPARATOR_RE = /[，,、；;。\s]+/;
const PACK_PERSON_RE = new RegExp(
  `^(?:${PACK_PERSON_LABELS.protagonist}|${PACK_PERSON_LABELS.antagonist})\\s*[：:](.*)$`,
  "s",
);
const PREMISE_PERSON_RE = /^(?:主角|男主|女主|姓名)\s*[：:](.*)$/s;
const NO_NAME_RE = /[0-9０-９()[\]{}<>（）《》「」『』'"‘’“”!?！？/\\|+*=_~`^%$#@&；，。：;,.:、\s]/;
const LABELS: ReadonlySet<string> = new Set(Object.values(PACK_PERSON_LABELS));

function findDevPackMismatch(bible: string, premise: Premise): DevPackMismatch | undefined {
  const packNames = packCastNames(bible);
  const premiseNames = premiseProtagonistNames(premise);
  if (!packNames.length || !premiseNames.length) return undefined;
  const isShared =
    packNames.some((name) => premise.protagonist.includes(name)) || premiseNames.some((name) => bible.includes(name));
  return isShared ? undefined : { premiseNames, packNames };
}

function packCastNames(bible: string): string[] {
  return plausibleNames(
    splitLines(bible).flatMap((line) => {
      const [, person = ""] = PACK_PERSON_RE.exec(line.replace(LIST_MARK_RE, "")) ?? [];
      return person.trim().split(NAME_END_RE, 1);
    }),
  );
}

function premiseProtagonistNames({ protagonist }: Premise): string[] {
  if (!isPremiseFieldFilled(protagonist)) return [];
  const lines = splitLines(protagonist).map((line) => line.replace(LIST_MARK_RE, "").trim());
  const isNamed = lines.some((line) => PREMISE_PERSON_RE.test(line));
  return plausibleNames(
    lines.flatMap((line) => {
      const labelled = PREMISE_PERSON_RE.exec(line)?.[1]?.trim();
      const person = labelled ?? line;
      const colon = person.search(/[：:]/);
      // "职业：外卖员" below "姓名：陈默": every pack has some of these labels.
      if (isNamed && labelled === undefined && colon > 0) return [];
      // "陈默，外卖员；欲望：还清家债": the last piece before a colon is its label.
      const described = colon > 0 ? person.slice(0, colon) : person;
      const label = colon > 0 ? Math.max(described.lastIndexOf("；"), described.lastIndexOf(";")) : -1;
      return (label > 0 ? described.slice(0, label) : described).split(NAME_SEPARATOR_RE);
    }),
  );
}

function plausibleNames(names: readonly string[]): string[] {
  const isName = (name: string) => name.length >= 2 && name.length <= 12 && !NO_NAME_RE.test(name) && !LABELS.has(name);
  return [...new Set(names.map((name) => name.trim()).filter(isName))];
}

function devPackMismatchNotice({ premiseNames, packNames }: DevPackMismatch): string {
  return `选题开发包与创作要求对不上：开发包里的人是「${packNames.join("、")}」，创作要求的主角是「${premiseNames.join("、")}」。这是另一版故事的骨架，本次不注入开发包——只按创作要求与已落盘的世界观/人物来生成。要按开发包写，请先在素材箱更新「选题开发.md」，或把创作要求改回那一版。`;
}

// Why the book should sell: a guess until a successful book has been taken apart

type TopicReasonStatus = "pending" | "verified" | "refuted";

export const TOPIC_REASON_STATUS_LABELS: Readonly<Record<TopicReasonStatus, string>> = {
  pending: "待拆文验证",
  verified: "已拆文验证",
  refuted: "拆文未证实",
};

interface TopicReasonLine {
  /** As it stands in the document, and where it begins there. */
  line: string;
  start: number;
  text: string;
  status: TopicReasonStatus;
}

export function readTopicReason(text: string): TopicReasonLine | undefined {
  for (const { start, end } of lineSpans(text)) {
    const line = text.slice(start, end);
    const reason = parseTopicReason(line);
    if (reason) return { line, start, ...reason };
  }
  return undefined;
}

function parseTopicReason(line: string): Pick<TopicReasonLine, "text" | "status"> | undefined {
  const content = /^\s*-\s*(\S.*)$/s.exec(line)?.[1];
  if (!content?.startsWith(TOPIC_REASON_LABEL)) return undefined;
  const rest = content.slice(TOPIC_REASON_LABEL.length).trimStart();
  // The evidence in the note may hold brackets of its own: the note ends with the one that stands before the colon.
  const noteEnd = /^[（(]/.test(rest) ? rest.search(/[）)]\s*[：:]/) + 1 : 0;
  const value = rest.slice(noteEnd).trimStart();
  if (!/^[：:]/.test(value)) return undefined;
  const note = rest.slice(0, noteEnd);
  const isMarked = (status: TopicReasonStatus) => note.includes(TOPIC_REASON_STATUS_LABELS[status]);
  const status = isMarked("verified") ? "verified" : isMarked("refuted") ? "refuted" : "pending";
  return { text: value.slice(1).trim(), status };
}

export function formatTopicReasonLine(text: string, status: TopicReasonStatus, evidence = ""): string {
  const label = TOPIC_REASON_STATUS_LABELS[status];
  const note = status === "pending" ? `假设，${label}` : label + (evidence && `：${evidence}`);
  return `- ${TOPIC_REASON_LABEL}（${note}）：${text}`;
}

interface TopicReasonVerdict {
  verified: boolean;
  /** The book that was taken apart. */
  bookTitle: string;
  evidence?: string;
}

/** Enters what a teardown showed; nothing while there is no open guess in the document. */
export function markTopicReason(
  text: string,
  { verified, bookTitle, evidence = "" }: TopicReasonVerdict,
): { markdown: string; status: TopicReasonStatus } | undefined {
  const reason = readTopicReason(text);
  if (!reason?.text || reason.status !== "pending") return undefined;
  const status = verified ? "verified" : "refuted";
  const source = `《${bookTitle.trim()}》拆书报告${evidence.trim() && `·${evidence.trim()}`}`;
  const line = formatTopicReasonLine(reason.text, status, source);
  const end = reason.start + reason.line.length;
  return { markdown: text.slice(0, reason.start) + line + text.slice(end), status };
}
