/**
 * Sends changes of the outline's structure. The host moves files and ledgers for them, asks the author about the effects,
 * and answers when all is done or nothing was.
 */
import type { StructureOp } from "../../../project/outline/structure-ops.ts";
import { openTitlePrompt, type TitlePrompt } from "../dialogs/text-dialogs.ts";
import { chapterKey } from "../editing/edit-session.ts";
import type { Feature, MessageOf } from "../feature.ts";
import { chapters, isDirty, panel, post, toast } from "../panel.ts";
import { involvedChapters, lacksId } from "./structure-actions.ts";

interface StructureChange {
  /** Looks its chapters up in the outline as it is now. */
  make(): StructureOp | undefined;
  /** Asks for the title that the operation carries. */
  prompt?: Omit<TitlePrompt, "submit">;
  /** What the author reads once it is done. */
  said?: string;
}

/** A change whose chapters have no ids yet. */
let waiting: { change: StructureChange; isAnswered: boolean } | undefined;
/** For each operation that is under way, what to say about it. The host answers in their order. */
const underWay: string[] = [];

export function changeStructure(change: StructureChange): void {
  const op = change.make();
  if (!op) return;
  if (lacksId(op)) {
    if (!send({ kind: "ensureIds" })) return;
    waiting = { change, isAnswered: false };
    toast("老项目首次结构操作，先补稳定 id（零 token），随后自动继续。");
    return;
  }
  const { prompt, said } = change;
  // The chapters are fixed now: numbers may move while he thinks about the title.
  if (prompt) openTitlePrompt({ ...prompt, submit: (title) => void send({ ...op, title } as StructureOp, said) });
  else send(op, said);
}

/** False when unsaved edits stand in the way. */
function send(op: StructureOp, said = ""): boolean {
  const refusal = refusalOf(op);
  if (refusal) {
    toast(refusal);
    return false;
  }
  underWay.push(said);
  post({ type: "structure", op });
  return true;
}

/** What is typed but not saved belongs to files that the operation writes or moves. */
function refusalOf(op: StructureOp): string | undefined {
  if (isDirty("outline")) return "请先保存或取消大纲 Markdown 编辑。";
  if (isDirty("foreshadowing")) return "请先保存或取消伏笔台账编辑。";
  const involved = involvedChapters(op, chapters());
  const hasDraft = involved.some((chapter) => panel.chapters.get(chapterKey(chapter))?.dirty);
  return hasDraft ? "涉及章节有未保存草稿，请先保存或取消。" : undefined;
}

function continueWaiting(isLast: boolean): void {
  if (!waiting?.isAnswered) return;
  const { change } = waiting;
  const op = change.make();
  if (op && !lacksId(op)) {
    waiting = undefined;
    changeStructure(change);
  } else if (isLast) {
    waiting = undefined;
    toast("迁移后定位不到目标章节，操作已取消。", { level: "error" });
  }
}

function takeResult(result: MessageOf<"structureResult">): void {
  const said = underWay.shift();
  if (!result.ok) {
    waiting = undefined;
    const error = result.error === "noProject" ? "当前没有打开的小说项目。" : result.error;
    toast(error || "结构调整失败。", { level: "error" });
    return;
  }
  if (!result.data) {
    waiting = undefined;
    return;
  }
  if (waiting) {
    waiting.isAnswered = true;
    // The ids may have come before the answer.
    continueWaiting(false);
    return;
  }
  const { cursor, warnings } = result.data;
  if (said) toast(said);
  toast(
    [
      "结构调整完成",
      cursor.from !== cursor.to && `设定同步进度 ${cursor.from} → ${cursor.to}`,
      warnings.length > 0 && `${warnings.length} 条告警，请查看影响清单`,
    ]
      .filter(Boolean)
      .join("；"),
  );
}

export const structureRequests: Feature = {
  messages: { structureResult: takeResult },
  stateCame: ({ volumes }) => volumes && continueWaiting(true),
};
