/** Drafts the archive of the source work that everything in a fan-fiction book is bound to, and shows it to the author. */
import { dropPendingArchive, writePendingArchive } from "../../src/platform/book/ai-output-files.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { docPath } from "../../src/platform/book/project-docs.ts";
import { clearReviewFingerprints } from "../../src/platform/book/project-meta.ts";
import { notifyProjectChanged } from "../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../src/platform/file-store.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { requireApiKey } from "../ai/api-key-dialog.ts";
import { normalizeInspiration, requireFandomSource, requireFilledPremise, withProject } from "../ai/command-kit.ts";
import { reviewDocument } from "../ai/generation/document-generation.ts";
import { offerVersions } from "../ai/generation/offer-versions.ts";
import { formatLlmError, LlmError } from "../ai/llm-errors.ts";
import { rejectToRawFile } from "../ai/task-reports.ts";
import { parseFandomArchive, replaceFandomSections, sourceWorkTitle } from "../project/bible/fandom-archive.ts";
import { validateFandomArchive } from "../project/bible/fandom-roster.ts";
import { chooseResearch } from "./choose-research.ts";
import { type ArchiveDraft, draftArchive } from "./draft-archive.ts";
import { latinWordsWarning } from "./latin-words.ts";
import { auditArchive } from "./replies/canon-audit.ts";
import type { SourceResearch } from "./research-stage.ts";
import type { ReviewNote } from "./review/review-stage.ts";

const LABEL = "原作档案";
const ACTION = "生成原作档案";
/** So many notices can be read at one time. */
const NOTICES_AT_ONCE = 3;

interface FandomOptions {
  inspiration?: string | undefined;
}

export async function generateFandom(ctx: ProjectContext, options: FandomOptions = {}): Promise<void> {
  await withProject(ctx, async (project) => {
    if (!(await requireFilledPremise(ctx, project, ACTION))) return;
    if (!(await requireFandomSource(ctx, project, ACTION))) return;
    await runFandomGeneration(ctx, project, options);
  });
}

/** True when the book has the archive afterwards. In every other case the author knows why not. */
export async function runFandomGeneration(
  ctx: ProjectContext,
  project: Project,
  options: FandomOptions = {},
): Promise<boolean> {
  const { notify } = ctx.adapter;
  // Else it would be asked for by each request, after half a minute of look-ups.
  if (!(await requireApiKey(ctx))) return false;
  const research = await chooseResearch(ctx, project, sourceWorkTitle(parseFandomArchive(await readArchive(project))));
  if (!research) return false;

  const inspiration = normalizeInspiration(options.inspiration);
  let isUpToDate = false;
  let proposed: string | undefined;
  const decision = await offerVersions(
    async () => {
      const draft = await draftVersion(ctx, project, research, inspiration, proposed);
      if (!draft) return undefined;
      const current = await readArchive(project);
      const next = withDraft(current, draft);
      if (next === current) {
        await dropPendingArchive(ctx, LABEL);
        await showNotes(ctx, draft.notes);
        notify.info("生成的内容与现有原作档案一致，无需更新。");
        isUpToDate = true;
        return undefined;
      }
      const latin = latinWordsWarning("生成的原作档案", next);
      await showNotes(ctx, [...draft.notes, ...(latin ? [{ level: "warn", text: latin } as const] : [])]);
      proposed = next;
      return draft;
    },
    (draft, isFurther) =>
      reviewDocument(
        ctx,
        project,
        { kind: "fandom", label: LABEL, gate: archiveProblem, showUnchanged: isFurther },
        (text) => {
          proposed = withDraft(text, draft);
          return proposed;
        },
      ),
  );
  if (!decision) return isUpToDate;
  const { choice, version } = decision;
  if (choice === "reject") {
    notify.info("已放弃本次生成，原作档案未更新。");
    return false;
  }
  if (typeof choice === "object") {
    const message = (path: string) =>
      `生成的原作档案不合规（${choice.problem}），原始输出已存为 ${path}，原作档案未更新。`;
    await rejectToRawFile(ctx, project, "fandom", proposed ?? "", message, LABEL);
    return false;
  }
  await clearReviewFingerprints(project);
  notifyProjectChanged();
  reportSaved(ctx, version);
  return true;
}

/** Where no section was drafted, the review has corrected the one that the book has. */
function withDraft(archive: string, { sections, audit }: ArchiveDraft): string {
  const next = replaceFandomSections(archive, sections);
  const others = (["settings", "events"] as const).filter((kind) => sections[kind] === undefined);
  return audit ? auditArchive(next, audit, others) : next;
}

/** Undefined when none came about; the author knows why. */
async function draftVersion(
  ctx: ProjectContext,
  project: Project,
  research: SourceResearch,
  inspiration: string | undefined,
  lastVersion: string | undefined,
): Promise<ArchiveDraft | undefined> {
  const { notify } = ctx.adapter;
  const text = await readArchive(project);
  const current = parseFandomArchive(text);
  let isKept = false;
  try {
    return await draftArchive(ctx, project, {
      sourceWork: sourceWorkTitle(current),
      current,
      research,
      inspiration,
      async keep(sections) {
        isKept = true;
        await writePendingArchive(ctx, LABEL, replaceFandomSections(lastVersion ?? text, sections));
      },
    });
  } catch (error) {
    if (!(error instanceof LlmError)) throw error;
    if (error.kind === "aborted") notify.info("已取消，原作档案未更新。");
    else notify.error(`生成失败：${formatLlmError(error)}`);
    if (isKept) await dropPendingArchive(ctx, LABEL);
    return undefined;
  }
}

/** A failed read fails: an archive that can't be read is not an empty one. */
function readArchive(project: Project): Promise<string> {
  return readTextForUpdate(project.fs, docPath(project, "fandom"));
}

function archiveProblem(text: string): string | undefined {
  return validateFandomArchive(text)[0] ?? (sourceWorkTitle(parseFandomArchive(text)) ? undefined : "原著名称丢失");
}

async function showNotes(ctx: ProjectContext, notes: readonly ReviewNote[]): Promise<void> {
  const { interaction, notify } = ctx.adapter;
  if (notes.length <= NOTICES_AT_ONCE) {
    for (const { level, text } of notes) notify.emit(level, text);
    return;
  }
  const level = notes.some((note) => note.level === "warn") ? "warn" : "info";
  await interaction.confirm(notes.map(({ text }) => `· ${text}`).join("\n"), ["知道了"], { level, modal: true });
}

function reportSaved(ctx: ProjectContext, { isUnsure, audit }: ArchiveDraft): void {
  const { notify } = ctx.adapter;
  const { verdict = "", missing = [], fixes = [], removals = [] } = audit ?? {};
  const counts = audit
    ? `（校对：补 ${missing.length} 人、修正 ${fixes.length} 条、删误收 ${removals.length} 条）`
    : "";
  const cautions = [
    ...(isUnsure ? ["模型声明对这部原作了解有限"] : []),
    ...(/了解有限|部分存疑/.test(verdict) ? [`校对结论「${verdict}」`] : []),
  ];
  if (cautions.length > 0) {
    notify.warn(`原作档案已更新${counts}，但${cautions.join("、")}——请务必人工核对人物与设定后再继续。`);
  } else {
    notify.info(`原作档案已更新${counts}。后续生成世界观、人物、主线与正文都会以它为锚。`);
  }
}
