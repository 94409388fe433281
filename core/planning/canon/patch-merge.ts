/**
 * Merges what chapters brought along into the ledgers, text in and text out. A ledger is parsed once, however many
 * chapters have piled up; whatever it holds already stays as the author has it.
 */
import type { DocKind } from "../../../src/platform/project-layout.ts";
import { type EntityEntry, parseEntities, validateEntities } from "../../project/bible/entities.ts";
import { isDeathRecorded } from "../../project/bible/life-status.ts";
import { clueKey } from "../../project/canon/ledger-patches.ts";
import type { PatchSection, StagedPatchBlock } from "../../project/canon/staged-patches.ts";
import { parseCharacterState, serializeCharacterState } from "../../project/ledgers/character-state.ts";
import {
  appendLedgerEntries,
  applyUpdatesByChapter,
  type ForeshadowUpdate,
  type NewLedgerEntry,
} from "../../project/ledgers/foreshadow-edits.ts";
import { parseForeshadowLedger, validateForeshadowLedger } from "../../project/ledgers/foreshadow-ledger.ts";
import { eventTitles, parseTimeline, serializeTimeline, validateTimeline } from "../../project/ledgers/timeline.ts";
import { splitNameList } from "../../text/field-lines.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
import { insertSection } from "../../text/section-edits.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";

/** Chapters with their patches, in the order of the chapters. */
export type MergedBlocks = readonly Pick<StagedPatchBlock, "chapter" | "sections">[];

export interface PatchedDocument {
  kind: Extract<DocKind, "state" | "entities" | "timeline" | "foreshadowing">;
  label: string;
  /** `entities` tell who has died. */
  merge(text: string, blocks: MergedBlocks, entities: readonly EntityEntry[]): string;
  count(text: string): number;
  validate(text: string): string[];
}

/** In the order in which the author is asked. */
export const CANON_PATCH_DOC_ORDER: readonly PatchedDocument[] = [
  {
    kind: "state",
    label: "人物状态",
    merge: mergePatchState,
    count: (text) => parseCharacterState(text).length,
    validate: () => [],
  },
  {
    kind: "entities",
    label: "实体词表",
    merge: mergePatchEntities,
    count: (text) => parseEntities(text).length,
    validate: validateEntities,
  },
  {
    kind: "timeline",
    label: "故事内时间线",
    merge: mergePatchTimeline,
    count: (text) => parseTimeline(text).length,
    validate: validateTimeline,
  },
  {
    kind: "foreshadowing",
    label: "伏笔台账",
    merge: mergePatchForeshadow,
    count: (text) => parseForeshadowLedger(text).length,
    validate: validateForeshadowLedger,
  },
];

const NAME_MAX_LENGTH = 24;
const EVENT_TITLE_MAX_LENGTH = 24;
const STATE_LABEL_MAX_LENGTH = 8;

interface Item {
  chapter: number;
  /** "" when the item is only a text. */
  name: string;
  body: string;
}

function itemsOf(blocks: MergedBlocks, section: PatchSection): Item[] {
  return blocks.flatMap(({ chapter, sections }) => sections[section].map((text) => ({ chapter, ...splitItem(text) })));
}

function splitItem(text: string): Omit<Item, "chapter"> {
  const colon = text.search(/[：:]/);
  const name = text.slice(0, Math.max(0, colon)).trim();
  const isName = name !== "" && name.length <= NAME_MAX_LENGTH;
  return isName ? { name, body: text.slice(colon + 1).trim() } : { name: "", body: text.trim() };
}

function titlesOf(text: string): Set<string> {
  return new Set(headingSpans(text).map(({ heading }) => heading));
}

/** Puts new entries behind the others; a document that is blank begins with its title. */
function appendEntries(text: string, title: string, entries: readonly string[]): string {
  if (entries.length === 0) return text;
  const started = text.trim() ? text : title;
  return insertSection(started, started.length, entries.join("\n\n"));
}

/** Adds the people who are new. Where several chapters tell of one, the latest counts: this is how he stands now. */
export function mergePatchState(text: string, blocks: MergedBlocks, entities: readonly EntityEntry[] = []): string {
  const known = titlesOf(text);
  const dead = new Set(entities.filter(isToldDead).flatMap(({ title, aliases }) => [title, ...aliases]));
  const people = new Map<string, Map<string, string>>();
  for (const { name, body } of itemsOf(blocks, "people")) {
    if (!name || known.has(name) || dead.has(name)) continue;
    for (const part of body.split(/[；;]/)) {
      const [label, value] = stateField(part.trim());
      if (value) people.set(name, (people.get(name) ?? new Map<string, string>()).set(label, value));
    }
  }
  const entries = [...people].map(([name, fields]) =>
    [`## ${name}`, ...[...fields].map(([label, value]) => `- ${label}：${value}`)].join("\n"),
  );
  return appendEntries(text, serializeCharacterState([]), entries);
}

/** Either line of the entry may be missing. */
function isToldDead({ status, deathChapter }: EntityEntry): boolean {
  return status ? isDeathRecorded(status) : deathChapter !== undefined;
}

/** "位置 雁门关". What has no label tells how the person is. */
function stateField(part: string): [label: string, value: string] {
  const end = part.search(/[\s：:]/);
  const value = end < 0 ? "" : part.slice(end).replace(/^[\s：:]+/, "");
  return end > 0 && end <= STATE_LABEL_MAX_LENGTH && value ? [part.slice(0, end), value] : ["状态", part];
}

function mergePatchEntities(text: string, blocks: MergedBlocks): string {
  const known = titlesOf(text);
  const entries: string[] = [];
  for (const { chapter, name, body } of itemsOf(blocks, "entities")) {
    const title = name || body;
    if (known.has(title)) continue;
    known.add(title);
    let type = "";
    const aliases: string[] = [];
    for (const part of name ? body.split(/[，,；;]/) : []) {
      const [prefix] = /^(?:别名|又名|亦称)\s*[：:]/.exec(part.trim()) ?? [];
      if (prefix) aliases.push(...splitNameList(part.trim().slice(prefix.length)));
      else
        type ||= part
          .trim()
          .replace(/^类型\s*[：:]/, "")
          .trim();
    }
    const lines = [`## ${title}`, `- 类型：${type || "未分类"}`];
    if (aliases.length > 0) lines.push(`- 别名：${[...new Set(aliases)].join("、")}`);
    entries.push([...lines, `- 首现章：${chapter}`].join("\n"));
  }
  return appendEntries(text, "# 实体词表\n", entries);
}

function mergePatchTimeline(text: string, blocks: MergedBlocks): string {
  const known = titlesOf(text);
  const titleOf = eventTitles(text);
  const entries: string[] = [];
  for (const { chapter, name, body } of itemsOf(blocks, "timeline")) {
    const event = body || name;
    const time = name === event ? "" : name;
    const fields = [`- 章：${chapter}`, `- 时间：${time}`, `- 事件：${event}`].join("\n");
    const short = truncateWithEllipsis(event, EVENT_TITLE_MAX_LENGTH);
    const title = titleOf(short, `## ${short}\n${fields}`);
    if (known.has(title)) continue;
    known.add(title);
    entries.push(`## ${title}\n${fields}`);
  }
  return appendEntries(text, serializeTimeline([]), entries);
}

type ClueStatus = "埋设" | ForeshadowUpdate["status"];

/** How an item says what the chapter did to the clue. */
const STATUS_WORDS: ReadonlyMap<string, ClueStatus> = new Map([
  ["埋设", "埋设"],
  ["埋下", "埋设"],
  ["铺垫", "铺垫"],
  ["推进", "铺垫"],
  ["提及", null],
  ["提到", null],
  ["出现", null],
  ["再次", null],
  ["呼应", null],
  ["回收", "回收"],
  ["收回", "回收"],
  ["兑现", "回收"],
  ["废弃", "废弃"],
  ["丢弃", "废弃"],
]);

function mergePatchForeshadow(text: string, blocks: MergedBlocks): string {
  const added: NewLedgerEntry[] = [];
  const updates = new Map<number, ForeshadowUpdate[]>();
  for (const { chapter, name, body } of itemsOf(blocks, "foreshadow")) {
    if (!name) continue;
    const { status, content } = readClue(body);
    if (status === "埋设") {
      const lines = ["- 状态：埋设", `- 埋设章：${chapter}`, ...(content ? [`- 内容：${content}`] : [])];
      added.push({ kind: "伏笔", title: name, lines });
    } else {
      const update: ForeshadowUpdate = { title: name, mentioned: true, status };
      updates.set(chapter, [...(updates.get(chapter) ?? []), update]);
    }
  }
  // A clue may be planted in one of these chapters and be taken up in the next.
  const planted = appendLedgerEntries(text, added, clueKey);
  return applyUpdatesByChapter(
    planted,
    [...updates].map(([chapter, changes]) => ({ chapter, updates: changes })),
  );
}

/** In a word of its own one character is enough: "收", "提了". */
const STATUS_CHARACTERS: ReadonlyMap<string, ClueStatus> = new Map([
  ["回", "回收"],
  ["收", "回收"],
  ["废", "废弃"],
  ["弃", "废弃"],
  ["铺", "铺垫"],
  ["垫", "铺垫"],
  ["提", null],
]);
const SHORT_WORD_LENGTH = 3;

/** "埋设，刻着前朝年号". Without such a word the item tells of a new clue: 收到一封信 is none that was resolved. */
function readClue(body: string): { status: ClueStatus; content: string } {
  const text = body.replace(/^已/, "");
  const [word = ""] = text.split(/[，,：:；;。（(\s]/, 1);
  const known = STATUS_WORDS.get(text.slice(0, 2));
  const status =
    known === undefined && word.length <= SHORT_WORD_LENGTH ? STATUS_CHARACTERS.get(word.charAt(0)) : known;
  if (status === undefined) return { status: "埋设", content: body };
  return { status, content: text.slice(known === undefined ? word.length : 2).replace(/^[，,、；：:\s]+/, "") };
}
