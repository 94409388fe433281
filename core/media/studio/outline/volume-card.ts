/** A volume of the outline: its notes, its chapters, and what a model or the author can do with it as a whole. */
import type { VolumeState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { growing } from "../../shared/growing-list.ts";
import { planContext } from "../chapter/context-section.ts";
import {
  openExtendRange,
  openReaderFeedback,
  openRegenVolume,
  openReviseVolume,
  openVolumeNote,
} from "../dialogs/volume-dialogs.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { menuEntry, moreMenu } from "../frame/menus.ts";
import { panel, redraw } from "../panel.ts";
import { chapterCard } from "./chapter-card.ts";
import { changeStructure } from "./structure-requests.ts";

/** A board has many volumes, and each has cards below the window's edge. Of those further down, one is drawn at first. */
const FIRST_CARDS = 4;
const FIRST_VOLUMES = 3;

/** Places of folded volumes. */
const folded = new Set<number>();

export function foldVolumes(places: Iterable<number>): void {
  folded.clear();
  for (const at of places) folded.add(at);
  redraw();
}

export function unfoldVolume(at: number): void {
  if (folded.delete(at)) redraw();
}

export function volumeCard(volume: VolumeState, at: number): Markup {
  const { title, brief, inspiration, chapters } = volume;
  const written = chapters.filter((chapter) => chapter.written);
  const words = written.reduce((sum, chapter) => sum + chapter.words, 0);
  const length = panel.state?.chaptersRead ? ` · 共 ${formatThousands(words)} 字` : "";
  const isFolded = folded.has(at);
  const data = { volume: at };
  const draw = (place: number) => (chapters[place] ? chapterCard(chapters[place], at) : html``);
  return html`<section class="vol-card${isFolded && " collapsed"}" data-volume="${at}">
    <div class="vol-head">
      ${actionButton(
        html`<span class="fold-chevron" aria-hidden="true">▾</span><span class="vol-name">${title} <span class="vol-progress" title="已写 ${written.length}/${chapters.length} 章${length}">${written.length}/${chapters.length}</span></span>`,
        "board-collapse",
        { className: "vol-toggle", title: isFolded ? "展开本卷" : "折叠本卷", data },
      )}
      ${actionButton(inspiration ? "卷灵感 ●" : "卷灵感", "volume-note", {
        className: inspiration ? "mini noted" : "mini",
        title: "为这一卷写创作手记（零 token，写入 outline.md）",
        data,
      })}
      ${actionButton("加章", "st-add-chapter", { className: "mini", data })}
      ${moreMenu("volume-card", { title: "更多卷操作", layout: "grid", data })}
    </div>
    ${brief && html`<p class="vol-note">卷走向：${brief}</p>`}
    ${inspiration && html`<p class="vol-note vol-inspiration">卷灵感：${inspiration.replace(/^- /gm, "")}</p>`}
    ${planContext(`volume:${at + 1}`)}
    ${!isFolded && html`<div class="vol-cards"${growing(`volume ${at}`, { count: chapters.length, draw, portion: at < FIRST_VOLUMES ? FIRST_CARDS : 1 })}></div>`}
    <p class="vol-end" data-volume="${at}">${
      isFolded ? `卷已折叠（${chapters.length} 章）：拖到此处移入本卷末尾并自动展开` : "卷末落点：拖到此处移到本卷末尾"
    }</p>
  </section>`;
}

function volumeMenu({ dataset }: HTMLElement): Markup {
  const at = Number(dataset.volume);
  const volume = panel.state?.volumes[at];
  if (!volume) return html``;
  const hasChapters = volume.chapters.length > 0;
  const data = { volume: at };
  const whole = { ...data, volumeTitle: volume.title };
  return html`${[
    menuEntry("发散", "command", { data: { command: "novel.brainstorm", ...whole } }),
    menuEntry("重生成本卷", "regen-volume", { data }),
    menuEntry("续排后续章节…", "extend-range", { data }),
    menuEntry(volume.summarized ? "重生成卷摘要" : "生成卷摘要", "command", {
      data: { command: "novel.generateVolumeSummary", volume: at + 1 },
    }),
    menuEntry("AI 修改本卷", "revise-volume", { data }),
    menuEntry("按多样性重排本卷", "command", { data: { command: "novel.reviseVolumeDiversity", ...whole } }),
    menuEntry("读者反馈", "reader-feedback", { data }),
    menuEntry("重命名", "st-rename-vol", { data }),
    menuEntry("删除卷", "st-remove-vol", {
      danger: true,
      disabled: hasChapters,
      title: hasChapters ? "卷里还有章节" : undefined,
      data,
    }),
  ]}`;
}

const placeOf = ({ dataset }: HTMLElement) => Number(dataset.volume);

export const volumeCards: Feature = {
  menus: { "volume-card": volumeMenu },
  actions: {
    "board-collapse": (control) => {
      const at = placeOf(control);
      if (!folded.delete(at)) folded.add(at);
      redraw();
    },
    "volume-note": (control) => openVolumeNote(placeOf(control)),
    "regen-volume": (control) => openRegenVolume(placeOf(control)),
    "extend-range": (control) => openExtendRange(placeOf(control)),
    "revise-volume": (control) => openReviseVolume(placeOf(control)),
    "reader-feedback": (control) => openReaderFeedback(placeOf(control)),
    "st-add-chapter": (control) =>
      changeStructure({
        make: () => ({ kind: "insert", volumeIndex: placeOf(control), beforeId: null, title: "" }),
        prompt: { title: "在本卷末尾新增章节", hint: "空卡片，纯本地、零 token。", confirmLabel: "新增" },
        said: "已新增章节。",
      }),
    "st-rename-vol": (control) =>
      changeStructure({
        make: () => ({ kind: "renameVolume", volumeIndex: placeOf(control), title: "" }),
        prompt: { title: "重命名卷", value: panel.state?.volumes[placeOf(control)]?.title ?? "" },
        said: "卷已改名。",
      }),
    "st-remove-vol": (control) =>
      changeStructure({ make: () => ({ kind: "removeVolume", volumeIndex: placeOf(control) }) }),
    "st-add-volume": () =>
      changeStructure({
        make: () => ({ kind: "addVolume", title: "" }),
        prompt: {
          title: "新增卷",
          hint: "卷名例如：第一卷 起。新卷为空卷，再在卷内加章。",
          confirmLabel: "新增",
        },
        said: "已新增卷。",
      }),
  },
};
