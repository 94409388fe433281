/** A chapter of the outline as a card: what it is to be, how far it is, and what can be done with it. */
import { FIDELITY_LABELS } from "../../../project/outline/chapter-header.ts";
import type { ChapterState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import type { ListedChapter } from "../chapter-list.ts";
import type { Feature } from "../feature.ts";
import { menuEntry, moreMenu } from "../frame/menus.ts";
import { chapters, panel } from "../panel.ts";
import { readPlan, scenesInShort } from "./chapter-plan.ts";
import { moveByOne } from "./structure-actions.ts";
import { changeStructure } from "./structure-requests.ts";

export function chapterCard(chapter: ChapterState, volume: number): Markup {
  const { index, id, title, summary, fidelity, purpose, hook, written, words } = chapter;
  const plan = readPlan(summary);
  const scenes = scenesInShort(plan);
  const length = panel.state?.chaptersRead ? ` ${formatThousands(words)} 字` : "";
  const about = plan.prose || (purpose && `目的：${purpose}`);
  return html`<article class="cc-card${written && " written"}" data-id="${id}" data-index="${index}" data-volume="${volume}">
    <span class="cc-handle" title="拖动排序（可跨卷）" aria-hidden="true">⠿</span>
    <div class="cc-main" role="button" tabindex="0" data-action="openChapter" data-id="${id}" data-index="${index}" aria-label="打开第${index}章 ${title}">
      <div class="cc-title-line"><span class="cc-no">第${index}章</span><span>${title}</span>${fidelity && html`<span class="cc-pill ${fidelity}">${FIDELITY_LABELS[fidelity]}</span>`}</div>
      <p class="cc-summary">${about || scenes || "（无梗概）"}</p>
      ${about && scenes && html`<p class="cc-hook">场景：${scenes}</p>`}
      ${hook && html`<p class="cc-hook">钩子：${hook}</p>`}
      <p class="cc-status">${written ? `已写${length}` : "未写"}</p>
    </div>
    <span class="cc-ops">${moreMenu("chapter-card", { title: "本章操作", data: { id, index } })}</span>
  </article>`;
}

/** Cards without an id are known by their number. */
function chapterOf({ dataset: { id, index } }: HTMLElement): ListedChapter | undefined {
  return chapters().find({ id, index: Number(index) });
}

function chapterMenu(toggle: HTMLElement): Markup {
  const { id, index } = toggle.dataset;
  const { all, position } = chapters();
  const at = position({ id, index: Number(index) });
  const data = { id, index };
  const isLast = at === all.length - 1;
  const entry = (label: string, action: string, disabled = false) => menuEntry(label, action, { data, disabled });
  const command = (label: string, id: "novel.rewriteChapterSynopsis" | "novel.regenChapterBeats") =>
    menuEntry(label, "command", { data: { ...data, command: id } });
  return html`${[
    entry("改名", "st-rename"),
    entry("上移一章", "st-up", at <= 0),
    entry("下移一章", "st-down", isLast),
    entry("在此之前插入", "st-insert"),
    entry("拆分出新章", "st-split"),
    entry("与下一章合并", "st-merge", isLast),
    command("AI 重写梗概", "novel.rewriteChapterSynopsis"),
    command("AI 重写节拍", "novel.regenChapterBeats"),
    menuEntry("删除本章", "st-remove", { danger: true, data }),
  ]}`;
}

function move(control: HTMLElement, way: "up" | "down"): void {
  const { dataset } = control;
  changeStructure({
    make: () => {
      const list = chapters();
      return moveByOne(list, list.position({ id: dataset.id, index: Number(dataset.index) }), way);
    },
  });
}

export const chapterCards: Feature = {
  menus: { "chapter-card": chapterMenu },
  actions: {
    "st-up": (control) => move(control, "up"),
    "st-down": (control) => move(control, "down"),
    "st-merge": (control) =>
      changeStructure({
        make: () => {
          const chapter = chapterOf(control);
          return chapter && { kind: "merge", id: chapter.id };
        },
      }),
    "st-remove": (control) =>
      changeStructure({
        make: () => {
          const chapter = chapterOf(control);
          return chapter && { kind: "remove", id: chapter.id };
        },
      }),
    "st-insert": (control) => {
      const { index, title } = chapterOf(control) ?? {};
      changeStructure({
        make: () => {
          const before = chapterOf(control);
          return before && { kind: "insert", volumeIndex: before.volumeIndex, beforeId: before.id, title: "" };
        },
        prompt: {
          title: `在「第${index}章 ${title}」之前插入新章`,
          hint: "新章为空卡片；编号、文件名、前情/台账章号由本地事务一次更新，不消耗 token。",
          confirmLabel: "插入",
        },
        said: "已插入新章。",
      });
    },
    "st-rename": (control) =>
      changeStructure({
        make: () => {
          const chapter = chapterOf(control);
          return chapter && { kind: "rename", id: chapter.id, title: chapter.title };
        },
        prompt: {
          title: "修改章节标题",
          hint: "文件名会随标题一起更新（两阶段改名，避免互换冲突）。",
          value: chapterOf(control)?.title ?? "",
        },
        said: "章节已改名。",
      }),
    "st-split": (control) =>
      changeStructure({
        make: () => {
          const chapter = chapterOf(control);
          return chapter && { kind: "split", id: chapter.id, title: "" };
        },
        prompt: {
          title: "拆分出新空卡",
          hint: "正文与梗概保留在原章，新卡为空；请自行剪切正文过去或用 AI 续写补另一章。",
          confirmLabel: "拆分",
        },
        said: "已拆分空卡。",
      }),
  },
};
