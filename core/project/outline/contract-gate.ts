/** Asks the author before a chapter is written from a plan with gaps: once for each version of its summary. */
import type { BookFolder } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { openStudioDoc } from "../../ai/host-registry.ts";
import { fnv1a32 } from "../../text/text-hash.ts";
import {
  type ContractChapter,
  type ContractSettings,
  checkChapterContract,
  contractGapMessage,
  contractWarnMessage,
} from "./outline-contract.ts";
import type { OutlineChapter } from "./outline-model.ts";
import { splitChapterSummary } from "./scene-beats.ts";

/** Followed by the book's folder, "|" and the chapter. */
const OUTLINE_CONTRACT_ACK_PREFIX = "novel.outlineContractAck.";

const BATCH_CHAPTERS_SHOWN = 8;
const WRITE_ANYWAY = "仍然开写";
const EDIT_FIRST = "先改细纲";

type Book = Pick<BookFolder, "root">;

function contractAckKey(project: Book, chapter: Pick<OutlineChapter, "id" | "index">): string {
  const name = chapter.id ? `id:${chapter.id}` : `index:${chapter.index}`;
  return `${OUTLINE_CONTRACT_ACK_PREFIX}${project.root}|${name}`;
}

/** Stored answers hold this value; it must not change its form. */
export function summaryHashHex(summary: string): string {
  return fnv1a32(summary).toString(16);
}

/** False when the author would rather stop here. */
export async function confirmOutlineContract(
  ctx: ProjectContext,
  project: Book,
  chapter: ContractChapter & Pick<OutlineChapter, "id">,
  settings: ContractSettings,
  options: { expectBeats?: boolean } = {},
): Promise<boolean> {
  const { kv, interaction, notify } = ctx.adapter;
  const check = checkChapterContract(chapter, settings, options);
  const key = contractAckKey(project, chapter);
  const hash = summaryHashHex(chapter.summary);
  // Its beats may have been written a moment ago, while the outline still calls its plan an aim.
  const hasGrown = chapter.fidelity === "purpose" && splitChapterSummary(chapter.summary).beats.length > 0;
  if (!check.ok && !hasGrown && kv.get(key) !== hash) {
    const choices = [WRITE_ANYWAY, EDIT_FIRST] as const;
    const choice = await interaction.confirm(contractGapMessage(check), choices, { modal: true, level: "warn" });
    if (choice === EDIT_FIRST) {
      openStudioDoc("outline");
      notify.info("已打开大纲。补完这一章的细纲，再点一次写本章即可。");
      return false;
    }
    if (choice !== WRITE_ANYWAY) {
      notify.info("已取消本次写作：细纲没有改动，也没有发出正文请求。");
      return false;
    }
    await kv.set(key, hash);
  }
  const notice = contractWarnMessage(check);
  if (notice) notify.warn(notice);
  return true;
}

/** One notice for all chapters that a batch is about to write; the batch goes on whatever it says. */
export function summarizeBatchContract(
  ctx: ProjectContext,
  chapters: readonly ContractChapter[],
  settings: ContractSettings,
): void {
  const findings = chapters.map((chapter) => ({ chapter, check: checkChapterContract(chapter, settings) }));
  const withGaps = findings.filter(({ check }) => !check.ok).map(({ chapter }) => chapter);
  const purposeOnly = withGaps.filter(({ fidelity }) => fidelity === "purpose");
  const incomplete = withGaps.filter(({ fidelity }) => fidelity !== "purpose");
  const warned = findings.filter(({ check }) => check.warns.length).length;
  const parts: string[] = [];
  if (purposeOnly.length) {
    parts.push(
      `${purposeOnly.length} 章只排到「目的」档（第 ${chapterNumbers(purposeOnly)}），还没有梗概与节拍，批量会按模型自补写完；建议先补成细纲再批`,
    );
  }
  if (incomplete.length) {
    parts.push(
      `${incomplete.length} 章细纲缺字段（第 ${chapterNumbers(incomplete)}），照常开写；缺的字段模型会自行补，逐拍字数与爽点位置会丢`,
    );
  }
  if (warned) parts.push(`${warned} 章的字数/爽点口径要看一眼（不影响开写，成章按现有细纲走）`);
  if (parts.length) ctx.adapter.notify.warn(`批量：${parts.join("；")}。`);
}

function chapterNumbers(chapters: readonly ContractChapter[]): string {
  const shown = chapters.slice(0, BATCH_CHAPTERS_SHOWN).map(({ index }) => index);
  return shown.join("、") + (chapters.length > shown.length ? ` 等 ${chapters.length} 章` : " 章");
}
