/** The library of craft tips: which go into prompts, for what, and what became of them. */
import { TIP_INJECTION_SCENES, type TipScene } from "../../../craft/tips/tip-scenes.ts";
import { MATERIAL_TIP_PREFIX } from "../../../craft/tips/tip-source.ts";
import type { StudioMessage, StudioState } from "../../../studio/studio-protocol.ts";
import { localClock } from "../../../text/dates.ts";
import { html, type Markup } from "../../../text/markup.ts";
import type { Feature } from "../feature.ts";
import { foldSection, isFoldOpen } from "../folds.ts";
import { panel, post, redraw } from "../panel.ts";

/**
 * Typed by `TipScene`, so a scene added there doesn't compile until it has a label here.
 */
const SCENE_LABELS: Readonly<Record<TipScene, string>> = {
  write: "成章/续写",
  review: "审校/改写",
  outline: "大纲设计",
  beats: "节拍设计",
  premise: "立意起草",
};

/**
 * `isFoldOpen` and `foldSection` must get the same key, or the list would be requested for a
 * section other than the one that was opened.
 */
const FOLD_KEY = "craft-tips";

type Tip = Extract<StudioMessage, { type: "craftTips" }>["tips"][number];

/** Comes once, when the author first looks. Where it never came, folding the list and opening it asks again. */
let library: readonly Tip[] | undefined;
/**
 * Whether the last drawing already wanted the list; it keeps redraws from sending the request
 * again.
 */
let isAskedFor = false;

/**
 * Drawing also sends the request, but only when the wish for the list is new. The first drawing
 * with the section open and no list posts it; further ones find `isAskedFor` true and stay quiet.
 * A drawing with the section folded sets it back to false.
 */
export function craftTips(): Markup {
  const tips = panel.state?.craftTips;
  if (!tips) return html``;
  const isWanted = isFoldOpen(FOLD_KEY) && !library;
  const isNew = isWanted && !isAskedFor;
  isAskedFor = isWanted;
  if (isNew) post({ type: "getCraftTips" });
  return foldSection({
    key: FOLD_KEY,
    label: "写作技巧库",
    meta: library ? `${library.length} 条 · 已禁 ${tips.disabled.length} 条` : "展开查看条目",
    title: "生成时注入的写作技巧：场景开关、逐条禁用与最近注入记录",
    // A scene counts as on unless the state says `false` outright, so one without an entry is
    // drawn checked.
    body: () => html`
      <h4 class="tips-head">注入场景（关掉后该场景不再注入技巧）</h4>
      <div class="tips-scenes">${TIP_INJECTION_SCENES.map((scene) => drawScene(scene, tips.scenes[scene] !== false))}</div>
      <h4 class="tips-head">条目（按标签分组，关掉即不再注入）</h4>
      ${library ? drawLibrary(library, tips) : html`<p class="tips-note">条目加载中…</p>`}
      <h4 class="tips-head">最近注入（本次会话）</h4>
      ${
        tips.recent.length > 0
          ? html`<ul class="tips-recent">${tips.recent.map(drawInjection)}</ul>`
          : html`<p class="tips-note">本次会话还没有注入记录。</p>`
      }`,
  });
}

function drawScene(scene: TipScene, isOn: boolean): Markup {
  return html`<label class="tip-check${!isOn && " is-off"}"><input type="checkbox" data-input="tips-scene-toggle" data-scene="${scene}"${isOn && html` checked`}>${SCENE_LABELS[scene]}</label>`;
}

/**
 * Groups stand in the order in which their tags first appear, since a Map keeps the order of
 * insertion, and tips keep their order within a group. A tip without statistics counts as never
 * injected and shows no numbers.
 */
function drawLibrary(tips: readonly Tip[], { disabled, stats }: StudioState["craftTips"]): Markup[] {
  const off = new Set(disabled);
  const groups = new Map<string, Tip[]>();
  for (const tip of tips) groups.set(tip.tag, [...(groups.get(tip.tag) ?? []), tip]);
  return [...groups].map(
    ([tag, group]) =>
      html`<div class="tips-group"><h5>${tag}</h5>${group.map(({ id, title, body }) => {
        const { injected = 0, accepted = 0 } = stats[id] ?? {};
        const isOn = !off.has(id);
        return html`<label class="tip-check${!isOn && " is-off"}" title="${body}"><input type="checkbox" data-input="tip-toggle" data-id="${id}"${isOn && html` checked`}><span>${title}</span>${injected > 0 && html`<small>注入 ${injected} · 采纳 ${accepted}</small>`}</label>`;
      })}</div>`,
  );
}

/**
 * A missing chapter number, or 0, leaves the chapter out of the line. A scene without a label
 * appears under its raw name.
 */
function drawInjection({ at, scene, chapterIndex, tipIds }: StudioState["craftTips"]["recent"][number]): Markup {
  const where = chapterIndex ? ` · 第${chapterIndex}章` : "";
  return html`<li>${localClock(at)} · ${SCENE_LABELS[scene] ?? scene}${where}：${tipIds.map(nameOfTip).join("、")}</li>`;
}

/**
 * Tips from materials are named by their id alone: the prefix and a final ".md" go, so the prefix
 * followed by "rain.md" gives "素材·rain".
 */
function nameOfTip(id: string): string {
  if (id.startsWith(MATERIAL_TIP_PREFIX)) {
    const name = id.slice(MATERIAL_TIP_PREFIX.length);
    return `素材·${name.replace(/\.md$/, "")}`;
  }
  // Until the library has arrived, and for a tip that it doesn't hold, the id stands in for the
  // title.
  return library?.find((tip) => tip.id === id)?.title ?? id;
}

/**
 * The keys must match the `data-input` values drawn above. A ticked tip is an enabled one, while
 * its message speaks of `disabled`, hence the negation.
 */
export const craftTipSwitches: Feature = {
  inputs: {
    "tips-scene-toggle": (box) =>
      post({
        type: "craftTipsSetScene",
        scene: box.dataset.scene as TipScene,
        enabled: (box as HTMLInputElement).checked,
      }),
    "tip-toggle": (box) =>
      post({ type: "craftTipSetDisabled", id: box.dataset.id ?? "", disabled: !(box as HTMLInputElement).checked }),
  },
  messages: {
    // With the library set, the redraw shows the tips in place of the loading line and no longer
    // asks for them.
    craftTips: ({ tips }) => {
      library = tips;
      redraw();
    },
  },
};
