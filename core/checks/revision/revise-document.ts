/**
 * Changes a document of the story bible by the author's instruction. He chooses among versions of the whole document, though
 * a model only writes the sections that it changes.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INSTRUCTION_MAX } from "../../ai/author-text.ts";
import { changedPanel } from "../../ai/candidates/changed-panel.ts";
import { runCandidates } from "../../ai/candidates/run-candidates.ts";
import { revisionMaxTokens, withCommandLock, withProject } from "../../ai/command-kit.ts";
import { warnIfPromptOverBudget } from "../../ai/context/budget-warnings.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { promptRoom } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { estimatePromptTokens } from "../../ai/usage/cost-notice.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { deadAfter, deadSection } from "../../planning/outline/written-digest.ts";
import { hasRealContent } from "../../project/bible/new-book-documents.ts";
import { hasSynopsisMainline, parseSynopsis } from "../../project/bible/storyline.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { cutToLength } from "../../text/word-count.ts";
import { promptWithinRoom } from "../passage-canon.ts";
import { keepUnreadReply } from "./keep-unread-reply.ts";
import { buildRevisionPrompt, REVISION_LABELS, type RevisableDoc, type SectionedDoc } from "./revision-prompt.ts";
import { type Revision, reportSaved, saveVersion, type Version, versionOf } from "./save-version.ts";
import { excerptOf, type ShownSections, sectionsNamedIn } from "./shown-sections.ts";

/** From here on one version fewer is written: each costs as much as the whole document. */
const LARGE_DOC_TOKENS = 6000;

interface RevisionScope {
  /** The only ones that it is about. */
  sections?: ShownSections;
  /** What a new text leaves out was to go. */
  isToShorten?: boolean;
}

export async function reviseProjectDoc(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  kind: RevisableDoc,
  instruction: string,
  scope: RevisionScope = {},
  refused?: () => void,
): Promise<void> {
  await withProject(ctx, async (project) => {
    const wanted = cutToLength(instruction.trim(), INSTRUCTION_MAX);
    if (!wanted) {
      ctx.adapter.notify.warn("请先填写修改要求。");
      return;
    }
    if (kind !== "outline") {
      const revise = () => reviseDocument(ctx, openCandidates, project, kind, wanted, scope);
      await withCommandLock(ctx, revise, refused);
      return;
    }
    const { runOutlineRevision } = await import("./revise-outline.ts");
    await withCommandLock(ctx, () => runOutlineRevision(ctx, project, wanted), refused);
  });
}

async function reviseDocument(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  project: Project,
  kind: SectionedDoc,
  instruction: string,
  { sections, isToShorten = false }: RevisionScope,
): Promise<void> {
  const { notify } = ctx.adapter;
  const name = REVISION_LABELS[kind];
  const label = `AI 修改 · ${name}`;
  const current = await readTextForUpdate(project.fs, docPath(project, kind));
  const isWritten = kind === "synopsis" ? hasSynopsisMainline(parseSynopsis(current)) : hasRealContent(current);
  if (!isWritten) {
    notify.warn(`还没有${name}内容，请先生成后再让 AI 修改。`);
    return;
  }

  const request = buildRequest(ctx, project, { kind, current, instruction, sections });
  if (!request) {
    const subject = kind === "characters" ? "人物" : "小节";
    notify.warn(`${name}太长，AI 一次读不完，这次没有改动。请在修改要求里写出要改的${subject}名，一次少点几个。`);
    return;
  }
  const { prompt, shown } = request;
  warnIfPromptOverBudget(ctx, label, prompt.system, prompt.user);
  const { candidateCount } = getSettings(ctx);
  const revision = { kind, name, label, current, shown, isToShorten };
  const versions: Version[] = [];
  let chosen: Version | undefined;
  let isSaved = false;
  await runCandidates(ctx, showMergedDocuments(openCandidates, revision, instruction, versions), {
    ...prompt,
    label,
    category: "AI 修改",
    original: current,
    maxTokens: revisionMaxTokens(current),
    count: estimateTokens(current) < LARGE_DOC_TOKENS ? candidateCount : Math.max(1, candidateCount - 1),
    save: async ({ text }) => {
      chosen = versions.findLast(({ doc }) => doc === text);
      if (!chosen) return false;
      if (text.trim() === current.trim()) {
        notify.info(`AI 没有返回可识别的改动，${name}保持不变。可换更具体的修改要求再试。`);
        return true;
      }
      isSaved = await saveVersion(ctx, project, revision, chosen);
      return isSaved || "aside";
    },
  });
  if (chosen && isSaved) await reportSaved(ctx, project, revision, chosen);
  if (chosen?.hasChanges) return;
  // The panel has shown him the document as it is, and nothing of their text.
  const unread = versions.filter(({ hasChanges }) => !hasChanges);
  for (const { reply } of unread) await keepUnreadReply(ctx, project, kind, current, reply);
}

interface DocumentRevision {
  kind: SectionedDoc;
  current: string;
  instruction: string;
  sections: ShownSections | undefined;
}

/** With the document whole or, where no model reads that much, with what the instruction names of it; nothing if that fails. */
function buildRequest(
  ctx: ProjectContext,
  project: Project,
  { kind, current, instruction, sections }: DocumentRevision,
): { prompt: Prompt; shown: ShownSections | undefined } | undefined {
  const settings = getSettings(ctx);
  const room = promptRoom(settings, "cheap", revisionMaxTokens(current));
  const writtenDigest = kind === "synopsis" ? deadSection(deadAfter(project, 0)) : "";
  const build = (limit: number, currentText: string, scopeNote?: string) =>
    promptWithinRoom(settings, project, limit, { summary: instruction, text: currentText }, (persona, settingCards) =>
      buildRevisionPrompt({ kind, persona, settingCards, currentText, instruction, scopeNote, writtenDigest }),
    );
  const fits = ({ system, user }: Prompt) => estimatePromptTokens(system, user) <= room;
  if (!sections && estimateTokens(current) <= room) {
    const prompt = build(room, current);
    if (fits(prompt)) return { prompt, shown: undefined };
  }
  const shown = sections ?? sectionsNamedIn(instruction, current, project.entities, kind === "characters");
  if (shown.size === 0) return undefined;
  const note = "全文太长：只给出这次要改的小节，其余各节只列标题，一律不要输出";
  // What is no longer whole keeps to the author's budget, if it can.
  const prompt = build(settings.contextTokenBudget, excerptOf(current, shown), note);
  return fits(prompt) ? { prompt, shown } : undefined;
}

/**
 * The panel compares whole documents: each reply is shown as what it makes of the present one. Its stream, which means
 * little to the author, is only shown where nothing more comes of it. `versions` tells which reply a chosen document came from.
 */
function showMergedDocuments(
  open: CandidatePanelFactory,
  revision: Revision,
  wish: string,
  versions: Version[],
): CandidatePanelFactory {
  return (request) => {
    const panel = open(request);
    const arrived: string[] = [];
    return changedPanel(panel, {
      startCandidate: (index) => {
        arrived[index] = "";
        panel.startCandidate(index);
      },
      appendDelta: (index, text) => {
        arrived[index] += text;
      },
      finishCandidate: (index, text, truncated) => {
        const version = versionOf({ text, truncated, wish }, revision);
        versions.push(version);
        panel.finishCandidate(index, version.doc, truncated);
      },
      failCandidate: (index, message) => {
        panel.appendDelta(index, arrived[index] ?? "");
        panel.failCandidate(index, message);
      },
    });
  };
}
