/**
 * The planning header of a chapter in "outline.md": how far it is planned, what it is for, and the hook it ends on.
 * Authors and models write these lines in many forms; the system writes one.
 */
import { trimEndOf } from "../../text/trim-end.ts";
import { freeTextLines, trimBlankLines } from "./outline-headings.ts";
import type { Fidelity, OutlineChapter } from "./outline-model.ts";

const FIDELITY_RANK: Record<Fidelity, number> = { purpose: 0, detail: 1, ready: 2 };
export const FIDELITY_LABELS: Record<Fidelity, string> = { purpose: "目的", detail: "细纲", ready: "成稿" };
const FIDELITY_WORDS: ReadonlyMap<string, Fidelity> = new Map<string, Fidelity>([
  ["目的", "purpose"],
  ["大纲", "purpose"],
  ["方向", "purpose"],
  ["细纲", "detail"],
  ["梗概", "detail"],
  ["成稿", "ready"],
  ["节拍", "ready"],
  ["细拍", "ready"],
]);

export const HOOK_TYPES = ["悬念未解", "决定将做", "关系裂变", "代价逼近", "信息反转", "局面失控"] as const;
export type HookType = (typeof HOOK_TYPES)[number];

/** What the next chapter may end on, by the hook of the chapter before it. */
export const NEXT_HOOK_SUGGESTIONS: Record<HookType, string> = {
  悬念未解: "决定将做 / 信息反转",
  决定将做: "代价逼近 / 关系裂变",
  关系裂变: "决定将做 / 局面失控",
  代价逼近: "信息反转 / 关系裂变",
  信息反转: "代价逼近 / 局面失控",
  局面失控: "悬念未解 / 决定将做",
};

export const HOOK_FORMAT_RULE =
  "`- 钩子：<类型>｜<一句话>`（类型只许用：悬念未解 / 决定将做 / 关系裂变 / 代价逼近 / 信息反转 / 局面失控；钩子钩的是「没做完」而不是「不知道」——停在答案马上出现、冲突马上爆发、人物马上选择的那一步）";

type ChapterHeader = Pick<OutlineChapter, "fidelity" | "purpose" | "hook">;

const BARE_FIDELITY_RE = /^细度\s*[:：]\s*(\S{1,6}?)\s*[。.；;]?$/;
const INLINE_FIDELITY_RE = /^细度\s*[:：]\s*(\S{1,6}?)(?:\s*[:：｜|]|\s+)(.*)$/s;
const OWN_LINE_RE = /^(?:钩子|伏笔|节拍)\s*[:：｜|]/;
const HEADER_FIELD_RE = /^(目的|钩子)\s*[:：](.*)$/s;
const BEAT_RE = /^节拍\s*[:：]/;

/** A line as the field tests see it: without emphasis, list marker, number and the lead-in word. */
export function normalizeMetaLine(line: string, leadIn: RegExp = /^本章\s*/): string {
  const plain = line
    .trim()
    .replaceAll("**", "")
    .replace(/__(.+?)__/g, "$1")
    .replace(/^`+/, "");
  return trimEndOf(plain, "`")
    .trim()
    .replace(/^[-*+]\s*/, "")
    .replace(/^\d+\s*[.、)]\s*/, "")
    .trim()
    .replace(leadIn, "")
    .trim();
}

/** The planning depth a line states, with what else the author put on that line. */
function readFidelityLine(line: string): { fidelity: Fidelity; word: string; rest: string } | undefined {
  // The word is tested first: most chapters of an old outline have no such line at all.
  if (!line.includes("细度")) return undefined;
  const plain = normalizeMetaLine(line);
  const bareWord = BARE_FIDELITY_RE.exec(plain)?.[1] ?? "";
  const bare = FIDELITY_WORDS.get(bareWord);
  if (bare) return { fidelity: bare, word: bareWord, rest: "" };
  const [, word = "", rest = ""] = INLINE_FIDELITY_RE.exec(plain) ?? [];
  const fidelity = FIDELITY_WORDS.get(word);
  return fidelity && { fidelity, word, rest: rest.trim() };
}

/** Reads the planning header out of a chapter's body lines. Without a 细度 line there is none, whatever else stands. */
export function splitChapterFidelity(lines: readonly string[]): ChapterHeader & { body: string[] } {
  const { header, body } = readPlanningHeader(lines);
  return { ...header, body };
}

interface PlanningHeader {
  header: ChapterHeader;
  /** The header's lines as they stand. */
  written: string[];
  /** Those of them that don't count: an author notes down two hooks, of which only the first is read. */
  further: string[];
  body: string[];
}

function readPlanningHeader(lines: readonly string[]): PlanningHeader {
  const written: string[] = [];
  const further: string[] = [];
  const body: string[] = [];
  let fidelity: Fidelity | undefined;
  let inlinePurpose = "";
  for (const line of lines) {
    const found = fidelity ? undefined : readFidelityLine(line);
    if (!found) {
      body.push(line);
      continue;
    }
    fidelity = found.fidelity;
    const item = found.rest.replace(/^[-*+]\s*/, "");
    const isOwnLine = OWN_LINE_RE.test(item);
    written.push(isOwnLine ? `细度：${found.word}` : line);
    if (isOwnLine) body.push(item);
    else inlinePurpose = found.rest;
  }
  if (!fidelity) return { header: {}, written, further, body: [...lines] };

  const found = { 目的: "", 钩子: "" };
  const rest = body.filter((line) => {
    const field = /目的|钩子/.test(line) ? HEADER_FIELD_RE.exec(normalizeMetaLine(line)) : null;
    if (!field) return true;
    const label = field[1] as keyof typeof found;
    const value = field[2]?.trim() ?? "";
    if (found[label] && value) further.push(line);
    found[label] ||= value;
    written.push(line);
    return false;
  });
  const purpose = found.目的 || inlinePurpose;
  if (found.目的 && inlinePurpose) further.push(`- 目的：${inlinePurpose}`);
  const header = { fidelity, ...(purpose && { purpose }), ...(found.钩子 && { hook: found.钩子 }) };
  return { header, written, further, body: rest };
}

/**
 * The body lines of two chapters that become one. Both aims hold now, and it ends where the second one did: the first one's
 * hook is something that happens on the way.
 */
export function joinChapterBodies(first: readonly string[], second: readonly string[]): string[] {
  const plans = [first, second].map(readPlanningHeader);
  if (!plans.every(({ header }) => header.fidelity)) return joinParts([first, second]);
  const [a, b] = plans as [PlanningHeader, PlanningHeader];
  const [told, toldNext] = [a, b].map(({ body }) => trimBlankLines(body)) as [string[], string[]];
  const purpose = [a, b].flatMap(({ header }) => header.purpose ?? []).join("；");
  const header = formatFidelityLines({
    fidelity: told.length === 0 && toldNext.length > 0 ? b.header.fidelity : a.header.fidelity,
    purpose,
    hook: b.header.hook ?? a.header.hook,
  });
  const onTheWay = a.header.hook && b.header.hook ? [a.header.hook] : [];
  return joinParts([[...header, ...a.further, ...b.further], [...told, ...onTheWay], toldNext]);
}

/** With a blank line around each part that says something. */
function joinParts(parts: readonly (readonly string[])[]): string[] {
  return ["", ...parts.map(trimBlankLines).flatMap((lines) => (lines.length ? [...lines, ""] : []))];
}

export function formatFidelityLines(chapter: ChapterHeader): string[] {
  if (!chapter.fidelity) return [];
  const lines = [`细度：${FIDELITY_LABELS[chapter.fidelity]}`];
  if (chapter.purpose?.trim()) lines.push(`- 目的：${chapter.purpose.trim()}`);
  if (chapter.hook?.trim()) lines.push(`- 钩子：${chapter.hook.trim()}`);
  return lines;
}

/**
 * The body lines of a chapter with its summary replaced and its planning header kept. A header that came along with
 * the new summary is left out, so that a body read from the file can be handed back.
 */
export function replaceChapterSummary(
  bodyLines: readonly string[],
  newSummary: string,
  options: { upgradeTo?: Fidelity } = {},
): string[] {
  const { header: old, written } = readPlanningHeader(bodyLines);
  const { upgradeTo } = options;
  const isRaised = old.fidelity && upgradeTo && FIDELITY_RANK[upgradeTo] > FIDELITY_RANK[old.fidelity];
  const header = isRaised ? written.map((line) => withFidelity(line, upgradeTo)) : written;
  const summary = trimBlankLines(splitChapterFidelity(freeTextLines(newSummary)).body);
  return ["", ...(header.length ? [...header, ""] : []), ...(summary.length ? [...summary, ""] : [])];
}

/** The same line with another depth; one that names none stays. */
function withFidelity(line: string, fidelity: Fidelity): string {
  const { word = "" } = readFidelityLine(line) ?? {};
  const at = word ? line.indexOf(word, line.indexOf("细度") + "细度".length) : -1;
  return at < 0 ? line : line.slice(0, at) + FIDELITY_LABELS[fidelity] + line.slice(at + word.length);
}

/** The planning depth that a summary implies, for chapters that came back without one. */
export function inferFidelity(text: string): Fidelity {
  const hasBeat = text.split("\n").some((line) => line.includes("节拍") && BEAT_RE.test(normalizeMetaLine(line)));
  return hasBeat ? "ready" : text.trim() ? "detail" : "purpose";
}

/** The first volume of a fresh plan is worked out at once, later ones only by their aims. */
export function defaultFidelity(volumePosition: number): Fidelity {
  return volumePosition === 0 ? "detail" : "purpose";
}

/** The most frequent non-empty value; among equals the one that got there first. */
export function mostFrequent<T extends string>(values: Iterable<T | undefined>): T | undefined {
  const counts = new Map<T, number>();
  let best: T | undefined;
  let highest = 0;
  for (const value of values) {
    if (!value) continue;
    const count = (counts.get(value) ?? 0) + 1;
    counts.set(value, count);
    if (count > highest) {
      highest = count;
      best = value;
    }
  }
  return best;
}

function isHookType(value: unknown): value is HookType {
  return (HOOK_TYPES as readonly unknown[]).includes(value);
}

export function parseHook(text: string): { type?: HookType; text: string } {
  const trimmed = text.trim();
  const [, type, rest] = /^(\S{2,6}?)\s*[｜|:：]\s*(\S.*)$/s.exec(trimmed) ?? [];
  return isHookType(type) && rest ? { type, text: rest.trim() } : { text: trimmed };
}
