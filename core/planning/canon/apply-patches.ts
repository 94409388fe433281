/** Merges the patches that chapters left behind into the four ledgers, each after the author has seen what changes. */
import { dropPendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { withProject } from "../../ai/command-kit.ts";
import { reviewDocument } from "../../ai/generation/document-generation.ts";
import { parseEntities } from "../../project/bible/entities.ts";
import { dropMergedBlocks } from "../../project/canon/staged-patches.ts";
import { canonPatchStagePath, pendingCanonPatches } from "../../project/canon/staged-patches-file.ts";
import { writeLedgerSnapshot } from "../../project/ledgers/ledger-tracking-file.ts";
import { newProblems } from "./new-problems.ts";
import { CANON_PATCH_DOC_ORDER, type PatchedDocument } from "./patch-merge.ts";

export async function applyCanonPatches(ctx: ProjectContext): Promise<void> {
  await withProject(ctx, async (project) => {
    const { notify } = ctx.adapter;
    const { blocks, maxChapter: last, manual } = await pendingCanonPatches(project);
    const [first] = blocks;
    const unread = `${manual} 章补丁认不出来，原文留在暂存文件里，可在素材箱手改`;
    if (!first) {
      notify.info(`没有待并账的设定补丁。${manual > 0 ? `（另有 ${unread}）` : ""}`);
      return;
    }
    const range = blocks.length > 1 ? `第${first.chapter}~${last}章（${blocks.length} 章）` : `第${last}章`;

    const read = (kind: PatchedDocument["kind"]) => readTextForUpdate(project.fs, docPath(project, kind));
    const entities = parseEntities(await read("entities"));
    const gateOf = ({ merge, validate }: PatchedDocument) => ({
      make: (text: string) => merge(text, blocks, entities),
      gate: (next: string, before: string) => newProblems(validate, next, before).join("；") || undefined,
    });
    const abort = ({ label }: PatchedDocument, problem: string, isUntouched: boolean) => {
      const rest = isUntouched ? "本次没有写入任何文档，" : "";
      notify.warn(`并账中止：${label}合并后不合规（${problem}），${rest}暂存补丁原样保留。`);
    };
    // All four before the first question: half a merge is harder to understand than none.
    for (const document of CANON_PATCH_DOC_ORDER) {
      const { make, gate } = gateOf(document);
      const text = await read(document.kind);
      const problem = gate(make(text), text);
      if (problem === undefined) continue;
      abort(document, problem, true);
      return;
    }

    const parts: string[] = [];
    for (const document of CANON_PATCH_DOC_ORDER) {
      const { kind, label, count } = document;
      const { make, gate } = gateOf(document);
      let before = "";
      // The patches stay staged until all of them are merged.
      const review = { kind, label: `并账设定补丁 · ${label}`, canRegenerate: false, isFree: true, gate } as const;
      const answer = await reviewDocument(ctx, project, review, (text) => {
        before = text;
        return make(text);
      });
      if (answer !== "accept") {
        if (typeof answer === "string") {
          notify.info(`已取消并账（${label}）——暂存补丁原样保留，下次再并账不会丢。`);
        } else {
          abort(document, answer.problem, parts.length === 0);
        }
        // Nothing is lost with the copy: the patches are still staged.
        await dropPendingArchive(ctx, review.label);
        if (parts.length > 0) notifyProjectChanged();
        return;
      }
      const after = project.rawDocs[kind];
      if (after === before) continue;
      if (kind === "foreshadowing") await writeLedgerSnapshot(project, { ledgerText: after });
      const added = count(after) - count(before);
      parts.push(added > 0 ? `${label} +${added}` : label);
    }

    const merged = project.meta.canonPatchThrough;
    await saveProjectMeta(project, {
      ...project.meta,
      canonPatchThrough: Math.max(merged, last),
      reviewFingerprints: undefined,
    });
    // What stays in the file is behind the cursor and will never be merged again.
    await updateTextFile(project.fs, canonPatchStagePath(project), (stage) =>
      dropMergedBlocks(stage, (chapter) => chapter > merged && chapter <= last),
    ).catch((error) => console.warn("[墨灯] 暂存的设定补丁没能清理", error));
    notifyProjectChanged();
    const result =
      parts.length > 0
        ? `设定补丁已并账（${range}）：${parts.join("、")}。`
        : `设定补丁并账完成（${range}）：四份文档已是目标状态，没有实际改动。`;
    notify.info(result + (manual > 0 ? `另有 ${unread}。` : ""));
  });
}
