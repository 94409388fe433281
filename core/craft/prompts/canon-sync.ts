/** Asks which settings and events new chapters established, as changes to the documents that the book has. */
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import {
  CANON_PAIR_CHARACTERS_MARKER,
  CANON_PAIR_WORLD_MARKER,
  CANON_SYNC_FORESHADOW_MARKER,
  CANON_SYNC_TIMELINE_MARKER,
} from "../../project/canon/sync-reply.ts";
import { FORESHADOW_FIELD_LABELS } from "../../project/ledgers/foreshadow-ledger.ts";
import { TIMELINE_FIELD_LABELS } from "../../project/ledgers/timeline.ts";
import type { Prompt } from "../prompt.ts";
import { CANON_SYNC_ROLE } from "./canon-sync-role.ts";
import { FORESHADOW_STATUS_LINES } from "./ledger-formats.ts";
import { buildSystem, type CanonSection } from "./system-prompt.ts";

/**
 * The two ledgers switch parts of the prompt on by being defined, not by having text: an empty
 * string still brings its heading, its marker and its format rules. Characters and world are asked
 * for every time.
 */
interface CanonSyncPromptInput {
  persona: Pick<PersonaDocs, "premise" | "synopsis">;
  characters: string;
  world: string;
  /** Absent while the ledger has no entries. */
  foreshadowing?: string;
  timeline?: string;
  /** The documents were too long: these are the parts that the chapters speak of. */
  isExcerpt?: boolean;
  /** The overview is too long to be written anew with every change. */
  keepsOverview?: boolean;
  chaptersText: string;
  /**
   * Goes in front of the chapters' text; left out when empty.
   */
  chaptersNote?: string | undefined;
}

/**
 * Stands in for blank characters or world, so that the model adds sections instead of looking for
 * some to update.
 */
const EMPTY_DOCUMENT = "（文件目前为空，全部按新增输出）";

/** They stand in the request: as the part that changes they would spoil the cached system message. */
const IN_REQUEST: ReadonlySet<CanonSection> = new Set(["characters", "world"]);

/**
 * Builds the request in a fixed order: the existing documents, the new chapters, and the reply
 * format last. The documents come in the same order here, in the opening sentence and in the
 * markers of formatRules.
 */
export function buildCanonSyncPrompt(input: CanonSyncPromptInput): Prompt {
  const { persona, foreshadowing, timeline } = input;
  const documents = ["人物设定", "世界观设定"];
  // The opening sentence must name just the documents whose markers are asked for, so these two
  // conditions have to match those further down and in formatRules.
  if (foreshadowing !== undefined) documents.push("伏笔与悬念台账");
  if (timeline !== undefined) documents.push("故事内时间线");
  const lines = [
    `请根据下列章节正文中出现的新设定与新事件，为这部小说的${documents.join("、")}输出增量补丁。`,
    "",
    "## 现有人物设定（更新基线：更新与移除只能针对这里的小节，未涉及的不要提）",
    input.characters.trim() || EMPTY_DOCUMENT,
    "",
    "## 现有世界观设定（更新基线，口径同上）",
    input.world.trim() || EMPTY_DOCUMENT,
  ];
  if (foreshadowing !== undefined) {
    lines.push("", "## 现有伏笔与悬念台账（状态变化只能针对这里的条目，标题逐字照抄）", foreshadowing.trim());
  }
  if (timeline !== undefined) {
    lines.push("", "## 现有故事内时间线（更新与移除只能针对这里的事件，标题逐字照抄）", timeline.trim());
  }
  lines.push("", "## 新增正文节选");
  if (input.chaptersNote) lines.push(input.chaptersNote);
  lines.push(input.chaptersText.trim() || "（暂无正文）", "", ...formatRules(input));
  // The blanks follow the spread and so win over it, even if a caller's persona object holds more
  // at run time than its type admits.
  const system = buildSystem(CANON_SYNC_ROLE, { ...persona, characters: "", world: "", style: "" }, IN_REQUEST);
  return { system, user: lines.join("\n") };
}

function formatRules({ foreshadowing, timeline, isExcerpt, keepsOverview }: CanonSyncPromptInput): string[] {
  const overview = keepsOverview
    ? "「人物总览」不用动，名单由程序补。"
    : "人物有增减时，另写一节「## 更新：人物总览」，把整份名单同步好。";
  const lines = [
    "请严格按以下格式输出增量补丁。每份文件一个标记小节（标记单独一行）；该文件没有任何变化时，标记下只写一行「无」：",
    CANON_PAIR_CHARACTERS_MARKER,
    `人物小节，标题写成「## 新增：姓名」「## 更新：姓名」「## 移除：姓名」，姓名跟现有小节的标题一字不差；新增、更新写这一节的完整内容，移除只写标题。${overview}`,
    CANON_PAIR_WORLD_MARKER,
    "设定小节，标题写成「## 新增：小节名」「## 更新：小节名」「## 移除：小节名」，规矩同上。",
  ];
  if (foreshadowing !== undefined) {
    // The fields are listed in the order of the label object, and the first is shown with 埋设
    // filled in: the status label has to stay first. The sentence below also says six lines, so a
    // label more or less needs that number changed.
    const fields = Object.values(FORESHADOW_FIELD_LABELS).map((label, i) => `「- ${label}：${i === 0 ? "埋设" : ""}」`);
    lines.push(
      CANON_SYNC_FORESHADOW_MARKER,
      `已有条目每行一条状态，写成${FORESHADOW_STATUS_LINES.map((line) => `「${line}」`).join("")}，标题逐字照抄，没碰到的不写；新条目写在后面，以「## 新增伏笔：标题」或「## 新增悬念：标题」起头，下面六行：${fields.join("")}。`,
    );
  }
  if (timeline !== undefined) {
    // As above, but with no value filled in; the wording counts on seven labels.
    const fields = Object.values(TIMELINE_FIELD_LABELS).map((label) => `「- ${label}：」`);
    lines.push(
      CANON_SYNC_TIMELINE_MARKER,
      `新事件以「## 新增：事件标题」起头，下面七行：${fields.join("")}；改已有事件写「## 更新：事件标题」，下面只写要改的那几行；删掉写「## 移除：事件标题」。`,
    );
  }
  lines.push("");
  // Without this warning a section missing from the excerpt looks like one that doesn't exist, and
  // the model might add it a second time.
  if (isExcerpt) {
    lines.push(
      "现有文件太长，上面只附了跟这些章节有关的部分。没附正文的小节都还在：别更新，别移除，也别当成没有再新增。",
    );
  }
  lines.push(
    "长期管住后文的设定才进补丁；只在某一章发生过的事，不进人物设定和世界观设定。",
    "再也不会出场的次要人物，已经作废或并进别处的设定，用「## 移除」删掉，别让设定只长不消。",
  );
  return lines;
}
