/** Drafts the sections of the archive that a model can know: people, settings, events and what must never be contradicted. */
import type { Project } from "../../src/platform/book/project.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { formatLlmError } from "../ai/llm-errors.ts";
import { rejectToRawFile, reportGenerateOnlyFailure } from "../ai/task-reports.ts";
import { buildFandomRosterPrompt, buildFandomSettingsPrompt } from "../craft/prompts/fandom-research.ts";
import type { FandomArchive, FandomSections } from "../project/bible/fandom-archive.ts";
import { dedupeRosterBlocks, KNOWLEDGE_NOTICE, listRosterNames } from "../project/bible/fandom-roster.ts";
import { findMentionedNames } from "../project/bible/person-names.ts";
import { isPremiseFieldFilled } from "../project/bible/premise.ts";
import { splitLines } from "../text/lines.ts";
import { askArchivist, exampleNames, unlessCancelled } from "./fandom-request.ts";
import type { CanonAudit } from "./replies/canon-audit.ts";
import {
  dropOwnCharacterSections,
  sanitizeListLines,
  sanitizeRosterLines,
  splitCanonDraftSections,
  unreadEntryLines,
} from "./replies/reply-cleaning.ts";
import { researchSourceWork, type SourceResearch } from "./research-stage.ts";
import { type ReviewNote, reviewDraft } from "./review/review-stage.ts";

const MAX_TOKENS = 4096;

export interface ArchiveDraft {
  /** Those that were drafted; the others stay. */
  sections: Partial<FandomSections>;
  /** The model says itself that it knows little of the work. */
  isUnsure: boolean;
  /** What the review found; absent when it has failed. */
  audit?: CanonAudit;
  /** For the author, before he compares. */
  notes: ReviewNote[];
}

interface DraftInput {
  sourceWork: string;
  /** The archive as it stands. */
  current: FandomArchive;
  research: SourceResearch;
  inspiration: string | undefined;
  /** Gets what is written so far, after each stage: it is paid for. */
  keep(sections: Partial<FandomSections>): Promise<void>;
}

/** Undefined when there is no draft and the author knows why. Fails when he cancels. */
export async function draftArchive(
  ctx: ProjectContext,
  project: Project,
  input: DraftInput,
): Promise<ArchiveDraft | undefined> {
  const { sourceWork, current, research, inspiration, keep } = input;
  const { notify } = ctx.adapter;
  const { deviation } = current;
  const webSearch = await researchSourceWork(ctx, project, research, { sourceWork, deviation });
  const nonCanon = ownProtagonist(project, current, research);
  const shared = {
    title: project.meta.title,
    premise: { ...project.premise, protagonist: nonCanon ?? "" },
    sourceWork,
    deviation,
    inspiration,
    research: research.brief,
    webSearch,
  };

  const roster = await draftRoster(ctx, project, { ...shared, seedNames: research.characters.map(({ name }) => name) });
  if (!roster) return undefined;
  const draft = { roster: roster.join("\n"), settings: "", events: "" };
  await keep({ roster: draft.roster });

  let redline = "";
  const reply = unlessCancelled(
    await askArchivist(ctx, buildFandomSettingsPrompt({ ...shared, premise: project.premise, roster: draft.roster }), {
      label: "生成原作档案 · 关键设定",
      maxTokens: MAX_TOKENS,
      autoContinue: true,
      webSearch,
    }),
  );
  if (reply.ok) {
    const parts = splitCanonDraftSections(reply.text);
    draft.settings = sanitizeRosterLines(parts.settings).join("\n");
    draft.events = sanitizeRosterLines(parts.events).join("\n");
    redline = sanitizeListLines(parts.redline).join("\n");
    tellUnread(ctx, `${parts.settings}\n${parts.events}`);
    if (!draft.settings) notify.warn("原作关键设定生成结果为空，本次只更新人物名单（原有设定小节保留，重跑可补齐）。");
    if (!draft.events) notify.warn("原作关键事件生成结果为空，本次不更新事件小节（原有事件保留，重跑可补齐）。");
    if (reply.truncated) {
      notify.warn("关键设定/事件达到输出上限被截断，可能不全——校对轮会补漏，确认前请留意。");
    }
  } else {
    notify.warn(`原作关键设定生成失败（${formatLlmError(reply.error)}），本次只更新人物名单。`);
  }
  const drafted = (sections: typeof draft): Partial<FandomSections> => ({
    roster: sections.roster,
    ...(draft.settings && { settings: sections.settings }),
    ...(draft.events && { events: sections.events }),
    ...(redline && { redline }),
  });
  await keep(drafted(draft));

  const { sections, ...review } = await reviewDraft(ctx, {
    sourceWork,
    draft,
    current,
    research,
    webSearch,
    nonCanon,
  });
  const isUnsure = roster.some((line) => line.startsWith(KNOWLEDGE_NOTICE));
  return { sections: drafted(sections), isUnsure, ...review };
}

/** Its blocks; undefined when there are none. */
async function draftRoster(
  ctx: ProjectContext,
  project: Project,
  input: Parameters<typeof buildFandomRosterPrompt>[0],
): Promise<string[] | undefined> {
  const { notify } = ctx.adapter;
  const reply = await askArchivist(ctx, buildFandomRosterPrompt(input), {
    label: "生成原作档案 · 人物名单",
    maxTokens: MAX_TOKENS,
    autoContinue: true,
    webSearch: input.webSearch ?? false,
  });
  if (!reply.ok) {
    reportGenerateOnlyFailure(ctx, reply);
    return undefined;
  }
  const sourceOnly = dropOwnCharacterSections(reply.text);
  if (sourceOnly !== splitLines(reply.text).join("\n")) {
    notify.warn(
      "模型在人物名单里附带了「本书原创角色」小节，已整块丢弃——这些是本书原创人物，不是原作人物，不应写进原作档案。",
    );
  }
  const blocks = dedupeRosterBlocks(sanitizeRosterLines(sourceOnly, { keepNotes: true, orphanSubfields: "drop" }));
  if (!blocks.some((block) => block.startsWith("-"))) {
    const message = (path: string) =>
      `生成的原作人物名单没有有效条目（应为 \`- 姓名：简介\` 列表），原始输出已存为 ${path}，原作档案未更新。`;
    await rejectToRawFile(ctx, project, "fandom", reply.text, message);
    return undefined;
  }
  tellUnread(ctx, sourceOnly);
  if (reply.truncated) notify.warn("人物名单达到输出上限被截断，可能不全——校对轮会补漏，确认前请留意。");
  return blocks;
}

function tellUnread({ adapter }: ProjectContext, reply: string): void {
  const unread = unreadEntryLines(reply);
  if (unread.length === 0) return;
  adapter.notify.warn(
    `有 ${unread.length} 行不是「名称：内容」的写法，没有收进原作档案：${exampleNames(unread)}。需要的话，写入后照着补上。`,
  );
}

/**
 * The protagonist as the premise describes him, where the book has made him up. Who comes into the body of a character of the
 * source work is one: he must not be taken out of its roster.
 */
function ownProtagonist(
  { premise }: Project,
  current: FandomArchive,
  { brief, material, characters }: SourceResearch,
): string | undefined {
  if (!isPremiseFieldFilled(premise.protagonist) || !(brief || material)) return undefined;
  const described = premise.protagonist.trim();
  const [name = ""] = described
    .replace(/^[-*]?\s?(?:主角|姓名|名字)\s?[：:]/, "")
    .trim()
    .split(/[，。、；：！？,.;:!?（()）\r\n]/);
  const known = [...listRosterNames(current.roster), ...characters.map((character) => character.name)];
  const isKnown = [brief, material, current.roster].some((text) => text.includes(name.trim()));
  return isKnown || findMentionedNames(known, name).length > 0 ? undefined : described;
}
