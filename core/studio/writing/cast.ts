/** The cast overview, edited as a list. */
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { type CastEntry, mergeRosters, parseCastOverview, setCastOverview } from "../../project/bible/cast-overview.ts";
import { entriesWithoutCard } from "../../project/bible/character-cards.ts";
import { failureText } from "../../text/failure-text.ts";
import { validateCastList } from "../message-checks.ts";
import type { BookDesk, Fields, StudioDesk } from "../studio-desk.ts";
import { CAST_LIST_MAX } from "../studio-protocol.ts";
import { mayWriteBesideTask } from "./save-text.ts";

export function refuseCast(desk: StudioDesk, error = "当前没有打开的小说项目。"): void {
  desk.post({ type: "rosterSaved", ok: false, error });
}

/**
 * Answers with the same `rosterSaved` message as a refusal, so the page hears of a save that
 * threw.
 */
export function reportFailedCast(desk: StudioDesk, _message: Fields, error: unknown): void {
  refuseCast(desk, failureText(error, "人物总览保存失败，请重试。"));
}

/**
 * Validates the list, asks leave if a task is running, merges it into the document, answers the
 * page, and only then turns to missing cards. Each early exit goes through `refuseCast`, so the
 * page gets its answer there as well.
 */
export async function saveCast(desk: BookDesk, { entries, before }: Fields): Promise<void> {
  const { project } = desk;
  const written = parseCastOverview(project.characters);
  const cast = validateCastList(entries, written);
  if (!cast) {
    // The validator doesn't say what was wrong, so the length is checked again to pick the
    // message. A book that already lists 350 people gets the "too long" text only from 351 entries
    // on.
    const isTooLong = Array.isArray(entries) && entries.length > Math.max(CAST_LIST_MAX, written.length);
    return refuseCast(
      desk,
      isTooLong
        ? `人物总览最多放 ${CAST_LIST_MAX} 人，现在有 ${entries.length} 人：请先删掉几行；本次未写入。`
        : "姓名不能为空、不能含冒号或换行，单栏还有长度上限；本次未写入。",
    );
  }
  if (!(await mayWriteBesideTask(desk, "此刻保存人物总览"))) return refuseCast(desk, "已取消保存（任务进行中）。");
  let changed = false;
  // The merge uses the text handed to this callback, which may be newer than the one parsed above.
  // With a valid `before`, the author's changes are merged with what the document lists now;
  // without it, his list replaces the overview.
  await updateProjectDoc(project, "characters", (text) => {
    const known = validateCastList(before, written);
    const next = setCastOverview(text, known ? mergeRosters(known, cast, parseCastOverview(text)) : cast);
    changed = next !== text;
    return next;
  });
  if (changed) {
    notifyProjectChanged();
    await desk.pushState();
  }
  // Sent before the question about cards, so the page doesn't wait for the author to answer a
  // modal dialog.
  desk.post({ type: "rosterSaved", ok: true });
  const missing = entriesWithoutCard(project.characters, parseCastOverview(project.characters));
  if (missing.length > 0) return offerCards(desk, cast.length, missing, changed);
  desk.notice("info", changed ? `人物总览已保存：${cast.length} 人，都已有设定卡。` : "人物总览没有变化，未写入。");
}

/** Also after a save that changed nothing: whoever put the cards off was told to come back this way. */
async function offerCards(
  desk: BookDesk,
  count: number,
  missing: readonly CastEntry[],
  changed: boolean,
): Promise<void> {
  const { ctx } = desk;
  const names = missing.map(({ name }) => name).join("、");
  const generate = "现在生成";
  const choice = await ctx.adapter.interaction.confirm(
    `人物总览${changed ? "已保存" : "没有变化"}。清单里有 ${missing.length} 人还没有人物卡：${names}。现在为他们生成吗？（只补这几张卡，不动已有卡与清单）`,
    [generate, "稍后"],
    { modal: true },
  );
  // Closing the dialog counts as "later" too: anything but the generate button ends here.
  if (choice !== generate) {
    return desk.notice(
      "info",
      `已保存 ${count} 人；${missing.length} 人还没有卡，可稍后在人物页「管理总览」再保存时补，或用顶栏「重新生成 → 补齐缺失的人物卡」。`,
    );
  }
  // The list is already saved by now, so a failure here is caught and reported as one of card
  // generation, not of the save.
  await desk
    .commands("generateMissingCharacterCards")
    .catch((error) => desk.reportOperationError("生成缺少的人物卡", error));
}
