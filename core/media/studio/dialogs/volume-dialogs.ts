/** What the author may want of one volume. Each dialog opens only for a volume that the outline has. */
import { INSPIRATION_MAX, INSTRUCTION_MAX } from "../../../ai/author-text.ts";
import type { VolumeState } from "../../../studio/studio-protocol.ts";
import { html } from "../../../text/markup.ts";
import { canStart, postCommand } from "../commands.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { panel, post } from "../panel.ts";
import { type Dialog, openDialog, repaintDialog } from "./dialog-layer.ts";
import { sendText } from "./text-dialogs.ts";

const RANGES = [5, 8, 12] as const;
let range = 8;

interface Volume extends VolumeState {
  at: { volumeIndex: number; volumeTitle: string };
}

function open(volumeIndex: number, make: (volume: Volume) => Dialog): void {
  const volume = panel.state?.volumes[volumeIndex];
  if (volume) openDialog(make({ ...volume, at: { volumeIndex, volumeTitle: volume.title } }));
}

const keyOf = (mode: string, { at }: Volume) => [mode, "", at.volumeIndex].join("|");

export function openVolumeNote(volumeIndex: number): void {
  open(volumeIndex, (volume) => ({
    title: `卷灵感 · ${volume.title}`,
    hint: "这一卷的创作手记，保存在 outline.md 该卷标题下。生成该卷章节时会读回注入，整本重写大纲也不会覆盖它；留空保存即清除。",
    input: { lines: "many", maxLength: INSPIRATION_MAX, text: volume.inspiration, caret: "end" },
    keep: keyOf("volumeNote", volume),
    confirmLabel: "保存",
    submit(inspiration) {
      post({ type: "volumeNote", ...volume.at, inspiration, before: volume.inspiration });
      // The host says whether it is written; until the volume has it, the text comes back.
      return "keep";
    },
  }));
}

export function openRegenVolume(volumeIndex: number): void {
  if (!canStart("novel.regenerateOutlineVolume", () => openRegenVolume(volumeIndex))) return;
  open(volumeIndex, (volume) => ({
    title: `重生成本卷 · ${volume.title}`,
    hint: "只重做这一卷的章节列表，其他卷与所有章块逐字节不动。这里的文本会作为该卷新的「卷灵感」写入 outline.md 并注入本次生成；留空即清除该段。",
    input: { lines: "many", maxLength: INSPIRATION_MAX, text: volume.inspiration, caret: "end" },
    keep: keyOf("regenVolume", volume),
    confirmLabel: "开始重生成",
    submit: (inspiration) =>
      sendText(
        () => postCommand("novel.regenerateOutlineVolume", { ...volume.at, inspiration }),
        "已开始重生成该卷，完成后会弹出对比预览。",
      ),
  }));
}

export function openExtendRange(volumeIndex: number): void {
  if (!canStart("novel.extendOutlineRange", () => openExtendRange(volumeIndex))) return;
  range = 8;
  open(volumeIndex, ({ title, chapters, at }) => ({
    title: `续排后续章节 · ${title}`,
    hint: `接着本卷已排的 ${chapters.length} 章往后排几章：前面的章逐字节不动，新章会接在最后一章的钩子后面。排完在 diff 里确认再落盘。`,
    draw: () =>
      html`<div class="modal-presets">${RANGES.map((count) =>
        actionButton(`续排 ${count} 章`, "modal-range", {
          className: count === range ? "preset-chip on" : "preset-chip",
          data: { rangeCount: count },
        }),
      )}</div>`,
    confirmLabel: "开始续排",
    submit: () =>
      sendText(
        () => postCommand("novel.extendOutlineRange", { ...at, rangeCount: range }),
        "已开始续排该卷：完成后再决定是否落盘。",
      ),
  }));
}

/** `text` stands in the dialog already, as when a check says what to change. */
export function openReviseVolume(volumeIndex: number, text = ""): void {
  if (!canStart("novel.reviseOutlineVolume", () => openReviseVolume(volumeIndex, text))) return;
  open(volumeIndex, (volume) => ({
    title: `AI 修改本卷 · ${volume.title}`,
    hint: "AI 分两步修改本卷：先按你的要求改写本卷「卷走向」（先在 diff 中确认方向），确认后再按新走向重新展开章节列表（再次 diff 确认后才写入）。本卷「卷灵感」手记不会被改动；要整体重排请用「重生成本卷」。",
    input: { lines: "many", maxLength: INSTRUCTION_MAX, required: true, text, caret: "end" },
    keep: keyOf("reviseVolume", volume),
    confirmLabel: "开始修改",
    submit: (instruction) =>
      sendText(
        () => postCommand("novel.reviseOutlineVolume", { ...volume.at, instruction }),
        "已开始修改该卷：先确认卷走向，再确认章节列表。",
      ),
  }));
}

export function openReaderFeedback(volumeIndex: number): void {
  open(volumeIndex, (volume) => ({
    title: `读者反馈 · ${volume.title}`,
    hint: "一行记一条反馈，软件会折算成八类情节的权重（好评前置、差评后移），下次生成大纲时调整卷配方顺序。格式：追读：高｜好评：关系、揭秘｜差评：日常｜备注：读者说日常章拖。",
    input: { lines: "many", maxLength: INSTRUCTION_MAX, required: true, text: "追读：高｜好评：｜差评：｜备注：" },
    keep: keyOf("readerFeedback", volume),
    confirmLabel: "保存反馈",
    // The host alone knows whether it is saved, and says so.
    submit: (instruction) => sendText(() => postCommand("novel.recordReaderFeedback", { ...volume.at, instruction })),
  }));
}

export const volumeDialogs: Feature = {
  actions: {
    "modal-range": ({ dataset }) => {
      range = Number(dataset.rangeCount);
      repaintDialog();
    },
  },
};
