/** Dialogs that ask for one text: an inspiration, an instruction, a title. */
import { INSPIRATION_MAX, INSTRUCTION_MAX } from "../../../ai/author-text.ts";
import { STRUCTURE_TITLE_MAX } from "../../../project/outline/structure-ops.ts";
import type { CommandId, DocKind, RevisableDocKind, StudioRequest } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { canStart, postCommand, requireSaved, requireSavedBefore } from "../commands.ts";
import { DOC_LABELS } from "../doc-table.ts";
import type { Feature } from "../feature.ts";
import { anyBusy, beginBusy, whenDone } from "../frame/busy.ts";
import { actionButton } from "../frame/controls.ts";
import { withdrawToast } from "../frame/toasts.ts";
import { chapters, genRunning, panel, post, toast } from "../panel.ts";
import { keeperOfSent, openDialog, setDialogText } from "./dialog-layer.ts";
import { recallText } from "./kept-texts.ts";

interface ChapterReference {
  id?: string | undefined;
  index?: number | undefined;
}

/**
 * Sends the text, and says so where there is something to say. The host refuses what comes while it works, and tells the
 * author itself. Then the text is still needed, and nothing may look like success. `refused` is for what else depended on it.
 */
export function sendText(
  send: () => string | undefined,
  said?: string,
  refused: () => void = () => {},
): "keep" | undefined {
  const isHostBusy = genRunning() || anyBusy();
  const keepSent = keeperOfSent();
  const reqId = send();
  if (isHostBusy || !reqId) return "keep";
  whenDone(reqId, (isRefused) => {
    // Beside a failure it would promise what won't come.
    if (said) withdrawToast(said);
    if (!isRefused) return;
    keepSent();
    refused();
  });
  if (said) toast(said);
  return undefined;
}

export function openInspiration(command: CommandId, chapter: ChapterReference = {}): void {
  if (!canStart(command, () => openInspiration(command, chapter))) return;
  const writesChapter = command === "novel.writeChapter";
  if (writesChapter && !(requireSaved(chapter) && requireSavedBefore(chapter))) return;
  const prefilled = writesChapter ? (panel.state?.pendingChapterInspiration ?? "") : "";
  const keep = ["inspire", command, chapter.id || chapter.index || ""].join("|");
  // Where the chapter is chosen afterwards, it may have been meant for another one.
  const isRecalled = recallText(keep, prefilled) !== prefilled;
  const origin = isRecalled ? "已填上你上次写的要求，这次用不上就清空" : "已预填来自头脑风暴的候选，可改";
  openDialog({
    title: "本次灵感 / 特别要求",
    hint:
      isRecalled || prefilled
        ? `${origin}；仅用于本次生成，不会保存到文件。`
        : "可选。仅用于本次生成，不会保存到文件；留空则照常生成。",
    input: { lines: "many", maxLength: INSPIRATION_MAX, text: prefilled },
    keep,
    confirmLabel: "开始生成",
    submit(text) {
      const sent = sendText(
        () =>
          postCommand(command, {
            ...(text && { inspiration: text }),
            chapterId: chapter.id || undefined,
            chapterIndex: chapter.index,
          }),
        "已开始生成，请在 diff 预览中确认。",
        () => {
          if (writesChapter && panel.state) panel.state.pendingChapterInspiration ||= prefilled;
        },
      );
      if (writesChapter && panel.state && !sent) panel.state.pendingChapterInspiration = "";
      // Whoever writes the chapter again often wants the same.
      return writesChapter ? "keep" : sent;
    },
  });
}

/** `text` stands in the dialog already, as when a finding says what to change. */
export function openRevise(kind: DocKind | "chapter", chapter: ChapterReference = {}, text = ""): void {
  const { id = "", index } = chapter;
  if (kind === "chapter" && !requireSaved(chapter)) return;
  const subject =
    kind === "chapter" ? `第${index}章 ${chapters().atIndex(index ?? 0)?.title ?? ""}`.trimEnd() : DOC_LABELS[kind];
  const about = kind === "chapter" ? id || index || "" : "";
  openDialog({
    title: `AI 修改 · ${subject}`,
    hint: "必填。说明要改什么、怎么改；AI 会基于磁盘上的完整原文输出修改后的完整内容，并在 diff 中给你确认。",
    input: { lines: "many", maxLength: INSTRUCTION_MAX, required: true, text, caret: "end" },
    keep: ["revise", kind, about].join("|"),
    draw: drawPresets,
    confirmLabel: "提交修改",
    submit: (instruction) =>
      sendText(() => {
        const reqId = beginBusy(`revise:${kind}:${about}`);
        const what = kind === "chapter" ? { kind, id, index: index ?? 0 } : { kind: kind as RevisableDocKind };
        post({ type: "revise", ...what, instruction, reqId } as StudioRequest);
        return reqId;
      }, "已提交修改要求，请在 diff 预览中确认。"),
  });
}

function drawPresets(): Markup {
  const presets = panel.state?.revisePresets ?? [];
  return html`${
    presets.length > 0 &&
    html`<div class="modal-presets">${presets.map(({ label, instruction }) =>
      actionButton(label, "modal-preset", { className: "preset-chip", title: instruction, data: { instruction } }),
    )}</div>`
  }`;
}

export interface TitlePrompt {
  title: string;
  hint?: string;
  confirmLabel?: string;
  value?: string;
  /** Gets the title, and tells the author what became of it. */
  submit(title: string): void;
}

export function openTitlePrompt({ title, hint = "", confirmLabel = "确定", value = "", submit }: TitlePrompt): void {
  openDialog({
    title,
    hint,
    input: { lines: "one", maxLength: STRUCTURE_TITLE_MAX, required: true, text: value, caret: "all" },
    confirmLabel,
    submit(text) {
      submit(text);
      return undefined;
    },
  });
}

export const textDialogs: Feature = {
  actions: {
    // What is typed already stays: the preset is one wish more.
    "modal-preset": ({ dataset }) =>
      setDialogText((text) => [text.trimEnd(), dataset.instruction].filter(Boolean).join("\n")),
  },
};
