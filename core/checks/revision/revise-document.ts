/**
 * Changes a document of the story bible by the author's instruction. He chooses among versions of the whole document, though
 * a model only writes the sections that it changes.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INSTRUCTION_MAX } from "../../ai/author-text.ts";
import { changedPanel } from "../../ai/candidates/changed-panel.ts";
import { runCandidates } from "../../ai/candidates/run-candidates.ts";
import { revisionMaxTokens, withCommandLock, withProject } from "../../ai/command-kit.ts";
import { warnIfPromptOverBudget } from "../../ai/context/budget-warnings.ts";
import { reviewDocument } from "../../ai/generation/document-generation.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { promptRoom } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { keepUnusedReply, rejectToRawFile, reportAdoptedTruncated, reportUnmatched } from "../../ai/task-reports.ts";
import { estimatePromptTokens } from "../../ai/usage/cost-notice.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { deadAfter, deadSection } from "../../planning/outline/written-digest.ts";
import { addMissingCastEntries } from "../../project/bible/character-cards.ts";
import { hasRealContent } from "../../project/bible/new-book-documents.ts";
import { hasSynopsisMainline, losesSynopsisSection, parseSynopsis } from "../../project/bible/storyline.ts";
import type { ShorterText } from "../../project/canon/kept-rest.ts";
import { askWhetherToKeep, type Keeps, keepAll, questionOnShorter } from "../../project/canon/rest-question.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { cutToLength } from "../../text/word-count.ts";
import { promptWithinRoom } from "../passage-canon.ts";
import { keepUnreadReply } from "./keep-unread-reply.ts";
import { buildRevisionPrompt, REVISION_LABELS, type RevisableDoc } from "./revision-prompt.ts";
import { assessRevisionRisk } from "./revision-risk.ts";
import { mergeSectionPatchDraft, type SectionReply, unmatchedChanges } from "./section-revision.ts";
import { excerptOf, type ShownSections, sectionsNamedIn } from "./shown-sections.ts";

/** From here on one version fewer is written: each costs as much as the whole document. */
const LARGE_DOC_TOKENS = 6000;
const WRITE_ANYWAY = "仍要写入";

interface RevisionScope {
  /** The only ones that it is about. */
  sections?: ShownSections;
  /** What a new text leaves out was to go. */
  isToShorten?: boolean;
}

type SectionedDoc = Exclude<RevisableDoc, "outline">;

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
  { sections, isToShorten }: RevisionScope,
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
  const versions: Version[] = [];
  let added: string[] | undefined;
  /** The reply that he took, as far as it fits. */
  let taken: SectionReply | undefined;
  const revision = { kind, shown, wish: instruction };
  const chosen = await runCandidates(ctx, showMergedDocuments(openCandidates, current, revision, versions), {
    ...prompt,
    label,
    category: "AI 修改",
    original: current,
    maxTokens: revisionMaxTokens(current),
    count: estimateTokens(current) < LARGE_DOC_TOKENS ? candidateCount : Math.max(1, candidateCount - 1),
    save: async ({ text, truncated }) => {
      const reply = versions.findLast(({ doc }) => doc === text)?.reply;
      const merge = (present: string, keepsRest?: Keeps<ShorterText>) =>
        withCast(reply ? mergeSectionPatchDraft(present, reply, kind, shown, keepsRest) : text, kind, present);
      const keep = async (kept: string, message: (path: string) => string) => {
        await rejectToRawFile(ctx, project, `revise-${kind}`, kept, message);
        return "aside" as const;
      };
      const giveUp = (doc: string) =>
        keep(doc, (path) => `已放弃写入，${name}保持不变；修改稿原样保存到 ${path}，可核对后手动粘贴。`);

      const chosenDoc = merge(current).doc;
      const ask = () => askWhetherToKeep<ShorterText>(ctx, (each) => merge(current, each).doc, questionOnShorter);
      const keepsRest = isToShorten ? () => false : await ask();
      if (!keepsRest) return giveUp(chosenDoc);
      const draft = merge(current, keepsRest);
      if (chosenDoc.trim() === current.trim()) {
        notify.info(`AI 没有返回可识别的改动，${name}保持不变。可换更具体的修改要求再试。`);
        return true;
      }
      if (draft.doc.trim() === current.trim()) {
        await keepUnusedReply(ctx, project, `revise-${kind}`, chosenDoc, name);
        return "aside";
      }
      // What he has just let go needs no warning.
      const unasked = isToShorten ? draft.doc : merge(current, keepAll).doc;
      const warnings = assessRevisionRisk(kind, current, unasked, truncated);
      if (warnings.length > 0 && !(await confirmRisk(ctx, name, warnings))) return giveUp(draft.doc);
      const isBroken = (next: string) => kind === "synopsis" && losesSynopsisSection(current, next);
      const gate = (next: string) => (isBroken(next) ? next : undefined);
      // What he hasn't seen in the panel is in a comparison of its own: the rest that he keeps, and what he saved since he chose.
      const compared = draft.doc === chosenDoc ? current : "";
      const review = { kind, label, compared, canRegenerate: false, gate } as const;
      const answer = await reviewDocument(ctx, project, review, (present) => merge(present, keepsRest).doc);
      if (typeof answer === "object") {
        return keep(
          answer.problem,
          (path) => `AI 返回的${name}缺少约定小节，未写入；原样保存到 ${path}，可修改后手动粘贴。`,
        );
      }
      if (answer !== "accept") return giveUp(draft.doc);
      [taken, added] = [reply, draft.added];
      return true;
    },
  });
  if (chosen && added) {
    notifyProjectChanged();
    notify.info(`${name}已按你的要求修改。`);
    if (added.length > 0) {
      notify.info(
        `新出现的人物 ${added.join("、")} 已补进「人物总览」（定位留空），可在人物页「管理总览」里补一句话定位。`,
      );
    }
    reportAdoptedTruncated(ctx, chosen.truncated);
  }
  const isUnchanged = (doc: string) => doc.trim() === current.trim();
  if (!chosen || isUnchanged(chosen.text)) {
    // The panel has shown him the document as it is, and nothing of their text.
    const unread = versions.filter(({ doc }) => isUnchanged(doc));
    for (const { reply } of unread) await keepUnreadReply(ctx, project, kind, current, reply);
  } else if (taken) {
    await reportUnmatched(ctx, project, `revise-${kind}`, taken.text, unmatchedChanges(current, taken, kind));
  }
}

/** A finished candidate: what the panel shows, and what the model wrote. */
interface Version {
  doc: string;
  reply: SectionReply;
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

function withCast(text: string, kind: SectionedDoc, before: string): { doc: string; added: string[] } {
  return kind === "characters" ? addMissingCastEntries(text, before) : { doc: text, added: [] };
}

async function confirmRisk(ctx: ProjectContext, name: string, warnings: readonly string[]): Promise<boolean> {
  const lines = warnings.map((warning) => `· ${warning}`);
  const message = [`${name}修改稿可能不完整：`, ...lines, `继续写入会覆盖现有${name}。`].join("\n");
  const options = { level: "warn", modal: true } as const;
  return (await ctx.adapter.interaction.confirm(message, [WRITE_ANYWAY, "放弃"], options)) === WRITE_ANYWAY;
}

/**
 * The panel compares whole documents: each reply is shown as what it makes of the present one. Its stream, which means
 * little to the author, is only shown where nothing more comes of it. `versions` tells which reply a chosen document came from.
 */
function showMergedDocuments(
  open: CandidatePanelFactory,
  current: string,
  { kind, shown, wish }: { kind: SectionedDoc; shown: ShownSections | undefined; wish: string },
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
        const reply = { text, truncated, wish };
        const merged = mergeSectionPatchDraft(current, reply, kind, shown);
        versions.push({ doc: merged, reply });
        panel.finishCandidate(index, merged, truncated);
      },
      failCandidate: (index, message) => {
        panel.appendDelta(index, arrived[index] ?? "");
        panel.failCandidate(index, message);
      },
    });
  };
}
